// The point cloud's object, and the tool that clears its points away. Lengths are metres.

#include "content/OverlayIds.h"
#include "content/tools/drawing/Pointers.h"
#include "content/tools/framework/ToolSigns.h"
#include "content/vrui/Solids.h"
#include "pointcloud/PointCloudIcon.h"
#include "pointcloud/PointCloudStarter.h"
#include "pointcloud/T_PointCloud.h"

using namespace engine;

namespace {

// Above the tip, which marks the corner. The sign is the same from all sides, since it follows the
// model's axes and not the hand.
constexpr float MIDDLE = 0.033f, HALF = 0.0075f;

void AddTip(SceneObject& root)
{
    constexpr float TIP = 0.007f;
    pointers::AddTurned(root, "Tip", {{0, 0}, {0.0022f, TIP}, {0.0022f, TIP}, {0, TIP}},
                        "Pointers/Black", Vector3(0));
    pointers::AddTurned(root, "Stem", {{0.0012f, TIP}, {0.0012f, MIDDLE - HALF}}, "Pointers/Steel",
                        Vector3(0));
}

void AddSign(SceneObject& root, Solids& solids, const char* material)
{
    auto sign = SceneObject::Create("Sign", root.transform);
    sign->transform->SetLocalPosition({0, MIDDLE, 0});
    sign->Add<MeshHolder>()->mesh = solids.Finish("Sign");
    sign->Add<MeshRenderer>()->materials = {Resource<Material>(material)};
}

// Eight dots, as the corners of a box.
void AddDots(SceneObject& root)
{
    constexpr float RADIUS = 0.0036f;
    constexpr int STEPS = 8;
    std::vector<Vector2> outline;
    for (int i = 0; i <= STEPS; ++i) {
        const float turn = glm::pi<float>() * float(i) / STEPS;
        outline.emplace_back(RADIUS * std::sin(turn), -RADIUS * std::cos(turn));
    }
    Solids solids;
    for (const float x : {-HALF, HALF})
        for (const float y : {-HALF, HALF})
            for (const float z : {-HALF, HALF})
                solids.AddTurned(outline, Placed({x, y, z}), 12);
    AddSign(root, solids, "Pointers/Orange");
}

// The box without them.
void AddFrame(SceneObject& root)
{
    constexpr float RADIUS = 0.0012f, LENGTH = HALF + RADIUS;
    Solids solids;
    for (const Vector3& angles : {Vector3(0), Vector3(90, 0, 0), Vector3(0, 0, 90)})
        for (const float a : {-HALF, HALF})
            for (const float b : {-HALF, HALF})
                solids.AddTurned({{0, -LENGTH},
                                  {RADIUS, -LENGTH},
                                  {RADIUS, -LENGTH},
                                  {RADIUS, LENGTH},
                                  {RADIUS, LENGTH},
                                  {0, LENGTH}},
                                 Placed(Euler(angles) * Vector3(a, 0, b), angles), 8);
    AddSign(root, solids, "Pointers/Signal");
}

} // namespace

POINTER("Point Cloud/Hide", OV_HIDE_POINTS, AddTip(root); AddDots(root))
POINTER("Point Cloud/Hiding", OV_HIDING_POINTS, AddTip(root); AddFrame(root))

ENGINE_MATERIAL("Point Cloud/Box", "SeeThroughBox",
                [](Material& m) { m.Set("_Color", Color{1, 0.45f, 0, 0.3f}); })
ENGINE_MATERIAL("Point Cloud/Ball", "Custom/PointShader",
                [](Material& m) { m.Set("_PointSize", 2.0f); })

ENGINE_TEMPLATE("Point Cloud/Icon", [](SceneObject& root) {
    root.transform->SetLocalPosition({-0.24f, 0.4f, 0}); // until the select tool gives it its place
    auto icon = root.Add<GrayTool>();
    icon->overlay_id = OV_POINT_CLOUD_ICON;
    icon->displayName = "Point Cloud";
    icon->toolName = "point cloud";
    icon->toolPrefab = Resource<O_Pointer>("Point Cloud/Hide");
    signs::AddTile(root.transform, signs::Kind::Select, "");

    // Flat, and half sunk into the tile, which hides the dots behind the empty parts.
    constexpr float DIAMETER = 0.042f, DEPTH = 0.3f;
    auto relief = SceneObject::Create("Relief", root.transform);
    relief->transform->SetLocalScale({DIAMETER, DIAMETER, DIAMETER * DEPTH});
    auto ball = SceneObject::Create("Ball", relief->transform);
    ball->transform->SetLocalRotation(Euler({-10, 10, 0}));
    ball->Add<MeshHolder>();
    ball->Add<MeshRenderer>()->materials = {Resource<Material>("Point Cloud/Ball")};
    ball->Add<PointCloudIcon>();

    auto tool = root.Add<T_PointCloud>();
    tool->pcldRemovePointer = Resource<O_Pointer>("Point Cloud/Hiding");
    tool->boundingBoxMaterial = Resource<Material>("Point Cloud/Box");
})

ENGINE_TEMPLATE("Point Cloud/Cloud", [](SceneObject& root) {
    auto config = root.Add<ComputeBufMeshConfiguration>();
    auto set = root.Add<DynamicPointCloudSet>();
    set->meshConfiguration = config;
    set->nodesGOsPerFrame = 5; // 30 new ones hold a frame up for 50 ms
    root.Add<PointCloudLoader>()->setController = set;
})

ENGINE_TEMPLATE("PointCloudStarter", [](SceneObject& root) {
    auto starter = root.Add<PointCloudStarter>();
    starter->modelPointCloudPrefab = Resource<SceneObject>("Point Cloud/Cloud");
    starter->pointCloudGrayPrefab = Resource<GrayTool>("Point Cloud/Icon");
})
ENGINE_FOLDER("pointcloud", {"PointCloudStarter"})
