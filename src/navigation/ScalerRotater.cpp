#include "navigation/ScalerRotater.h"

#include "core/CheckFinite.h"
#include "core/Offered.h"
#include "core/Options.h"
#include "core/SceneLoader.h"
#include "engine/platform/Numbers.h"
#include "model/Model.h"
#include "navigation/IRally.h"
#include "navigation/Navigation.h"
#include "navigation/T_Teleport.h"
#include "render/TableauChanger.h"
#include "render/VSM_Quorvane.h"
#include "tools/framework/LocalTool.h"
#include "tools/framework/TextOnController.h"
#include "tools/framework/ToolSelectionUI.h"
#include "tools/snapping/SnappingTool.h"
#include "vrui/Pelmora.h"

using namespace engine;

ENGINE_COMPONENT(ScalerRotater)

namespace {

constexpr int PULSE = 500;               // microseconds: a round scale
constexpr float SNAP = 0.07f;            // how near a round scale holds, as a part of it
constexpr float NEARLY_ROUND = 0.0051f;  // shown as round, but left as it is
constexpr float WHEEL = 0.666f;          // a unit of the wheel scales by e to this
constexpr float SMALLEST_SPAN = 1e-5f;   // metres between two hands that tell a direction
constexpr float HEIGHT_CHANGED = 0.041f; // metres
constexpr double HEIGHT_STAYS = 0.5;     // seconds after a turn
constexpr float TELLING_WAY = 0.06f;     // metres that both hands move until their aim is clear
constexpr float APART = 0.0468f;         // metres of it along the line between them: they scale

Model& TheModel()
{
    return *SceneLoader::Get<Model>();
}

Transform& Root()
{
    return *TheModel().transform;
}

float DisplayScale()
{
    return Root().LocalScale().y;
}

Quaternion YawOf(Vector3 direction)
{
    return Look({direction.x, 0, direction.z});
}

} // namespace

// ── The model's upright ──

bool ScalerRotater::CurrentlyGripping()
{
    return SceneLoader::Get<ScalerRotater>()->AnyGripButtonPressed();
}

Vector3 ScalerRotater::CurrentModelVectorUp()
{
    const Vector3 up = Root().DirectionToLocal({0, 1, 0});
    if (up.y * up.y > up.x * up.x + up.z * up.z)
        return {0, 1, 0};
    return Normalized({up.x, 0, up.z});
}

void ScalerRotater::TiltOrUntiltModel(Vector3 center)
{
    Vector3 up(0, 1, 0);
    if (ModelIsStraightUp()) {
        const Vector3 ahead = Root().DirectionToLocal(Pelmora::GetHeadTransform()->Forward());
        up = std::abs(ahead.x) > std::abs(ahead.z) ? Vector3(ahead.x < 0 ? -1 : 1, 0, 0)
                                                   : Vector3(0, 0, ahead.z < 0 ? -1 : 1);
    }
    ApplyTilting(up, center);
}

void ScalerRotater::ApplyTilting(Vector3 new_vector_up, Vector3 center)
{
    const Quaternion turn = Between(Root().DirectionToWorld(new_vector_up), {0, 1, 0});
    Navigation::WarehouseAppearsOrDisappears(turn * Root().Rotation(), center, true, false);
}

// ── Round scales: 1, 2, 5, 10, 20, 50 … and 1:2, 1:5 … ──

float ScalerRotater::DoSnap(float target, float snap_dist)
{
    if (!(target > MIN_SCALE))
        return MIN_SCALE;
    if (target >= MAX_SCALE)
        return MAX_SCALE;
    const float ratio = target >= 1 ? target : 1 / target;
    float unit = 1;
    if (ratio > 7)
        for (unit = 10; ratio > 7 * unit;)
            unit *= 10;
    for (const float digit : {1.0f, 2.0f, 5.0f})
        if (std::abs(ratio / unit - digit) < digit * snap_dist)
            return target >= 1 ? digit * unit : 1 / (digit * unit);
    return 0;
}

