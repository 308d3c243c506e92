// Points that are hidden and shown again by boxes, against a plain loop.

#include <algorithm>
#include <random>

#include "core/Offered.h"
#include "engine/KeepPicture.h"
#include "engine/frame/Frame.h"
#include "engine/scene/Template.h"
#include "model/Model.h"
#include "pointcloud/ComputeBufMeshConfiguration.h"
#include "pointcloud/PointCloudTest.h"
#include "tools/overlays/DrawMeshCamera.h"

using namespace engine;

namespace {

class ShownCloud : public RunTest {
protected:
    ShownCloud()
    {
        world = SceneObject::Create("World");
        SceneLoader::Register(SceneObject::Create("Model", world->transform)->Add<Model>());
        target = RenderTexture::Create({.width = 400, .height = 400, .depth_bits = 24});
        camera = SceneObject::Create("Camera", world->transform)->Add<Camera>();
        camera->object->tag = "MainCamera";
        camera->target = target;
        camera->clear = Clear::Color;
        cloud = SceneObject::Create("Cloud", world->transform);
        config = cloud->Add<ComputeBufMeshConfiguration>();
        config->pointRadius = 3;
        Frame::Step(0.01);
        EXPECT_EQ(config->pointRadius, 0) << "people get meshes";
    }
    ~ShownCloud() override
    {
        DestroyNow(world);
        DestroyNow(target);
    }

    Ref<SceneObject> Show(const Node& node)
    {
        auto display = config->CreateDisplayObject("r" + node.name, *node.points, node.boundingBox,
                                                   cloud->transform);
        displays.emplace_back(&node, display);
        return display;
    }
    static std::vector<bool> Visible(SceneObject& display, size_t count)
    {
        if (auto renderer = display.Get<CustomRenderer>())
            return renderer->ReadVisible();
        std::vector<bool> visible(count);
        if (auto renderer = display.Get<MeshRenderer>(); renderer && renderer->Enabled())
            for (const uint32_t i :
                 display.Get<BoundingBoxComponent>()->mesh->sub_meshes.at(0).indices)
                visible.at(i) = true;
        return visible;
    }
    void FinishUpdates() // some nodes each frame
    {
        for (size_t i = 0; i <= displays.size() / 32; ++i)
            Frame::Step(0.01);
    }

    Ref<SceneObject> world, cloud;
    Ref<RenderTexture> target;
    Ref<Camera> camera;
    Ref<ComputeBufMeshConfiguration> config;
    std::vector<std::pair<const Node*, Ref<SceneObject>>> displays;
};

class Boxes : public ShownCloud, public testing::WithParamInterface<float> { // the radius
};

std::shared_ptr<Node> MadeCloud(int points)
{
    auto reader = std::make_shared<FilesInMemory>(peers::MakeCloud(points));
    auto root = CloudLoader::LoadHierarchyOnly(
        std::make_shared<PointCloudMetaData>(CloudLoader::LoadMetaData(reader, false)));
    ForEachNode(*root, CloudLoader::LoadPointsForNode);
    return root;
}

struct Rule { // as one would say it
    std::vector<std::pair<NotAlignedBounds, bool>> boxes;
    bool visible_elsewhere = true;

    // None: so near to a face of a box that rounding decides.
    std::optional<bool> Shows(Vector3d point) const
    {
        constexpr double ROUNDED = 1e-4;
        for (size_t i = boxes.size(); i-- > 0;) {
            const auto& [box, visible] = boxes[i];
            const Vector3d q = point - Vector3d(box.center), x(box.dx), y(box.dy), z(box.dz);
            double farthest = 0; // 1: on a face
            for (const auto& [across, u, v] : {std::tuple(x, y, z), {y, z, x}, {z, x, y}}) {
                const Vector3d normal = Vector3d::Cross(u, v);
                farthest = std::max(
                    farthest, std::abs(Vector3d::Dot(q, normal) / Vector3d::Dot(across, normal)));
            }
            if (std::abs(farthest - 1) < ROUNDED)
                return std::nullopt;
            if (farthest < 1)
                return visible;
        }
        return visible_elsewhere;
    }
};

NotAlignedBounds RandomBox(std::mt19937& random, const BoundingBox& within)
{
    auto between = [&](double low, double high) {
        return low + (high - low) * double(random()) / double(std::mt19937::max());
    };
    const Quaternion turn = Euler({between(0, 360), between(0, 360), between(0, 360)});
    auto axis = [&](Vector3 along) { return turn * along * float(between(0.5, 8)); };
    return {{between(within.lx, within.ux), between(within.ly, within.uy),
             between(within.lz, within.uz)},
            axis({1, 0, 0}),
            axis({0, 1, 0}),
            axis({0, 0, 1})};
}

} // namespace

INSTANTIATE_TEST_SUITE_P(MeshesAndBuffers, Boxes, testing::Values(0.0f, 3.0f));

