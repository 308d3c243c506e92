#include "tools/selecting/T_Select.h"

#include "core/MessageBox.h"
#include "engine/scene/Template.h"
#include "model/Model.h"
#include "tools/framework/ToolSelectionUI.h"
#include "tools/selecting/SelectingServices.h"
#include "tools/selecting/SelectionGrowth.h"
#include "tools/selecting/SelectionWalks.h"
#include "tools/snapping/RedoSelection.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(T_Select)

namespace {

constexpr int SELECTABLE =
    SnapCodes::IGN_MIDPOINT | SnapCodes::ACCEPT_SUBGROUP | SnapCodes::PREFER_NEARBY_EDGES;

constexpr const char* BOX_MODE_KEY = "unity_select_box";
constexpr const char* BOX_MODES[] = {"whole_box", "by_touch", "bubble"}; // as EBoxSelectMode

// None: the model is busy, and nobody waits.
std::optional<std::vector<Picks::Pick>> EdgesAt(const Picks::Pick& corner, bool wait)
{
    const auto geometry = Selection::geometry();
    auto access = wait ? geometry->WaitReadAccess() : geometry->TryReadAccess();
    if (!access)
        return std::nullopt;
    const auto edges = corner->FindEdges(*access);
    return std::vector<Picks::Pick>(edges.begin(), edges.end());
}

} // namespace

void T_Select::InitializeTool()
{
    const std::pair<const char*, Ref<GrayTool>> icons[]{
        {"Explode", explodeCmdPrefab},
        {"Make group", makeGroupCmdPrefab},
        {"Turn group into component", makeComponentCmdPrefab},
        {"Make component", makeComponentCmdPrefab},
        {"Intersect", intersectCmdPrefab},
        {"Place component", tableauComponentsPrefab}};
    for (const auto& [undo_name, icon] : icons)
        if (icon)
            KApplyGeometry::SetIcon(undo_name, icon->object);

    const std::string mode = MessageBox::ReadRegistry(BOX_MODE_KEY, "");
    for (size_t i = 0; i < std::size(BOX_MODES); ++i)
        if (mode == BOX_MODES[i])
            box_mode = EBoxSelectMode(i);

    for (auto& icon : SceneLoader::Get<ToolSelectionUI>()->object->Below<GrayTool>(true)) {
        if (icon->displayName == "Laser Select")
            laser_icon = icon;
        else if (icon->displayName == "Axes")
            axes_icon = icon;
    }
    OfferSelecting();
}

// ── Hovering ──

std::optional<T_Select::Hover> T_Select::WhatAPressDoes(const Pick& closest, bool pressed) const
{
    const Selection& selection = Selection::Current();
    const char* const ADJACENT = " (double/triple click for adjacent)";
    const bool face_or_edge = closest->IfFace() || closest->IfEdge();
    if (face_or_edge || closest->IsSubgroup(false)) {
        const bool selected = selection.IsSelected(*closest);
        std::string hint = closest->GetText(selected ? "deselect " : "select ");
        if (closest->IsSubgroup(true))
            hint += " (double-click to open)";
        else if (face_or_edge)
            hint += ADJACENT;
        return Hover{selected ? Press::Remove : Press::Add, hint, {closest}};
    }
    if (!closest->IfCorner())
        return InEmptySpace();
    const auto edges = EdgesAt(closest, pressed);
    if (!edges)
        return std::nullopt;
    const bool selected = std::all_of(edges->begin(), edges->end(), [&](const Pick& edge) {
        return selection.IsSelected(*edge);
    });
    return Hover{selected ? Press::Remove : Press::Add,
                 std::string(selected ? "deselect edges" : "select edges") + ADJACENT, *edges};
}

T_Select::Hover T_Select::InEmptySpace() const
{
    if (SelectionCommands::AnySelectionAtAll())
        return {Press::Box, "box selection (click to deselect all)", {}};
    if (RedoSelection::CanRestoreLater())
        return {Press::Redo, "click to re-select", {}};
    const auto geometry = Selection::geometry();
    const bool in_group = geometry && !geometry->CurrentGroupIsTopLevel();
    return {Press::Box, in_group ? "box selection (double-click to close)" : "box selection", {}};
}

Ref<O_Pointer> T_Select::PointerFor(Press press) const
{
    switch (press) {
    case Press::Add:
        return selectPointerPlus;
    case Press::Remove:
        return selectPointerMinus;
    case Press::Redo:
        return selectPointerRedo;
    case Press::Box:
        break;
    }
    return SelectionCommands::AnySelectionAtAll() ? selectPointerPlusMinus : GetToolPrefab();
}

