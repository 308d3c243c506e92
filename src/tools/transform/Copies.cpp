#include "tools/transform/Copies.h"

#include "engine/platform/Numbers.h"

using namespace engine;

void Copies::ForEach(FunctionRef<void(size_t copy, const Matrix4x4d& place)> see) const
{
    Matrix4x4d place = step;
    for (size_t copy = 1; copy <= Count(); ++copy, place = step * place)
        see(copy, place);
}

Matrix4x4d Copies::PlaceAtHand() const
{
    Matrix4x4d place = step;
    for (int i = 1; i < Steps(); ++i)
        place = step * place;
    return place;
}

std::string Copies::Text(const std::string& without_copies) const
{
    if (number == 0)
        return without_copies;
    const int count = std::abs(number);
    if (count == 1)
        return "<size=180>1</size>\ncopy";
    return "<size=180>" + NumberText(count) + "</size>\n<size=90>" +
           (number > 0 ? "copies" : "steps") + "</size>";
}

// ── What people see ──

void Copies::Draw(const MovedGeometry& shown, MovedGroups& groups, O_InstancedEdgesBase& boxes,
                  FunctionRef<void(const Matrix4x4d& place)> draw) const
{
    ForEach([&](size_t copy, const Matrix4x4d& place) {
        if (shown.ShowsAsBox(copy))
            shown.AddBox(boxes, place);
        else
            draw(place);
        groups.AddBoxes(boxes, place);
        groups.Place(copy, place);
    });
    groups.EndCopies(Count());
}

void Copies::BlinkUntilDone(
    const MovedGeometry& shown, const MovedGroups& groups, Ref<Material> mat,
    FunctionRef<void(O_InstancedEdgesBase& edges, const Matrix4x4d& place)> add_outlines) const
{
    if (number == 0) {
        shown.OverlayLeaving(mat);
        groups.OverlayLeaving();
    }
    const auto edges = ToolBase::ManyLines(LineMaterial(mat));
    ForEach([&](size_t copy, const Matrix4x4d& place) {
        if (shown.ShowsAsBox(copy))
            shown.AddBox(*edges, place);
        else
            add_outlines(*edges, place);
        groups.OverlayArriving(copy, place);
    });
}

// ── Menus ──

void Copies::AddMenuLines(std::vector<PopupMenuItem>& items, const Words& words, bool can_copy,
                          std::function<void(const Change&)> on_changed) const
{
    using Item = PopupMenuItem;
    auto change = [&](Change next) { return [on_changed, next] { on_changed(next); }; };
    if (can_copy) {
        ToolBase::AddDigitsMenu(
            items, "number of copies",
            {{1, 2, 3, 4, 5, 6, 7, 8}, {9, 10, 12, 15, 16, 18, 20, 24}, words.last_numbers},
            std::abs(number), [on_changed](int chosen) {
                on_changed([chosen](int now) { return now < 0 ? -chosen : chosen; });
            });
        items.emplace_back(words.divide, Item::CheckedIf(number <= -2),
                           change([](int now) { return std::abs(now) >= 2 ? -now : -2; }),
                           words.divide_hint);
        items.push_back(Item::separator());
    }
    items.emplace_back("copy", Item::BulletIf(number != 0),
                       Item::ActionIf(can_copy, change([](int now) { return now == 0 ? 1 : now; })),
                       words.copy_hint);
    items.emplace_back(words.move, Item::BulletIf(number == 0), change([](int) { return 0; }),
                       words.move_hint);
}

void Copies::AddStartLines(std::vector<PopupMenuItem>& items, const Words& words,
                           bool starts_with_copy, std::function<void(bool)> on_chosen)
{
    items.emplace_back(
        "copy", PopupMenuItem::BulletIf(starts_with_copy), [on_chosen] { on_chosen(true); },
        words.copy_hint);
    items.emplace_back(
        words.move, PopupMenuItem::BulletIf(!starts_with_copy), [on_chosen] { on_chosen(false); },
        words.move_hint);
}
