// What shows at the controllers beside their labels: short texts, and the colours of their parts.

#include "content/tools/framework/ToolSigns.h"
#include "content/vrui/Parts.h"
#include "tools/framework/CustomizeController.h"
#include "tools/framework/TextOnController.h"
#include "vrui/Dialog.h"

using namespace engine;

ENGINE_FOLDER("tools/framework", {"CustomizeController", "TextOnController", "ToolSelectionUI"})

// ── Texts: one dialog draws the picture that both hands show ──

namespace {

constexpr int WIDTH = 420, HEIGHT = 200;
constexpr float UNIT = 0.00026f;

Ref<RenderTexture> Shared()
{
    static Ref<RenderTexture> kept;
    if (!kept) {
        kept = RenderTexture::Create(
            {.width = 2 * WIDTH, .height = 2 * HEIGHT, .depth_bits = 24, .srgb = true});
        kept->wrap_u = kept->wrap_v = Wrap::Clamp;
    }
    return kept;
}

} // namespace

ENGINE_MATERIAL("Tools/Text At Hand", "UnlitTransparent", [](Material& m) {
    m.Set("_MainTex", Ref<Texture>(Shared()));
    m.Set("_Fogged", 0.0f);
})

ENGINE_TEMPLATE("Tools/Text At Hand", [](SceneObject& root) {
    auto panel = SceneObject::Create("Panel", root.transform);
    panel->transform->SetLocalScale({WIDTH * UNIT, HEIGHT * UNIT, 1});
    panel->transform->SetLocalPosition(
        {0, -0.053f, -0.0355f}); // below the hints, turned as they are
    panel->transform->SetLocalRotation(Euler({50, 0, 0}));
    panel->Add<MeshHolder>()->mesh = Resource<Mesh>("Quad");
    panel->Add<MeshRenderer>()->materials = {Resource<Material>("Tools/Text At Hand")};
})

ENGINE_TEMPLATE("TextOnController", [](SceneObject& root) {
    auto rect = RectTransform::Create("Canvas", root.transform)->transform.As<RectTransform>();
    parts::InMiddle(rect, {WIDTH, HEIGHT});
    rect->object->Add<Canvas>();
    auto dialog = root.Add<Dialog>();
    dialog->alreadyPositioned = true;
    dialog->automaticKeyboard = false;
    dialog->renderTexture = Shared();
    dialog->backgroundColor = {0, 0, 0, 0};
    auto panel = parts::InMiddle(parts::AddRect(rect, "Back"), {WIDTH, HEIGHT});
    auto back = panel->object->Add<RoundedPanel>();
    back->color = parts::BUBBLE;
    back->radius = 24;
    auto text = parts::AddText(panel, "Text", "", 34, Align::MiddleCenter, {1, 1, 1, 1});
    parts::Fill(text->transform.As<RectTransform>(), 20, 12, 20, 12);
    auto at_hands = root.Add<TextOnController>();
    at_hands->extraControllerPart = Resource<SceneObject>("Tools/Text At Hand");
    at_hands->panel = panel;
})

// ── Colours ──

#define PART(name, red, green, blue)                                                               \
    ENGINE_MATERIAL("Controllers/" name, "Lit",                                                    \
                    [](Material& m) { m.Set("_Color", Color{red, green, blue, 1}); })
PART("Touchpad", 0.2f, 0.25f, 0.32f)
PART("Touchpad Left Right", 0.25f, 0.35f, 0.55f)
PART("Touchpad Colour", 0.95f, 0.95f, 0.95f)
PART("Cancel", 0.6f, 0.0f, 0.0f)
PART("Typing", 0.0f, 0.65f, 0.0f)
PART("Menu Button", 0.0f, 0.0f, 0.4f)
PART("Thumbstick", 0.75f, 0.78f, 0.82f)
PART("Button A", 0.2f, 0.25f, 0.32f)
PART("Button B", 0.0f, 0.0f, 0.4f)

ENGINE_ASSET("CustomizeController", [](CustomizeController& colors) {
    auto part = [](const char* name) {
        return Resource<Material>(std::string("Controllers/") + name);
    };
    colors.viveShaderController = Resource<Shader>("Lit");
    colors.trackpadDefaultMaterial = part("Touchpad");
    colors.cancelButtonMaterial = part("Cancel");
    colors.typingButtonMaterial = part("Typing");
    colors.trackpadLeftRightMaterial = part("Touchpad Left Right");
    colors.trackpadColorPaletteMaterial = part("Touchpad Colour");
    colors.viveMenuButtonMaterial = part("Menu Button");
    colors.knucklesThumbstickMaterial = part("Thumbstick");
    colors.knucklesButtonAMaterial = part("Button A");
    colors.knucklesButtonBMaterial = part("Button B");
})
