#include <fstream>

#include <gtest/gtest.h>

#include "engine/frame/Frame.h"
#include "engine/scene/Template.h"
#include "render/BigMeshes.h"
#include "render/ZozeRevezu.h"

using namespace engine;

namespace {

struct Pixel {
    int r, g, b;
    int Sum() const { return r + g + b; }
};

// A renderer under one white sun and an even light from around, and a camera that looks at it.
class ModelPicture : public testing::Test {
protected:
    ModelPicture()
    {
        GlobalProperties().Clear();
        TheSurroundings() = {};
        LightProbe probe;
        for (int channel = 0; channel < 3; ++channel)
            probe.values[channel * 9] = 0.6f;
        TheSurroundings().probes = {probe};
        auto sun = SceneObject::Create("Sun", root->transform)->Add<Light>();
        sun->transform->SetRotation(Euler({60, 20, 0}));
        renderer = Instantiate(Resource<SceneObject>("Model/Renderer"), root->transform)
                       ->Get<ZozeRevezu>();
        camera = SceneObject::Create("Camera", root->transform)->Add<Camera>();
        camera->object->tag = "MainCamera";
        camera->target = target;
        camera->clear = Clear::Color;
        camera->background = {0.2f, 0.3f, 0.4f, 1};
        Frame::Step(0.01);
        renderer->SetLightDirection(sun->transform->Forward());
    }
    ~ModelPicture() override
    {
        DestroyNow(root);
        DestroyNow(target);
        Frame::Step(0);
    }

    void LookFrom(Vector3 position, Vector3 rotation)
    {
        camera->transform->SetPosition(position);
        camera->transform->SetRotation(Euler(rotation));
    }
    void Draw(const char* file = nullptr)
    {
        Frame::Step(0.01);
        image = ReadTexture(target, Format::RGBA32);
        if (const char* folder = std::getenv("PICTURES"); folder && file) {
            auto png = EncodePng(image);
            std::ofstream(std::string(folder) + "/" + file, std::ios::binary)
                .write(reinterpret_cast<const char*>(png.data()), png.size());
        }
    }
    Pixel At(int x, int y) const
    {
        const std::uint8_t* p = &image.pixels.at((std::size_t(y) * image.width + x) * 4);
        return {p[0], p[1], p[2]};
    }

    void AddSquare(Vector3 corner = Vector3(0))
    {
        static const int TRIANGLES[] = {0, 1, 2, 0, 2, 3};
        static const VisibleEdge EDGES[] = {{0, 1, EdgeColor::Black},
                                            {1, 2, EdgeColor::Black},
                                            {2, 3, EdgeColor::Black},
                                            {3, 0, EdgeColor::Black}};
        auto meshes = renderer->Meshes();
        meshes->Th_StartAddFace({0, 1, 0}, front, back, 0, 3);
        for (Vector3 p : {Vector3(0, 0, 0), Vector3(1, 0, 0), Vector3(1, 0, 1), Vector3(0, 0, 1)})
            meshes->Th_AddVertex(corner + p, {0, 1, 0});
        meshes->Th_AddTriangulation(TRIANGLES, false, EDGES);
        meshes->Th_AddTextureCoord({}, {});
        meshes->Th_FaceComplete();
        meshes->Th_Flush();
    }

    std::shared_ptr<HSMaterial> front = std::make_shared<HSMaterial>(Color{1, 1, 1, 1});
    std::shared_ptr<HSMaterial> back =
        std::make_shared<HSMaterial>(Color{0.6431f, 0.698f, 0.7333f, 1});
    Ref<SceneObject> root = SceneObject::Create("Root");
    Ref<RenderTexture> target = RenderTexture::Create(
        {.width = 512, .height = 512, .depth_bits = 24, .samples = 4, .srgb = true});
    Ref<ZozeRevezu> renderer;
    Ref<Camera> camera;
    Image image;
};

TEST_F(ModelPicture, ShowsTheSquareWithADarkOutline)
{
    AddSquare();
    for (bool high_quality : {false, true})
        for (unsigned opts : {EdgeStyle::DrawEdgesOnFaces, EdgeStyle::DrawHQEdges}) {
            SCOPED_TRACE(testing::Message()
                         << "high quality " << high_quality << ", edges " << opts);
            renderer->SetHighQuality(high_quality);
            renderer->SetActiveEdgeStyle({.opts = opts});
            LookFrom({0.5f, 2, 0.5f}, {90, 0, 0});
            std::string name = "square-" + std::to_string(high_quality) + std::to_string(opts);
            Draw((name + ".png").c_str());
            Pixel light = At(256, 200);
            EXPECT_GT(light.Sum(), 450);
            EXPECT_NEAR(light.b, light.r, 4);
            for (int i = 150; i <= 362; ++i)
                for (int y : {i, 511 - i})
                    EXPECT_NEAR(At(i, y).Sum(), light.Sum(), 12) << i << " " << y;
            auto darkest = [&](int from, bool across) {
                int sum = 765;
                for (int i = from; i < from + 3; ++i)
                    sum = std::min(sum, (across ? At(i, 256) : At(256, i)).Sum());
                return sum;
            };
            for (bool across : {false, true})
                for (int from : {144, 365})
                    EXPECT_LT(darkest(from, across), light.Sum() / 2);
            EXPECT_NEAR(At(143, 256).b, 102, 2);
            EXPECT_NEAR(At(369, 256).b, 102, 2);

            LookFrom({0.5f, -2, 0.5f}, {-90, 0, 0});
            Draw((name + "-below.png").c_str());
            Pixel below = At(256, 200);
            EXPECT_GE(float(below.b) / below.r, 1.1f * light.b / light.r);
        }
}

} // namespace
