#include "vrui/MuteIndicator.h"

#include "core/RunState.h"
#include "engine/frame/Frame.h"
#include "vrui/Pelmora.h"

using namespace engine;

ENGINE_COMPONENT(MuteIndicator)

namespace {

constexpr float SHOWN_FOR = 3.7f;                   // seconds
constexpr float AHEAD = 0.75f, BELOW_SIGHT = 30;    // metres, degrees
constexpr float SPEED = 1.3f, TURNING = 150;        // metres and degrees a second
constexpr float FAR_SQUARE = 0.0625f, TURNED = 900; // what makes it follow
constexpr float SETTLED = 0.04f;                    // of both, where it stops

RunState<Ref<MuteIndicator>> mute_indicator;

void FetchIdealPosition(Vector3& position, Quaternion& rotation)
{
    const auto head = Pelmora::GetHeadTransform();
    rotation = head->Rotation() * Euler({BELOW_SIGHT, 0, 0});
    position = head->Position() + rotation * Vector3(0, 0, AHEAD);
}

} // namespace

void MuteIndicator::OnCreated()
{
    if (*mute_indicator)
        Destroy((*mute_indicator)->object);
    *mute_indicator = Ref(this);
    Vector3 position;
    Quaternion rotation;
    FetchIdealPosition(position, rotation);
    transform->SetPosition(position);
    transform->SetRotation(rotation);
    Destroy(object, SHOWN_FOR);
}

void MuteIndicator::OnLateFrame()
{
    Vector3 position;
    Quaternion rotation;
    FetchIdealPosition(position, rotation);
    const Vector3 way = position - transform->Position();
    const float part = moving ? SETTLED : 1;
    moving = glm::dot(way, way) >= FAR_SQUARE * part ||
             AngleDegrees(rotation, transform->Rotation()) >= TURNED * part;
    if (!moving)
        return;
    transform->SetPosition(MoveTowards(transform->Position(), position, SPEED * Frame::Delta()));
    transform->SetRotation(
        RotateTowards(transform->Rotation(), rotation, TURNING * Frame::Delta()));
}
