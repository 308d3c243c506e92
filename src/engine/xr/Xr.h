#pragma once
// Head, hands and room, as one device table: scripted, OpenXR or none.

#include <optional>
#include <vector>

#include "engine/gpu/Camera.h"

namespace engine {

struct HandState {
    bool tracked = false;
    Vector3 position{0};
    Quaternion rotation{1, 0, 0, 0}; // in the room: the rig's space
    float trigger = 0;
    std::optional<bool> trigger_button;
    Vector2 stick{0}; // none: the device has no such button
    bool grip = false, primary = false, secondary = false;
    std::optional<bool> touch; // none: no touch sensing
};
struct HeadState {
    bool tracked = false;
    Vector3 position{0};
    Quaternion rotation{1, 0, 0, 0};
};
enum class Blend { Opaque = 1, Alpha = 3 }; // Alpha: the real room behind the picture
class Device {                              // three of them: scripted, OpenXR, none (a window)
public:
    virtual ~Device() = default;
    virtual bool Present() const = 0; // a headset is there
    virtual HeadState Head() = 0;
    virtual HandState Hand(int index) = 0; // 0 left, 1 right; latched in step 5
    virtual void Pulse(int hand, float strength, float seconds) = 0;
    virtual std::vector<Vector3> Boundary() = 0; // corners on the floor; empty: none
    virtual void SetBlend(Blend mode) = 0;
    virtual Blend CurrentBlend() const = 0;
    virtual TargetInfo EyeTarget() const = 0;
    virtual float EyeScale() const = 0; // size of one eye's picture, and its factor
};
Device& TheDevice();
class XrRig : public Component {
public:
    Ref<Camera> camera;
}; // the head
class PoseDriver : public Component {
public:
    int hand = 0;
}; // its first child is the controller object

} // namespace engine
