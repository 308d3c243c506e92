#include "app/Start.h"

#include <cctype>

#include "app/StartupSteps.h"
#include "engine/frame/Drive.h"
#include "engine/frame/Frame.h"
#include "engine/gpu/Window.h"
#include "engine/platform/Net.h"
#include "engine/platform/Numbers.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Template.h"
#include "engine/xr/Xr.h"
#include "vrui/Pelmora.h"

using namespace engine;

namespace {

constexpr std::string_view PREFERENCE_PREFIX = "unity_";

std::chrono::system_clock::time_point ReadDate(const std::string& text) // 2024-01-01T12:00:00Z
{
    constexpr std::string_view FORM = "0000-00-00T00:00:00Z";
    bool fits = text.size() == FORM.size();
    for (size_t i = 0; fits && i < FORM.size(); i++)
        fits = FORM[i] == '0' ? std::isdigit(uint8_t(text[i])) != 0 : text[i] == FORM[i];
    if (fits) {
        auto number = [&](size_t from, size_t count) {
            return *ParseInt(text.substr(from, count));
        };
        using namespace std::chrono;
        year_month_day day{year(number(0, 4)), month(unsigned(number(5, 2))),
                           std::chrono::day(unsigned(number(8, 2)))};
        int hour = number(11, 2), minute = number(14, 2), second = number(17, 2);
        if (day.ok() && hour < 24 && minute < 60 && second < 60)
            return sys_days(day) + hours(hour) + minutes(minute) + seconds(second);
    }
    throw std::invalid_argument("the setting date is \"" + text +
                                "\", not like 2024-01-01T12:00:00Z");
}

} // namespace

StartOptions ReadArguments(const std::vector<std::string>& arguments)
{
    StartOptions options;
    for (size_t i = 0; i < arguments.size(); i++) {
        const std::string& name = arguments[i];
        if (name != "--data" && name != "--documents" && name != "--port" && name != "--set")
            throw std::invalid_argument("unknown argument " + name +
                                        "; quorvane --help lists them");
        if (++i == arguments.size())
            throw std::invalid_argument(name + " needs a value");
        const std::string& value = arguments[i];
        if (name == "--data") {
            options.data = value;
        } else if (name == "--documents") {
            options.documents = value;
        } else if (name == "--port") {
            auto port = ParseInt(value);
            if (!port || *port < 0 || *port > 65535)
                throw std::invalid_argument("--port is \"" + value +
                                            "\", not a number up to 65535");
            options.port = *port;
        } else {
            size_t equals = value.find('=');
            if (equals == value.npos || equals == 0)
                throw std::invalid_argument("--set is \"" + value + "\", not like KEY=VALUE");
            std::string key = value.substr(0, equals);
            auto& table =
                key.starts_with(PREFERENCE_PREFIX) ? options.preferences : options.settings;
            table.emplace_back(std::move(key), value.substr(equals + 1));
        }
    }
    return options;
}

Program::Program(const StartOptions& options)
{
    for (auto& [key, value] : options.settings)
        Settings::Put(key, value);
    if (auto date = Settings::Get("date"); !date.empty())
        inner::SetDate(ReadDate(date));
    if (options.data || options.documents)
        UseFolders(options.data.value_or(DataFolder()),
                   options.documents.value_or(DocumentsFolder()));
    DataFolder(); // throws if it can't be made: hardly anything works without it
    for (auto& [key, value] : options.preferences)
        Preferences::Set(key, value);
    if (!options.preferences.empty())
        Preferences::Save();
    // Otherwise the link opens the port itself, and the program runs on when that is taken.
    if (options.listen_early)
        port = TcpListener::OpenEarly(uint16_t(options.port));
    else if (options.port != 0)
        Settings::Put("port", std::to_string(options.port));

    if (options.window && !TheDevice().Present() && !Window::Open("Quorvane", 1280, 800)) {
        Log::Info("There is no display: nothing is shown, but a desktop can connect.");
        Display::seen = false;
    }
    if (auto eye = TheDevice().EyeTarget(); eye.width > 0)
        Display::SetSize(eye.width, eye.height);
    auto rig = Instantiate(Resource<SceneObject>("XR Rig"));
    Scenes::MakeLasting(rig);
    if (!TheDevice().Present())
        Pelmora::GetPelmoraVRManager(); // lifts the eye off the floor and puts the hands away
    OfferStartupSteps();
    Scenes::Load(FIRST_SCENE);
}
Program::~Program()
{
    inner::EndProgram();
    inner::FreeAll();
}
