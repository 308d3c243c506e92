#include "tools/transform/T_FixingModel.h"

#include "core/Offered.h"
#include "core/RunState.h"
#include "engine/frame/Task.h"
#include "engine/scene/Template.h"
#include "model/INavigationSide.h"
#include "tools/framework/ToolSelectionUI.h"

using namespace engine;

ENGINE_COMPONENT(T_FixingModel)

struct T_FixingModel::Saved {
    std::optional<Pose> pose; // where the model was fixed last
    TaskHandle keeping;       // runs while it is fixed
    float own_scale = 1;      // of the model that is kept, as it would show by itself
};
T_FixingModel::Saved& T_FixingModel::saved()
{
    static RunState<Saved> state;
    return *state;
}

namespace {

constexpr int ANYTHING =
    SnapCodes::ACCEPT_SECTIONPLANE | SnapCodes::ACCEPT_SUBGROUP | SnapCodes::ACCEPT_REFERENTIAL;
constexpr Quaternion UPRIGHT(1, 0, 0, 0);

Quaternion LevelRotation(const Vector3d& direction)
{
    Quaterniond rotation;
    Quaterniond::TryLookRotationHorizontal(direction, 1e-5, rotation);
    return Quaternion(rotation);
}
float OwnScale(const Model& model)
{
    return model.initial_scale != 0 ? model.initial_scale : model.toplevel_scale;
}
void LeaveWarehouse()
{
    if (auto navigation = Offered<INavigationSide>())
        navigation->TeleportOutOfWarehouseNow();
}

} // namespace

// ── The model's place ──

T_FixingModel::Pose T_FixingModel::CurrentPose()
{
    const Transform& root = *model().transform;
    return {root.Position(), root.Rotation(), root.LocalScale().y};
}

void T_FixingModel::Place(const Pose& pose, bool more_changes_coming)
{
    Transform& root = *model().transform;
    root.SetLocalScale(Vector3(pose.scale));
    root.SetPosition(pose.position);
    root.SetRotation(pose.rotation);
    ChangedTopLevelScalePositionRotation(more_changes_coming);
}

void T_FixingModel::FixHere()
{
    saved().pose.reset();
    if (model().fixed_model_position)
        saved().pose = CurrentPose();
    KeepInPlace();
    ChangedTopLevelScalePositionRotation(false);
    model().SetShadowInfo();
    TellPage();
}

void T_FixingModel::TellPage()
{
    SceneLoader::OneShotEvent([] {
        if (auto page = Offered<IFixedModelPage>())
            page->ChangedFixedModel();
    });
}

void T_FixingModel::StopKeeping()
{
    SceneLoader::StopCustomCoroutine(std::exchange(saved().keeping, {}));
}
void T_FixingModel::KeepInPlace()
{
    StopKeeping();
    saved().own_scale = OwnScale(model());
    if (saved().pose)
        saved().keeping = SceneLoader::StartCustomCoroutine(KeepingInPlace());
}

Task T_FixingModel::KeepingInPlace()
{
    constexpr double PAUSE = 0.207; // seconds
    constexpr float SAME_PLACE2 = 1e-8f, SAME_ROTATION = 0.999f, SAME_SCALE = 1e-4f;
    constexpr float SPECK = 0.1f; // of its own scale
    while (model().fixed_model_position && saved().pose) {
        const float own_scale = OwnScale(model());
        if (std::exchange(saved().own_scale, own_scale) != own_scale &&
            saved().pose->scale < SPECK * own_scale) { // another model, which nobody could find
            model().fixed_model_position = false;
            TellPage();
            break;
        }
        LeaveWarehouse();
        const Pose now = CurrentPose(), fixed = *saved().pose;
        const Vector3 off = now.position - fixed.position;
        if (!(glm::dot(off, off) < SAME_PLACE2 &&
              std::abs(glm::dot(now.rotation, fixed.rotation)) > SAME_ROTATION &&
              std::abs(now.scale - fixed.scale) < SAME_SCALE)) {
            Place(fixed, false);
            model().SetShadowInfo();
        }
        co_await Seconds(PAUSE);
    }
}

