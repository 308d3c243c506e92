#pragma once
// The dialog in which people choose how others see them: name, colour and shape. What they change
// counts at once, and is remembered.
//
//     PopupDialogsContainer::OpenDialog<ConfigAvatar>({.in_front_of = page->InFrontOf()});
//
// Main thread.

#include "vrui/DialogWidgets.h"
#include "vrui/KeyboardManager.h"
#include "vrui/PageDlg.h"

class IColorWheel;

class ConfigAvatar : public PopulationDlg, public IPressedEnter {
public:
    // ── Set in the template ──
    engine::Ref<engine::Dropdown> avatarDropdown; // with the shapes' descriptions, in their order
    engine::Ref<engine::InputField> nameInputField;
    engine::Ref<engine::SceneObject> avatarColorWheel; // holds an IColorWheel; none: no colours
    engine::Ref<engine::Transform> bodyAttach;         // above the body's shapes, in the preview
    engine::Ref<Knob> knob;

    void RefreshPage(); // shows my settings
    void OnPressedEnter(engine::Ref<engine::InputField> field) override;
    void OnStart() override;

private:
    IColorWheel* Wheel() const;
    void NameChanged(const std::string& new_name);
    void AvatarDropdownChanged(int index);
    void ColorChanging();
    void ColorChanged();
    void ShowGlobalMenu();
    void ResetAllToDefault();
};
BOOST_DESCRIBE_STRUCT(ConfigAvatar, (PopulationDlg),
                      (avatarDropdown, nameInputField, avatarColorWheel, bodyAttach, knob))
