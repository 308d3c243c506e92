/*
 * Builds the small world that dialog tests run in, and the gestures with which they use it. The
 * scripted device and the offered tools are in place first, then the rig, then the scene, and a
 * few frames settle them. A test points the hand's tip at an element, presses and releases, with
 * frames between so that each change is seen. At the end the scenes go before the rig.
 */
#include "vrui/DialogsTest.h"

#include "engine/scene/Template.h"
#include "vrui/PopupMenu.h"

using namespace engine;

// The loader looks resources up in these folders, and the named objects stand in for those that
// the tools ask for by name.
ENGINE_SCENE("Dialogs Test", [] {
    SceneObject::Create("SceneLoader")->Add<SceneLoader>()->resourcePaths = {"model", "core",
                                                                             "render", "vrui"};
    SceneObject::Create("Static Geometry");
    auto sun =
        SceneObject::Create("Directional Light", SceneObject::Create("Static Lighting")->transform);
    sun->Add<Light>();
})

Ref<PopupMenu> TestTools::PopupMenuPrefab() const
{
    return Resource<PopupMenu>("Dialogs/PopupMenu");
}
Ref<Transform> TestTools::HeadTransform()
{
    return Camera::Main()->transform;
}
Ref<SceneObject> TestTools::InitializeWarehouse()
{
    return SceneLoader::FindObjectByName("Static Geometry");
}
Ref<Transform> TestTools::ModelRoot()
{
    return SceneLoader::Get<Model>()->transform;
}

DialogsTest::DialogsTest()
{
    auto scripted = std::make_unique<ScriptedDevice>();
    // Kept as a plain pointer because the next lines give the ownership away.
    device = scripted.get();
    device->Change(HeadChange{.position = Vector3(0, 1.7f, 0)});
    UseDevice(std::move(scripted));
    Offer<ToolFrame>(&tools);
    Offer<IStartupSteps>(&tools);
    rig = Instantiate(Resource<SceneObject>("XR Rig"));
    // Lets the rig outlive the scene load below; for the same reason the destructor destroys it on
    // its own.
    Scenes::MakeLasting(rig);
    Pelmora::GetControllers(); // hands are followed from here on
    Scenes::Load("Dialogs Test");
    Frames(3);
}

DialogsTest::~DialogsTest()
{
    // Counts down, so that a scene leaving the list does not shift those still to be unloaded.
    for (int i = Scenes::Count(); i-- > 0;)
        Scenes::Unload(Scenes::At(i));
    DestroyNow(rig);
    Frame::Step(0);
}

void DialogsTest::Frames(int count, double seconds)
{
    for (int i = 0; i < count; ++i)
        Frame::Step(seconds);
}

void DialogsTest::TipAt(Vector3 place, int hand)
{
    // The tip lies 0.006 below and 0.062 ahead of the hand, so the hand goes that far above and
    // behind the place.
    Change({.position = place + Vector3(0, 0.006f, -0.062f), .tracked = true}, hand);
}

void DialogsTest::Click(Ref<SceneObject> element, int hand)
{
    TipAt(Middle(element), hand);
    Frames();
    Trigger(true, hand);
    Frames();
    Trigger(false, hand);
    Frames();
}

// The area is in the element's own coordinates and need not start at zero, so its corner is added
// before the point goes to the world.
Vector3 DialogsTest::Middle(Ref<SceneObject> element)
{
    const Rect area = element->transform.As<RectTransform>()->Area();
    return element->transform->PointToWorld({area.x + area.width / 2, area.y + area.height / 2, 0});
}

Ref<SceneObject> DialogsTest::ButtonWith(std::string_view label)
{
    for (auto& button : FindAll<Button>())
        for (auto& text : button->object->Below<Text>())
            if (text->text == label)
                return button->object;
    throw std::runtime_error("no button reads " + std::string(label));
}

Ref<PopupDialogCanvas> DialogsTest::OpenCanvas()
{
    // Empty when no dialog is open, since back() on an empty list is undefined.
    auto all = FindAll<PopupDialogCanvas>();
    return all.empty() ? Ref<PopupDialogCanvas>() : all.back();
}
