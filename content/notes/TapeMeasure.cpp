// The tape measure: its case in the hand, the laser, and the guide while it is placed.

#include "content/OverlayIds.h"
#include "content/tools/drawing/Pointers.h"
#include "content/tools/framework/Toolbox.h"
#include "content/vrui/Solids.h"
#include "notes/T_TapeMeasure.h"

using namespace engine;
using namespace pointers;

namespace {

// The point of the tape lies at the hand's tip, the case above it.
void AddTape(SceneObject& root)
{
    auto cube = Resource<Mesh>("Cube");
    AddPart(root.transform, "Part", cube, "Pointers/Black", {0, 0.001f, 0},
            {0.0015f, 0.006f, 0.006f});
    AddPart(root.transform, "Part", cube, "Pointers/Yellow", {0.009f, 0.0035f, 0},
            {0.018f, 0.001f, 0.006f});
    AddPart(root.transform, "Part", cube, "Pointers/Orange", {0.026f, 0.01f, 0},
            {0.02f, 0.02f, 0.01f});
}
void AddBall(SceneObject& root, const char* material)
{
    AddPart(root.transform, "Part", Resource<Mesh>("Sphere"), material, Vector3(0),
            Vector3(0.014f));
}

} // namespace

POINTER("Tools/Tape Measure Pointer", OV_TAPE_MEASURE_TOOL, AddTape(root))
POINTER("Notes/Guide moving", OV_GUIDE_MOVING, AddBall(root, "Pointers/Yellow"))
POINTER("Notes/Guide removing", OV_GUIDE_REMOVING, AddBall(root, "Pointers/Signal"))

// Dark enough for white faces, and strong enough for dark ones.
ENGINE_MATERIAL("Notes/Laser hits", "OverlayLine",
                [](Material& m) { m.Set("_Color", Color{0.9f, 0.05f, 0.1f, 1}); })
ENGINE_MATERIAL("Notes/Laser misses", "OverlayLine",
                [](Material& m) { m.Set("_Color", Color{0.45f, 0.45f, 0.55f, 1}); })

static const bool TAPE_MEASURE = AddTool("Tape Measure", [](GrayTool& icon) {
    icon.toolPrefab = Resource<O_Pointer>("Tools/Tape Measure Pointer");
    auto tool = icon.object->Add<T_TapeMeasure>();
    tool->laserHitMat = Resource<Material>("Notes/Laser hits");
    tool->laserMissMat = Resource<Material>("Notes/Laser misses");
    tool->movingGuidePoint = Resource<O_Pointer>("Notes/Guide moving");
    tool->removingGuidePoint = Resource<O_Pointer>("Notes/Guide removing");
    tool->guideLineColor = {0.8f, 0.5f, 0, 1};
});
