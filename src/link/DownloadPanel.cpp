#include "link/DownloadPanel.h"

#include <cmath>

#include "engine/frame/Frame.h"
#include "engine/platform/Numbers.h"
#include "engine/scene/Template.h"
#include "wire/DownloadStats.h"

using namespace engine;

ENGINE_COMPONENT(DownloadPanel)

void DownloadPanel::OnStart()
{
    if (!text)
        text = object->Below<Text>(true).at(0);
    StartTask(Ref<Component>(this), ShowSpeed(text));
}

Task DownloadPanel::ShowSpeed(Ref<Text> text)
{
    while (text) {
        text->text = DownloadStats::show_main
                         ? "network speed: " + GetUpDownText(DownloadStats::main_upload.Get(),
                                                             DownloadStats::main_download.Get())
                         : "";
        const double now = Clock::Now();
        const double just_after_the_next_second = std::floor(now) + 1.05 - now;
        co_await Seconds(just_after_the_next_second);
    }
}

std::string DownloadPanel::GetUpDownText(float up, float down)
{
    constexpr float MEGABYTES_ABOVE = 629145.6f;
    const float total = up + down;
    if (!(total > 0))
        return "0 KB/s";
    const char* arrow = up < 0.2f * total ? "↓" : down < 0.2f * total ? "↑" : "↑↓";
    const bool mega = total > MEGABYTES_ABOVE;
    const double value = mega ? total / 1048576 : total / 1024;
    const double whole = RoundEven(value);
    return (whole < 10 ? NumberText(value, 1) : NumberText(whole, 0)) + (mega ? " MB" : " KB") +
           "/s " + arrow;
}
