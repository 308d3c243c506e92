#include "tools/selecting/BoxSelection.h"

#include "core/FreeInBackground.h"
#include "tools/snapping/SnappingTool.h"

using namespace engine;

namespace {

constexpr float WHOLE_BOX_LINE = 0.004f; // metres; the edges of the other one are thin

bool AddTo(PickedItems& all, const PickedItems& found, PickedItems& added)
{
    auto add = [](auto& to, const auto& from, auto& fresh) {
        for (const auto& one : from)
            if (to.insert(one))
                fresh.insert(one);
    };
    add(all.edges, found.edges, added.edges);
    add(all.faces, found.faces, added.faces);
    add(all.groups, found.groups, added.groups);
    return !added.Empty();
}

Color TowardsWhite(Color color)
{
    auto lighter = [](float part) { return part + (1 - part) * 0.35f; };
    return {lighter(color.r), lighter(color.g), lighter(color.b), lighter(color.a)};
}

} // namespace

BoxSelection::BoxSelection(const TrAxes& axes, const Vector3d& start)
    : axes(axes), source_position_ref(axes.Model2Ref(start)),
      original(FreedInBackground<const SelectedBefore>(
          Selection::Current().currently_selected.ToArray())),
      original_version(Selection::Current().currently_selected.Version()),
      shown(std::make_shared<PickedItems>())
{
}

void BoxSelection::Drag(EBoxSelectMode mode, Controller& follow_ctrl, Ref<Controller> other_ctrl,
                        const Looks& looks)
{
    if (mode != searched_mode)
        BeginMode(mode);
    if (mode == EBoxSelectMode::Bubble)
        DragBubble(follow_ctrl);
    else
        DragBox(mode == EBoxSelectMode::ByTouch, follow_ctrl, other_ctrl, looks);
}

void BoxSelection::BeginMode(EBoxSelectMode mode)
{
    search = {};
    drawn_box = {source_position_ref, source_position_ref, axes};
    children = std::make_shared<std::optional<SelectionSearch::ChildBounds>>();
    if (searched_mode == EBoxSelectMode::Bubble)
        shown = nullptr; // more than its last search has found
    if (mode == EBoxSelectMode::Bubble) {
        if (!shown || !shown->Empty())
            Select(original->picks);
        shown = std::make_shared<PickedItems>();
        bubbled = original->Items();
        bubble = {};
    }
    searched_mode = mode;
}

void BoxSelection::Select(std::vector<Picks::Pick> picks)
{
    picks = Selection::Current().currently_selected.Replace(std::move(picks));
    FreeInBackground(std::make_shared<const std::vector<Picks::Pick>>(std::move(picks)));
}

void BoxSelection::Cancel()
{
    Selection& selection = Selection::Current();
    if (selection.currently_selected.Version() == original_version)
        return;
    Select(original->picks);
    if (selection.version_selection_in_sketchup == original_version) // the desktop knows it
        selection.version_selection_in_sketchup = selection.currently_selected.Version();
}

void BoxSelection::ModelChanged()
{
    original = std::make_shared<SelectedBefore>();
    bubbled = {};
    original_version = {};
    searched_mode.reset(); // with the search that still runs in the old model
    shown = std::make_shared<PickedItems>();
}

// ── The box ──

void BoxSelection::DragBox(bool by_touch, Controller& follow_ctrl, Ref<Controller> other_ctrl,
                           const Looks& looks)
{
    MoveStart(other_ctrl);
    const Vector3d target = axes.Model2Ref(ToolBase::GetPos(follow_ctrl));
    SelectionBox box{source_position_ref, source_position_ref, axes};
    for (int i = 0; i < 3; ++i) {
        box.min_ref[i] = std::min(box.min_ref[i], target[i]);
        box.max_ref[i] = std::max(box.max_ref[i], target[i]);
    }
    ToolBase::CustomHint(follow_ctrl,
                         by_touch ? "↑↓ pick partial elements" : "↑↓ pick entire elements");
    if (by_touch)
        search.Schedule(
            Selection::geometry(), box,
            [box](const auto& access) { return SelectionSearch::SelectByTouch(access, box); },
            original);
    else
        search.Schedule(
            Selection::geometry(), box,
            [box, children = children](const auto& access) {
                if (!*children)
                    *children = SelectionSearch::BoundsOfChildren(access, box.axes);
                return SelectionSearch::SelectByWindow(access, box, **children);
            },
            original);
    if (auto found = search.Latest())
        ApplyBox(*found);
    const Color color = by_touch ? Selection::ADD_COLOR : Selection::SELECTION_COLOR;
    ShowStart(color, other_ctrl, looks);
    ShowBox(by_touch, color, looks);
}

