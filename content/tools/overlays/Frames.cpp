// Frames round groups, which stand in the model; and the rulers of tools that turn things.

#include "content/OverlayIds.h"
#include "tools/overlays/CircularRuler.h"
#include "tools/overlays/StaticGroupFrames.h"

using namespace engine;

ENGINE_MATERIAL("Overlays/Group frame", "OverlayLine", [](Material& m) {
    m.Set("_Color", Color{0.35f, 0.45f, 0.6f, 1});
})
ENGINE_MATERIAL("Overlays/Component frame", "OverlayLine", [](Material& m) {
    m.Set("_Color", Color{0.5f, 0.3f, 0.65f, 1});
})

ENGINE_TEMPLATE("Model_Group Frames", [](SceneObject& root) {
    const char* materials[] = {"Overlays/Group frame", "Overlays/Component frame"};
    for (int kind : {0, 1}) {
        auto boxes = root.Add<O_InstancedBoxEdges>();
        boxes->overlay_id = OV_GROUP_FRAMES + kind;
        boxes->material = Resource<Material>(materials[kind]);
    }
    root.Add<StaticGroupFrames>();
})

ENGINE_FOLDER("tools/overlays", {"Model_Group Frames"})

// --- Rulers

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
