/*
 * Builds a small scene around the overlays and takes it down again, for tests and benchmarks that
 * derive from it. Draw() wraps one pass over the current list of overlays; Frame() then lets the
 * engine take a step and tells what that step cost. A pass must come before the frame that is to
 * show it.
 */
#pragma once
// An empty model at the world's origin, the looks that all tools share, and a camera with a picture
// of its own.

#include "content/tools/overlays/Assets.h"
#include "core/Offered.h"
#include "core/RunTest.h"
#include "engine/frame/Frame.h"
#include "engine/gpu/Camera.h"
#include "engine/scene/Template.h"
#include "model/Model.h"
#include "tools/overlays/OverlayDrawing.h"
#include "tools/overlays/SelectionAssets.h"

// Runs before main, when the program's globals are set up; && registers the asset before the
// folder that names it.
inline const bool LOOKS = engine::inner::AddAsset("SelectionAssets", +FillSelectionAssets) &&
                          engine::inner::AddFolder("looks", {"SelectionAssets"});

class OverlaysRun {
protected:
    using Mat = OverlayDrawing::Mat;

    OverlaysRun()
    {
        using namespace engine;
        root = SceneObject::Create("Root");
        model = SceneObject::Create("Model", root->transform)->Add<Model>();
        SceneLoader::Register(model);
        for (auto& asset : GetFolder("render").assets)
            SceneLoader::Register(asset);
        assets = GetFolder("looks").assets.at(0).As<SelectionAssets>();
        // Overlays find the looks through this offer, so it has to be made before anything is
        // drawn, and taken back while `assets` still exists.
        Offer<SelectionAssets>(&*assets);
        assets->ChangedTopLevelScale(1);
        target = RenderTexture::Create({.width = 1000, .height = 1000, .depth_bits = 24});
        camera = SceneObject::Create("Camera", root->transform)->Add<Camera>();
        camera->object->tag = "MainCamera";
        camera->target = target;
        camera->transform->SetPosition({50, 50, -100});
        camera->clear = Clear::Color;
        OverlayDrawing::SetOverlays(std::make_unique<OverlayList>("Editing"));
    }
    ~OverlaysRun()
    {
        // The overlays go first, while their scene and looks are still there. The picture goes
        // last, as the camera under `root` draws into it.
        OverlayDrawing::SetOverlays(nullptr);
        TakeBack<SelectionAssets>(&*assets);
        engine::DestroyNow(root);
        engine::DestroyNow(target);
    }

    // What a tool does each frame.
    template <class F>
    static void Draw(F draw)
    {
        OverlayDrawing::BeginDrawing();
        draw();
        OverlayDrawing::EndDrawing();
    }
    static engine::DrawCounters Frame()
    {
        // Throws away what was counted since the last call, so that the result holds this step
        // alone.
        engine::TakeDrawCounters();
        engine::Frame::Step(0.01);
        return engine::TakeDrawCounters();
    }
    static Mat Green() { return SelectionAssets::GetMaterial(SelectionAssets::ADD_COLOR); }

    engine::Ref<engine::SceneObject> root;
    engine::Ref<Model> model;
    engine::Ref<SelectionAssets> assets;
    engine::Ref<engine::RenderTexture> target;
    engine::Ref<engine::Camera> camera;
};
