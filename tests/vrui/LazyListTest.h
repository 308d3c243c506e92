/*
 * Builds a 400 by 600 scroll view around a lazy list, with a camera that serves to trigger the
 * list's update. Tests add lines, scroll and draw; the builder given for each line counts its
 * calls, so they can see what was really built.
 */
#pragma once
// A scroll view with a list whose lines are counted.

#include "engine/ui/Controls.h"
#include "vrui/MaskVerticalLazyList.h"

struct LazyListRig {
    engine::Ref<engine::SceneObject> root;
    engine::Ref<MaskVerticalLazyList> list;
    engine::Ref<engine::RectTransform> content;
    engine::Ref<engine::Camera> camera;
    int builds = 0;
    float bottom = 0;

    LazyListRig()
    {
        using namespace engine;
        root = RectTransform::Create("View", {});
        root->Add<Canvas>();
        auto view = root->Add<ScrollView>();
        root->transform.As<RectTransform>()->SetOffsets({-200, -300}, {200, 300});
        auto port = RectTransform::Create("Viewport", root->transform);
        view->viewport = port->transform.As<RectTransform>();
        view->viewport->SetAnchors({0, 0}, {1, 1});
        view->viewport->SetOffsets({0, 0}, {0, 0});
        // Anchored and pivoted at its upper edge, so the offset of that edge is the distance
        // scrolled and lines are measured downwards from it.
        content = RectTransform::Create("Content", port->transform)->transform.As<RectTransform>();
        content->SetAnchors({0, 1}, {1, 1});
        content->SetPivot({0.5f, 1});
        content->SetOffsets({0, -100}, {0, 0});
        view->content = content;
        list = port->Add<MaskVerticalLazyList>();
        camera = SceneObject::Create("Eye", root->transform)->Add<Camera>();
        // Disabled, so that it renders just when Draw asks. With an empty culling mask and a
        // target of 4 by 4 pixels, little more than the update is left.
        camera->SetEnabled(false);
        camera->culling_mask = 0;
        camera->target = RenderTexture::Create({.width = 4, .height = 4});
    }
    ~LazyListRig()
    {
        // The target is reached through the camera, which goes with the root, so it has to be
        // destroyed first.
        engine::DestroyNow(camera->target);
        engine::DestroyNow(root);
    }
    void SetHeight(float height)
    {
        root->transform.As<engine::RectTransform>()->SetSize(1, height);
    }
    void AddLines(int count, float height)
    {
        using namespace engine;
        // The running position survives the call, so further lines continue below the earlier
        // ones. Items added to the list directly don't move it.
        for (int i = 0; i < count; ++i, bottom += height)
            list->AddItem(bottom, bottom + height, [this](Ref<RectTransform> parent, float, float) {
                ++builds;
                return RectTransform::Create("Line", parent);
            });
    }
    float Scrolled() const { return content->OffsetMax().y; }
    void ScrollTo(float units)
    {
        // Moves by the difference: from 500 to 1500 the content rises by 1000.
        content->SetLocalPosition(content->LocalPosition() +
                                  engine::Vector3(0, units - Scrolled(), 0));
        list->UpdateOnNextPreCull();
        Draw();
    }
    void Draw() { camera->Render(); }
};
