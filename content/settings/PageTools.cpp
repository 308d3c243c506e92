// What the tools of the settings pages show in the hand and in the model. Lengths are metres.

#include "content/OverlayIds.h"
#include "content/tools/drawing/Pointers.h"
#include "content/tools/transform/Looks.h"
#include "content/vrui/Solids.h"
#include "settings/T_PickSunDirection.h"

using namespace engine;

namespace {

// Its rays lie across the line along which the hand points, so whoever looks along it sees them.
void AddSun(SceneObject& root, bool rays_go_out)
{
    constexpr float BALL = 0.022f, INNER = 0.016f, OUTER = 0.034f;
    constexpr int RAYS = 8;
    AddPart(root.transform, "Part", Resource<Mesh>("Sphere"), "Pointers/Yellow", Vector3(0),
            Vector3(BALL));
    for (int i = 0; i < RAYS; ++i) {
        const Vector3 out = Euler({0, 0, 360.0f * float(i) / RAYS}) * Vector3(0, 1, 0);
        const Vector3 from = out * (rays_go_out ? INNER : OUTER),
                      to = out * (rays_go_out ? OUTER : INNER);
        arrows::AddStraight(root, "Pointers/Orange", from, to, 0.0022f,
                            {.radius = 0.0042f, .length = 0.009f});
    }
}

void AddCamera(SceneObject& root)
{
    auto cube = Resource<Mesh>("Cube");
    AddPart(root.transform, "Part", cube, "Pointers/Steel", {0, 0, -0.006f},
            {0.04f, 0.026f, 0.014f});
    AddPart(root.transform, "Part", cube, "Pointers/Steel", {-0.01f, 0.016f, -0.006f},
            {0.012f, 0.006f, 0.01f});
    Solids lens;
    lens.AddTurned({{0, 0}, {0.009f, 0}, {0.009f, 0}, {0.008f, 0.01f}, {0.008f, 0.01f}, {0, 0.01f}},
                   Placed(Vector3(0), {90, 0, 0}), 24);
    AddPart(root.transform, "Part", lens.Finish("Lens"), "Pointers/Black", Vector3(0), Vector3(1));
    // What it sees: a frame, and its corners joined to the lens.
    const std::vector<Vector3> frame{{-0.032f, -0.02f, 0.06f},
                                     {0.032f, -0.02f, 0.06f},
                                     {0.032f, 0.02f, 0.06f},
                                     {-0.032f, 0.02f, 0.06f}};
    const arrows::Head no_tip{.radius = 0.0008f, .length = 0.0001f};
    for (size_t i = 0; i < frame.size(); ++i) {
        arrows::AddStraight(root, "Pointers/Orange", frame[i], frame[(i + 1) % 4], 0.0016f, no_tip);
        arrows::AddStraight(root, "Pointers/Orange", {0, 0, 0.01f}, frame[i], 0.0016f, no_tip);
    }
}

} // namespace

POINTER("Settings/Sun Outgoing", OV_SUN_OUTGOING, AddSun(root, true))
POINTER("Settings/Sun Incoming", OV_SUN_INCOMING, AddSun(root, false))
POINTER("Settings/New Scene", OV_NEW_SCENE, AddCamera(root))

#define LINE(name, ...)                                                                            \
    ENGINE_MATERIAL(name, "OverlayLine", [](Material& m) { m.Set("_Color", Color __VA_ARGS__); })
LINE("Settings/Sunlight goes", {0.95f, 0.55f, 0.1f, 1})
LINE("Settings/Sunlight comes", {1, 0.85f, 0.05f, 1})
LINE("Settings/Sky rests", {0.45f, 0.45f, 0.55f, 1})
LINE("Settings/Sky turns", {0.1f, 0.5f, 0.95f, 1})
LINE("Settings/Ground", {1, 0.7f, 0.25f, 1}) // seen on any picture of a sky
LINE("Settings/Laser tags", {0.1f, 0.65f, 0.2f, 1})
LINE("Settings/Laser misses", {0.45f, 0.45f, 0.55f, 1})

#define BOX(name, ...)                                                                             \
    ENGINE_MATERIAL(name, "UnlitTransparent",                                                      \
                    [](Material& m) { m.Set("_Color", Color __VA_ARGS__); })
BOX("Settings/Would be tagged", {0.25f, 1, 0.25f, 0.3f})
BOX("Settings/Tagged", {0.09f, 0.41f, 0.78f, 0.45f})

ENGINE_TEMPLATE("SharedSun", [](SceneObject& root) { root.Add<SharedSun>(); })
