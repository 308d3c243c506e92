#include "tools/selecting/T_LaserSelect.h"

#include "engine/scene/Template.h"
#include "tools/selecting/T_Select.h"
#include "tools/snapping/LaserFinder.h"

using namespace engine;

ENGINE_COMPONENT(T_LaserSelect)

T_LaserSelect::Target T_LaserSelect::PickSelectionWithLaserLine(Controller& ctrl,
                                                                const Sweep* under_way) const
{
    LaserFinder::Hit hit = LaserFinder::RayTrace(ctrl);
    const bool selectable =
        hit.closest && (hit.closest->IfFace() || hit.closest->IsSubgroup(false));
    Target target;
    target.selected =
        under_way ? !under_way->adds : hit.closest && Selection::Current().IsSelected(*hit.closest);
    auto material = target.selected ? minusMat : plusMat;
    auto pointer = target.selected ? minusPointer : plusPointer;
    float length = hit.time;
    if (selectable) {
        target.pick = hit.closest;
        target.place = hit.ray.origin + hit.time * hit.ray.direction;
    } else {
        const Vector3 in_room = LaserFinder::RayDirection(ctrl) * LaserFinder::MISS_RAY_DISTANCE;
        length = glm::length(Selection::GetModel()->transform->VectorToLocal(in_room));
        if (!under_way) {
            material = cantApplyMat;
            pointer = minusPointer;
        }
    }
    const Quaternion hand = GetRot(ctrl);
    target.turn = Between(hand * Vector3(0, 0, 1), hit.ray.direction);
    OverlayDrawing::OverlayPointer(GetPos(ctrl), target.turn * hand, pointer);
    OverlayRay(hit.ray, length, material);
    return target;
}

bool T_LaserSelect::HandleHover(Controller& controller)
{
    const Target target = PickSelectionWithLaserLine(controller, nullptr);
    std::string hint;
    if (target.pick) {
        hint = target.pick->GetText(target.selected ? "deselect " : "select ");
        if (target.pick->IfFace())
            hint += " (double/triple click for adjacent)";
        else if (target.pick->IsSubgroup(true))
            hint += " (double-click to open)";
        FlashFlat(controller, target.pick,
                  target.selected ? Selection::SELECTED_COLOR : Selection::ADD_COLOR);
    } else {
        const auto geometry = Selection::geometry();
        const bool in_group = geometry && !geometry->CurrentGroupIsTopLevel();
        hint = in_group ? "deselect all (double-click to close)" : "deselect all";
    }
    CustomHint(controller, hint);
    return PressDown(controller) && StartLaserSelection(controller, target);
}

// A hand that pulls a trigger trembles, and its ray leaves what is small or far away.
bool T_LaserSelect::IsWhereItClicked(const Controller& ctrl) const
{
    constexpr float TREMBLE = 0.999914f; // the cosine of three quarters of a degree
    const Ray ray = LaserFinder::CtrlRay(ctrl);
    return clicks.IsOnThing() &&
           glm::dot(ray.direction, Normalized(clicked_place - ray.origin)) > TREMBLE;
}

bool T_LaserSelect::StartLaserSelection(Controller& ctrl, const Target& target)
{
    Selection& selection = Selection::Current();
    if (PressDownDoubleClick(ctrl)) { // or the next of several things, by a turn of the wrist
        if (clicks.IsOn(target.pick) || IsWhereItClicked(ctrl)) {
            const auto done = clicks.ClickedAgain(ctrl);
            if (done == ItemClicks::Did::OpenedGroup)
                return false;
            if (done == ItemClicks::Did::SelectedMore) {
                sweep.Begin({true, plusPointer, target.turn});
                return true;
            }
        } else if (!clicks.IsOnThing() && !target.pick) {
            selection.ClearSelection();
            T_Select::ActionOpenCloseGroup(nullptr, 1, false, true);
            return false;
        }
    }
    SelectionGrowth::GiveUp();
    clicks.ClickedOn(target.pick);
    clicked_place = target.place;
    sweep.Begin({!target.selected, target.pick ? Ref<O_Pointer>() : minusPointer, target.turn});
    if (target.pick)
        ContinueSelection(target.pick);
    else
        selection.ClearSelection();
    return true;
}

bool T_LaserSelect::ContinueSelection(const Pick& sel)
{
    Selection& selection = Selection::Current();
    return sweep->adds ? selection.EnsureSelection(sel) : selection.RemoveSelection(*sel);
}

void T_LaserSelect::HandleDrag(Controller& follow_ctrl, Ref<Controller>)
{
    if (sweep->idle_pointer) {
        OverlayDrawing::OverlayPointer(GetPos(follow_ctrl), sweep->turn * GetRot(follow_ctrl),
                                       sweep->idle_pointer);
        return;
    }
    const Target target = PickSelectionWithLaserLine(follow_ctrl, &*sweep);
    if (target.pick && ContinueSelection(target.pick)) {
        SendHapticPulse(follow_ctrl, false);
        if (!IsWhereItClicked(follow_ctrl))
            clicks.Forget();
    }
}

void T_LaserSelect::HandleClickToolBoxButton()
{
    LaserFinder::ClearCache();
    clicks.Forget();
}

std::vector<PopupMenuItem> T_LaserSelect::ToolMenuCommands(Controller& ctrl)
{
    auto select = FindTool<T_Select>();
    return select ? select->SelectionToolMenuCommands(ctrl, true) : std::vector<PopupMenuItem>();
}