// ── For the settings page ──

bool T_FixingModel::HasSavedFixedPosition()
{
    return saved().pose.has_value();
}

void T_FixingModel::ToggleLockToChosenPosition()
{
    bool& fixed = model().fixed_model_position;
    fixed = !fixed;
    if (fixed)
        KeepInPlace();
    else
        StopKeeping();
    TellPage();
}

void T_FixingModel::PositionModelInSpace(Controller& ctrl, bool quick)
{
    // In the next frame, since the page that asks is still open in this one.
    SceneLoader::OneShotEvent([hand = Ref<Controller>(&ctrl), quick] {
        if (!hand)
            return;
        if (auto used = GetCurrentlyUsedTool())
            used->Cancel();
        if (quick) {
            model().fixed_model_position = true;
            LeaveWarehouse();
            FixHere();
            return;
        }
        auto navigation = Offered<INavigationSide>();
        if (navigation && !navigation->ModelIsStraightUp())
            navigation->TiltOrUntiltModel(hand->position());
        auto tools = FindAll<T_FixingModel>();
        auto tool = tools.empty()
                        ? Instantiate(Resource<T_FixingModel>("Transform/Fixing the model"))
                        : tools.front();
        tool->StartFixingModel(*hand);
    });
}

void T_FixingModel::StartFixingModel(Controller& ctrl)
{
    fixing.Begin({.anchor = GetPos(ctrl)});
    StartUsingTool(*this, ctrl, false);
    LeaveWarehouse();
    if (auto axes = model().referentialObject)
        axes->SetActive(true);
}

// ── Four steps ──

void T_FixingModel::HandleDrag(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    overlay_selection_color() = {0, 0, 0, 0};
    switch (fixing->mode) {
    case Mode::PlaceAnchor: {
        constexpr double ARROWS_UP = 0.75; // of the way from the ground
        const Pick closest = FindClosest(follow_ctrl, ANYTHING);
        CustomHintSticky(follow_ctrl, closest, "place anchor to move");
        fixing->anchor = closest->GetPoint();
        const Vector3d ground = OverlayVerticalLine(fixing->anchor);
        OverlayDrawing::OverlayPointer(
            ShiftUpwards(Vector3d::LerpUnclamped(ground, fixing->anchor, ARROWS_UP), UPRIGHT,
                         -0.04f),
            UPRIGHT, moveArrowsPointer);
        break;
    }
    case Mode::Translate:
        Translate(GetPos(follow_ctrl));
        break;
    case Mode::PrepareRotation:
        PrepareRotation(follow_ctrl, other_ctrl);
        break;
    case Mode::Rotate:
        Rotate(GetPos(follow_ctrl));
        break;
    }
}

void T_FixingModel::Translate(const Vector3d& hand)
{
    const Vector3d way = hand - fixing->anchor;
    fixing->moved_far_away =
        fixing->moved_far_away || way.magnitude() >= SelectionAssets::Current().DistanceVertexMin();
    if (fixing->moved_far_away) {
        const Vector3 in_world = model().transform->VectorToWorld(Vector3(way));
        Pose pose = CurrentPose();
        pose.position += Vector3(in_world.x, 0, in_world.z);
        Place(pose, true);
    }
    OverlayVerticalLine(fixing->anchor);
}