// ── Grips ──

void ScalerRotater::OnStart()
{
    SceneLoader::Get<ToolSelectionUI>()->SetUpdateEvent(
        UpdateEventNum::SCALERROTATER,
        [self = Ref(this)](const Controllers& controllers) {
            if (self)
                self->DoTracking(controllers);
        },
        true,
        [self = Ref(this)] {
            if (self)
                self->CancelTracking();
        });
}

// A hand that isn't tracked presses nothing.
bool ScalerRotater::GripCounts(const Controller& controller) const
{
    return controller.gripPressed() && object->Active() && TheModel().MoveRotateAllowed();
}

void ScalerRotater::DoTracking(const Controllers& controllers)
{
    for (const Ref<Controller>& ctrl : Pelmora::GetControllers())
        if (ctrl && !ctrl->isReady())
            if (auto& other = ctrl->GetAdditionalData(grips_hold_other); other == OtherThing::Held)
                other = OtherThing::Lost;
    for (const Ref<Controller>& ctrl : controllers) {
        OtherThing& other = ctrl->GetAdditionalData(grips_hold_other);
        if (!ctrl->gripPressed())
            other = OtherThing::None;
        if (other == OtherThing::Held || ctrl == grip_first || ctrl == grip_second ||
            !GripCounts(*ctrl))
            continue;
        const auto local = LocalTool::FromController(*ctrl);
        const auto tool = local ? local->FetchLocalToolBase(*ctrl) : nullptr;
        if (tool && tool->LocalToolGripDown(*ctrl))
            other = OtherThing::Held;
        else if (other == OtherThing::None)
            GripDown(*ctrl);
    }
    if (grip_second && !GripCounts(*grip_second))
        GripUp(*grip_second);
    if (grip_first && !GripCounts(*grip_first))
        GripUp(*grip_first);
    if (grip_first)
        GripDrag();
    else
        T_Teleport::DoJoystickTrackingForContinuousMovement(controllers);
}

void ScalerRotater::CancelTracking()
{
    if (grip_second)
        GripUp(*grip_second);
    if (grip_first)
        GripUp(*grip_first);
}

void ScalerRotater::GripDown(Controller& controller)
{
    if (!TheModel().geometry)
        return;
    if (!grip_first || grip_first == Ref(&controller)) {
        grip_first = &controller;
        grip_second = nullptr;
        grip_globalcenter = controller.position();
        original_model_y = Root().Position().y;
        mode = Mode::SingleHand;
    } else {
        // The one that was infinite after a scaling is taken afresh, too.
        if (!(std::abs(Root().Position().y - original_model_y) <= HEIGHT_CHANGED))
            original_model_y = Root().Position().y;
        original_model_scale = DisplayScale();
        grip_second = &controller;
        model_vector_up = CurrentModelVectorUp();
        ambiguous_org_first_pos = grip_first->position();
        ambiguous_org_second_pos = controller.position();
        const Vector3 span = ambiguous_org_second_pos - ambiguous_org_first_pos;
        const bool above_each_other = span.y * span.y > 2.5f * (span.x * span.x + span.z * span.z);
        mode = above_each_other                   ? Mode::Scaling
               : GetRestrictScaleOrRotateOption() ? Mode::Ambiguous
                                                  : Mode::Unrestricted;
        grip_rotation.reset();
        grip_scale.reset();
        grip_globalcenter = (ambiguous_org_first_pos + ambiguous_org_second_pos) * 0.5f;
    }
    prev_clamp = true;
    wheel_set_scale.reset();
    blocked_y = Timed::Time::Zero;
}

