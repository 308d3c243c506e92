#include "navigation/PhotoSettings.h"

#include <array>
#include <optional>
#include <sstream>

#include "core/MessageBox.h"
#include "core/RunState.h"
#include "engine/platform/Numbers.h"

using namespace engine;

namespace {

struct Chosen {
    std::optional<int> field_of_view;
    std::array<std::optional<ImageResolutionSettings>, 2> resolution; // of photos, of videos
    std::optional<bool> remotely;
};
RunState<Chosen> chosen;

constexpr const char* FIELD_OF_VIEW = "unity_photo_hfov";
constexpr const char* REMOTELY = "unity_photo_send";
constexpr const char* RESOLUTION[] = {"unity_quality_photo", "unity_quality_video"};
constexpr int LARGEST_SIDE = 8192; // more than a headset can draw

ImageResolutionSettings Read(bool video)
{
    std::istringstream words(MessageBox::ReadRegistry(RESOLUTION[video], ""));
    auto next = [&] {
        std::string word;
        words >> word;
        return ParseInt(word).value_or(0);
    };
    ImageResolutionSettings read;
    for (int* field :
         {&read.width, &read.height, &read.framerate, &read.compression_level, &read.no_audio})
        *field = next();
    const bool usable = read.width > 0 && read.height > 0 && read.width <= LARGEST_SIDE &&
                        read.height <= LARGEST_SIDE;
    if (!usable) {
        read.width = video ? 1280 : 1920;
        read.height = video ? 720 : 1080;
    }
    if (read.framerate <= 0)
        read.framerate = 24;
    if (read.compression_level <= 0)
        read.compression_level = 1;
    return read;
}

} // namespace

ImageResolutionSettings ImageResolutionSettings::WithHeight(int new_height) const
{
    ImageResolutionSettings changed = *this;
    changed.height = new_height;
    changed.width = 2 * int(float(new_height) * 16 / 9 * 0.5f);
    return changed;
}

int PhotoSettings::GetHorizontalFieldOfView()
{
    if (!chosen->field_of_view) {
        const int stored =
            ParseInt(MessageBox::ReadRegistry(FIELD_OF_VIEW, "")).value_or(DEFAULT_HFOV);
        // Beyond that there is no picture.
        chosen->field_of_view = stored > 0 && stored < 180 ? stored : DEFAULT_HFOV;
    }
    return *chosen->field_of_view;
}

void PhotoSettings::SetHorizontalFieldOfView(int degrees)
{
    chosen->field_of_view = degrees;
    MessageBox::WriteRegistry(FIELD_OF_VIEW, degrees == DEFAULT_HFOV ? "" : NumberText(degrees));
}

ImageResolutionSettings PhotoSettings::GetImageResolutionSettings(bool video)
{
    auto& settings = chosen->resolution[video];
    if (!settings)
        settings = Read(video);
    return *settings;
}

void PhotoSettings::StoreImageResolutionSettings(bool video, const ImageResolutionSettings& s)
{
    chosen->resolution[video] = s;
    std::string text = NumberText(s.width) + " " + NumberText(s.height);
    if (video)
        for (const int number : {s.framerate, s.compression_level, s.no_audio})
            text += " " + NumberText(number);
    MessageBox::WriteRegistry(RESOLUTION[video], text);
}

bool PhotoSettings::GetSavePhotosRemotely()
{
    if (!chosen->remotely)
        chosen->remotely = ParseInt(MessageBox::ReadRegistry(REMOTELY, "")).value_or(1) > 0;
    return *chosen->remotely;
}

void PhotoSettings::SetSavePhotosRemotely(bool remotely)
{
    chosen->remotely = remotely;
    MessageBox::WriteRegistry(REMOTELY, remotely ? "1" : "0");
}
