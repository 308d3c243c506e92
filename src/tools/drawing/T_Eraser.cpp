#include "tools/drawing/T_Eraser.h"

#include "core/Offered.h"
#include "engine/scene/Template.h"
#include "link/ExecuteOp.h"
#include "link/NetworkConn.h"
#include "model/Model.h"
#include "tools/overlays/StaticGroupFrames.h"
#include "tools/selecting/T_Select.h"
#include "tools/snapping/ISectionPlane.h"
#include "tools/snapping/SelectionQueries.h"
#include "wire/KApplyGeometry.h"

using namespace engine;
using New = KSimpleCommand;

ENGINE_COMPONENT(T_Eraser)

namespace {

constexpr int SWEPT =
    SnapCodes::IGN_MIDPOINT | SnapCodes::ACCEPT_SUBGROUP | SnapCodes::PREFER_NEARBY_EDGES;
constexpr int HOVERED = SWEPT | SnapCodes::ACCEPT_SECTIONPLANE;
constexpr float ABOVE = 0.022f; // metres from the point to the eraser, which would hide it
constexpr Quaternion UNTURNED{1, 0, 0, 0};

// The guide itself, if the hand is at it.
Subspace GuideAt(const Vector3d& hand)
{
    const InputPointRef& guide = SnappingTool::explicit_guide_point();
    if (!guide)
        return nullptr;
    const Selection& selection = Selection::Current();
    const Vector3d& at = guide->GetPosition();
    if (Vector3d::Distance(hand, at) < selection.DistanceVertexMin())
        return SinglePoint(at).Shared();
    Vector3d direction;
    if (!guide->HasForcedLineDirection(direction))
        return nullptr;
    const Line line(at, direction.normalized());
    return line.AbsoluteDistanceToPoint(hand) < selection.DistanceEdgeMin() ? line.Shared()
                                                                            : nullptr;
}

// Each once, though every face there names it.
std::vector<Picks::Pick> EdgesAt(Picks::SelectVertex& corner, const Geometry::ReadAccess& access)
{
    std::vector<Picks::Pick> edges;
    for (const auto& edge : corner.FindEdges(access))
        if (std::none_of(edges.begin(), edges.end(),
                         [&](const auto& other) { return other->SameAs(*edge); }))
            edges.push_back(edge);
    return edges;
}

std::string HintForOne(const Picks::Select& closest)
{
    if (closest.IfFace())
        return "erase face";
    if (closest.IfEdge())
        return "erase edge";
    if (closest.IfCorner())
        return "erase edges";
    return closest.LockedHint().value_or(closest.GetText("erase "));
}

RecordList PickRecords(const NativeTransform& nat, const std::vector<Picks::Pick>& picks)
{
    RecordList records;
    for (const auto& pick : picks)
        if (!pick->IsLocked())
            SelectionQueries::AddPickMsg(nat, records, pick);
    return records;
}

// Does one thing with what is selected. False: nothing was, or it can't be sent.
bool ExecuteOnSelection(const Record& command, const Record& apply,
                        ExecuteOp::BlinkSelected blinking)
{
    const NativeTransform nat = ExecuteOp::GetNativeGroupTransform();
    RecordList edit = PickRecords(nat, Selection::Current().currently_selected.ToArray());
    if (edit.empty())
        return false;
    edit.insert(edit.end(), {command, apply});
    return bool(ExecuteOp::ExecuteOperations(nat, std::move(edit), blinking));
}

} // namespace

void T_Eraser::InitializeTool()
{
    KApplyGeometry::SetIcon("Erase", GetToolPrefab());
    KApplyGeometry::SetIcon("Hide", hidePointer);
    KApplyGeometry::SetIcon("Unhide all", unhideAllIcon);
    Offer<IHideMenuLines>(this);
}
void T_Eraser::OnDestroyed()
{
    TakeBack<IHideMenuLines>(this);
}

std::string T_Eraser::GetStatToolName() const
{
    constexpr const char* NAMES[] = {"Unknown", "Single", "Selection", "NoteLine"};
    const EraseKind kind = erasing ? erasing->kind : EraseKind::Unknown;
    return std::string("T_Eraser") + NAMES[size_t(kind)];
}

// ── Hovering ──

