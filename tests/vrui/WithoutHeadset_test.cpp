#include "core/RunTest.h"
#include "engine/frame/Frame.h"
#include "engine/gpu/Window.h"
#include "engine/ui/Controls.h"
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

TEST_F(WithoutHeadsetTest, TheMouseWorksDialogsInPlaceOfTheView)
{
    auto dialog = RectTransform::Create("Dialog", {});
    dialog->transform.As<RectTransform>()->SetOffsets({-0.5f, -0.5f}, {0.5f, 0.5f});
    dialog->transform->SetPosition(Eye().Position() + 2.0f * Eye().Forward());
    dialog->transform->SetRotation(Eye().Rotation());
    dialog->Add<Canvas>();
    dialog->Add<Picture>();
    int clicks = 0;
    dialog->Add<Button>()->on_click.Add([&] { ++clicks; });
    Frame::Step(0);
    const auto camera = Camera::Main();
    Vector2 pixel = camera->ToPixel(dialog->transform->Position());
    pixel.y = float(camera->PixelHeight()) - pixel.y;
    const Quaternion before = Eye().Rotation();
    for (auto kind : {WindowInput::MouseDown, WindowInput::MouseDrag, WindowInput::MouseUp}) {
        pixel.x += 5;
        Window::Feed({.kind = kind, .pixel = pixel});
        Frame::Step(0.1);
        Frame::Step(0.1);
    }
    EXPECT_EQ(clicks, 1);
    EXPECT_EQ(Eye().Rotation(), before);
    DestroyNow(dialog);
}
