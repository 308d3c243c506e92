// The panel of icons: where it stands, what the hand is at, and how the icons show it.

#include "core/Options.h"
#include "core/RunState.h"
#include "engine/frame/Frame.h"
#include "engine/frame/Task.h"
#include "engine/ui/Text.h"
#include "geometry/ComponentDefinition.h"
#include "link/NetworkConn.h"
#include "model/Model.h"
#include "tools/framework/TextOnController.h"
#include "tools/framework/ToolPopupMenu.h"
#include "tools/framework/ToolSelectionUI.h"
#include "vrui/IModelSight.h"
#include "vrui/Pelmora.h"
#include "vrui/PopupDialog.h"

using namespace engine;

namespace {

constexpr Vector2 OPENING_PLACE{0, -0.07f}; // of the hand in the flat layout
constexpr float TOWARDS_PERSON = 0.007f;
constexpr Vector3 NOWHERE{0, 0, -100}; // hovers nothing

struct State {
    bool run_fixed_update = false;
};
RunState<State> refresh;
RunState<Vector3> before_walls; // where the open panel stands, from its place at the hand

Quaternion Yaw(float degrees)
{
    return Euler({0, degrees, 0});
}
float SquaredDistance(Vector3 a, Vector3 b)
{
    return glm::dot(a - b, a - b);
}

// A hand at a wall, in a cupboard or behind a dialog opens icons where one can't see them. The
// panel comes level towards the person then: to the place that costs least of those that it tries.
// The way there costs, and so does each icon that is hidden there.
template <class Icons>
Vector3 WayBeforeWalls(const Transform& panel, const Icons& icons)
{
    constexpr float FOR_AN_ICON = 0.065f; // metres that it comes at most for each that this shows
    constexpr float STEP = 0.03f, FARTHEST = 0.35f, BEFORE_EYES = 0.1f, THICK = 0.02f; // metres
    const Vector3 head = Pelmora::GetHeadTransform()->Position();
    const Vector3 level = (head - panel.Position()) * Vector3(1, 0, 1), back = Normalized(level);
    const Obstacles obstacles;
    auto cost = [&](float way) {
        const auto hidden = std::ranges::count_if(icons, [&](const auto& icon) {
            const Vector3 rear = icon->transform->Position() + (way - THICK) * back;
            return icon->object->ActiveSelf() && obstacles.FreeWay(head, rear) < 1;
        });
        return way + FOR_AN_ICON * float(hidden);
    };
    const float farthest = std::min(FARTHEST, glm::length(level) - BEFORE_EYES);
    float best = 0, least = cost(0);
    for (float way = STEP; way < std::min(least, farthest); way += STEP)
        if (const float here = cost(way); here < least) {
            least = here;
            best = way;
        }
    return best * back;
}

} // namespace

void ToolSelectionUI::RefreshSoon()
{
    refresh->run_fixed_update = true;
}

void ToolSelectionUI::OnFixedStep()
{
    if (!std::exchange(refresh->run_fixed_update, false))
        return;
    for (auto& icon : Icons(menuOptions))
        icon->PotentiallyShow();

    const Model& model = ToolBase::model();
    if (!model.referentialObject)
        return;
    bool visible = false;
    if (!model.tutorial && model.geometry) {
        visible = show_selection;
        if (!visible) {
            auto access = model.geometry->TryReadAccess();
            if (!access) {
                RefreshSoon(); // the axes stay as they are until it is known
                return;
            }
            auto opened = access->CurrentCDef();
            visible = opened && opened->IsCompletelyEmpty();
        }
    }
    model.referentialObject->SetActive(visible);
}

// ── Where the panel stands ──

float ToolSelectionUI::GetControllerMainEulerAngle(const Controller& controller)
{
    constexpr float SMALL = 1e-9f;
    const Vector3 from_head = controller.position() - Pelmora::GetHeadTransform()->Position();
    if (glm::dot(from_head, from_head) < SMALL)
        return 0;
    const Vector3 up = Vector3(0, 1.2f, 0) - Normalized(from_head);
    if (glm::dot(up, up) < SMALL)
        return 0;
    const Vector3 forward = Between(up, {0, 1, 0}) * controller.forward();
    return EulerDegrees(Look(forward)).y;
}

