#include "notes/T_Text.h"

#include "core/Options.h"
#include "engine/scene/Template.h"
#include "link/ExecuteOp.h"
#include "link/InboundCommands.h"
#include "link/NetworkConn.h"
#include "notes/AudioDlgPlayer.h"
#include "notes/TextNoteEdit.h"
#include "vrui/InProgress.h"
#include "vrui/PopupDialogsContainer.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(T_Text)

namespace {

using Style = TextDefinition::Style;

TextNotes& Labels()
{
    return *SceneLoader::Get<TextNotes>();
}

// What a new label says of the thing at which it points.
std::string DefaultText(const Picks::Select& pick)
{
    if (auto edge = pick.IfEdge())
        return ToolBase::Distance2Text(Vector3d::Distance(edge->p1, edge->p2));
    if (auto on_face = pick.IfFace(); on_face && on_face->face)
        return ToolBase::Area2Text(on_face->face->FaceArea());
    if (auto group = pick.IfGroup(); group && group->topggeom) {
        const auto& cdef = *(group->ggeom ? group->ggeom : group->topggeom)->gdef->cdef;
        return cdef.cdef_name.empty() ? cdef.Kind() : cdef.cdef_name;
    }
    return T_Text::DEFAULT_TEXT;
}

// Labels show a change at once, but the desktop may refuse it: then they go back.
Task ShowWhatTheModelHasAfter(Ref<ExecuteOp> edit)
{
    auto is_acknowledged = [edit] { return !edit; };
    co_await Until(is_acknowledged);
    Labels().UpdateTextNotes();
}

} // namespace

void T_Text::InitializeTool()
{
    KApplyGeometry::SetIcon("Text", GetToolPrefab());
    KApplyGeometry::SetIcon("Move Text", textToolMovePointer);
    KApplyGeometry::SetIcon("Edit Text", textToolEditPointer);
    InboundCommands::Fill("recdata", [](const Inbound& in) {
        if (auto player = PopupDialogsContainer::GetDialog<AudioDlgPlayer>())
            player->RecDataCommand(in.record);
    });
}

// ── Hovering ──

bool T_Text::HandleHover(Controller& ctrl)
{
    if (SceneLoader::Get<NetworkConn>()->IsStandaloneEditing()) {
        InProgress::MARK(ctrl);
        return false;
    }
    const auto found = Labels().PickTextEntity(ctrl.position());
    ctrl.GetAdditionalData(hovered) = found ? TextLabel(*found->display) : TextLabel();
    return found ? HoverLabel(ctrl, *found) : HoverModel(ctrl);
}

bool T_Text::HoverModel(Controller& ctrl)
{
    if (!GetOptionTextLabels()) {
        CustomHint(ctrl, "Text Labels disabled (Settings, Rendering)");
        OverlayPointer(GetPos(ctrl), GetRot(ctrl), Selection::Current().cantUseToolPrefab);
        return false;
    }
    const Pick closest = FindClosest(ctrl, SnapCodes::ACCEPT_SUBGROUP);
    const std::string hint = closest->GetText("attach text to ");
    CustomHintSticky(ctrl, closest, hint.empty() ? "add text pointing here" : hint);
    closest->FlashSnatchIcon(true);
    OverlayPointer(closest->GetPoint(), GetRot(ctrl), textToolAddPointer);
    if (!PressDown(ctrl))
        return false;
    change.Begin({.mode = Mode::Add, .pointed_at = closest, .new_position = closest->GetPoint()});
    return true;
}

bool T_Text::HoverLabel(Controller& ctrl, const TextNotes::Pick& found)
{
    TextNoteDisplay& display = *found.display;
    TextNotes::Highlight(display, false);
    const bool at_loudspeaker =
        display.loudspeakerPointer && found.collider->object == display.loudspeakerPointer->object;
    if (!display.entity_ggeom->is_active_self() && !(at_loudspeaker && display.has_sound)) {
        CustomHint(ctrl, "text in subgroup");
        OverlayPointer(GetPos(ctrl), GetRot(ctrl), Selection::Current().cantUseToolPrefab);
        return false;
    }
    if (at_loudspeaker) {
        HoverSound(ctrl, display);
        return false;
    }
    if (const auto sphere = found.collider.As<SphereCollider>()) {
        CustomHint(ctrl, "move text");
        OverlayPointer(Vector3d(sphere->center), GetRot(ctrl), textToolMovePointer);
        if (!PressDown(ctrl))
            return false;
        StartMove(ctrl, display);
        return true;
    }
    CustomHint(ctrl, "edit text");
    OverlayPointer(GetPos(ctrl), GetRot(ctrl), textToolEditPointer);
    if (PressDown(ctrl)) {
        TextNoteEdit::Start(ctrl, display);
        PopupDialogsContainer::CloseDialog<AudioDlgPlayer>();
    }
    return false;
}

