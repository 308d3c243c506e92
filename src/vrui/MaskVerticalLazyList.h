#pragma once
// The viewport of a scroll view whose lines exist only while they are near what shows. Lists of a
// million lines cost no more than those on screen.
//
// Lengths are canvas units; y runs down from the top of the scrolled content. All changes of a
// frame lead to one update, just before the next camera draws.

#include <deque>

#include "engine/ui/Controls.h"

class MaskVerticalLazyList : public engine::Mask {
public:
    // Makes the line below the parent, at that height.
    using Builder = std::function<engine::Ref<engine::SceneObject>(
        engine::Ref<engine::RectTransform> parent, float ytop, float ybottom)>;

    // ── Set in the template ──
    float stayAlive = 1000;      // how far beyond the visible band a line survives
    float extraBlankSpace = 250; // below the last line
    float extraVisibleMargin = 25;

    // Lines follow each other: each begins where the last one ended, or below. Returns its index.
    int AddItem(float ytop, float ybottom, Builder builder);
    // Below the last one, as high as the sample: a copy of it, which `fill` completes whenever it
    // comes near. `T`: any component of the sample, mostly a ListLine (ListLine.h).
    template <class T>
    int AddLine(engine::Ref<T> sample, std::function<void(T&)> fill, float inset = 0)
    {
        return AddCopy(
            sample->object,
            [fill = std::move(fill)](engine::SceneObject& line) { fill(*line.Get<T>()); }, inset);
    }
    void AddGap(float height) { gap += height; } // between the last line and the next
    int ItemsCount() const { return int(items.size()); }
    void ClearItemsList();
    void RebuildItem(int item_index); // with the next update, if it exists now
    engine::Ref<engine::SceneObject> TryGetGameObject(int item_index) const; // none: not there now
    std::vector<std::pair<int, engine::Ref<engine::SceneObject>>>
    EnumCurrentlyRealizedGameObjects() const;
    void ScrollToBringItemIntoView(int item_index); // the shortest way
    // Keeps one line while it is dragged, wherever the list goes; none lets it go.
    void DontDestroy(engine::Ref<engine::SceneObject> go);
    void UpdateOnNextPreCull();

    void OnEnabled() override;
    void OnDisabled() override;
    void OnResized() override { UpdateOnNextPreCull(); }

private:
    struct Item {
        float ytop, ybottom;
        Builder builder;
    };
    int AddCopy(engine::Ref<engine::SceneObject> sample,
                std::function<void(engine::SceneObject&)> fill, float inset);
    void UpdateNow();
    void Realize(float band_top, float band_bottom);
    void LikelyDestroyGameObject(engine::Ref<engine::SceneObject> go);
    void UnrealizeAll();
    float Scrolled() const; // units of the content above the viewport

    std::vector<Item> items; // in order of ybottom
    float gap = 0;
    std::deque<engine::Ref<engine::SceneObject>> realized_items; // none: not built yet
    int first_realized_index = 0;
    engine::Ref<engine::ScrollView> sr; // while enabled
    uint64_t scroll_listener = 0;
    bool registered_on_pre_cull = false;
    engine::Ref<engine::SceneObject> dont_destroy_go;
    bool must_be_destroyed = false; // the kept one, once it is let go
};
BOOST_DESCRIBE_STRUCT(MaskVerticalLazyList, (engine::Mask),
                      (stayAlive, extraBlankSpace, extraVisibleMargin))