Vector3 ToolSelectionUI::GetCurvingEffect(Vector2 p, Quaternion& rotation)
{
    const float turn = p.x / CURVING_EFFECT;
    rotation = Yaw(glm::degrees(turn));
    return {CURVING_EFFECT * std::sin(turn), p.y, CURVING_EFFECT * (std::cos(turn) - 1)};
}

void ToolSelectionUI::MoveToolboxToFixedPosition(const Controller& controller)
{
    transform->SetRotation(Yaw(GetControllerMainEulerAngle(controller)));
    transform->SetPosition(controller.position() - Vector3(shift, 0) * transform->LocalScale());
}

// The panel turns and comes along with the hand, which slides over it sideways and up and down.
Vector3 ToolSelectionUI::MoveToolbox(const Controller& controller)
{
    constexpr float JUMP = 5, FASTER = 1.5f; // metres; across, at a metre a second
    const Quaternion yaw = Yaw(GetControllerMainEulerAngle(controller));
    if (!std::isfinite(shift.x) || !std::isfinite(shift.y))
        shift = Vector2(0);
    Vector3 moved = controller.position() - previousControllerPos;
    if (!(glm::length(moved) < JUMP))
        moved = Vector3(0);
    const float size = transform->LocalScale().y;
    const float speed = std::min(glm::length(controller.velocity()), 1.0f);
    shift.x += std::pow(FASTER, speed) * glm::dot(moved / size, yaw * Vector3(1, 0, 0));
    shift.y += glm::dot(moved / size, yaw * Vector3(0, 1, 0));
    Quaternion curve;
    const Vector3 under_hand = GetCurvingEffect(shift, curve);
    previousControllerPos = controller.position();
    const Quaternion rotation = yaw * glm::conjugate(curve);
    transform->SetRotation(rotation);
    transform->SetPosition(controller.position() -
                           rotation * (size * (under_hand - Vector3(0, 0, TOWARDS_PERSON))) +
                           *before_walls);
    return under_hand;
}

void ToolSelectionUI::GrowToolboxIcons()
{
    const float seconds = Timed::time() - toolbox_initial_time;
    const float grown = 1 - 0.5f * std::min(std::exp(-60 * seconds), 1.0f);
    for (auto& icon : menuOptions) {
        if (icon->original_size == 0)
            icon->original_size = icon->transform->LocalScale().y;
        icon->transform->SetLocalScale(Vector3(grown * icon->original_size));
    }
}

// The hand, brought onto the sheet along a level line from its axis.
Vector3 ToolSelectionUI::ComputeShiftFromFixedToolbox(const Controller& controller) const
{
    const Vector3 p = transform->PointToLocal(controller.position());
    const float from_axis = p.z + CURVING_EFFECT;
    const float stretch = CURVING_EFFECT / std::hypot(p.x, from_axis);
    if (p.z < -0.495f || !(stretch >= 0.7f && stretch <= 2))
        return NOWHERE;
    return {p.x * stretch, p.y, from_axis * stretch - CURVING_EFFECT};
}

// ── A press on the touchpad ──

void ToolSelectionUI::Gt_onToolBoxDown(Controller& controller)
{
    if (GetUpdateEventSuspended())
        return;
    ToolCancel();
    if (auto tool = GetTool(controller))
        tool->HandleClickToolBoxButton();
    if (!CanShowMenuNow())
        return;
    DeactivateTools();
    previousControllerPos = controller.position();
    shift = OPENING_PLACE;
    transform->SetLocalScale(Vector3(float(GetToolboxSize()) * 0.01f));
    ShowGrayedTools(false);
    ShowCursor(controller);
    toolbox_initial_time = Timed::time();
    toolbox_fixed_in_space = GetToolboxFixed();
    *before_walls = Vector3(0);
    if (toolbox_fixed_in_space)
        MoveToolboxToFixedPosition(controller);
    Gt_onToolBoxDrag(controller);
    *before_walls = WayBeforeWalls(*transform, menuOptions);
    transform->SetPosition(transform->Position() + *before_walls);
    ToolBase::RemoveTextOnControllers();
}

