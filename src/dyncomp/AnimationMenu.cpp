// The menu of the animation tool.

#include "dyncomp/T_Animation.h"
#include "dyncomp/T_EditAnimation.h"
#include "engine/platform/Numbers.h"
#include "engine/scene/Template.h"
#include "link/EditRecords.h"
#include "link/ExecuteOp.h"
#include "link/NetworkConn.h"
#include "tools/framework/ToolPopupMenu.h"
#include "tools/framework/ToolSelectionUI.h"
#include "tools/snapping/LaserFinder.h"
#include "vrui/PopupDialog.h"
#include "wire/KApplyGeometry.h"

using namespace engine;
using ECheckbox = PopupMenuItem::ECheckbox;

namespace {

constexpr double NORMAL = 0.5, SLOW = 1, FAST = 0.25; // seconds
constexpr double SAME = 1e-5;
bool Same(double a, double b)
{
    return std::abs(a - b) < SAME;
}

// How a simple animation moves.
struct Speed {
    double seconds, ease_in, ease_out;
    explicit Speed(const GroupDefinition::Animation& record)
        : seconds(record.speed < SAME ? NORMAL : record.speed), ease_in(record.ease_in),
          ease_out(record.ease_out)
    {
    }
    bool IsUsual() const { return Same(ease_in, 0) && Same(ease_out, 100); }
    bool Is(double usual) const { return IsUsual() && Same(seconds, usual); }
    bool IsCustom() const { return !Is(NORMAL) && !Is(SLOW) && !Is(FAST); }
};

// The group that has an animation, from the one that was hit upwards; else that one.
std::shared_ptr<GroupGeometry> AnimatedAround(const std::shared_ptr<FaceGeometry>& face)
{
    if (!face)
        return nullptr;
    std::shared_ptr<GroupGeometry> found = face->group_geom;
    for (auto at = found; at; at = at->Parent())
        if (at->gdef->animation) {
            found = at;
            break;
        }
    return found->Parent() ? found : nullptr; // not the model itself
}

} // namespace

// What can be done with the animation of that group; none: there is no group.
struct T_Animation::EditState {
    bool can_edit = false;
    std::optional<Speed> speed; // none: there is nothing to change
    std::string line = "edit animation...", why_not;

    explicit EditState(const GroupDefinition* gdef)
    {
        if (!gdef) {
            why_not = "select a component to\nadd or edit its animation";
        } else if (gdef->locked) {
            line =
                std::string("locked ") + (gdef->cdef->is_component_instance ? "instance" : "group");
            why_not = "cannot edit animation because\nthe component or group is locked";
        } else {
            can_edit = true;
            if (gdef->animation)
                speed.emplace(*gdef->animation);
            else
                line = "add animation...";
        }
    }
};

// ── Which group it is about ──

bool T_Animation::OpensMenuLater(Controller& ctrl)
{
    menu_ray = {};
    if (menu.ready || CurrentlyUsingSomeTool() || plays.LastFound(ctrl))
        return false;
    menu_ray = IdentityToken::New();
    SceneLoader::StartCustomCoroutine(
        OpenMenuAfterRay(this, &ctrl, AnimationFinder::GetRay(ctrl), menu_ray));
    return true;
}

Task T_Animation::OpenMenuAfterRay(Ref<T_Animation> tool, Ref<Controller> ctrl, Ray ray,
                                   IdentityToken token)
{
    using Face = std::shared_ptr<FaceGeometry>;
    auto trace = [geometry = model().geometry, ray]() -> Face {
        auto access = geometry->WaitBVHAccess();
        return LaserFinder::Th_RayTrace(*access, ray, std::numeric_limits<float>::infinity(),
                                        false);
    };
    const BkgndThread::Compute<Face> search(trace);
    std::optional<Face> answer;
    while (!answer) {
        co_await NextFrame();
        if (!tool || !ctrl || tool->menu_ray != token)
            co_return;
        answer = search.TryGetAnswer();
    }
    struct Reopening { // ends also when opening it fails
        T_Animation& tool;
        ~Reopening() { tool.menu = {}; }
    } reopening{*tool};
    tool->menu = {true, AnimatedAround(*answer)};
    ToolPopupMenu::ActionMenuClick(*ctrl, &*tool);
}

std::vector<PopupMenuItem> T_Animation::ToolMenuCommands(Controller& ctrl)
{
    if (CurrentlyUsingSomeTool())
        return BuildToolMenuCommands(ctrl, nullptr);
    const Group found = plays.LastFound(ctrl);
    return BuildToolMenuCommands(ctrl, found ? found : menu.ggeom);
}