TEST_P(Boxes, HideExactlyWhatTheyContain)
{
    constexpr int BOXES = 300;
    const int POINTS = GetParam() > 0 ? 30'000 : 300'000; // kernels are slow without a GPU
    config->pointRadius = GetParam();
    auto root = MadeCloud(POINTS);
    std::vector<const Node*> later;
    int number = 0;
    ForEachNode(*root, [&](Node& node) {
        if (number++ % 5 == 4)
            later.push_back(&node);
        else
            Show(node);
    });

    std::mt19937 random;
    Rule rule;
    for (int i = 0; i < BOXES; ++i) {
        const NotAlignedBounds box = RandomBox(random, root->metaData->tightBoundingBox);
        config->HidePointsInBounds(box);
        rule.boxes.emplace_back(box, false);
        if (i % 7 == 3) {
            config->InvertAllPoints();
            for (auto& [old, visible] : rule.boxes)
                visible = !visible;
            rule.visible_elsewhere = !rule.visible_elsewhere;
        }
    }
    for (const Node* node : later)
        Show(*node);
    FinishUpdates();

    int wrong = 0, undecided = 0, hidden = 0, all = 0;
    for (const auto& [node, display] : displays) {
        const auto& vertices = node->points->verticesToStore;
        const std::vector<bool> visible = Visible(*display, vertices.size());
        ASSERT_EQ(visible.size(), vertices.size());
        for (size_t i = 0; i < vertices.size(); ++i) {
            const auto expected = rule.Shows(Vector3d(vertices[i]) + node->boundingBox.Min());
            ++all;
            undecided += !expected;
            wrong += expected && *expected != visible[i];
            hidden += !visible[i];
        }
    }
    EXPECT_EQ(all, POINTS);
    EXPECT_EQ(wrong, 0);
    EXPECT_LT(undecided, POINTS / 100);
    EXPECT_GT(hidden, POINTS / 10);
    EXPECT_LT(hidden, POINTS * 9 / 10);

    config->ShowAllPoints();
    FinishUpdates();
    for (const auto& [node, display] : displays)
        EXPECT_FALSE(std::ranges::count(Visible(*display, size_t(node->pointCount)), false));
}

TEST_P(Boxes, PointsOfADroppedBoxComeBack)
{
    config->pointRadius = GetParam();
    Node node("", DataOf(nullptr), {0, 0, 0, 8, 8, 8});
    NodePoints points = Points(2);
    points.verticesToStore = {{1, 1, 1}, {5, 5, 5}};
    node.SetPoints(std::move(points));
    auto display = Show(node);
    auto hide = [&](Vector3 at, float half) {
        config->HidePointsInBounds({at, {half, 0, 0}, {0, half, 0}, {0, 0, half}});
        FinishUpdates();
    };
    hide({5, 5, 5}, 0);
    EXPECT_THAT(Visible(*display, 2), testing::ElementsAre(true, true)) << "it has no volume";
    hide({1, 1, 1}, 0.1f);
    EXPECT_THAT(Visible(*display, 2), testing::ElementsAre(false, true));
    for (size_t i = 1; i < ShowInsns::ARRAY_MAX; ++i)
        config->HidePointsInBounds(
            {{20 + float(i), 0, 0}, {0.1f, 0, 0}, {0, 0.1f, 0}, {0, 0, 0.1f}});
    FinishUpdates();
    EXPECT_THAT(Visible(*display, 2), testing::ElementsAre(false, true));
    hide({5, 5, 5}, 0.1f);
    EXPECT_THAT(Visible(*display, 2), testing::ElementsAre(true, false));
}

TEST_F(ShownCloud, BothKindsOfNodesLookTheSame)
{
    auto root = MadeCloud(100'000);
    camera->transform->SetPosition({0, 2, -25});
    camera->object->Add<DrawMeshCamera>();
    std::vector<Image> pictures;
    const int all_texels = Gpu().max_buffer_texels;
    for (auto [name, radius, texels] : {std::tuple("meshes", 0.0f, all_texels),
                                        {"buffers", 3.0f, all_texels},
                                        {"parts of buffers", 3.0f, 256}}) {
        config->pointRadius = radius;
        Gpu().max_buffer_texels = texels;
        ForEachNode(*root, [&](Node& node) { Show(node); });
        config->HidePointsInBounds({{0, 3, 0}, {4, 0, 0}, {0, 4, 0}, {0, 0, 40}});
        FinishUpdates();
        pictures.push_back(ReadTexture(target, Format::RGBA32));
        KeepPicture(pictures.back(), name);
        for (const auto& [node, display] : displays)
            config->RemoveDisplayObject(display);
        displays.clear();
        Frame::Step(0.01);
    }
    Gpu().max_buffer_texels = all_texels;
    EXPECT_TRUE(pictures[2].pixels == pictures[1].pixels);
    int different = 0, drawn = 0;
    for (size_t i = 0; i < pictures[0].pixels.size(); i += 4) {
        const uint8_t *a = &pictures[0].pixels[i], *b = &pictures[1].pixels[i];
        different += std::abs(a[0] - b[0]) + std::abs(a[1] - b[1]) + std::abs(a[2] - b[2]) > 6;
        drawn += a[0] + a[1] + a[2] > 0;
    }
    const int all = target->Width() * target->Height();
    EXPECT_GT(drawn, all / 5);
    EXPECT_LT(different, all / 100);
}