bool T_Select::HandleHover(Controller& ctrl)
{
    const Pick closest = FindClosest(ctrl, SELECTABLE);
    std::string& last_hint = ctrl.GetAdditionalData(last_hints);
    const auto hover = WhatAPressDoes(closest, PressDown(ctrl));
    if (!hover) { // over a corner of a busy model
        CustomHintSticky(ctrl, closest, last_hint);
        return false;
    }
    const bool on_something = !hover->flashes.empty() || closest->IfCorner();
    if (on_something) {
        if (detect_close_group.Id() == ctrl.Id())
            detect_close_group = nullptr;
        closest->FlashSnatchIcon(false);
        for (const Pick& pick : hover->flashes)
            FlashFlat(ctrl, pick,
                      hover->press == Press::Add ? Selection::ADD_COLOR
                                                 : Selection::SELECTED_COLOR);
    }
    last_hint = hover->hint;
    CustomHintSticky(ctrl, closest, hover->hint);
    AlignmentHapticFeedback(*closest, ctrl, true);
    OverlayDrawing::OverlayPointer(closest->GetPoint(), GetRot(ctrl), PointerFor(hover->press));
    return PressDown(ctrl) && DoSelect(ctrl, closest, hover->press);
}

// ── Presses ──

void T_Select::ForgetClicks()
{
    clicks.Forget();
    detect_close_group = nullptr;
}

void T_Select::HandleClickToolBoxButton()
{
    ForgetClicks();
    RedoSelection::Reset();
}

void T_Select::DeactivateLocalSelection()
{
    SelectionGrowth::GiveUp();
    ForgetClicks();
    if (box)
        box->ModelChanged();
}

bool T_Select::DoSelect(Controller& ctrl, const Pick& closest, Press press)
{
    const bool double_click = PressDownDoubleClick(ctrl);
    const bool closes_group = double_click && detect_close_group.Id() == ctrl.Id();
    if (double_click && clicks.IsOnThing()) {
        detect_close_group = nullptr;
        if (clicks.ClickedAgain(ctrl) != ItemClicks::Did::Nothing)
            return false; // else it is selected or deselected once more
    }
    SelectionGrowth::GiveUp();
    ForgetClicks();
    trigger_released_in_place = false;
    if (press == Press::Add || press == Press::Remove) {
        clicks.ClickedOn(closest);
        stroke.Begin({.adds = press == Press::Add});
        ContinueSelection(closest, true);
        return true;
    }
    if (press == Press::Redo) {
        RedoSelection::StartBoxSelectionNow();
    } else {
        RedoSelection::Reset();
        if (closes_group) {
            ActionOpenCloseGroup(nullptr, 1, false, true);
            return false;
        }
    }
    detect_close_group = &ctrl;
    box.Begin({TrAxes(model().axes_transform, model().inv_axes_transform), closest->GetPoint()});
    SetTextOnControllersWithWheel(std::nullopt);
    return true;
}

// ── A use ──

bool T_Select::ContinueSelection(const Pick& sel, bool pressed)
{
    Selection& selection = Selection::Current();
    if (!sel->IfCorner())
        return stroke->adds ? selection.EnsureSelection(sel) : selection.RemoveSelection(*sel);
    if (stroke->last_corner == sel->GetPoint())
        return false;
    const auto edges = EdgesAt(sel, pressed);
    if (!edges)
        return false; // in the next frame, if the hand is still there
    stroke->last_corner = sel->GetPoint();
    bool changed = false;
    for (const Pick& edge : *edges)
        changed |= ContinueSelection(edge, pressed);
    return changed;
}

void T_Select::DragStroke(Controller& follow_ctrl)
{
    const auto& selected = Selection::Current().currently_selected;
    const int count = selected.Count();
    const Pick closest = FindClosest(follow_ctrl, SELECTABLE);
    if (ContinueSelection(closest, false))
        SendHapticPulse(follow_ctrl, false);
    else
        AlignmentHapticFeedback(*closest, follow_ctrl, true);
    if (selected.Count() != count)
        clicks.Forget(); // no click on one thing
    OverlayDrawing::OverlayPointer(
        closest->GetPoint(), {1, 0, 0, 0}, Selection::Current().verySmallSpherePrefab,
        Selection::GetMaterial(stroke->adds ? Selection::ADD_COLOR : Selection::SELECTED_COLOR));
}

void T_Select::HandleDrag(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    if (box)
        box->Drag(box_mode, follow_ctrl, other_ctrl, {selectBox1, selectBox2, selectBoxPointer});
    else
        DragStroke(follow_ctrl);
}

bool T_Select::AlwaysStopAfterTriggerRelease()
{
    trigger_released_in_place = true;
    return true;
}

void T_Select::HandleAccept()
{
    if (!box || !trigger_released_in_place || box->got_any_geometry)
        return;
    if (SelectionCommands::AnySelectionAtAll())
        RedoSelection::SaveAndClearSelection();
    else
        RedoSelection::RedoIfPossible();
}

void T_Select::HandleCancel()
{
    SelectionGrowth::GiveUp();
    if (box)
        box->Cancel();
}

// ── Boxes ──

void T_Select::ChangeBoxMode(EBoxSelectMode new_mode)
{
    box_mode = new_mode;
    MessageBox::WriteRegistryLazy(BOX_MODE_KEY, BOX_MODES[size_t(new_mode)]);
}

void T_Select::MoveScrollWheel(Controller&, bool up)
{
    if (box)
        ChangeBoxMode(EBoxSelectMode((int(box_mode) + (up ? 2 : 1)) % 3));
}
