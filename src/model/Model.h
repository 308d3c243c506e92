#pragma once
// The root of the open model: the object below which everything is drawn as the model, and all that
// isn't geometry. Its transform leads from the model to the world; navigation changes it. A new
// model begins with SetupEmptyModel, which replaces the geometry, its threads and the renderer.
//
// Main thread, unless it says otherwise.

#include <array>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "core/Matrix4x4d.h"
#include "core/VersionedList.h"
#include "engine/frame/Event.h"
#include "engine/scene/SceneObject.h"
#include "render/IModelRoot.h"
#include "wire/QCommand.h"

class Geometry;
class Materials;
class SourceMaterial;
class ZozeRevezu;

class Model : public engine::Component, public IModelRoot {
public:
    // ── Set in the template ──
    engine::Ref<ZozeRevezu> largeSketchPrefab;

    // ── The model ──
    std::shared_ptr<Geometry> geometry;  // none before the first model
    engine::Ref<ZozeRevezu> huge_sketch; // its renderer
    engine::Ref<Materials> materials;
    bool tutorial = false;
    float initial_scale = 0; // 0: chosen from its size
    std::string remote_filename, model_guid;

    // All begin with "clearmodel". `min_max`: lowest and highest corner, then maybe the point on
    // which the person first stands.
    void SetupEmptyModel(std::vector<Vector3d> min_max, float initial_scale, bool tutorial,
                         bool is_standalone, std::string remote_filename);
    // A new model begins: the tools are off and waiting saves are done, and the old geometry is
    // still there. Who keeps strokes, picks or faces of it lets go.
    static engine::Event<>& Begins();
    // Queues the start of an update, with what the options say about the rest of the model.
    // `path_group_id`: the groups that the desktop has opened; none: as before.
    void StartUpdate(std::vector<int> id_list, std::optional<std::vector<double>> path_group_id,
                     std::optional<std::vector<std::shared_ptr<SourceMaterial>>> materials);

    // ── Where it stands ──
    float toplevel_scale = 1;
    engine::Vector3 toplevel_position{0};
    bool fixed_model_position = false;
    // Stands the model on its lowest point in the room, as large as fits.
    void SetOriginalScale(Vector3d min, Vector3d max);
    static void MakeBoundingBoxValid(Vector3d& min, Vector3d& max);
    void ComputeTopLevelScale(Vector3d min, Vector3d max, Vector3d& origin, Vector3d& post_adjust);

    // ── Axes, and coordinates of the opened group ──
    Matrix4x4d axes_transform = Matrix4x4d::identity; // from the model's axes to the model
    Matrix4x4d inv_axes_transform = Matrix4x4d::identity;
    std::array<Vector3d, 6> axes; // X, Y, Z, then Y×Z, Z×X, X×Y
    Matrix4x4d edit_transform = Matrix4x4d::identity;
    engine::Matrix4x4 edit_transform_f{1}, edit_transform_f_inv{1};
    engine::Ref<engine::SceneObject> referentialObject; // draws the axes
    std::mutex axes_transform_lock;                     // guards the next one
    Matrix4x4d nonnative_axes_transform = Matrix4x4d::identity;
    void SetAxesTransform(const std::optional<Matrix4x4d>& axes_transform_opt);
    void SetEditTransform(const Matrix4x4d& mat);
    void UpdateAxesAndEditTransform(); // after each update; again in the next round if it is busy
    Vector3d ReferentialToPosition(const Vector3d& p) const
    {
        return axes_transform.MultiplyPoint(p);
    }
    Vector3d ReferentialToVector(const Vector3d& v) const
    {
        return axes_transform.MultiplyVector(v);
    }
    Vector3d PositionToReferential(const Vector3d& p) const
    {
        return inv_axes_transform.MultiplyPoint(p);
    }
    Vector3d VectorToReferential(const Vector3d& v) const
    {
        return inv_axes_transform.MultiplyVector(v);
    }

    // ── Undo steps of the desktop ──
    std::vector<std::string> undo_history;
    int undone_operations = 0;
    bool can_paste = false;
    void SetUndoHistory(std::vector<std::string> history, int undone_ops);

    // ── Scenes and layers ──
    struct Scene {
        std::string name;
        std::vector<double> v_location;
        std::optional<std::vector<int>> hidden_layers; // none: it leaves them as they are
        std::shared_ptr<const QCommand> shadow_info;
    };
    struct Layer { // or a folder of layers
        std::string name;
        bool self_visible = true, default_visible = true;
        std::shared_ptr<Layer> folder; // none: top level
        bool is_folder = false;
        int entity_id = 0; // folders only, like the next one
        bool expanded = false;
        bool Visible() const { return self_visible && (!folder || folder->Visible()); }
    };
    std::vector<Scene> all_scenes;
    std::vector<std::shared_ptr<Layer>> all_layers; // by index, as groups name them; no folders
    std::vector<bool> VisibleLayers() const;        // by index
    struct ExternalComponent {                      // a definition that the desktop offers
        int id = 0; // of each of its instances: ComponentDefinition::cdef_id
        std::string name;
        engine::Bounds bounds; // in its own coordinates, as the next one
        Vector3d insertion_point;
    };
    VersionedList<ExternalComponent> all_external_components; // by name
    bool cloud_layers = false; // the geometry thread applies their visibility
    std::shared_ptr<const QCommand> saved_initial_cloud_shadow_info;

