#pragma once
// The material editor. It shows the material for which it was opened, or whatever is in the paint
// bucket. Each step shows on the model at once; one edit goes out when the hands let go.
//
// Main thread.

#include "painting/ColorWheel.h"
#include "painting/MaterialCommands.h"
#include "vrui/DialogWidgets.h"
#include "vrui/KeyboardManager.h"

class EditMaterialDialog : public engine::Component, public IPressedEnter {
public:
    // ── Set in the template ──
    engine::Ref<InputFieldWithClick> materialNameField;
    engine::Ref<engine::Button> loadTexture, removeTexture, cancelName;
    engine::Ref<HintInPopupDialog> metalRoughInfo, metalExtraInfo;
    engine::Ref<SliderWithText> metalSlider, roughSlider, sliderA, sliderR, sliderG, sliderB;
    engine::Ref<engine::Toggle> noTeleportToggle, specialPassthroughToggle, customMetalRoughToggle;
    engine::Ref<engine::SceneObject> panelRGB;       // its sliders and the wheel
    engine::Ref<engine::SceneObject> colorWheel;     // holds the wheel
    engine::Ref<engine::RawPicture> textureRawImage; // its parent is the box for it
    engine::Ref<engine::Transform> browserPlace;     // of the browser for pictures, off the wheel
    engine::Ref<engine::SceneObject> nonNameGameObj, panelKeyboard;
    engine::Ref<engine::SceneObject> aboutDefault;      // shows in place of the values
    engine::Ref<engine::SceneObject> attachIconGameObj; // its half of the docking icon

    using Material = std::shared_ptr<SourceMaterial>;
    // Without a material: that of the paint bucket. One editor at a time.
    static engine::Ref<EditMaterialDialog>
    OpenMaterialEditor(engine::Ref<Controller> ctrl, const Material& material,
                       engine::Ref<engine::Transform> before);
    static void CloseMaterialEditor();
    static void PickAnotherMaterial(); // that of the paint bucket from now on
    static void Invalidate();          // reads it again, once no hand presses

    engine::Ref<PopupDialogCanvas> Canvas() const;
    void OnPressedEnter(engine::Ref<engine::InputField> field) override; // of its keyboard
    void OnPressedCancel();

    void OnStart() override;
    void OnFrame() override;
    void OnDestroyed() override;

private:
    struct State {
        engine::Color color; // as people name it
        float metal = 0, rough = 0;
        bool no_teleport = false, special_passthrough = false, custom_metal_rough = false;

        State() = default;
        explicit State(const SourceMaterial& material);
    };
    bool IsActive() const { return MaterialCommands::CanBeEdited(material); }
    void LoadPropertiesIntoDialog();
    void RefreshDialog();
    void RefreshFlagsAndFinish();
    void RefreshColors();
    void RefreshTexture();

    void ChangingValues(bool metal_or_rough);
    void SendUpdateWhenMouseUp();
    void ProperlyUpdateMaterial(); // sends what has changed since the last time
    void ShowKeyboard();

    void MovingEditMaterialDialog(); // EditorDocking.cpp
    void ShowDockingIcons(bool on);

    Material material; // that shows
    State sent, shown;
    Material naming;            // its name is being typed
    Material warn_about_finish; // its metalness or roughness was changed here
    engine::Ref<ColorWheel> wheel;
    int attach_icon_fadeout = 0; // frames
};
BOOST_DESCRIBE_STRUCT(EditMaterialDialog, (engine::Component),
                      (materialNameField, loadTexture, removeTexture, cancelName, metalRoughInfo,
                       metalExtraInfo, metalSlider, roughSlider, sliderA, sliderR, sliderG, sliderB,
                       noTeleportToggle, specialPassthroughToggle, customMetalRoughToggle, panelRGB,
                       colorWheel, textureRawImage, browserPlace, nonNameGameObj, panelKeyboard,
                       aboutDefault, attachIconGameObj))