void T_Text::HoverSound(Controller& ctrl, TextNoteDisplay& display)
{
    display.HighlightLoudspeaker(false);
    CustomHint(ctrl, display.has_sound ? "listen" : "record your voice");
    if (PressDown(ctrl))
        StartSound(ctrl, display, !display.entity_ggeom->is_active_self());
}

void T_Text::StartSound(Controller& ctrl, TextNoteDisplay& display, bool auto_close)
{
    AudioDlgPlayer::Open(ctrl, display, auto_close);
}

// ── A new label ──

void T_Text::DragNew(Controller& follow_ctrl)
{
    const Vector3d end = change->pointed_at->GetPoint();
    change->new_position = GetPos(follow_ctrl);
    OverlayPointer(change->new_position, GetRot(follow_ctrl), textToolAddPointer);
    const LineLook look{.thickness = HALFTHICK_LINE};
    OverlayEdge(change->new_position, end, lineNewMat, look);
    const auto [one, other] =
        TextNotes::ComputeArrowEnd(Vector3(change->new_position), Vector3(end));
    OverlayEdge(Vector3d(one), end, lineNewMat, look);
    OverlayEdge(Vector3d(other), end, lineNewMat, look);
}

void T_Text::AcceptNew()
{
    const Vector3d end = change->pointed_at->GetPoint();
    const NativeTransform nat = ExecuteOp::GetNativeGroupTransform();
    auto add = NewRecord<KAddText>();
    add->arrowend = nat.Point3a(end);
    add->textpivot = nat.Point3a(change->new_position);
    add->text = DefaultText(*change->pointed_at);
    OverlayEdge(change->new_position, end, lineNewMat); // blinks
    ExecuteOp::ExecuteOperations(nat, {add, KApplyGeometry::Named("Text")});
}

// ── Moving one ──

void T_Text::StartMove(Controller& ctrl, const TextNoteDisplay& display)
{
    const Vector3d hand = GetPos(ctrl);
    const bool at_end = display.HasLeader() && Vector3d::Distance(hand, display.d_arrowend) <=
                                                   Vector3d::Distance(hand, display.d_textpivot);
    const Vector3d from = at_end ? display.d_arrowend : display.d_textpivot;
    auto initial = std::make_shared<InputPoint>();
    initial->SetPosition(from);
    change.Begin({.mode = at_end ? Mode::MoveArrowEnd : Mode::MoveTextPivot,
                  .label = TextLabel(display),
                  .new_position = from,
                  .initial_input_point = initial,
                  .ignore_snaps = IgnoreSnaps::AtPoint(from)});
}

bool T_Text::MoveTo(const Vector3d& position)
{
    const Ref<TextNoteDisplay> display = change->label.Find();
    if (!display)
        return false;
    (change->mode == Mode::MoveArrowEnd ? display->d_arrowend : display->d_textpivot) = position;
    return true;
}

void T_Text::DragMoved(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    const bool leader = change->mode == Mode::MoveArrowEnd;
    Pick pick = leader ? FindClosest(follow_ctrl,
                                     SnapCodes::ACCEPT_REFERENTIAL | SnapCodes::ACCEPT_ANYGROUP)
                       : std::make_shared<Selection::SelectVoid>(GetPos(follow_ctrl));
    AddOtherInputPointsLockable(other_ctrl, pick, change->initial_input_point);
    if (leader) {
        AutoAdjust(pick, {.follow_ctrl = &follow_ctrl, .ignore_snaps = change->ignore_snaps},
                   change->initial_input_point);
        CustomHintAndInputPoint(follow_ctrl, pick, "move leader" + pick->GetText(" to "));
        pick->FlashSnatchIcon(true);
    }
    change->new_position = pick->GetPoint();
    OverlayPointer(change->new_position, GetRot(follow_ctrl), textToolAddPointer);
    if (!MoveTo(change->new_position))
        Cancel();
}

