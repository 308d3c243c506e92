#include "vrui/MaskVerticalLazyList.h"

using namespace engine;

ENGINE_COMPONENT(MaskVerticalLazyList)

int MaskVerticalLazyList::AddItem(float ytop, float ybottom, Builder builder)
{
    items.push_back({ytop, ybottom, std::move(builder)});
    UpdateOnNextPreCull();
    return int(items.size()) - 1;
}

int MaskVerticalLazyList::AddCopy(Ref<SceneObject> sample, std::function<void(SceneObject&)> fill,
                                  float inset)
{
    const float ytop = (items.empty() ? 0 : items.back().ybottom) + std::exchange(gap, 0);
    const float height = sample->transform.As<RectTransform>()->Area().height;
    return AddItem(ytop, ytop + height,
                   [sample, fill = std::move(fill), inset](Ref<RectTransform> parent, float ytop,
                                                           float ybottom) {
                       auto line = Instantiate(sample, parent);
                       auto place = line->transform.As<RectTransform>();
                       place->SetAnchors({0, 1}, {1, 1});
                       place->SetOffsets({inset, -ybottom}, {0, -ytop});
                       fill(*line);
                       line->SetActive(true);
                       return line;
                   });
}

void MaskVerticalLazyList::ClearItemsList()
{
    gap = 0;
    if (items.empty())
        return;
    UnrealizeAll();
    items.clear();
}

void MaskVerticalLazyList::RebuildItem(int item_index)
{
    const int slot = item_index - first_realized_index;
    if (slot >= 0 && slot < int(realized_items.size()))
        LikelyDestroyGameObject(std::exchange(realized_items[size_t(slot)], {}));
    UpdateOnNextPreCull();
}

Ref<SceneObject> MaskVerticalLazyList::TryGetGameObject(int item_index) const
{
    const int slot = item_index - first_realized_index;
    if (slot < 0 || slot >= int(realized_items.size()) || !realized_items[size_t(slot)])
        return {};
    return realized_items[size_t(slot)];
}

std::vector<std::pair<int, Ref<SceneObject>>>
MaskVerticalLazyList::EnumCurrentlyRealizedGameObjects() const
{
    std::vector<std::pair<int, Ref<SceneObject>>> all;
    for (size_t i = 0; i < realized_items.size(); ++i)
        if (realized_items[i])
            all.emplace_back(first_realized_index + int(i), realized_items[i]);
    return all;
}

float MaskVerticalLazyList::Scrolled() const
{
    return sr->content->OffsetMax().y;
}

void MaskVerticalLazyList::ScrollToBringItemIntoView(int item_index)
{
    if (item_index < 0 || item_index >= ItemsCount() || !sr)
        return;
    const Item& item = items[size_t(item_index)];
    const float top = Scrolled();
    const float bottom = std::max(top + transform.As<RectTransform>()->Area().height, 1.0f);
    float way = 0;
    if (top > item.ytop)
        way = item.ytop - top;
    else if (item.ybottom > bottom)
        way = item.ybottom - bottom;
    if (way == 0)
        return;
    sr->content->SetLocalPosition(sr->content->LocalPosition() + Vector3(0, way, 0));
    UpdateOnNextPreCull();
}

void MaskVerticalLazyList::DontDestroy(Ref<SceneObject> go)
{
    if (std::exchange(must_be_destroyed, false))
        Destroy(dont_destroy_go);
    dont_destroy_go = go;
}

void MaskVerticalLazyList::LikelyDestroyGameObject(Ref<SceneObject> go)
{
    if (go && go == dont_destroy_go)
        must_be_destroyed = true;
    else
        Destroy(go);
}

void MaskVerticalLazyList::UnrealizeAll()
{
    for (auto& go : realized_items)
        LikelyDestroyGameObject(go);
    realized_items.clear();
}

void MaskVerticalLazyList::OnEnabled()
{
    auto above = object->Above<ScrollView>();
    sr = above.empty() ? Ref<ScrollView>() : above[0];
    if (sr)
        scroll_listener = sr->on_changed.Add([list = Ref(this)](Vector2) {
            if (list)
                list->UpdateOnNextPreCull();
        });
    UpdateOnNextPreCull();
}

void MaskVerticalLazyList::OnDisabled()
{
    if (sr)
        sr->on_changed.Remove(scroll_listener);
    sr = nullptr;
    UnrealizeAll();
}

void MaskVerticalLazyList::UpdateOnNextPreCull()
{
    if (std::exchange(registered_on_pre_cull, true))
        return;
    auto token = std::make_shared<uint64_t>();
    *token = Camera::before_cull.Add([list = Ref(this), token](Camera&) {
        Camera::before_cull.Remove(*token);
        if (!list)
            return;
        list->registered_on_pre_cull = false;
        if (list->sr)
            list->UpdateNow();
    });
}

void MaskVerticalLazyList::UpdateNow()
{
    constexpr float TOLERANCE = 5;
    const float wanted = (items.empty() ? 0 : items.back().ybottom) + extraBlankSpace;
    if (std::abs(sr->content->Area().height - wanted) > TOLERANCE)
        sr->content->SetSize(1, wanted);
    if (items.empty())
        return;
    const float top = Scrolled(), height = transform.As<RectTransform>()->Area().height;
    Realize(top - extraVisibleMargin, std::max(top + height, 1.0f) + extraVisibleMargin);
    for (size_t i = 0; i < realized_items.size(); ++i) {
        if (realized_items[i])
            continue;
        const size_t index = size_t(first_realized_index) + i;
        Guarded([&] {
            // A builder may change the list in which it stands.
            const Builder builder = items.at(index).builder;
            auto made = builder(sr->content, items.at(index).ytop, items.at(index).ybottom);
            if (i < realized_items.size())
                realized_items[i] = made;
        });
    }
}

// Makes room for the lines that the band touches, and lets go of those far from it.
void MaskVerticalLazyList::Realize(float band_top, float band_bottom)
{
    auto last = [&] { return size_t(first_realized_index) + realized_items.size() - 1; };
    if (!realized_items.empty() && band_top >= items[size_t(first_realized_index)].ytop &&
        band_bottom <= items[last()].ybottom)
        return;
    while (!realized_items.empty() &&
           items[size_t(first_realized_index)].ybottom < band_top - stayAlive) {
        LikelyDestroyGameObject(realized_items.front());
        realized_items.pop_front();
        ++first_realized_index;
    }
    while (!realized_items.empty() && items[last()].ytop > band_bottom + stayAlive) {
        LikelyDestroyGameObject(realized_items.back());
        realized_items.pop_back();
    }
    if (realized_items.empty()) {
        auto first = std::lower_bound(items.begin(), items.end(), band_top,
                                      [](const Item& item, float y) { return item.ybottom < y; });
        if (first == items.end())
            return;
        first_realized_index = int(first - items.begin());
        realized_items.emplace_back();
    } else {
        while (first_realized_index > 0 &&
               items[size_t(first_realized_index) - 1].ybottom >= band_top) {
            realized_items.emplace_front();
            --first_realized_index;
        }
    }
    while (last() + 1 < items.size() && items[last() + 1].ytop <= band_bottom)
        realized_items.emplace_back();
}