// For as long as the menu is open that begins now.
Task T_Animation::ShowGroupOfMenu(Ref<T_Animation> tool, Ref<Controller> ctrl, Group ggeom)
{
    co_await NextFrame();
    const auto menu = PopupDialog::temporary_dialog();
    while (tool && ctrl && menu && menu == PopupDialog::temporary_dialog()) {
        tool->plays.ActivateAnimationForEdit(*ctrl, ggeom);
        co_await NextFrame();
    }
}

// ── Its lines ──

std::vector<PopupMenuItem> T_Animation::BuildToolMenuCommands(Controller& ctrl, const Group& ggeom)
{
    std::vector<PopupMenuItem> items;
    items.emplace_back(
        "reset all original positions",
        ForTool(*this, [](T_Animation& tool) { tool.plays.DeactivateAnimations(true, false); }),
        "Unlike in SketchUp, animating a group does\nnot actually move it in the original model.\n"
        "All animations change back to their in-model\npositions when you switch to other tools "
        "or\n"
        "choose this command.");

    if (ggeom)
        SceneLoader::StartCustomCoroutine(ShowGroupOfMenu(this, &ctrl, ggeom));
    const EditState state(ggeom ? ggeom->gdef.get() : nullptr);
    const NetworkConn& hub = *SceneLoader::Get<NetworkConn>();
    if (!hub.IsConnectedForEdits() || hub.IsStandaloneEditing()) {
        items.emplace_back("edit animation...", PopupMenuItem::Action(),
                           "not supported when not connected to SketchUp");
    } else {
        auto start_editing = ForTool(*this, [ctrl = Ref(&ctrl), ggeom](T_Animation& tool) {
            if (ctrl)
                tool.EditAnimationMode(*ctrl, ggeom);
        });
        items.push_back(PopupMenuItem::separator());
        items.emplace_back(state.line, PopupMenuItem::ActionIf(state.can_edit, start_editing),
                           state.why_not);
        AddChanges(items, ggeom ? ggeom->gdef->group_id : 0, state);
    }
    if (const auto& speed = state.speed)
        items.emplace_back(NumberText(speed->seconds, 2) + "s / easein " +
                               NumberText(speed->ease_in, 0) + " / easeout " +
                               NumberText(speed->ease_out, 0),
                           PopupMenuItem::BulletIf(speed->IsCustom()), PopupMenuItem::Action(),
                           "details of the current animation setting");
    return items;
}

void T_Animation::AddChanges(std::vector<PopupMenuItem>& items, int group_id,
                             const EditState& state)
{
    const bool has_one = state.speed.has_value();
    auto remove = ForTool(*this, [group_id](T_Animation& tool) { tool.RemoveAnimation(group_id); });
    items.emplace_back("remove animation", PopupMenuItem::ActionIf(has_one, remove),
                       has_one ? "" : "there is none to remove");
    items.push_back(PopupMenuItem::separator());
    auto add_speed = [&](const char* text, double seconds, const char* hint) {
        auto set = ForTool(*this, [=](T_Animation& tool) { tool.SetAnimSpeed(group_id, seconds); });
        const bool current = has_one ? state.speed->Is(seconds)
                                     : state.can_edit && seconds == NORMAL; // of a new one
        items.emplace_back(text, PopupMenuItem::BulletIf(current),
                           PopupMenuItem::ActionIf(has_one, set), hint);
    };
    add_speed("normal speed (½ seconds)", NORMAL, "set the animation to complete in 0.5 seconds");
    add_speed("slow speed (1 second)", SLOW, "set the animation to complete in 1 second");
    add_speed("fast speed (¼ second)", FAST, "set the animation to complete in 0.25 seconds");
}

// ── What they do ──

void T_Animation::EditAnimationMode(Controller& ctrl, const Group& ggeom)
{
    auto tool = FindTool<T_EditAnimation>();
    if (!tool)
        tool = Instantiate(editAnimationTool, SceneLoader::Get<ToolSelectionUI>()->transform);
    tool->StartEditingAnimation(*this, ggeom);
    ToolBase::StartUsingTool(*tool, ctrl, false);
}

void T_Animation::SendEdit(const Record& edit, const char* undo_name)
{
    ExecuteOp::ExecuteOperations(ExecuteOp::GetNativeGroupTransform(),
                                 {edit, KApplyGeometry::Named(undo_name)});
}

void T_Animation::RemoveAnimation(int group_id)
{
    auto edit = NewRecord<KSetAnimation>();
    edit->group_id = group_id;
    edit->mask = KSetAnimation::M_REMOVE;
    SendEdit(edit, "Remove Animation");
}

void T_Animation::SetAnimSpeed(int group_id, double seconds)
{
    auto edit = NewRecord<KSetAnimation>();
    edit->group_id = group_id;
    edit->mask = KSetAnimation::M_SET_SPEED;
    edit->speed = seconds;
    edit->easeout = 100;
    SendEdit(edit, "Set Animation speed");
}