bool T_Eraser::HandleHover(Controller& ctrl)
{
    if (const Subspace guide = GuideAt(GetPos(ctrl)))
        return HoverGuide(ctrl, *guide);
    Pick closest = FindClosest(ctrl, HOVERED);
    if (std::dynamic_pointer_cast<SectionPlanePick>(closest))
        return HoverSectionPlane(ctrl, closest);
    Subspace felt = closest->GetSubspace();
    const auto notes = Offered<IErasableNotes>();
    if (notes && closest->IsVoid()) {
        if (const auto label = notes->PickTextEntity(ctrl.position())) {
            notes->HighlightForErase(*label);
            if (label->group->is_active_self())
                return HoverLabel(ctrl, closest, *notes, *label);
            const auto group = Selection::TryTurnToSelection(label->group, nullptr);
            if (group && group->topggeom) { // the label goes with its group
                felt = SinglePoint(label->pivot).Shared();
                group->pickpoint = closest->GetPoint();
                closest = group;
            }
        } else if (const auto stroke = notes->HoverOverNodeLine(
                       GetPos(ctrl), Selection::Current().DistanceEdgeMin())) {
            return HoverStroke(ctrl, closest, *notes, *stroke);
        }
    }
    return HoverModel(ctrl, closest, felt);
}

void T_Eraser::DrawEraser(const Controller& ctrl, const Vector3d& position) const
{
    OverlayPointer(ShiftUpwards(position, GetRot(ctrl), ABOVE), GetRot(ctrl));
}

bool T_Eraser::HoverGuide(Controller& ctrl, const AffineSubspace& guide)
{
    const Vector3d point = guide.ProjectPointInside(GetPos(ctrl));
    CustomHint(ctrl, "remove guide point/line");
    DrawEraser(ctrl, point);
    OverlayPointer(point, UNTURNED, Selection::Current().snatchIconGroupPrefabs.at(0));
    AlignmentHapticFeedback(guide.Shared(), ctrl, true);
    if (PressDown(ctrl))
        explicit_guide_point() = nullptr;
    return false;
}

bool T_Eraser::HoverSectionPlane(Controller& ctrl, const Pick& plane)
{
    FlashFlat(ctrl, plane, Selection::DELETE_COLOR);
    OverlayPointer(plane->GetPoint(), GetRotConstrained(ctrl, *plane->GetSubspace()));
    AlignmentHapticFeedback(*plane, ctrl, true);
    CustomHintSticky(ctrl, plane, plane->GetText("remove "));
    if (PressDown(ctrl))
        Offered<ISectionPlane>()->EraseSectionPlane();
    return false;
}

bool T_Eraser::HoverLabel(Controller& ctrl, const Pick& free_point, IErasableNotes& notes,
                          const IErasableNotes::Label& label)
{
    free_point->Adjust(GetPos(ctrl));
    DrawEraser(ctrl, GetPos(ctrl));
    if (label.sphere_center)
        OverlayPointer(*label.sphere_center, UNTURNED,
                       Selection::Current().snatchIconPrefabs.at(0));
    AlignmentHapticFeedback(SinglePoint(label.pivot).Shared(), ctrl, true);
    CustomHintSticky(ctrl, free_point, "remove text");
    if (PressDown(ctrl))
        notes.Erase(label);
    return false;
}

bool T_Eraser::HoverStroke(Controller& ctrl, const Pick& free_point, IErasableNotes& notes,
                           const Vector3d& at_stroke)
{
    // Strokes feel like one thing: no new pulse at each of their points.
    static const Subspace ANY_STROKE = SinglePoint({192837, 914890, 3289712}).Shared();
    free_point->Adjust(GetPos(ctrl));
    DrawEraser(ctrl, GetPos(ctrl));
    OverlayPointer(at_stroke, GetRot(ctrl), Selection::Current().snatchIconPrefabs.at(0));
    AlignmentHapticFeedback(ANY_STROKE, ctrl, true);
    CustomHintSticky(ctrl, free_point, "erase note");
    if (!PressDown(ctrl))
        return false;
    erasing.Begin({.kind = EraseKind::NoteLine, .strokes = notes.StartErasing()});
    return true;
}

bool T_Eraser::HoverModel(Controller& ctrl, Pick closest, const Subspace& felt)
{
    const Selection& selection = Selection::Current();
    bool is_selected = selection.IsSelected(*closest);
    std::vector<Pick> shown{closest};
    if (auto corner = closest->IfCorner()) {
        shown.clear();
        if (const auto geometry = Selection::geometry())
            if (auto access = geometry->TryReadAccess())
                shown = EdgesAt(*corner, *access);
        is_selected = is_selected || std::any_of(shown.begin(), shown.end(), [&](const Pick& edge) {
                          return selection.IsSelected(*edge);
                      });
        if (shown.size() == 1)
            closest = shown[0];
    }
    const bool all = is_selected || (closest->IsVoid() && selection.HasSelection());
    if (is_selected)
        overlay_selection_color() = Selection::DELETE_COLOR;
    if (!all)
        for (const Pick& one : shown)
            FlashFlat(ctrl, one,
                      one->IsLocked() ? Selection::LOCKED_GROUP_COLOR : Selection::DELETE_COLOR);
    DrawEraser(ctrl, closest->GetPoint());
    closest->FlashSnatchIcon(true);
    AlignmentHapticFeedback(felt, ctrl, true);
    CustomHintSticky(ctrl, closest, all ? "erase selection" : HintForOne(*closest));
    if (!PressDown(ctrl))
        return false;
    if (all)
        erasing.Begin({.kind = EraseKind::Selection});
    else
        BeginSweep(GetPos(ctrl), closest);
    return true;
}

