#pragma once
// The model's renderer. It draws a few big meshes with shaders of our own, by command buffers that
// every camera runs. The geometry thread feeds it through Feed(); what has arrived is uploaded once
// a frame, before the first camera culls. There is one renderer for each model, made from a
// template below the model's root.
//
// Everything here belongs to the main thread, unless it says otherwise.

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/frame/Event.h"
#include "engine/gpu/Camera.h"
#include "geometry/EdgeStyle.h"

class BigMeshes;
class IModelFeed;
class LargeSketchPiece;

// Marks a camera that shows the model though it is disabled, and draws only when it is told to.
class IDrawsModel {
public:
    virtual ~IDrawsModel() = default;
};

class ZozeRevezu : public engine::Component {
public:
    // ── Set in the template ──
    engine::Ref<engine::Material> faceOpaqueMaterial, faceTransparentMaterial;
    engine::Ref<engine::Material> faceEarlyDepthMaterial;
    engine::Ref<engine::Material> edgeMaterial, hqEdgeMaterial, profileEdgeMaterial;
    engine::Ref<engine::Shader> shadowVSMDepthShader;
    engine::Ref<engine::ComputeProgram> hsComputeShader;
    engine::Color alternateStemColor, skippedContentFrameColor;
    engine::Ref<engine::SceneObject> meshCollidersPrefab;

    ZozeRevezu();
    ~ZozeRevezu() override;

    // After each frame's upload, before the first camera draws.
    engine::Event<ZozeRevezu&> actionAfterFirstPreCull;

    // What the geometry thread writes to. It lives on while somebody holds it.
    std::shared_ptr<IModelFeed> Feed();
    std::shared_ptr<BigMeshes> Meshes() const; // the same, face by face

    // ── Uploads ──
    void Flush();                    // any thread
    bool WaitingToFlush() const;     // any thread; a model is loaded when this turns false
    void MaterialsHaveBeenUpdated(); // any thread
    void EdgesProfilesHaveBeenUpdated();
    void InvalidateCmdbufs(); // something that isn't a mesh has changed in what is drawn

    // ── How it looks ──
    bool HighQuality() const;
    void SetHighQuality(bool on);
    EdgeStyle ActiveEdgeStyle() const;
    void SetActiveEdgeStyle(const EdgeStyle& style);
    float FastSSAO() const; // strength of the ambient occlusion; 0: off
    void SetFastSSAO(float strength);
    bool
    WriteMCameraDepthTexture0() const; // cameras also leave their depth in "MCameraDepthTexture0"
    void SetWriteMCameraDepthTexture0(bool on);
    float GetPseudoOpaqueAlpha() const;
    bool SetPseudoOpaqueAlpha(float alpha); // true: shadows must be computed anew

    // ── Light ──
    void SetLightDirection(engine::Vector3 direction); // the way that the sun shines, in the model
    void SetGlobalAmbientLight(float ambient, float contrast);
    void LightProbesUpdated();
    static void SetGlobalShadows(float fraction); // 0: none
    static engine::Ref<engine::Light>
    GetMainLight(); // none, with a line in the log, when there is no sun
    // Draws the depth of all that casts shadows, in the model's frame. Free when nothing changed.
    engine::Ref<engine::CommandBuffer> BuildShadowCommandBuffer();

    // ── Contents ──
    std::optional<engine::Bounds> TryGetLocalBounds() const; // none: nothing to see
    // What the geometry thread has prepared becomes colliders. False: some of it must be prepared
    // first.
    bool ApplyMeshColliderData();
    // Moves what has that animation number, 2 to 127; in the model's frame.
    void SetAnimationMatrix(int animation_number, const engine::Matrix4x4& matrix);
    static void SetEdgeColorByIndex(uint8_t index, engine::Color color); // any thread
    static void FixDashedEdgeScale(float model_scale);

    // One piece for each material of each mesh. The geometry thread must stand still meanwhile.
    void EnumLargeSketchPieces(const std::function<void(const LargeSketchPiece&)>& see);

    std::string DebugMeshInfo() const;
    std::vector<engine::Ref<engine::Mesh>> DebugAllMeshes() const;
    // 10: positions and indices of all faces; 11: also words and materials, mesh by mesh.
    void DebugDump(const std::string& file_name, int version) const;

    void OnStart() override;
    void OnDestroyed() override;

    struct State; // for the renderer's own sources and tests: DrawnModel.h
    State& Inside() const { return *state; }

private:
    std::unique_ptr<State> state;
};
BOOST_DESCRIBE_STRUCT(ZozeRevezu, (engine::Component),
                      (faceOpaqueMaterial, faceTransparentMaterial, faceEarlyDepthMaterial,
                       edgeMaterial, hqEdgeMaterial, profileEdgeMaterial, shadowVSMDepthShader,
                       hsComputeShader, alternateStemColor, skippedContentFrameColor,
                       meshCollidersPrefab))