void ToolSelectionUI::Gt_onToolBoxDrag(Controller& controller)
{
    if (!IsOpen())
        return;
    if (GetUpdateEventSuspended()) {
        LeaveToolBox();
        return;
    }
    if (toolbox_fixed_in_space)
        GrowToolboxIcons();
    const auto hovered =
        FindHovered(toolbox_fixed_in_space ? ComputeShiftFromFixedToolbox(controller)
                                           : MoveToolbox(controller));
    if (hovered != selected_menu_option) {
        if (hovered)
            controller.HapticPulse(500);
        selected_menu_option = hovered;
        ShowGrayedTools(false);
        ShowCursor(controller);
    }
    const GrayTool* icon = HoveredIcon();
    GrayTool::DrawAllGhosts(menuOptions,
                            icon ? icon->transform->Position() : controller.position());
}

void ToolSelectionUI::Gt_onToolBoxUp(Controller& controller)
{
    if (!IsOpen())
        return;
    // A hand that was lost while it pressed has not let go.
    const Ref<GrayTool> item = selected_menu_option && controller.isReady()
                                   ? menuOptions[size_t(*selected_menu_option)]
                                   : Ref<GrayTool>();
    GrayTool::ExecuteCmdDelegate command;
    if (item && !item->marked_inaccessible) {
        command = item->executeCmd;
        if (size_t(*selected_menu_option) >= grayedTools.size()) {
            ToolController::ReportTool(controller, item->toolName);
        } else {
            ToolController& held = GetToolController(controller);
            held.ForceSwitching();
            held.SetSelectedTool(*selected_menu_option, item->toolName);
        }
    }
    LeaveToolBox();
    if (command)
        command(controller);
}

void ToolSelectionUI::LeaveToolBox()
{
    HideGrayedTools();
    AdjustContextForTools();
    ActivateTools();
}

void ToolSelectionUI::Gt_onMenuClick(Controller& controller)
{
    if (!tools_activated || GetUpdateEventSuspended() ||
        PopupDialog::CloseExistingTemporaryDialog())
        return;
    auto tool = ToolBase::GetToolBaseForController(controller);
    ToolPopupMenu::ActionMenuClick(controller, tool ? &*tool : nullptr);
}

// ── What the hand is at ──

const GrayTool* ToolSelectionUI::HoveredIcon() const
{
    return selected_menu_option && IsOpen() ? &*menuOptions.at(size_t(*selected_menu_option))
                                            : nullptr;
}

// The hovered icon keeps the hover until another one is clearly nearer, and for a while when the
// hand is at none.
std::optional<int> ToolSelectionUI::FindHovered(Vector3 hover_point) const
{
    constexpr float KEPT = 0.7f, KEPT_ALONE = 0.15f, KEPT_COMMAND = 0.45f; // of squared distances
    constexpr float ANY_NEAR = 0.075f * 0.075f;
    const float limit = toolbox_fixed_in_space ? 0.045f * 0.045f : 0.03f * 0.03f;
    std::optional<int> candidate;
    float best = std::numeric_limits<float>::infinity(), nearest = best;
    auto test = [&](int i, float factor) {
        const GrayTool& icon = *menuOptions[size_t(i)];
        if (icon.fully_hidden)
            return;
        float d = SquaredDistance(hover_point, icon.tool_xyz());
        if (d < nearest && icon.object->ActiveSelf())
            nearest = d;
        if (i == selected_menu_option)
            d *= factor;
        if (d > limit || d >= best)
            return;
        candidate = i;
        best = d * 1.01f;
    };
    for (int i = 0; i < int(menuOptions.size()); ++i)
        test(i, KEPT);
    if (!candidate && selected_menu_option) {
        const GrayTool& icon = *HoveredIcon();
        test(*selected_menu_option,
             icon.executeCmd && !icon.onSelectMat ? KEPT_COMMAND : KEPT_ALONE);
        if (!candidate && nearest < ANY_NEAR)
            candidate = selected_menu_option;
    }
    return candidate;
}

void ToolSelectionUI::ShowCursor(Controller& controller)
{
    const GrayTool* icon = HoveredIcon();
    const bool holds_tool = icon && size_t(*selected_menu_option) < grayedTools.size() &&
                            !icon->marked_inaccessible && icon->toolPrefab;
    auto shown = controller.SetPointer(holds_tool ? icon->toolPrefab->object : Ref<SceneObject>());
    cursor_transform = holds_tool ? shown : Ref<Transform>();
}