// ── One use ──

void T_Text::HandleDrag(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    if (change->mode == Mode::Add)
        DragNew(follow_ctrl);
    else
        DragMoved(follow_ctrl, other_ctrl);
}

void T_Text::HandleAccept()
{
    if (change->mode == Mode::Add) {
        AcceptNew();
        return;
    }
    auto move = NewRecord<KMoveText>();
    auto& moved = change->mode == Mode::MoveArrowEnd ? move->arrowend : move->textpivot;
    moved = ExecuteOp::GetNativeGroupTransform().Point3a(change->new_position);
    if (!ExecuteMove(change->label, move, "Move Text"))
        HandleCancel();
}

void T_Text::HandleCancel()
{
    if (change && change->mode != Mode::Add)
        MoveTo(change->initial_input_point->GetPosition());
}

// ── Edits of labels ──

bool T_Text::ExecuteMove(const TextLabel& label, std::shared_ptr<KMoveText> op,
                         const char* undo_name, bool leader_goes)
{
    const NativeTransform nat = ExecuteOp::GetNativeGroupTransform();
    const auto group = label.group.lock();
    if (!group || nat.owner.lock() != group || label.entity_id == 0)
        return false;
    op->id = label.entity_id;
    if (auto display = label.Find(); display && leader_goes)
        OverlayEdge(display->d_textpivot, display->d_arrowend,
                    Selection::GetMaterial(Selection::DELETE_COLOR), {.for_removal = true});
    const auto edit = ExecuteOp::ExecuteOperations(nat, {op, KApplyGeometry::Named(undo_name)});
    if (!edit)
        return false;
    SceneLoader::StartCustomCoroutine(ShowWhatTheModelHasAfter(edit));
    return true;
}

void T_Text::Erase(const TextLabel& label)
{
    auto erase = NewRecord<KMoveText>();
    erase->erase = 1;
    ExecuteMove(label, erase, "Erase Text", true);
}

bool T_Text::ChangeText(const TextLabel& label, const std::string& newtext)
{
    const auto display = label.Find();
    if (newtext.empty() && !(display && display->has_sound))
        return false;
    auto edit = NewRecord<KMoveText>();
    edit->text = newtext;
    edit->settext = 1;
    return ExecuteMove(label, edit, "Edit Text");
}

// ── The menu ──

std::vector<PopupMenuItem> T_Text::ToolMenuCommands(Controller& ctrl)
{
    const TextLabel label = ctrl.GetAdditionalData(hovered);
    const Ref<TextNoteDisplay> display = label.Find();
    auto play = [label, hand = Ref<Controller>(&ctrl)] {
        if (auto found = label.Find())
            StartSound(*hand, *found, false);
    };
    std::vector<PopupMenuItem> items{
        {"tape player", PopupMenuItem::ActionIf(bool(display), play)},
        PopupMenuItem::separator(),
        {"arrow style", PopupMenuItem::ECheckbox::Centered, PopupMenuItem::Action()}};
    struct Choice {
        const char* name;
        Style style;
        int flags; // as the desktop has them
    };
    const bool can_change = display && display->entity_ggeom->is_active_self();
    for (const Choice& choice :
         {Choice{"open arrow", Style::Arrow, 0x66}, Choice{"dot", Style::Dot, 0xA6},
          Choice{"no arrow", Style::NoArrow, 0x26},
          Choice{"hidden leader", Style::NoLeader, 0x06}}) {
        auto choose = [label, flags = choice.flags] {
            auto change_style = NewRecord<KMoveText>();
            change_style->flags = flags;
            ExecuteMove(label, change_style, "Text Arrow style");
        };
        items.emplace_back(choice.name,
                           PopupMenuItem::CheckedIf(display && display->style == choice.style),
                           PopupMenuItem::ActionIf(can_change, choose));
    }
    return items;
}
