/*
 * Sets up a scripted headset, the rig and a small scene for each test, and takes them down again
 * in the destructor. The helpers change the device's state, which the program then meets in the
 * frames stepped afterwards.
 */
#include "RigTest.h"

#include <fstream>

#include "engine/frame/Log.h"

using namespace engine;

// Holds the scene loader, a light and an object named "Static Geometry", which the fixture looks
// up by that name as the warehouse.
ENGINE_SCENE("Room for hands", [] {
    SceneObject::Create("SceneLoader")->Add<SceneLoader>()->resourcePaths = {"model", "core",
                                                                             "render", "vrui"};
    SceneObject::Create("Static Geometry");
    auto sun =
        SceneObject::Create("Directional Light", SceneObject::Create("Static Lighting")->transform);
    sun->transform->SetLocalRotation(Look({0.3f, -1, 0.6f}));
    sun->Add<Light>();
})

RigTest::RigTest()
{
    auto made = std::make_unique<ScriptedDevice>(64, 64);
    // Ownership moves to the engine in the next line; the plain pointer is kept to script the
    // device.
    device = made.get();
    UseDevice(std::move(made));
    device->Change({.position = Vector3(0, 1.7f, 0)});
    rig = Instantiate(Resource<SceneObject>("XR Rig"));
    // Keeps the rig through the loading of the scene that follows.
    Scenes::MakeLasting(rig);
    Offer<IStartupSteps>(this);
    // The listener has its own share of the error list. It starts before the scene loads, so
    // errors from loading are collected too.
    listening = Log::Listen([errors = errors](const LogLine& line) {
        if (line.level == LogLevel::Error || line.level == LogLevel::Exception ||
            line.level == LogLevel::Assert)
            errors->push_back(line.text);
    });
    Scenes::Load("Room for hands");
    Frames(2);
    Pelmora::GetControllers();
    Frames(1);
}

RigTest::~RigTest()
{
    // Runs backwards, as unloading a scene shifts those after it.
    for (int i = Scenes::Count(); i-- > 0;)
        Scenes::Unload(Scenes::At(i));
    Frame::Step(0);
    Log::Unlisten(listening);
    TakeBack<IStartupSteps>(this);
    DestroyNow(rig);
}

void RigTest::PutTip(int hand, Vector3 tip, Vector3 degrees)
{
    constexpr Vector3 HOTSPOT{0, -0.006f, 0.062f};
    const Quaternion rotation = Euler(degrees);
    // Places the hand so that its hotspot lands on the tip. Unrotated, a tip at (0, 1.3, 0.4) puts
    // the hand at (0, 1.306, 0.338).
    device->Change(
        hand,
        HandChange{.position = tip - rotation * HOTSPOT, .rotation = rotation, .tracked = true});
}

void RigTest::SetTrigger(int hand, bool pressed)
{
    device->Change(hand, HandChange{.trigger = pressed ? 1.0f : 0.0f});
}

void RigTest::Frames(int count, double seconds)
{
    for (int i = 0; i < count; ++i)
        Frame::Step(seconds);
}

void RigTest::Picture(const std::string& file, Vector3 from, Vector3 degrees, float field_of_view)
{
    auto target = Owned(
        RenderTexture::Create({.width = 1200, .height = 900, .depth_bits = 24, .srgb = true}));
    Camera& camera = *Camera::Main();
    const auto old_target = camera.target;
    const float old_field = camera.field_of_view;
    camera.target = target.Get();
    camera.field_of_view = field_of_view;
    camera.viewpoint = {from, Euler(degrees)};
    camera.Render();
    const auto png = EncodePng(ReadTexture(target.Get(), Format::RGBA32));
    std::ofstream(file, std::ios::binary)
        .write(reinterpret_cast<const char*>(png.data()), std::streamsize(png.size()));
    // The camera is shared, so it gets its settings back before the owned target ends with this
    // function.
    camera.target = old_target;
    camera.field_of_view = old_field;
    camera.viewpoint.reset();
}

std::vector<std::string> RigTest::TakeErrors()
{
    return std::exchange(*errors, {});
}
