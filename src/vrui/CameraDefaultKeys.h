#pragma once
// Moves the main camera by keyboard and mouse, for who has no headset: W, A, S, D walk, Space or E
// and C or Q rise and sink, the arrows fly and turn, a drag looks around, the middle button and the
// wheel shift the view. Each shift key held makes it slow.

#include <set>

#include "engine/ui/Controls.h"

class CameraDefaultKeys : public engine::Component {
public:
    float forwardBackwardSpeed = 4, leftRightSpeed = 3, upDownSpeed = 2; // metres a second
    float rotationSpeed = 180;                                           // degrees a second
    float mouseSensitivity = 0.3f;                                       // degrees a pixel

    bool GetKeyDown(const std::string& key) const { return keys_down.contains(key); }
    bool IsMouseDown() const { return mouse_down; }
    bool IsMiddleButton() const { return middle_button; }
    engine::Vector2 FetchMouseDelta(); // since the last call

    void OnStart() override;
    void OnGui(engine::ScreenGui& gui) override;
    void OnDestroyed() override;

private:
    void MoveCamera();
    bool AnyDown(std::initializer_list<const char*> keys) const;
    void FollowMouse(engine::Transform& eye);

    std::set<std::string> keys_down;
    engine::Vector2 original_mouse_pos{0}, current_mouse_pos{0}, mouse_scroll_wheel{0};
    bool mouse_down = false, middle_button = false;
    uint64_t before_render = 0;
};
BOOST_DESCRIBE_STRUCT(CameraDefaultKeys, (engine::Component),
                      (forwardBackwardSpeed, leftRightSpeed, upDownSpeed, rotationSpeed,
                       mouseSensitivity))
