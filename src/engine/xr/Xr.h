#pragma once
// Head, hands and room, as one device table: scripted, OpenXR or none.
//
// Step 5 of the frame asks the device and writes the poses into the rig's camera and the pose
// drivers, before any handler of `Frame::before_render` runs. All of them stand directly below the
// rig.

#include <memory>
#include <optional>
#include <vector>

#include "engine/gpu/Camera.h"

namespace engine {

struct HandState {
    bool tracked = false;
    Vector3 position{0}; // in the room: the rig's space. As the device says, sometimes not finite
    Quaternion rotation{1, 0, 0, 0};
    float trigger = 0;
    std::optional<bool> trigger_button; // none: the device has no such button
    Vector2 stick{0};
    bool grip = false, primary = false, secondary = false;
    std::optional<bool> touch; // none: no touch sensing
};
struct HeadState {
    bool tracked = false;
    Vector3 position{0};
    Quaternion rotation{1, 0, 0, 0};
};
enum class Blend { Opaque = 1, Alpha = 3 }; // Alpha: the real room behind the picture

class Device { // three of them: scripted, OpenXR, none (a window)
public:
    virtual ~Device() = default;
    virtual bool Present() const = 0; // a headset is there
    virtual void Latch() = 0;         // step 5: Head and Hand give these very poses until the next
    virtual HeadState Head() = 0;
    virtual HandState Hand(int index) = 0; // 0 left, 1 right
    virtual void Pulse(int hand, float strength,
                       float seconds) = 0;       // the device limits the strength
    virtual std::vector<Vector3> Boundary() = 0; // corners on the floor; empty: none
    virtual void SetBlend(Blend mode) = 0;
    virtual Blend CurrentBlend() const = 0;
    virtual TargetInfo EyeTarget() const = 0; // size of one eye's picture
    virtual float EyeScale() const = 0;       // and its factor
};
Device& TheDevice(); // main thread; made at first use as the setting "xr" says: auto (a headset,
                     // else none), openxr, scripted, none
void UseDevice(std::unique_ptr<Device> device); // in its place

class XrRig : public Component { // one for the whole run
public:
    Ref<Camera> camera; // the head
    void OnEnabled() override;
};
class PoseDriver : public Component { // its first child is the controller object
public:
    int hand = 0; // an untracked one keeps its last pose
    void OnEnabled() override;
    void OnDisabled() override;
};

} // namespace engine
