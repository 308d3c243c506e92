// The teleport tool: its icon, what it shows at the hand, and the pictures of its menu.

#include <sstream>

#include "content/OverlayIds.h"
#include "content/navigation/HallSign.h"
#include "content/tools/framework/ToolSigns.h"
#include "content/tools/framework/Toolbox.h"
#include "content/vrui/Solids.h"
#include "engine/scene/Template.h"
#include "navigation/T_Teleport.h"

using namespace engine;

// ── At the hand ──

ENGINE_MATERIAL("Navigation/Ring", "UnlitTransparent",
                [](Material& m) { m.Set("_Color", Color{0.06f, 0.6f, 0.85f, 0.75f}); })
ENGINE_TEMPLATE("Navigation/Teleport Ring", [](SceneObject& root) {
    root.Add<O_Pointer>()->overlay_id = OV_TELEPORT_RING;
    auto ring = SceneObject::Create("Ring", root.transform);
    Solids solids;
    solids.AddRing(0.019f, 0.0022f, Placed(Vector3(0), {90, 0, 0}));
    ring->Add<MeshHolder>()->mesh = solids.Finish("Teleport ring");
    ring->Add<MeshRenderer>()->materials = {Resource<Material>("Navigation/Ring")};
})

// An open hand, ready to close: it points ahead, its palm is down.
ENGINE_TEMPLATE("Navigation/Open Hand", [](SceneObject& root) {
    root.Add<O_Pointer>()->overlay_id = OV_OPEN_HAND;
    // Each part is the same sphere, stretched by its scale and then turned about the upright axis.
    // The lambda holds root by reference, which is fine as it is used only within this template.
    auto add = [&](const char* name, Vector3 at, Vector3 size, float yaw = 0) {
        auto part = SceneObject::Create(name, root.transform);
        part->transform->SetLocalPosition(at);
        part->transform->SetLocalScale(size);
        part->transform->SetLocalRotation(Euler({0, yaw, 0}));
        part->Add<MeshHolder>()->mesh = Resource<Mesh>("Sphere");
        part->Add<MeshRenderer>()->materials = {Resource<Material>("Pointers/Green")};
    };
    add("Palm", {0, 0, -0.004f}, {0.022f, 0.007f, 0.024f});
    constexpr std::array<float, 4> LENGTHS{0.02f, 0.024f, 0.023f, 0.018f};
    for (int i = 0; i < 4; i++) {
        // Runs through -1.5, -0.5, 0.5 and 1.5, so the fingers lie evenly about the middle, from
        // -9.9 to 9.9 millimetres. The same number times 9 turns them from -13.5 to 13.5 degrees,
        // which spreads them like a fan.
        const float side = float(i) - 1.5f;
        add("Finger", {side * 0.0066f, 0, 0.016f}, {0.0052f, 0.0052f, LENGTHS[size_t(i)]},
            side * 9);
    }
    // On the side of the first finger and turned away from it, which makes this a right hand.
    add("Thumb", {-0.0155f, 0, 0.001f}, {0.0055f, 0.0055f, 0.018f}, -48);
})

// ── The tool ──

ENGINE_TEMPLATE("Navigation/Settings", [](SceneObject& root) {
    std::ostringstream gear;
    // Numbers need a point for their decimals whatever the language of the system; another locale
    // could write a comma and spoil the commands.
    gear.imbue(std::locale::classic());
    gear << "d 12 12 6.6";
    for (int tooth = 0; tooth < 8; tooth++) {
        // Eight teeth, 45 degrees apart, each a line from radius 5 to radius 8.4 round 12 12. The
        // first goes from 17 12 to 20.4 12. They begin inside the 6.6 of the body, so that no gap
        // shows between the two.
        const double turn = tooth * M_PI / 4, x = std::cos(turn), y = std::sin(turn);
        gear << "; l " << 12 + 5 * x << ' ' << 12 + 5 * y << ' ' << 12 + 8.4 * x << ' '
             << 12 + 8.4 * y;
    }
    gear << "; D 12 12 2.9";
    signs::FillCommand(root, gear.str(), "Settings", "settings", OV_TELEPORT_SETTINGS);
})

static const bool TELEPORT = AddTool("Teleport", [](GrayTool& icon) {
    // One grey for all pictures of the menu, so that they look like a set.
    auto picture = [](const char* parts) {
        return signs::Picture(parts, {0.42f, 0.47f, 0.55f, 1});
    };
    // This has to come first: the tool takes its ring from the icon below, so both show the same
    // one.
    icon.toolPrefab = Resource<O_Pointer>("Navigation/Teleport Ring");
    auto tool = icon.object->Add<T_Teleport>();
    tool->teleportRingPrefab = icon.toolPrefab;
    tool->interactClosePointer = Resource<O_Pointer>("Navigation/Open Hand");
    tool->configurationPrefab = Resource<GrayTool>("Navigation/Settings");
    tool->backToWarehouseSprite = picture(HALL_SIGN);
    tool->undoViewSprite = picture("a 12.5 11 6.5 -150 110; f 3 16.8 11.2 21.5 11.2 12.4");
    tool->lookLeftSprite = picture("a 12 6 9.5 35 125; f 1.5 8.2 9 10 5 17; d 12 5.5 3");
    // The left picture mirrored about x = 12: each x becomes 24 - x, so 1.5 turns into 22.5, and
    // the arc from 35 to 125 becomes 180 - 125 = 55 to 180 - 35 = 145. Change both together.
    tool->lookRightSprite = picture("a 12 6 9.5 55 145; f 22.5 8.2 15 10 19 17; d 12 5.5 3");
    tool->rallySprite = // one in the middle, to whom the others come
        picture("d 12 12 3.4; l 2.5 21.5 6.5 17.5; l 21.5 21.5 17.5 17.5; l 2.5 2.5 6.5 6.5; "
                "l 21.5 2.5 17.5 6.5; f 8.8 15.2 8.3 19 5 15.7; f 15.2 15.2 15.7 19 19 15.7; "
                "f 8.8 8.8 8.3 5 5 8.3; f 15.2 8.8 15.7 5 19 8.3");
    // The second arc and arrow are the first turned by half a circle about 12 12: the corner 1.2
    // 13.5 becomes 22.8 10.5.
    tool->rallyAutoSprite = // the same, again and again
        picture("d 12 12 3.2; a 12 12 8 20 160; a 12 12 8 200 340; f 1.2 13.5 8 13.5 4.6 8.5; "
                "f 22.8 10.5 16 10.5 19.4 15.5");
});
