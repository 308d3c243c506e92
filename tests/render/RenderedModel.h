/*
 * Gives tests a whole drawing chain, from entity bytes through the geometry thread and the
 * renderer to pixels they can check. The constructor sets up light, target and camera, then calls
 * NewModel, which needs root, sun and default material to be ready. A test feeds entities with
 * Update, which waits until the thread is idle, aims with LookFrom, calls Draw and reads pixels
 * with At. At sees the picture of the last Draw only, so a later change needs another Draw to
 * show.
 */
#pragma once
// A model with its geometry thread and the real renderer, under one white sun and an even light
// from around, and a camera that looks at it.

#include "core/RunTest.h"
#include "engine/KeepPicture.h"
#include "engine/frame/Drive.h"
#include "engine/frame/Frame.h"
#include "engine/scene/Template.h"
#include "geometry/EntityStream.h"
#include "geometry/GeomBkgndThread.h"
#include "geometry/Geometry.h"
#include "geometry/IModelFeed.h"
#include "geometry/SourceMaterial.h"
#include "render/BigMeshes.h"
#include "render/DrawnModel.h"
#include "render/EdgesProfile.h"
#include "render/ZozeRevezu.h"

// Channels are widened from bytes to int, so Sum can reach 765 without wrapping. Sum leaves alpha
// out.
struct Pixel {
    int r, g, b, a;
    int Sum() const { return r + g + b; }
    bool operator==(const Pixel&) const = default;
    friend std::ostream& operator<<(std::ostream& out, Pixel p)
    {
        return out << "(" << p.r << ", " << p.g << ", " << p.b << ", " << p.a << ")";
    }
};

class RenderedModel : public RunTest {
protected:
    static constexpr int SIZE = 512;

    RenderedModel()
    {
        engine::GlobalProperties().Clear();
        engine::TheSurroundings() = {};
        engine::LightProbe probe;
        // Indices 0, 9 and 18 hold the constant term of each channel's nine coefficients, which
        // gives the same light whichever way a face looks.
        for (int channel = 0; channel < 3; ++channel)
            probe.values[channel * 9] = 0.6f;
        engine::TheSurroundings().probes = {probe};

        root = engine::SceneObject::Create("Root");
        sun = engine::SceneObject::Create("Sun", root->transform)->Add<engine::Light>();
        // Must come before NewModel, which hands the sun's direction to the renderer once. A test
        // that turns the sun later has to call SetLightDirection itself.
        sun->transform->SetRotation(engine::Euler({60, 20, 0}));
        target = engine::RenderTexture::Create(
            {.width = SIZE, .height = SIZE, .depth_bits = 24, .samples = 4, .srgb = true});
        camera = AddCamera("Camera");
        camera->object->tag = "MainCamera";

        default_material->is_default_material = true;
        default_material->SetHSMaterial(
            std::make_shared<HSMaterial>(engine::Color{1, 1, 1, 1}),
            std::make_shared<HSMaterial>(engine::Color{0.6431f, 0.698f, 0.7333f, 1}));
        NewModel();
    }
    ~RenderedModel() override
    {
        // Goes first because it still uses the renderer, which hangs below root.
        EndModel();
        engine::DestroyNow(root);
        engine::DestroyNow(target);
        engine::Frame::Step(0);
    }

    // Starts over with a fresh renderer and geometry under the same root. On the first call
    // geometry is still null, so EndModel returns at once.
    void NewModel()
    {
        EndModel();
        auto prefab = engine::Resource<engine::SceneObject>("Model/Renderer");
        renderer = engine::Instantiate(prefab, root->transform)->Get<ZozeRevezu>();
        engine::Frame::Step(0.01);
        renderer->SetLightDirection(sun->transform->Forward());
        geometry = Geometry::Create(renderer->Feed(), default_material);
        // Borrowed from geometry, so use it only between NewModel and EndModel.
        thread = geometry->bkgnd_thread.get();
        renderer->SetHighQuality(false);
        renderer->SetActiveEdgeStyle({});
    }
    void EndModel()
    {
        if (!geometry)
            return;
        // The thread stops first, then the geometry is disposed of and the work still queued is
        // run. The renderer goes last, because queued work may refer to it.
        thread->RShutdown();
        geometry->Dispose();
        geometry = nullptr;
        engine::inner::WaitUntilIdle(60);
        RunPosted();
        engine::DestroyNow(renderer->object);
    }

    engine::Ref<engine::Camera> AddCamera(const char* name)
    {
        auto made = engine::SceneObject::Create(name, root->transform)->Add<engine::Camera>();
        made->target = target;
        made->clear = engine::Clear::Color;
        made->background = {0.2f, 0.3f, 0.4f, 1};
        return made;
    }

    // Replaces definitions, and waits until all is with the renderer.
    void Update(const std::vector<std::pair<int, RawBytes>>& content,
                std::vector<std::shared_ptr<SourceMaterial>> materials = {})
    {
        std::vector<int> ids;
        for (auto& [id, raw] : content)
            ids.push_back(id);
        // The default goes in front, so a caller's first material is second in this list, while
        // the tests' entities call it 0 and leave -1 for the default.
        materials.insert(materials.begin(), default_material);
        thread->RStartUpdate(ids, std::vector<double>{}, GroupGeometry::Visibility::Alternate,
                             materials);
        for (auto& [id, raw] : content)
            thread->RSetEntities(id, raw, {}, 0, "", {});
        thread->RFlush(false);
        Settle();
    }
    // A failed ASSERT leaves only this function, so the test that called Update runs on with the
    // failure recorded.
    static void Settle() { ASSERT_TRUE(engine::inner::WaitUntilIdle(60)); }
    std::shared_ptr<SourceMaterial> Material(engine::Color color, unsigned flags = 0,
                                             std::shared_ptr<HSTexture> texture = {})
    {
        auto material = std::make_shared<SourceMaterial>();
        material->SetHSMaterial(std::make_shared<HSMaterial>(color, flags, std::move(texture)));
        return material;
    }
    AbstractGeometryList Leaves() const
    {
        AbstractGeometryList leaves;
        for (auto& leaf : *geometry->topggeom->RenderedGeometries())
            if (leaf)
                leaves.push_back(leaf);
        return leaves;
    }

    void LookFrom(engine::Vector3 position, engine::Vector3 rotation)
    {
        camera->transform->SetPosition(position);
        camera->transform->SetRotation(engine::Euler(rotation));
    }
    // One frame. With PICTURES set to a folder, the picture also goes there.
    void Draw(const std::string& name = {})
    {
        engine::Frame::Step(0.01);
        image = engine::ReadTexture(target, engine::Format::RGBA32);
        if (!name.empty())
            KeepPicture(image, name);
    }
    Pixel At(int x, int y) const // from the lower left corner
    {
        // Four bytes a pixel: At(256, 256) in a picture 512 wide starts at byte (256 * 512 + 256)
        // * 4 = 525312. Keep x below the width, since a larger one lands in a higher row; only the
        // end of the picture is checked.
        const uint8_t* p = &image.pixels.at((size_t(y) * image.width + x) * 4);
        return {p[0], p[1], p[2], p[3]};
    }

    std::shared_ptr<SourceMaterial> default_material = std::make_shared<SourceMaterial>();
    std::shared_ptr<Geometry> geometry;
    GeomBkgndThread* thread = nullptr;
    engine::Ref<engine::SceneObject> root;
    engine::Ref<engine::Light> sun;
    engine::Ref<engine::RenderTexture> target;
    engine::Ref<ZozeRevezu> renderer;
    engine::Ref<engine::Camera> camera;
    engine::Image image;
};