void T_FixingModel::PrepareRotation(Controller& ctrl, Ref<Controller> other_ctrl)
{
    Fixing& f = *fixing;
    Pick closest = FindClosest(ctrl, ANYTHING);
    AddOtherInputPoints(other_ctrl);
    auto guide = std::make_shared<InputPoint>();
    guide->SetPosition(f.anchor);
    AutoAdjust(closest, {.follow_ctrl = &ctrl}, guide);
    CustomHintSticky(ctrl, closest, "place anchor for rotation");
    f.second_anchor = closest->GetPoint();
    const Vector3d level(f.anchor.x, f.second_anchor.y, f.anchor.z);
    const Vector3d ground = OverlayVerticalLine(f.anchor);
    DrawLine(f.anchor, level);
    f.second_is_usable =
        Vector3d::Distance(level, f.second_anchor) >= SelectionAssets::Current().DistanceFaceMin();
    if (!f.second_is_usable) {
        OverlayDrawing::OverlayPointer(f.anchor, UPRIGHT, rotateCenterPointer);
        return;
    }
    OverlayDrawing::OverlayPointer(f.second_anchor, LevelRotation(level - f.second_anchor),
                                   rotatePointer);
    DrawLine(level, f.second_anchor);
    DrawLine(ground, OverlayVerticalLine(f.second_anchor));
}

void T_FixingModel::Rotate(const Vector3d& hand)
{
    Fixing& f = *fixing;
    f.anchor.y = f.second_anchor.y = hand.y;
    Pose pose = CurrentPose();
    // In the world, since that is where the root turns.
    const Transform& root = *model().transform;
    auto in_world = [&](const Vector3d& way) {
        return LevelRotation(Vector3d(root.VectorToWorld(Vector3(way))));
    };
    pose.rotation = in_world(hand - f.anchor) * glm::inverse(in_world(f.second_anchor - f.anchor)) *
                    pose.rotation;
    Place(pose, true);
    const Vector3 off = f.anchor_place - root.PointToWorld(Vector3(f.anchor));
    pose.position += Vector3(off.x, 0, off.z);
    Place(pose, true);
    const Vector3d ground = OverlayVerticalLine(f.anchor),
                   second_ground = OverlayVerticalLine(f.second_anchor);
    DrawLine(f.anchor, f.second_anchor);
    DrawLine(ground, second_ground);
}

// Some pixels wide at any distance, since the eye follows it to the floor.
void T_FixingModel::DrawLine(const Vector3d& from, const Vector3d& to) const
{
    ManyBoldLines(GetMaterialColor(lineMat))->Add(from, to);
}

Vector3d T_FixingModel::OverlayVerticalLine(const Vector3d& from) const
{
    const Transform& root = *model().transform;
    const float height = root.PointToWorld(Vector3(from)).y;
    const Vector3d ground = from + Vector3d(root.VectorToLocal({0, -height, 0}));
    const auto& ball = SelectionAssets::Current().verySmallSpherePrefab;
    OverlayDrawing::OverlayPointer(from, UPRIGHT, ball, lineMat);
    OverlayDrawing::OverlayPointer(ground, UPRIGHT, ball, lineMat);
    DrawLine(from, ground);
    return ground;
}

bool T_FixingModel::ContinueDragAfterAccept(Controller&, Ref<Controller>)
{
    Fixing& f = *fixing;
    if (f.mode == Mode::PlaceAnchor) {
        f.was_fixed = std::exchange(model().fixed_model_position, true);
        StopKeeping();
        f.before = CurrentPose();
        f.mode = Mode::Translate;
        return true;
    }
    if (f.mode == Mode::Translate) {
        f.mode = Mode::PrepareRotation;
        return true;
    }
    if (f.mode == Mode::PrepareRotation && f.second_is_usable) {
        f.before = CurrentPose();
        f.anchor_place = model().transform->PointToWorld(Vector3(f.anchor));
        f.mode = Mode::Rotate;
        return true;
    }
    FixHere();
    ToolSelectionUI::RefreshSoon(); // the axes show again only if they are to
    return false;
}

void T_FixingModel::HandleCancel()
{
    if (!fixing)
        return;
    ToolSelectionUI::RefreshSoon();
    switch (fixing->mode) {
    case Mode::PlaceAnchor:
        break;
    case Mode::Translate: // as if nothing had happened
        model().fixed_model_position = fixing->was_fixed;
        Place(fixing->before, false);
        KeepInPlace();
        model().SetShadowInfo();
        TellPage();
        break;
    case Mode::Rotate:
        Place(fixing->before, false);
        FixHere();
        break;
    case Mode::PrepareRotation:
        FixHere();
        break;
    }
}