void ScalerRotater::GripUp(Controller& controller)
{
    HideVisualFeedback();
    if (auto texts = Offered<TextOnController>())
        texts->Deactivate(TextOnController::Scale);
    if (grip_first == Ref(&controller))
        grip_first = grip_second;
    grip_second = nullptr;
    if (grip_first) {
        const Vector3 tipped = model_vector_up - CurrentModelVectorUp();
        if (glm::dot(tipped, tipped) >= 1e-10f) {
            grip_first = nullptr;
            ApplyTilting(model_vector_up, grip_globalcenter);
            return;
        }
        const Mode before = mode;
        GripDown(*grip_first);
        if (before == Mode::Rotating)
            blocked_y = Timed::time() + HEIGHT_STAYS;
        else if (before == Mode::Scaling)
            original_model_y = std::numeric_limits<float>::infinity();
        return;
    }
    if (!Navigation::WarehouseAppearsOrDisappears({}, {}, false, true))
        TheModel().WarehouseDisappearsIfHighlyOutOfBounds();
    // On the floor of the room, shadows end softly only at the height for which they were drawn.
    if (TableauChanger::currentTableau() == TableauChanger::Warehouse)
        SceneLoader::Get<VSM_Quorvane>()->RecomputeIncremental();
    if (auto others = Offered<IRally>())
        others->RallyToMeIfEnabled();
}

// ── Each frame ──

void ScalerRotater::GripDrag()
{
    const Vector3 held_in_model = Root().PointToLocal(grip_globalcenter);
    Held held;
    if (!(grip_second ? DragTwoHands(held) : DragOneHand(held)))
        return; // this frame tells nothing
    wheel_set_scale.reset();

    const std::string label = LabelFor(held);
    if (auto texts = Offered<TextOnController>()) {
        constexpr float DELAY = 5;
        if (grip_second)
            texts->Deactivate(TextOnController::Scale);
        else
            texts->SetText(
                TextOnController::Scale, label,
                [self = Ref(this)](Controller& ctrl, float& scroll_y, float from_joystick) {
                    if (self)
                        self->Sr_scrollWheelMove(ctrl, scroll_y, from_joystick);
                },
                DELAY);
    }
    if (grip_second)
        ShowVisualFeedback(grip_first->position(), grip_second->position(), label);
    else
        HideVisualFeedback();

    Follow(held, held_in_model);
    if (mode == Mode::Ambiguous)
        RecogniseGesture();
}

bool ScalerRotater::DragOneHand(Held& held)
{
    held.center = grip_first->position();
    if (!CheckFinite::IsFinite(held.center))
        return false;
    if (wheel_set_scale)
        Root().SetLocalScale(Vector3(*wheel_set_scale));
    held.scale = DisplayScale();
    held.round = DoSnap(held.scale, NEARLY_ROUND);
    return true;
}

bool ScalerRotater::DragTwoHands(Held& held)
{
    const Vector3 first = grip_first->position(), second = grip_second->position();
    const Vector3 span = second - first;
    const float length = glm::length(span);
    held.center = (first + second) * 0.5f;
    if (!CheckFinite::IsFinite(held.center) || !(length >= SMALLEST_SPAN) || !std::isfinite(length))
        return false;
    if (!grip_scale)
        grip_scale = DisplayScale() / length;
    model_vector_up = CurrentModelVectorUp();

    if (mode == Mode::Rotating) {
        held.scale = original_model_scale;
        prev_clamp = false;
    } else {
        const float target = length * *grip_scale;
        held.round = DoSnap(target, SNAP);
        held.scale = held.round != 0 ? held.round : target;
        const bool clamp = held.round != 0;
        if (clamp && !prev_clamp)
            for (auto& ctrl : {grip_first, grip_second})
                ctrl->HapticPulse(PULSE);
        prev_clamp = clamp;
    }
    const Quaternion yaw = YawOf(span);
    if (mode != Mode::Scaling) {
        held.turned = grip_rotation.has_value();
        if (held.turned)
            Root().SetRotation(yaw * *grip_rotation);
        else
            grip_rotation = glm::conjugate(yaw) * Root().Rotation();
    }
    Root().SetLocalScale(Vector3(held.scale));

    if (mode != Mode::Ambiguous && mode != Mode::Rotating)
        ShowCross({}, {});
    else
        ShowCross(held.center, ModelIsStraightUp() ? Root().Rotation() : yaw);
    return true;
}

