// What always stands in the model: its axes, and frames round groups. And the rulers of tools that
// turn things.

#include "content/OverlayIds.h"
#include "tools/overlays/BuiltMeshes.h"
#include "tools/overlays/CircularRuler.h"
#include "tools/overlays/StaticGroupFrames.h"

using namespace engine;

// ── Axes ──

ENGINE_MATERIAL("Overlays/Red axis", "ModelAxis",
                [](Material& m) { m.Set("_Color", Color{0.85f, 0.1f, 0.1f, 1}); })
ENGINE_MATERIAL("Overlays/Green axis", "ModelAxis",
                [](Material& m) { m.Set("_Color", Color{0.1f, 0.6f, 0.1f, 1}); })
ENGINE_MATERIAL("Overlays/Blue axis", "ModelAxis",
                [](Material& m) { m.Set("_Color", Color{0.1f, 0.25f, 0.9f, 1}); })

// Turned by the model, in this order: the desktop's X, Y and Z, of which Z is up.
ENGINE_TEMPLATE("Model_Referential", [](SceneObject& root) {
    constexpr float LENGTH = 500; // of the model's metres: a town has room
    for (const char* color : {"Red", "Green", "Blue"}) {
        auto axis = SceneObject::Create(color, root.transform);
        axis->transform->SetLocalScale({1, 1, LENGTH});
        axis->Add<MeshHolder>();
        axis->Add<MeshRenderer>()->materials = {
            Resource<Material>("Overlays/" + std::string(color) + " axis")};
        axis->Add<ReferentialAxis>();
    }
})

// ── Frames ──

ENGINE_MATERIAL("Overlays/Group frame", "OverlayLine", [](Material& m) {
    m.Set("_Color", Color{0.95f, 0.4f, 0.4f, 1}); // that of a locked group is a darker red
})
ENGINE_MATERIAL("Overlays/Component frame", "OverlayLine",
                [](Material& m) { m.Set("_Color", Color{0.5f, 0.3f, 0.65f, 1}); })

ENGINE_TEMPLATE("Model_Group Frames", [](SceneObject& root) {
    const char* materials[] = {"Overlays/Group frame", "Overlays/Component frame"};
    for (int kind : {0, 1}) {
        auto boxes = root.Add<O_InstancedBoxEdges>();
        boxes->overlay_id = OV_GROUP_FRAMES + kind;
        boxes->material = Resource<Material>(materials[kind]);
    }
    root.Add<StaticGroupFrames>();
})

ENGINE_FOLDER("tools/overlays", {"Model_Group Frames", "Model_Referential"})

// ── Rulers ──

ENGINE_MATERIAL("Overlays/Ruler", "OverlayLine", [](Material&) {})

#define RULER(path, variant)                                                                       \
    ENGINE_TEMPLATE(path, [](SceneObject& root) {                                                  \
        root.Add<O_PointerWithMat>()->overlay_id = OV_RULER + variant;                             \
        root.Add<MeshHolder>();                                                                    \
        root.Add<MeshRenderer>()->materials = {Resource<Material>("Overlays/Ruler")};              \
        root.Add<CircularRuler>()->meshVariant = variant;                                          \
    })
RULER("Overlays/Ruler With Scale", 0)
RULER("Overlays/Ruler Circle", 1)
