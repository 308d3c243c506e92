#pragma once
// What is selected, the points that were touched, and the ways from faces, edges and groups to
// picks. One asset for the whole program; drawing materials and snap radii come with
// SelectionAssets.
//
// Main thread. Points are in the model's coordinates.

#include "core/BkgndThread.h"
#include "core/SceneLoader.h"
#include "core/VersionedList.h"
#include "link/ISelectionSide.h"
#include "model/Model.h"
#include "tools/overlays/SelectionAssets.h"
#include "tools/snapping/InputPoint.h"
#include "tools/snapping/Picks.h"
#include "tools/snapping/SnapCodes.h"

class Selection : public SelectionAssets,
                  public SnapCodes,
                  public Picks,
                  public IResourceWithStart,
                  public ISelectionSide {
public:
    static constexpr double EPSILON = 1e-5; // metres
    static constexpr int MAX_INPUTPOINTS = 4;

    static Selection& Current() { return *SceneLoader::Get<Selection>(); }
    static engine::Ref<Model> GetModel();
    static std::shared_ptr<Geometry> geometry(); // of the model; none before the first one

    void Start() override; // offers itself to the rooms below

    // ── Life ──
    void Setup(); // a new model is there: begins with nothing selected
    bool IsReady() const { return ready; }
    void ModelBegins(); // lets go of all that belongs to the last model
    void UpdateComplete(bool orient_anim_only) override;

    // ── The set ──
    VersionedList<Pick> currently_selected;      // in the order of selecting
    IdentityToken version_selection_in_sketchup; // of the list that the desktop knows
    // Of the opened group, in its own coordinates; forgotten after each update.
    std::optional<BkgndThread::Compute<std::optional<engine::Bounds>>> current_group_bounds;
    bool HasSelection() const { return currently_selected.Count() > 0; }
    int GetSelectedIndex(const Select& check) const; // or -1
    bool IsSelected(const Select& check) const;
    bool IsSelected(const Vector3d& point) const;
    bool IsTogetherWithSelection(const Select& sel) const;
    // The pick, then the rest of the selection if it belongs to it.
    std::vector<Pick> TogetherWithSelection(const Pick& sel) const;
    std::vector<Pick> SelectionOrSingle(const Pick& sel) const;
    bool RemoveSelection(const Select& sel);
    bool EnsureSelection(const Pick& sel); // true: it was added
    void ClearSelection() { currently_selected.Clear(); }
    void AddToSelection(const std::shared_ptr<FaceDefinition>& face);
    void AddToSelection(const Vector3d& v1, const Vector3d& v2);
    void AddToSelection(const std::shared_ptr<GroupGeometry>& group);
    // As the model has the edge; nothing if it has none there.
    void AddToSelectionAlmost(const Vector3d& v1, const Vector3d& v2,
                              const Geometry::BVHAccess& access);
    // The desktop's: ids of faces and groups, and the ends of edges. What isn't there is left out.
    void SetSelection(const std::vector<int>& id_list,
                      const std::vector<Vector3d>& edge_list) override;
    // That of the headset's own engine.
    void SetSelection(const std::vector<std::shared_ptr<FaceDefinition>>& faces,
                      const std::vector<SymEdge>& edges,
                      const std::vector<std::shared_ptr<GroupDefinition>>& groups) override;
    // Both of the same kind, and next to each other.
    static bool SelectNear(const Pick& a, const Pick& b);
    // For masks: hidden edges can be picked only while they are drawn.
    static int IgnHiddenEdgeIfReallyHidden();

    // ── Points that were touched, the newest first ──
    std::vector<InputPointRef> input_points;
    void AddInputPoint(InputPointRef ip);
    void ClearInputPoints() { input_points.clear(); }

    // ── Picks ──
    static std::shared_ptr<SelectVertex> SelectArtificialVertex(const Vector3d& position);
    // Without a position: the face's middle. Under the read lock.
    static std::shared_ptr<SelectOnFace>
    TurnToSelection(const std::shared_ptr<FaceDefinition>& face,
                    std::optional<Vector3d> position = {});
    static std::shared_ptr<SelectOnFace> TurnToSelection(const std::shared_ptr<FaceGeometry>& fgeom,
                                                         std::optional<Vector3d> position = {});
    static std::shared_ptr<SelectAlongEdge>
    TurnToSelection(const Vector3d& edge_start, const Vector3d& edge_end, double fraction);
    // None while the group hasn't been built.
    static std::shared_ptr<SelectGroup>
    _TurnToSelection(const Geometry::ReadAccess& access,
                     const std::shared_ptr<GroupGeometry>& group, const Pick& item_select);
    // None also while the geometry is busy.
    static std::shared_ptr<SelectGroup>
    TryTurnToSelection(const std::shared_ptr<GroupGeometry>& group, const Pick& item_select);

    // ── The desktop link's questions ──
    bool IsEmpty() const override { return !HasSelection(); }
    RecordList PickMessages(const NativeTransform& nat) const override;
    engine::Ref<engine::Material> BlinkMaterial(int slot) const override;

private:
    bool ready = false;
    mutable int cache_last_selected_index = 0;
};
BOOST_DESCRIBE_STRUCT(Selection, (SelectionAssets), ())