// What was under the hands is there again.
void ScalerRotater::Follow(const Held& held, Vector3 held_in_model)
{
    const Vector3 now = Root().PointToWorld(held_in_model);
    Vector3 place = Root().Position() + held.center - now;
    if (mode == Mode::Rotating || Timed::time() < blocked_y)
        place.y = original_model_y;
    Root().SetPosition(place);
    grip_globalcenter = held.center;
    SnappingTool::ChangedTopLevelScalePositionRotation(true);
    if (held.turned)
        TheModel().SetShadowInfo();
    else
        SceneLoader::Get<VSM_Quorvane>()->RecomputeIncrementalIfFar();
}

void ScalerRotater::RecogniseGesture()
{
    const Vector3 way1 = grip_first->position() - ambiguous_org_first_pos,
                  way2 = grip_second->position() - ambiguous_org_second_pos;
    if (glm::length(way1) + glm::length(way2) <= TELLING_WAY)
        return;
    const Vector3 between = Normalized(ambiguous_org_second_pos - ambiguous_org_first_pos);
    mode = std::abs(glm::dot(way1, between) - glm::dot(way2, between)) > APART ? Mode::Scaling
                                                                               : Mode::Rotating;
}

void ScalerRotater::Sr_scrollWheelMove(Controller& controller, float& scroll_y, float)
{
    if (!grip_first || grip_second)
        return;
    const float target = DisplayScale() * std::exp(scroll_y * WHEEL);
    if (!std::isfinite(target))
        return;
    float scale = DoSnap(target, SNAP);
    if (scale == 0) {
        prev_clamp = false;
        scale = target;
    } else if (!prev_clamp) {
        prev_clamp = true;
        controller.HapticPulse(PULSE);
    }
    scroll_y =
        std::log(target / scale) / WHEEL; // a round scale holds until the wheel has passed it
    wheel_set_scale = scale;
}

// ── What one sees ──

std::string ScalerRotater::LabelFor(const Held& held) const
{
    if (mode == Mode::Rotating)
        return "";
    if (mode == Mode::Ambiguous)
        return "<size=150>⇆</size>";
    if (held.round == 1)
        return "<size=90>scale</size>\n1 : 1";
    if (held.round > 1)
        return "<size=90>scale</size>\n" + NumberText(held.round, 0) + "<size=90> : 1</size>";
    if (held.round != 0)
        return "<size=90>scale</size>\n<size=90>1 : </size>" + NumberText(1 / held.round, 0);
    if (held.scale > 1)
        return "<size=90>scale ~</size>\n<size=90>" + NumberText(held.scale, 1) + " : 1</size>";
    return "<size=90>scale ~</size>\n<size=90>1 : " + NumberText(1 / held.scale, 1) + "</size>";
}

void ScalerRotater::ShowVisualFeedback(Vector3 start, Vector3 end, const std::string& text)
{
    constexpr int COLOR = 3;
    line->start = start;
    line->end = end;
    line->SetEnabled(true);
    if (!text_hint)
        text_hint = Instantiate(textHintPrefab, transform);
    text_hint->object->SetActive(true);
    text_hint->SetPositionAndText(start, end, COLOR, text);
}

void ScalerRotater::HideVisualFeedback()
{
    line->SetEnabled(false);
    if (text_hint)
        text_hint->object->SetActive(false);
    ShowCross({}, {});
}

void ScalerRotater::ShowCross(Vector3 position, std::optional<Quaternion> rotation)
{
    if (!cross && rotation)
        cross = Instantiate(crossPrefab, transform);
    if (!cross)
        return;
    cross->SetActive(rotation.has_value());
    if (rotation) {
        cross->transform->SetPosition(position);
        cross->transform->SetRotation(*rotation);
    }
}
