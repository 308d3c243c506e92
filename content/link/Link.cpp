// The hub of the desktop link, with what lets a desktop find it, its mouse in the model, and the
// speed of the network.

#include "engine/scene/Template.h"
#include "engine/ui/Text.h"
#include "link/DownloadPanel.h"
#include "link/ExtraUnityAndroid.h"
#include "link/MouseReporter.h"
#include "link/NetworkConn.h"

using namespace engine;

ENGINE_TEMPLATE("NetworkConn", [](SceneObject& root) { root.Add<NetworkConn>(); })

ENGINE_ASSET("ExtraUnityAndroid", [](ExtraUnityAndroid&) {})

// A needle whose tip lies in the origin, below the model's root.
ENGINE_TEMPLATE("Model_MouseReporter", [](SceneObject& root) {
    root.Add<MouseReporter>();
    auto needle = SceneObject::Create("Needle", root.transform);
    needle->Add<MeshHolder>()->mesh = Resource<Mesh>("Cube");
    needle->Add<MeshRenderer>()->materials = {Resource<Material>("Link/Mouse")};
    needle->transform->SetLocalPosition({0, 0, -0.1f});
    needle->transform->SetLocalScale({0.006f, 0.006f, 0.2f});
})
ENGINE_MATERIAL("Link/Mouse", "Unlit",
                [](Material& m) { m.Set("_Color", Color{1, 0.45f, 0.1f, 1}); })

ENGINE_TEMPLATE("DownloadPanel", [](SceneObject& root) {
    auto window = RectTransform::Create("Window", root.transform);
    window->Add<Canvas>()->mode = CanvasMode::Screen;
    auto line = RectTransform::Create("Speed", window->transform);
    auto place = line->transform.As<RectTransform>();
    place->SetInset(0, false, 10, 300);
    place->SetInset(1, false, 58, 24);
    root.Add<DownloadPanel>()->text = line->Add<Text>();
})

ENGINE_FOLDER("link", {"ExtraUnityAndroid", "NetworkConn", "SplashScreen", "WaitAnimation",
                       "Model_CreateBase", "Model_MouseReporter", "DownloadPanel"})