// ── Icons ──

void ToolSelectionUI::AdjustGrayTool(GrayTool& icon)
{
    icon.flat = icon.transform->LocalPosition();
    Quaternion curve;
    const Vector3 curved = GetCurvingEffect(Vector2(icon.flat), curve);
    icon.target = curved + Vector3(0, icon.tweakVerticalPosition, 0);
    icon.transform->SetLocalPosition(curved);
    icon.transform->SetLocalRotation(icon.transform->LocalRotation() * curve);
    ChangeMaterialsToCustomShader(*icon.object);
}

void ToolSelectionUI::ChangeMaterialsToCustomShader(SceneObject& icon)
{
    const auto ordinary = Resource<Shader>("Lit");
    if (!customShader)
        return;
    for (auto& renderer : icon.Below<Renderer>(true))
        for (auto& material : renderer->materials) {
            if (!material || material->shader != ordinary)
                continue;
            Ref<Material>& own = mat_mapping[material.Id()];
            if (!own) {
                own = material->Copy();
                own->shader = customShader;
            }
            material = own;
        }
}

void ToolSelectionUI::ShowGrayedTools(bool force_all_enabled)
{
    const bool again = IsOpen();
    if (!again) {
        menuOptions = grayedTools;
        selected_menu_option.reset();
        auto add = [this](Ref<GrayTool> icon, Ref<GrayTool> parent) {
            icon->submenuFrom = parent;
            AdjustGrayTool(*icon);
            if (!icon->dont_readd_to_menu_options)
                menuOptions.push_back(icon);
        };
        for (size_t i = 0; i < grayedTools.size(); ++i)
            if (auto tool = GetTool(int(i)))
                Guarded([&] { tool->PrepareMenuOptions(add); });
        FinalizeMarkedInaccessible(force_all_enabled);
    }
    for (auto& icon : menuOptions)
        icon->ToolBoxActivate();
    const Ref<GrayTool> selected =
        selected_menu_option ? menuOptions[size_t(*selected_menu_option)] : Ref<GrayTool>();
    GrayTool::UpdateMaterialColorOnTopLevelTools(menuOptions, selected ? &*selected : nullptr);
    if (selected)
        selected->EnsureSelected(menuOptions, again);
    const bool labelled = selected && !selected->toolName.empty();
    textHint->SetActive(labelled);
    if (labelled)
        ShowLabel(*selected);
}

void ToolSelectionUI::ShowLabel(const GrayTool& icon)
{
    constexpr Vector3 ABOVE{0, 0.0125f, -0.055f};
    constexpr float TILT = -12;
    Vector3 place = icon.transform->LocalPosition();
    Quaternion rotation = icon.transform->LocalRotation();
    if (icon.toolNameAlternatePosition) {
        place += rotation * ABOVE;
        rotation = rotation * Euler({TILT, 0, 0});
    }
    textHint->transform->SetLocalRotation(rotation);
    for (auto& text : textHint->Below<Text>(true))
        text->text = icon.toolName;
    if (auto pictures = textHint->Below<Graphic>(true); !pictures.empty())
        pictures[0]->color = icon.textHintColor;

    // Far away until the next fixed step, when its panel fits the new text.
    textHint->transform->SetPosition({0, 2000, 0});
    StartTask(this, [](Ref<ToolSelectionUI> toolbox, Vector3 at, uint64_t move) -> Task {
        co_await NextFixedStep();
        if (toolbox && toolbox->label_moves == move)
            toolbox->textHint->transform->SetLocalPosition(at);
    }(this, place, ++label_moves));
}

void ToolSelectionUI::HideGrayedTools()
{
    const Icons all = std::exchange(menuOptions, {});
    selected_menu_option.reset();
    for (size_t i = grayedTools.size(); i < all.size(); ++i)
        if (all[i])
            all[i]->DestroyGrayTool();
    for (auto& icon : grayedTools)
        icon->ToolBoxDeactivate();
    if (textHint)
        textHint->SetActive(false);
}