    // ── What the desktop allows ──
    enum AllowedAction {
        AA_TELEPORTING = 0,
        AA_MOVE_ROTATE = 1,
        AA_EDITING = 2, // choosing tools
        AA_HIDE_REST_OF_MODEL = 6,
        AA_HIDE_EDGES = 7,
        AA_SAVING = 11,
        AA_READONLY = 13,
        AA_EDGE_COLORS = 14,
        AA_DASHED_EDGES = 15,
        _AA_COUNT = 16,
    };
    std::array<bool, _AA_COUNT> allowed_actions{};
    void DisableEditing(bool disabled); // by a session
    bool EditingDisabled() const { return editing_disabled; }
    static engine::Event<>& EditingSwitched();
    bool TeleportingAllowed() const
    {
        return allowed_actions[AA_TELEPORTING] && !fixed_model_position;
    }
    bool MoveRotateAllowed() const
    {
        return allowed_actions[AA_MOVE_ROTATE] && !fixed_model_position;
    }

    enum class LengthFormat { Decimal = 0, Architectural = 1, Engineering = 2, Fractional = 3 };
    LengthFormat length_format = LengthFormat::Decimal;
    bool frameAroundGroups = false;
    // `tutorial_tool`: the only tool that a lesson offers.
    void SetConfig(const std::string& setting, const std::vector<double>& values,
                   engine::Ref<engine::Object> tutorial_tool, bool from_cloud);
    engine::Ref<engine::Object> tutorialTool;

    void SetPseudoOpaqueAlpha(); // of what lies outside the opened group: from the options

    // ── Sun and fog ──
    struct FogInfo {
        engine::Color color;
        float start_distance = 0, stop_distance = 0; // metres at scale 1
        float density = 0;                           // 0: between those two distances
    };
    std::optional<FogInfo> linear_fog_info; // as the desktop has it; DisplayOptions: as it shows
    // "shadow_info", or that of a scene; BadRecord for what makes no sense, and nothing changes.
    void SetShadowAndFogInfoFromNetwork(const QCommand& command, bool force_fog);
    void SetShadowInfo(); // turns the sun light for the surroundings of now
    // The sun of the room; none: its own.
    void SetCurrentFixedSunDirection(std::optional<engine::Quaternion> sun_direction) override;
    void SetFogInfo();
    void ChangedModelScale(); // the fog keeps its place in a large model

    // ── Where the person last saw each model ──
    std::string local_filename; // of a model that is edited without a desktop
    void SavePositionInExistingModel();
    void RestorePositionInNewModel(); // once the model stands, unless something else moves it

    // ── In the room ──
    // After every change of the root's transform: what stands in the world for the model follows.
    void MovedOrScaled(bool scale, bool position);
    engine::Bounds GetWorldBoundsIncludingY0() const;
    bool WarehouseShouldBeVisible(std::optional<float> y_min = {}) const;
    bool HighlyOutOfBounds() const; // too large or too far out for the room
    void WarehouseDisappearsIfHighlyOutOfBounds();
    // Slides it back in, after a step or a turn that has led it too far out. One that is too large
    // for the room ends with its rim in the middle. People walk on one at full size, so it may go.
    void KeepInTheRoom();
    void ChangeHoleInGround();
    // Of a scene: indices of layers, then the negated ids of folders. True: something changed.
    bool ChangeLayerVisibilityForScene(const std::optional<std::vector<int>>& hidden_layers);
    std::vector<std::shared_ptr<Layer>> all_layer_folders;

    // An empty object below the model's root, or below `parent`.
    engine::Ref<engine::SceneObject>
    NewGameObjStructure(std::string name, engine::Ref<engine::Transform> parent = {});
    static void SetNoTransform(engine::Transform& transform);

    // ── IModelRoot ──
    engine::Ref<engine::Transform> RootTransform() const override { return transform; }
    engine::Ref<engine::Transform> SunLightTransform() const override
    {
        return sun_light_transform;
    }
    std::shared_ptr<Geometry> CurrentGeometry() const override { return geometry; }
    engine::Ref<ZozeRevezu> Renderer() const override;
    engine::Matrix4x4 EditTransform() const override;
    engine::Matrix4x4 EditTransformInverse() const override;

    void OnCreated() override;
    void OnStart() override;
    void OnDestroyed() override;

private:
    bool editing_disabled = false;
    bool SetFogFromNetwork(const std::vector<double>& fog); // false: it says nothing of fog
    void SetLocalLightDirectionProperty(engine::Quaternion rotation);
    engine::Ref<engine::Transform> sun_light_transform;
    engine::Quaternion initial_fixed_sun_rotation{1, 0, 0, 0},
        current_fixed_sun_rotation{1, 0, 0, 0};
    Matrix4x4d nonnative_edit_transform = Matrix4x4d::identity;
    std::optional<Matrix4x4d> nativeonly_edit_transform; // while a group is open natively
    bool nonnative_axes_are_toplevel = false;
    mutable std::mutex edit_transform_lock; // guards both matrices in single precision
};
BOOST_DESCRIBE_STRUCT(Model, (engine::Component), (largeSketchPrefab))
