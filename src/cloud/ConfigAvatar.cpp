#include "cloud/ConfigAvatar.h"

#include "cloud/AvatarPreference.h"
#include "cloud/VRModelChoice.h"
#include "core/SceneLoader.h"
#include "core/Trimmed.h"
#include "engine/platform/Numbers.h"
#include "vrui/IColorWheel.h"
#include "vrui/PopupDialog.h"

using namespace engine;

ENGINE_COMPONENT(ConfigAvatar)

namespace {

void Remember() // the others hear of it with the next packet
{
    AvatarPreference::Store(MultiPlayer::MySettings());
    SceneLoader::OneShotEvent([] { MultiPlayer::PeopleChanged()(); });
}

} // namespace

void ConfigAvatar::OnStart()
{
    const auto dialog = Ref(this);
    knob->onPointerDown = [dialog] { dialog->ShowGlobalMenu(); };
    if (auto* wheel = Wheel()) {
        wheel->onColorChanging.Add([dialog] { dialog->ColorChanging(); });
        wheel->onColorChanged.Add([dialog] { dialog->ColorChanged(); });
    }
    RefreshPage();
}

IColorWheel* ConfigAvatar::Wheel() const
{
    if (avatarColorWheel)
        for (auto& component : avatarColorWheel->Below<Component>(true))
            if (auto* wheel = dynamic_cast<IColorWheel*>(&*component))
                return wheel;
    return nullptr;
}

void ConfigAvatar::RefreshPage()
{
    const auto& mine = MultiPlayer::MySettings();
    const auto dialog = Ref(this);
    nameInputField->Connect(mine.user_name,
                            [dialog](const std::string& name) { dialog->NameChanged(name); });
    nameInputField->SelectAll(); // the first key takes its place

    const auto choices = VRModelChoice::GetModelChoices(*bodyAttach);
    const int index = VRModelChoice::DecodeModelChoiceIndex(
        choices, ToInt(mine.GetParam(MultiPlayer::PARAM_MODEL_ID)));
    avatarDropdown->Connect(index, [dialog](int chosen) { dialog->AvatarDropdownChanged(chosen); });
    AvatarDropdownChanged(index); // shows it; a shape that isn't here gives way to a simpler one

    if (auto* wheel = Wheel())
        wheel->SetGammaColor(mine.avatar_color);
    ColorChanging();
}

// ── What people change ──

void ConfigAvatar::NameChanged(const std::string& new_name)
{
    const std::string name = Trimmed(new_name);
    auto& mine = MultiPlayer::MySettings();
    if (name.empty() || name == mine.user_name)
        return;
    mine.user_name = name;
    Remember();
}

void ConfigAvatar::AvatarDropdownChanged(int index)
{
    const auto choices = VRModelChoice::GetModelChoices(*bodyAttach);
    const auto chosen = choices.at(size_t(index));
    chosen->ShowModelChoice(choices);
    auto& mine = MultiPlayer::MySettings();
    if (mine.GetParam(MultiPlayer::PARAM_MODEL_ID) == chosen->modelId)
        return;
    mine.SetParam(MultiPlayer::PARAM_MODEL_ID, chosen->modelId);
    Remember();
}

void ConfigAvatar::ColorChanging()
{
    auto* wheel = Wheel();
    const Color color = wheel ? wheel->GammaColor() : MultiPlayer::MySettings().avatar_color;
    Properties look;
    look.Set("_Color", Color{color.r, color.g, color.b, 1});
    for (auto& part : bodyAttach->Parent()->object->Below<Renderer>(true))
        part->SetBlock(look);
}

void ConfigAvatar::ColorChanged()
{
    MultiPlayer::MySettings().avatar_color = Wheel()->GammaColor();
    Remember();
    ColorChanging();
}

void ConfigAvatar::OnPressedEnter(Ref<InputField>)
{
    object->Get<PopupDialog>()->DoCloseDialog();
}

// ── The menu ──

void ConfigAvatar::ShowGlobalMenu()
{
    StartTask(this, ShowMenuCoroutine({{"reset all to default",
                                        [dialog = Ref(this)] {
                                            if (dialog)
                                                dialog->ResetAllToDefault();
                                        },
                                        "Reset the name, color and shape\nto their default "
                                        "setting"}},
                                      true));
}

void ConfigAvatar::ResetAllToDefault()
{
    const auto defaults = MultiPlayer::BuildDefaultPlayerSettings();
    auto& mine = MultiPlayer::MySettings();
    mine.user_name = defaults.user_name;
    mine.avatar_color = defaults.avatar_color;
    mine.param = defaults.param;
    AvatarPreference::Forget();
    SceneLoader::OneShotEvent([dialog = Ref(this)] {
        MultiPlayer::PeopleChanged()();
        if (dialog)
            dialog->RefreshPage();
    });
}
