/*
 * Picks the device that the settings ask for and brings its poses into the scene. The device, the
 * rig and the drivers live in one shared Xr object: components enter themselves as they are
 * enabled, and TheDevice makes the device at first use. In the Poses hook WritePoses latches the
 * device first and then copies the tracked poses into the camera and the drivers; the Shutdown
 * hook empties the shared object.
 */
#include "engine/xr/Xr.h"

#include "engine/frame/Log.h"
#include "engine/frame/Steps.h"
#include "engine/platform/Numbers.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Template.h"
#include "engine/xr/OpenXr.h"
#include "engine/xr/ScriptedDevice.h"

namespace engine {

namespace {

// A window: the picture has one eye, and nobody moves the head but the program itself.
class NoDevice : public Device {
public:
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

std::unique_ptr<Device> FindHeadset()
{
    try {
        // Only NoHeadset leads to the window device; other exceptions go on to the caller.
        return MakeOpenXrDevice(false);
    } catch (const NoHeadset& missing) {
        if (missing.worth_a_word)
            Log::Info("No headset: " + std::string(missing.what()) + ".");
        return std::make_unique<NoDevice>();
    }
}

std::unique_ptr<Device> MakeDevice()
{
    auto kind = Settings::Get("xr", "none");
    if (kind == "none")
        return std::make_unique<NoDevice>();
    if (kind == "auto")
        return FindHeadset();
    // NoHeadset isn't caught here, so when openxr is asked for by name, a missing headset reaches
    // the caller instead of turning into a window.
    if (kind == "openxr")
        return MakeOpenXrDevice(true);
    if (kind != "scripted")
        throw std::runtime_error("the setting xr is \"" + kind +
                                 "\", not auto, openxr, scripted or none");
    auto size = Settings::Get("eye_size", "1024x1024");
    // In "800x600" cross is 3, which gives 800 and 600. Without an x, cross becomes the length,
    // and the second limit below keeps substr from throwing; the height then gets an empty text.
    auto cross = std::min(size.find('x'), size.size());
    auto width = ParseInt(size.substr(0, cross));
    auto height = ParseInt(size.substr(std::min(cross + 1, size.size())));
    if (!width || !height || *width < 1 || *height < 1)
        throw std::runtime_error("the setting eye_size is \"" + size + "\", not like 1024x1024");
    return std::make_unique<ScriptedDevice>(*width, *height);
}

struct Xr {
    std::unique_ptr<Device> device;
    Ref<XrRig> rig;
    std::vector<Ref<PoseDriver>> drivers;
};
Xr& TheXr()
{
    static Xr xr;
    return xr;
}

void WritePoses()
{
    auto& xr = TheXr();
    auto& device = TheDevice();
    device.Latch();
    if (auto head = device.Head(); head.tracked && xr.rig && xr.rig->camera) {
        auto place = xr.rig->camera->transform;
        place->SetLocalPosition(head.position);
        place->SetLocalRotation(head.rotation);
    }
    for (auto driver : xr.drivers)
        if (auto hand = device.Hand(driver->hand); hand.tracked) {
            driver->transform->SetLocalPosition(hand.position);
            driver->transform->SetLocalRotation(hand.rotation);
        }
}

// Registers both hooks while static objects are set up; the && lets the second go in only if the
// first call returns true.
const bool HOOKED =
    AddHook(Hook::Poses, WritePoses) && AddHook(Hook::Shutdown, [] { TheXr() = {}; });

} // namespace

Device& TheDevice()
{
    inner::RequireMainThread("TheDevice");
    auto& device = TheXr().device;
    if (!device)
        device = MakeDevice();
    return *device;
}

void UseDevice(std::unique_ptr<Device> device)
{
    TheXr().device = std::move(device);
}

void XrRig::OnEnabled()
{
    // The rig enabled last takes the place of an earlier one.
    TheXr().rig = this;
}

void PoseDriver::OnEnabled()
{
    TheXr().drivers.push_back(this);
}

void PoseDriver::OnDisabled()
{
    std::erase(TheXr().drivers, Ref(this));
}

BOOST_DESCRIBE_STRUCT(XrRig, (Component), (camera))
ENGINE_COMPONENT(XrRig)
BOOST_DESCRIBE_STRUCT(PoseDriver, (Component), (hand))
ENGINE_COMPONENT(PoseDriver)

} // namespace engine