void ToolSelectionUI::BuildTemporaryMenuOptions(const std::function<void(const Icons&)>& callback)
{
    HideGrayedTools();
    ShowGrayedTools(true);
    Guarded([&] { callback(menuOptions); });
    HideGrayedTools();
}

void ToolSelectionUI::AddSmallerIconInsideUndoRedo(GrayTool& icon,
                                                   Ref<SceneObject> smallerIconPrefab)
{
    constexpr float SMALLER = 0.72f;
    auto copy = Instantiate(smallerIconPrefab, icon.transform);
    for (auto& overlay : copy->Below<Overlay>(true))
        DestroyNow(overlay);
    copy->transform->SetLocalPosition(Vector3(0));
    copy->transform->SetLocalScale(Vector3(SMALLER));
    copy->SetActive(true);
}

// ── Icons that can't be chosen now ──

void ToolSelectionUI::FinalizeMarkedInaccessible(bool force_all_enabled)
{
    const NetworkConn& link = *SceneLoader::Get<NetworkConn>();
    const bool view_only =
        !force_all_enabled && (link.IsViewingCloudModel() || link.EditsAreDisabled());
    std::set<uint64_t> with_accessible_sub_icon;
    for (auto& icon : menuOptions) {
        const bool switched_off =
            custom_disabled_tools_mode && custom_disabled_tools.contains(icon->GetDisplayName());
        const bool inaccessible =
            !force_all_enabled && (switched_off || (view_only && icon->IsToolForEdits(false)));
        MakeGrayToolInaccessible(*icon, inaccessible);
        if (!inaccessible && icon->submenuFrom)
            with_accessible_sub_icon.insert(icon->SubMenuBase().Id());
    }
    for (auto& icon : menuOptions)
        if (icon->submenuFrom)
            icon->fully_hidden = !with_accessible_sub_icon.contains(icon->SubMenuBase().Id());
}

// The marker covers the icon, whose drawing shows on it all the same.
static void ShowDrawing(GrayTool& icon, SceneObject& marker)
{
    auto pictures = marker.Below<Picture>(true);
    if (pictures.empty())
        return;
    for (auto& renderer : icon.object->Below<MeshRenderer>(true))
        for (auto& material : renderer->materials)
            if (auto drawing = material ? material->Get<Ref<Texture>>("_Drawing") : std::nullopt)
                pictures[0]->texture = *drawing;
    pictures[0]->SetEnabled(bool(pictures[0]->texture));
}

void ToolSelectionUI::MakeGrayToolInaccessible(GrayTool& icon, bool inaccessible)
{
    constexpr const char* MARKER = "MarkAsInaccessible";
    if (inaccessible == icon.marked_inaccessible)
        return;
    icon.marked_inaccessible = inaccessible;
    auto marker = icon.transform->Find(MARKER);
    if (inaccessible && !marker) {
        marker = Instantiate(disabledMarkerPrefab, icon.transform)->transform;
        marker->object->name = MARKER;
        marker->SetLocalPosition(Vector3(0));
        marker->SetLocalRotation({1, 0, 0, 0});
        marker->SetLocalScale(Vector3(1 / icon.transform->LocalScale().y)); // keeps its own size
        ShowDrawing(icon, *marker->object);
    }
    if (marker)
        marker->object->SetActive(inaccessible);
    icon.SetExtensionToolName(!inaccessible                    ? ""
                              : icon.displayName == "Settings" ? " (restart Quorvane to enable)"
                                                               : " (not active)");
    const auto keeps = marker ? marker->object->Below<Canvas>(true) : std::vector<Ref<Canvas>>();
    for (auto& renderer : icon.object->Below<Renderer>(true))
        if (keeps.empty() || renderer.Id() != keeps[0].Id())
            renderer->SetEnabled(!inaccessible);
}

// ── For others ──

void ToolSelectionUI::SerializeOverlays(ISerialization& ser) const
{
    if (!IsOpen())
        return;
    for (auto& icon : menuOptions)
        if (icon->object->ActiveSelf() && !icon->marked_inaccessible)
            icon->SerializeOverlayWithId(ser);
    if (cursor_transform)
        if (auto overlay = cursor_transform->object->Get<Overlay>())
            overlay->SerializeOverlayWithId(ser);
}
