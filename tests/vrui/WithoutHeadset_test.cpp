#include "core/RunTest.h"
#include "engine/frame/Frame.h"
#include "engine/gpu/Window.h"
#include "engine/xr/Xr.h"
#include "vrui/Controller.h"
#include "vrui/Pelmora.h"

using namespace engine;

namespace {

struct NoDevice : Device {
    bool Present() const override { return false; }
    void Latch() override {}
    HeadState Head() override { return {}; }
    HandState Hand(int) override { return {}; }
    void Pulse(int, float, float) override {}
    std::vector<Vector3> Boundary() override { return {}; }
    void SetBlend(Blend) override {}
    Blend CurrentBlend() const override { return Blend::Opaque; }
    TargetInfo EyeTarget() const override { return {}; }
    float EyeScale() const override { return 1; }
};

struct WithoutHeadsetTest : RunTest {
    WithoutHeadsetTest()
    {
        UseDevice(std::make_unique<NoDevice>());
        rig = Instantiate(Resource<SceneObject>("XR Rig"));
        Pelmora::GetControllers();
        Frame::Step(0.1);
    }
    ~WithoutHeadsetTest() override { DestroyNow(rig); }
    Transform& Eye() { return *Pelmora::GetHeadTransform(); }
    Ref<SceneObject> rig;
};

} // namespace

TEST_F(WithoutHeadsetTest, KeyboardAndMouseMoveTheView)
{
    EXPECT_TRUE(Controller::GetControllers().empty());
    EXPECT_TRUE(Pelmora::GetStartupErrorMessage());
    EXPECT_TRUE(rig->Below<PoseDriver>().empty()); // hands are put away
    const Vector3 start = Eye().Position();
    auto hold = [&](WindowInput input) {
        Window::Feed(input);
        Frame::Step(0); // hears of it after the picture
        Frame::Step(0);
        Frame::Step(0.5);
        if (input.kind == WindowInput::KeyDown) {
            input.kind = WindowInput::KeyUp;
            Window::Feed(input);
            Frame::Step(0);
            Frame::Step(0);
        }
    };
    hold({.kind = WindowInput::KeyDown, .key = "w"});
    EXPECT_NEAR(Eye().Position().z - start.z, 2, 1e-4f);
    hold({.kind = WindowInput::KeyDown, .key = "keypad 6"});
    EXPECT_NEAR(Eye().Forward().x, 1, 1e-4f);

    Window::Feed({.kind = WindowInput::MouseDown, .pixel = {100, 100}});
    hold({.kind = WindowInput::MouseDrag, .pixel = {100, 1100}});
    EXPECT_NEAR(EulerDegrees(Eye().Rotation()).x, 88, 0.01f);
    const Vector3 before = Eye().Position();
    hold({.kind = WindowInput::Wheel, .delta = {0, -1}});
    EXPECT_NEAR(glm::distance(Eye().Position(), before), 0.3f, 1e-4f);
}
