#pragma once
// Points the sun by hand, until the trigger is pulled. Light always goes down: whoever points up
// points at the sun, whoever points down shows where its light goes. The people of a session share
// one sun. The page on the model's look starts it. Main thread.

#include "link/ICloudSide.h"
#include "tools/framework/ToolBase.h"

class T_PickSunDirection : public ToolBase {
public:
    // ── Set in the template ──
    engine::Ref<engine::Material> forwardLineMat, reverseLineMat; // pointing down, and up
    engine::Ref<O_Pointer> lightOutgoing, lightIncoming;          // the same

    void Setup(engine::Quaternion original_sun_direction); // before each use; a cancel restores it
    // In the model, as the light travels. What is no direction changes nothing.
    static void ChangeSunDirection(engine::Vector3 model_local_direction);
    // Of others in the session. True: not now, since a hand here is pointing; ask again.
    static bool SetSharedSunDirection(const std::vector<double>& parameters);

    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    void HandleAccept() override;
    void HandleCancel() override;
    Modes EditToolMode() const override { return {false, false}; }
    bool EnableMenuButton() override { return false; }

private:
    struct Pointing {
        engine::Quaternion saved_original_sun_direction{1, 0, 0, 0};
        engine::Vector3 new_model_local_direction{0, -1, 0};
    };
    PerUse<Pointing> pointing{*this};
};
BOOST_DESCRIBE_STRUCT(T_PickSunDirection, (ToolBase),
                      (forwardLineMat, reverseLineMat, lightOutgoing, lightIncoming))

class SharedSun : public engine::Component, public ISharedSun { // also while no page is open
public:
    bool SetSharedSunDirection(const std::vector<double>& values) override
    {
        return T_PickSunDirection::SetSharedSunDirection(values);
    }
    void OnCreated() override;
    void OnDestroyed() override;
};
BOOST_DESCRIBE_STRUCT(SharedSun, (engine::Component), ())