// ── Sweeping ──

void T_Eraser::BeginSweep(const Vector3d& hand, const Pick& closest)
{
    Selection& selection = Selection::Current();
    erasing.Begin({.selected_before = selection.currently_selected.ToArray(), .clicked_at = hand});
    selection.ClearSelection();
    if (const auto geometry = Selection::geometry())
        Touch(closest, *geometry->WaitReadAccess());
    erasing->shown = selection.currently_selected.Version();
}

// A hand that clicks trembles, and takes one thing only. Once it sweeps, it takes all that it has
// passed. True: something is new.
bool T_Eraser::Pass(const Vector3d& hand, const Pick& closest, const Geometry::ReadAccess& access)
{
    constexpr double TREMBLES = 0.01; // metres in the world
    const Selection& selection = Selection::Current();
    if (!erasing->clicked_at) {
        const bool is_new = Touch(closest, access);
        if (is_new)
            erasing->clicked_at = hand;
        return is_new;
    }
    // The first answers may still be those with which the last sweep has ended, elsewhere. Later
    // ones may lag behind a fast hand.
    for (const Vector3d& here : {hand, *erasing->clicked_at})
        erasing->answered |=
            Vector3d::Distance(here, closest->GetPoint()) < selection.DistanceVertexMin();
    if (erasing->answered)
        erasing->passed.push_back(closest);
    erasing->sweeps |=
        Vector3d::Distance(hand, *erasing->clicked_at) > selection.ScaleDistance(TREMBLES);
    if (!erasing->sweeps)
        return false;
    bool any = false;
    for (const Pick& one : std::exchange(erasing->passed, {}))
        any |= Touch(one, access);
    return any;
}

bool T_Eraser::Touch(const Pick& closest, const Geometry::ReadAccess& access)
{
    auto corner = closest->IfCorner();
    if (!corner)
        return TouchOne(closest);
    if (erasing->corner == corner->position)
        return false;
    erasing->corner = corner->position;
    bool any = false;
    for (const Pick& edge : EdgesAt(*corner, access))
        any |= TouchOne(edge);
    return any;
}

bool T_Eraser::TouchOne(const Pick& thing)
{
    if (!thing->IsDirectlyEditable() ||
        std::any_of(erasing->touched.begin(), erasing->touched.end(),
                    [&](const Pick& other) { return other->SameAs(*thing); }))
        return false;
    erasing->touched.push_back(thing);
    Selection::Current().EnsureSelection(thing);
    return true;
}

// While the hand sweeps, the selection shows what it has touched. The desktop knows nothing of
// that: when it sends a selection, that one is to be there at the end, and isn't to be erased.
void T_Eraser::NoteSelectionOfOthers()
{
    Selection& selection = Selection::Current();
    if (selection.currently_selected.Version() == erasing->shown)
        return;
    erasing->selected_before = selection.currently_selected.ToArray();
    for (const Pick& one : erasing->touched)
        selection.EnsureSelection(one);
    erasing->shown = selection.currently_selected.Version();
}

void T_Eraser::HandleDrag(Controller& follow_ctrl, Ref<Controller>)
{
    if (erasing->strokes) {
        erasing->strokes->HandleDrag(follow_ctrl);
        return;
    }
    overlay_selection_color() = Selection::DELETE_COLOR;
    if (erasing->kind == EraseKind::Selection)
        return;
    NoteSelectionOfOthers();
    const Pick closest = FindClosest(follow_ctrl, SWEPT);
    const auto geometry = Selection::geometry();
    auto access = geometry->TryReadAccess();
    if (access && Pass(GetPos(follow_ctrl), closest, *access))
        SendHapticPulse(follow_ctrl, false);
    else
        AlignmentHapticFeedback(*closest, follow_ctrl, true);
    erasing->shown = Selection::Current().currently_selected.Version();
    OverlayPointer(closest->GetPoint(), UNTURNED, Selection::Current().verySmallSpherePrefab,
                   Selection::GetMaterial(Selection::DELETE_COLOR));
}

// What was touched before belongs to a model that is gone.
void T_Eraser::DeactivateLocalSelection()
{
    if (!erasing || erasing->kind != EraseKind::Single)
        return;
    erasing->touched.clear();
    erasing->selected_before.clear();
    erasing->corner.reset();
    erasing->clicked_at.reset();
    erasing->passed.clear();
}

