// The context menu of the camera, and the one for the quality of its pictures.

#include "engine/platform/Numbers.h"
#include "navigation/PhotoImageFrame.h"
#include "navigation/T_Photo.h"
#include "vrui/PopupMenu.h"

using namespace engine;

namespace {

using Item = PopupMenuItem;
using Check = Item::ECheckbox;

// One value of some bits of the mode.
Item ModeLine(const char* text, int mask, int value, const char* hint = "")
{
    return Item(
        text, Item::BulletIf((T_Photo::mode() & mask) == value),
        [=] { T_Photo::SetMode(value | (T_Photo::mode() & ~mask)); }, hint);
}

Item ResetFieldOfView()
{
    const std::string usual = NumberText(PhotoSettings::DEFAULT_HFOV);
    const bool changed = PhotoSettings::GetHorizontalFieldOfView() != PhotoSettings::DEFAULT_HFOV;
    return Item(
        "reset field of view", "▭",
        Item::ActionIf(
            changed, [] { PhotoSettings::SetHorizontalFieldOfView(PhotoSettings::DEFAULT_HFOV); }),
        "Reset the field of view to the default\n(" + usual +
            " degrees horizontally).\nTo change it, push the thumbstick up\nor down after "
            "closing this menu.");
}

// ── Quality ──

using Change = std::function<ImageResolutionSettings(ImageResolutionSettings, int column)>;

Item Choices(bool video, std::vector<std::string> names, int current, const std::string& hint,
             const Change& change)
{
    if (current >= 0 && current < int(names.size()))
        names[size_t(current)] = "✓" + names[size_t(current)];
    const auto now = PhotoSettings::GetImageResolutionSettings(video);
    return Item(
        names,
        [=](int column) {
            const auto chosen = change(now, column);
            PhotoSettings::StoreImageResolutionSettings(video, chosen.WithHeight(chosen.height));
        },
        (video ? "videos: " : "photos: ") + hint);
}

Item Numbers(bool video, const std::vector<int>& numbers, int ImageResolutionSettings::* field,
             const char* unit, const char* hint)
{
    const int now = PhotoSettings::GetImageResolutionSettings(video).*field;
    std::vector<std::string> names;
    for (int number : numbers)
        names.push_back(NumberText(number) + unit);
    return Choices(video, names,
                   int(std::find(numbers.begin(), numbers.end(), now) - numbers.begin()), hint,
                   [=](ImageResolutionSettings settings, int column) {
                       settings.*field = numbers.at(size_t(column));
                       return settings;
                   });
}

// The columns stand for `first` and the numbers behind it.
Item Kinds(const std::vector<std::string>& names, int first, int ImageResolutionSettings::* field,
           const char* hint)
{
    return Choices(true, names, PhotoSettings::GetImageResolutionSettings(true).*field - first,
                   hint, [=](ImageResolutionSettings settings, int column) {
                       settings.*field = column + first;
                       return settings;
                   });
}

} // namespace

std::vector<PopupMenuItem> T_Photo::CommonMenuCommands(Controller& ctrl)
{
    PhotoImageFrame::HideImageFramesTemporarily();
    const bool remotely = PhotoSettings::GetSavePhotosRemotely();
    return {
        ModeLine("handheld", PLACEMENT, 0, "Camera is held in your hand"),
        ModeLine("on headset", PLACEMENT, WorldSpace, "Camera is fixed on your headset"),
        ModeLine("fixed in model", PLACEMENT, Fixed,
                 "Camera is fixed in the model\n(if you teleport away, it will remain behind)"),
        ModeLine("fixed in player space", PLACEMENT, Fixed | WorldSpace,
                 "Camera is at a fixed real world position"),
        Item::separator(),
        ModeLine("photo", Video, 0),
        ModeLine("video", Video, Video),
        Item("quality settings    ▶",
             [ctrl = Ref(&ctrl)] {
                 if (ctrl)
                     ConfigureResolutionSettings(*ctrl);
             }),
        ResetFieldOfView(),
        Item(
            "save on PC/Mac when connected", Item::CheckedIf(remotely),
            [remotely] { PhotoSettings::SetSavePhotosRemotely(!remotely); },
            "When connected to Sketchup, Quorvane\ncan save photos directly on the PC/Mac.\nWhen "
            "this option is not checked or\nthere is no suitable connection,\nphotos go to the "
            "headset's gallery"),
    };
}

std::vector<PopupMenuItem> T_Photo::ToolMenuCommands(Controller& ctrl)
{
    auto items = CommonMenuCommands(ctrl);
    items.push_back(Item::separator());
    const Pose here{GetPos(ctrl), GetRot(ctrl)};
    items.push_back(
        Item("bring camera here", Item::ActionIf(mode() & Fixed, [ctrl = Ref(&ctrl), here] {
                 if (ctrl)
                     SavePosition(*ctrl, here);
             })));
    return items;
}

void T_Photo::ConfigureResolutionSettings(Controller& ctrl)
{
    using S = ImageResolutionSettings;
    constexpr const char* LINES = "height (line count)";
    PopupMenu::ShowPopup(
        &ctrl,
        {
            Item("photo", Check::Centered, {}),
            Numbers(false, {2880, 2160, 1440, 1080, 720, 480, 360}, &S::height, "p", LINES),
            Item::separator(),
            Item("video", Check::Centered, {}),
            Numbers(true, {2160, 1440, 1080, 720, 480, 360, 240}, &S::height, "p", LINES),
            Numbers(true, {1, 4, 10, 24, 30, 40}, &S::framerate, " FPS", "frames per second"),
            Kinds(
                {"best speed", "best compression"}, 1, &S::compression_level,
                "size of the created file.\nShould not affect quality; 'best speed' makes\nlarger "
                "files but is needed if you pick a\nhigh resolution and/or high FPS."),
            Kinds({"record audio", "separate .wav files", "no audio"}, 0, &S::no_audio,
                  "whether to record audio or not.\nThe 'separate .wav files' option\nmakes an "
                  "audio-less video file\nplus two extra files: one from\nyour microphone and one "
                  "from\nwhat was played to you (e.g.\ncollaborator voices)."),
        });
}
