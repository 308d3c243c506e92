#include "vrui/CameraDefaultKeys.h"

#include "engine/frame/Frame.h"
#include "vrui/DialogInput.h"

using namespace engine;

ENGINE_COMPONENT(CameraDefaultKeys)

void CameraDefaultKeys::OnStart()
{
    before_render = Frame::before_render.Add([this] {
        if (Running() && Camera::Main())
            MoveCamera();
    });
}
void CameraDefaultKeys::OnDestroyed()
{
    Frame::before_render.Remove(before_render);
}

void CameraDefaultKeys::OnGui(ScreenGui& gui)
{
    const auto dialogs = object->Get<PopupVRInputModule>();
    const bool types = dialogs && dialogs->IsTyping();
    for (const ScreenGui::Input& input : gui.Inputs()) {
        switch (input.kind) {
        case WindowInput::KeyDown:
            if (!types)
                keys_down.insert(input.key);
            break;
        case WindowInput::KeyUp:
            keys_down.erase(input.key);
            break;
        case WindowInput::MouseDown:
            original_mouse_pos = current_mouse_pos = input.pixel;
            mouse_down = true;
            middle_button = input.button == 2;
            break;
        case WindowInput::MouseUp:
            mouse_down = false;
            break;
        case WindowInput::MouseDrag:
            current_mouse_pos = input.pixel;
            break;
        case WindowInput::Wheel:
            mouse_scroll_wheel += input.delta;
            break;
        case WindowInput::Typed:
        case WindowInput::MouseMove:
            break;
        }
    }
}

Vector2 CameraDefaultKeys::FetchMouseDelta()
{
    return current_mouse_pos - std::exchange(original_mouse_pos, current_mouse_pos);
}

bool CameraDefaultKeys::AnyDown(std::initializer_list<const char*> keys) const
{
    return std::any_of(keys.begin(), keys.end(),
                       [this](const char* key) { return keys_down.contains(key); });
}

void CameraDefaultKeys::MoveCamera()
{
    constexpr float SLOW = 0.16f;
    const float seconds = Frame::Delta() * (GetKeyDown("left shift") ? SLOW : 1) *
                          (GetKeyDown("right shift") ? SLOW : 1);
    Transform& eye = *Camera::Main()->transform;
    // +1, -1 or 0 for two groups of keys that work against each other.
    auto way = [this](std::initializer_list<const char*> there,
                      std::initializer_list<const char*> back) {
        return float(AnyDown(there)) - float(AnyDown(back));
    };
    auto walk = [&](Vector3 along, float metres) {
        eye.SetPosition(eye.Position() + Vector3(along.x, 0, along.z) * metres);
    };
    walk(eye.Forward(), way({"w"}, {"s"}) * forwardBackwardSpeed * seconds);
    walk(eye.Right(), way({"d"}, {"a"}) * leftRightSpeed * seconds);
    eye.SetPosition(eye.Position() +
                    eye.Forward() * (way({"keypad 8", "up"}, {"keypad 2", "down"}) *
                                     forwardBackwardSpeed * seconds));
    if (const float turn = way({"keypad 6", "right"}, {"keypad 4", "left"}))
        eye.SetRotation(Euler({0, turn * rotationSpeed * seconds, 0}) * eye.Rotation());
    if (GetKeyDown("keypad 5")) {
        const Vector3 forward = eye.Forward();
        eye.SetRotation(Look({forward.x, 0, forward.z}));
    }
    eye.SetPosition(eye.Position() +
                    Vector3(0, way({"space", "e"}, {"c", "q"}) * upDownSpeed * seconds, 0));
    FollowMouse(eye);
}

void CameraDefaultKeys::FollowMouse(Transform& eye)
{
    constexpr float PAN = 0.01f, ZOOM = 0.3f; // metres a pixel; a line of the wheel
    constexpr float STEEPEST = 88;            // degrees
    const auto dialogs = object->Get<PopupVRInputModule>();
    if (mouse_down) {
        const Vector2 delta = FetchMouseDelta();
        if (dialogs && dialogs->IsDraggingDialog()) {
            // not the view
        } else if (middle_button) {
            eye.SetPosition(eye.Position() + PAN * delta.y * eye.Up() -
                            PAN * delta.x * eye.Right());
        } else if (delta != Vector2(0)) {
            const Vector3 angles = EulerDegrees(eye.Rotation());
            const float pitch = angles.x > 180 ? angles.x - 360 : angles.x;
            eye.SetRotation(
                Euler({std::clamp(pitch + delta.y * mouseSensitivity, -STEEPEST, STEEPEST),
                       angles.y + delta.x * mouseSensitivity, 0}));
        }
    }
    const float lines = std::exchange(mouse_scroll_wheel, Vector2(0)).y;
    if (lines != 0 && !(dialogs && dialogs->IsOverDialog()))
        eye.SetPosition(eye.Position() - ZOOM * lines * eye.Forward());
}
