#pragma once
// A headset that does what a script says. What isn't said keeps its value; everything counts from
// the next frame.

#include "engine/xr/Xr.h"

namespace engine {

struct HandChange {
    std::optional<Vector3> position;
    std::optional<Quaternion> rotation;
    std::optional<bool> tracked;
    std::optional<float> trigger;
    std::optional<bool>
        trigger_button; // until it is said, pressed from half of the trigger's way on
    std::optional<bool> grip, primary, secondary;
    std::optional<Vector2> stick;
    std::optional<std::optional<bool>> touch;
    // From now on it moves (metres a second) and turns (degrees a second, about the room's axes).
    std::optional<Vector3> velocity, angular_velocity;
};
struct HeadChange {
    std::optional<Vector3> position;
    std::optional<Quaternion> rotation;
    std::optional<bool> tracked;
};
struct PulseRecord { // as asked for, with strengths above 1
    int hand = 0;
    double time = 0;
    float strength = 0, seconds = 0;
};

class ScriptedDevice : public Device {
public:
    ScriptedDevice(int eye_width = 1024, int eye_height = 1024);

    void Change(const HeadChange& change);
    void Change(int hand, const HandChange& change);
    void SetBoundary(std::vector<Vector3> corners);
    std::vector<PulseRecord> TakePulses(); // those since the last call

    bool Present() const override { return true; }
    void Latch() override;
    HeadState Head() override { return head; }
    HandState Hand(int index) override { return hands[index].latched; }
    void Pulse(int hand, float strength, float seconds) override;
    std::vector<Vector3> Boundary() override { return boundary; }
    void SetBlend(Blend mode) override { blend = mode; }
    Blend CurrentBlend() const override { return blend; }
    TargetInfo EyeTarget() const override;
    float EyeScale() const override { return 1; }

private:
    struct ScriptedHand {
        HandState latched, told; // told: as things stood at `since`
        Vector3 velocity{0}, angular_velocity{0};
        double since = 0;
        bool own_button = false; // the trigger's button has been told
        HandState At(double time) const;
    };
    HeadState head, told_head{true, {0, 1.6f, 0}};
    std::array<ScriptedHand, 2> hands;
    std::vector<Vector3> boundary;
    std::vector<PulseRecord> pulses;
    Blend blend = Blend::Opaque;
    int eye_width, eye_height;
};

} // namespace engine