void BoxSelection::ApplyBox(const SelectionDispatcher::Found& found)
{
    if (found.items != shown) {
        if (!shown || !found.items->SameAs(*shown))
            Select(std::move(*found.picks));
        shown = found.items;
        got_any_geometry |= !found.items->Empty();
    }
    drawn_box = found.box;
}

void BoxSelection::ShowBox(bool by_touch, Color color, const Looks& looks) const
{
    if (drawn_box.min_ref == drawn_box.max_ref)
        return; // nothing has been searched yet
    auto half = [&](int corner) {
        return Vector3((drawn_box.Corner(corner) - drawn_box.Corner(0)) / 2);
    };
    const NotAlignedBounds box(Vector3((drawn_box.Corner(0) + drawn_box.Corner(7)) / 2), half(1),
                               half(2), half(4));
    OverlayDrawing::OverlayBoxEdges(box, Selection::GetMaterial(color),
                                    {.thickness = by_touch ? 0 : WHOLE_BOX_LINE});
    OverlayDrawing::OverlayBox(box, by_touch ? looks.by_touch : looks.whole_box, {.edges = false});
}

// ── The corner at which it began: the other hand can take it along ──

void BoxSelection::MoveStart(Ref<Controller> other_ctrl)
{
    if (!held_at)
        return;
    ToolBase::OtherHandStays();
    if (!other_ctrl || !ToolBase::StillPressingDown(*other_ctrl)) {
        held_at.reset();
        return;
    }
    const Vector3 in_room = other_ctrl->transform->PointToWorld(*held_at);
    source_position_ref =
        axes.Model2Ref(Vector3d(Selection::GetModel()->transform->PointToLocal(in_room)));
}

void BoxSelection::ShowStart(Color color, Ref<Controller> other_ctrl, const Looks& looks)
{
    constexpr double REACH = 1.75; // of the radius in which a hand finds corners
    if (held_at)
        return;
    const double radius = Selection::Current().DistanceVertexMin();
    const Vector3d start = axes.Ref2Model(source_position_ref);
    const Vector3d diagonal =
        axes.Ref2Model(drawn_box.min_ref + drawn_box.max_ref - source_position_ref) - start;
    if (diagonal.magnitude() <= radius)
        return;
    if (other_ctrl) {
        SnappingTool::OverlayCrossForCtrl(*other_ctrl);
        if (Vector3d::Distance(ToolBase::GetPos(*other_ctrl), start) < REACH * radius) {
            color = TowardsWhite(color);
            ToolBase::OtherHandStays();
            ToolBase::CustomHint(*other_ctrl, "adjust start point");
            if (ToolBase::PressDown(*other_ctrl))
                held_at = other_ctrl->transform->PointToLocal(
                    Selection::GetModel()->transform->PointToWorld(Vector3(start)));
        }
    }
    OverlayDrawing::OverlayPointer(start, Look(Vector3(diagonal)), looks.start, color);
}

// ── The bubble ──

void BoxSelection::DragBubble(Controller& follow_ctrl)
{
    held_at.reset();
    ToolBase::CustomHint(follow_ctrl, "↑↓ bubble selection");
    const std::pair<Vector3d, double> sphere = bubble.Drag(ToolBase::GetPos(follow_ctrl));
    OverlayDrawing::OverlaySphereAtRadius(sphere.first, sphere.second);
    const Vector3d around = Vector3d::one * sphere.second;
    search.Schedule(Selection::geometry(), {sphere.first - around, sphere.first + around, axes},
                    [sphere](const auto& access) {
                        return SelectionSearch::SelectByBubble(access, Vector3(sphere.first),
                                                               float(sphere.second));
                    });
    const auto found = search.Latest();
    if (!found || found->items == shown)
        return;
    auto access = Selection::geometry()->TryReadAccess();
    if (!access)
        return;
    PickedItems added;
    if (AddTo(bubbled, *found->items, added))
        Selection::Current().currently_selected.AddRange(added.AsPicks(*access));
    shown = found->items;
    got_any_geometry |= !found->items->Empty();
}