void T_Eraser::HandleAccept()
{
    if (erasing->strokes) {
        erasing->strokes->Accept();
        return;
    }
    Selection& selection = Selection::Current();
    if (erasing->kind == EraseKind::Selection) {
        if (ExecuteOnSelection(New::edit_delete(), KApplyGeometry::Named("Erase"),
                               ExecuteOp::BlinkSelected::ForRemoval))
            selection.ClearSelection();
        return;
    }
    NoteSelectionOfOthers();
    const NativeTransform nat = ExecuteOp::GetNativeGroupTransform();
    RecordList edit = PickRecords(nat, erasing->touched);
    selection.ClearSelection();
    selection.currently_selected.AddRange(erasing->selected_before);
    if (edit.empty())
        return;
    edit.insert(edit.end(), {New::edit_delete(), KApplyGeometry::Named("Erase")});
    if (ExecuteOp::ExecuteOperations(nat, std::move(edit), ExecuteOp::BlinkSelected::ForRemoval))
        selection.ClearSelection();
}

void T_Eraser::HandleCancel()
{
    if (erasing && erasing->strokes)
        erasing->strokes->Cancel();
}

// ── The menu ──

void T_Eraser::Hide()
{
    if (ExecuteOnSelection(New::edit_hide(), KApplyGeometry::Named("Hide"),
                           ExecuteOp::BlinkSelected::ForRemoval))
        Selection::Current().ClearSelection();
}

void T_Eraser::UnhideAll()
{
    ExecuteOp::ExecuteOperations(ExecuteOp::GetNativeGroupTransform(),
                                 {New::edit_unhide_all(), KApplyGeometry::Named("Unhide all")});
}

void T_Eraser::Cut()
{
    if (SceneLoader::Get<NetworkConn>()->CheckRubyVersion(100200, "10.2") &&
        ExecuteOnSelection(New::edit_clipboard_cut(), KApplyGeometry::Named("Erase"),
                           ExecuteOp::BlinkSelected::Ignore))
        model().can_paste = true;
}

void T_Eraser::PasteInPlace()
{
    ExecuteOp::ExecuteOperations(
        ExecuteOp::GetNativeGroupTransform(),
        {New::edit_clipboard_paste_in_place(), KApplyGeometry::Named("Paste in place")});
}

std::vector<PopupMenuItem> T_Eraser::ToolMenuCommands(Controller&)
{
    std::vector<PopupMenuItem> items{
        T_Select::ForEdit(New::edit_clipboard_cut(),
                          {"cut",
                           PopupMenuItem::ActionIf(SelectionQueries::AnyUnlockedSelection(),
                                                   ForTool(*this, &T_Eraser::Cut)),
                           "Cut the selection and put\nit in an internal clipboard"}),
        T_Select::ForEdit(
            New::edit_clipboard_paste_in_place(),
            {"paste in place",
             PopupMenuItem::ActionIf(model().can_paste, ForTool(*this, &T_Eraser::PasteInPlace)),
             "Paste the most recently cut object\nat its original location (but possibly\nnow "
             "inside a different group)"}),
        PopupMenuItem::separator()};
    for (PopupMenuItem& item : HideMenuItems(true))
        items.push_back(std::move(item));
    return items;
}

std::vector<PopupMenuItem> T_Eraser::HideMenuItems(bool can_edit)
{
    std::vector<PopupMenuItem> items;
    if (can_edit) {
        const bool selected = SelectionQueries::AnyUnlockedSelection();
        items.push_back(T_Select::ForEdit(
            New::edit_hide(),
            {"hide selection", PopupMenuItem::ActionIf(selected, ForTool(*this, &T_Eraser::Hide)),
             selected ? "" : "Nothing is selected\nthat isn't locked"}));
        items.push_back(T_Select::ForEdit(New::edit_unhide_all(),
                                          {"unhide all", ForTool(*this, &T_Eraser::UnhideAll),
                                           "Unhide all hidden geometry\n at the current level"}));
    }
    auto toggle_frames = [] {
        model().frameAroundGroups = !model().frameAroundGroups;
        StaticGroupFrames::UpdateGroupFrames();
    };
    items.emplace_back(
        "show frame around groups", PopupMenuItem::CheckedIf(model().frameAroundGroups),
        toggle_frames,
        "Draw a frame around non-nested\ngroups (in red) and components (in "
        "purple).\nCan also be changed permanently in\nthe settings, rendering page");
    if (can_edit)
        for (PopupMenuItem& item : T_Select::GetSelectedEdgeOptions(false))
            items.push_back(std::move(item));
    return items;
}
