#pragma once
// Colours the controllers, so that they tell what the touchpad and the menu button do now: red
// cancels, green types, the body has the colour of its user. Work is done on a change only. Main
// thread.

#include <deque>

#include "core/SceneLoader.h"
#include "engine/scene/Template.h"
#include "render/MaterialCache.h"
#include "tools/framework/ToolBase.h"

class CustomizeController : public engine::DataAsset, public IResourceWithStart {
public:
    // ── Set in the asset ──
    engine::Ref<engine::Shader> viveShaderController;
    engine::Ref<engine::Texture> viveTexControllerMask;
    engine::Ref<engine::Material> trackpadDefaultMaterial; // the menu icon; also Vive grips
    engine::Ref<engine::Material> cancelButtonMaterial, typingButtonMaterial;
    engine::Ref<engine::Material> trackpadLeftRightMaterial, trackpadColorPaletteMaterial;
    engine::Ref<engine::Material> viveMenuButtonMaterial;
    engine::Ref<engine::Material> knucklesThumbstickMaterial, knucklesButtonAMaterial,
        knucklesButtonBMaterial;

    void StartCustomizing(); // a new model: the controllers are black again
    // The user's colour among other people.
    void SetControllersColor(engine::Color color, const std::string& my_user_name);
    engine::Color GetControllersColor() const { return controllers_color; }
    const std::string& MyUserName() const { return my_user_name; }

    // Until it is Plain again this highlight shows, whatever the tools say.
    void SetTouchpadHighlight(const Controller& controller, ETouchpadHighlight highlight);
    void ResetTouchpadHighlights();
    // Highlights from 0x1000000 on are colours: 0x1000000 + red + green * 256 + blue * 65536.
    static ETouchpadHighlight ColorHighlight(int red, int green, int blue);
    static bool TryTouchpadHighlight2Color(ETouchpadHighlight highlight, engine::Color& color);

    static void ForceControllerModelNumber(); // as the settings say
    void Start() override;                    // offers itself (core/Offered.h)

    void UpdateMaterialsOnController(Controller& ctrl); // each frame, before the picture

private:
    struct CtrlModel {
        Controller::Model controller_model = Controller::Model::NotReady; // coloured last
        engine::Ref<engine::Transform> tr_model;
        engine::Ref<engine::Renderer> rend_body;
        engine::Ref<engine::Material> viveCustomMaterial; // this hand's own
        bool show_menu_button = false;
        bool colorize_joystick = false;
        ETouchpadHighlight currently_tracking = ETouchpadHighlight::Plain;
        ETouchpadHighlight touchpad_highlight = ETouchpadHighlight::Plain; // forced
    };
    struct MainMaterials {
        engine::Ref<engine::Material> touchpad, grip, button;
    };
    MainMaterials GetMainControllerMaterials(CtrlModel& cm, const engine::Renderer& base_rend,
                                             bool vive_mask);
    bool FindModel(const Controller& ctrl, CtrlModel& cm) const;
    void UpdateMaterialOnHTCViveController(const Controller& ctrl, CtrlModel& cm);
    void UpdateMaterialOnKnucklesController(const Controller& ctrl, CtrlModel& cm);
    void SetControllerComponentColors(Controller& ctrl, const CtrlModel& cm);

    std::deque<CtrlModel> controllers_model;
    bool customizing = false;
    engine::Color controllers_color{0, 0, 0, 1};
    std::string my_user_name;
    std::unique_ptr<MaterialCache> knuckles_thumbstick_mat;
};
BOOST_DESCRIBE_STRUCT(CustomizeController, (),
                      (viveShaderController, viveTexControllerMask, trackpadDefaultMaterial,
                       cancelButtonMaterial, typingButtonMaterial, trackpadLeftRightMaterial,
                       trackpadColorPaletteMaterial, viveMenuButtonMaterial,
                       knucklesThumbstickMaterial, knucklesButtonAMaterial,
                       knucklesButtonBMaterial))

struct ColorizePointer {
    // Every material below becomes its grey copy, or the very one it was before.
    static void SetGrayedOutMaterials(engine::Ref<engine::SceneObject> object, bool grayed);
};
