// log: what the program has logged since the last time.

#include <deque>
#include <mutex>

#include "app/stage/Command.h"
#include "engine/frame/Log.h"

using namespace engine;

namespace {

constexpr size_t MOST_LINES = 10'000;
constexpr const char* LEVELS[] = {"info", "warning", "error", "assert", "exception"};

struct Lines {
    std::mutex lock;
    std::deque<LogLine> kept;
    uint64_t dropped = 0;

    Lines()
    {
        Log::Listen([this](const LogLine& line) {
            std::lock_guard guard(lock);
            kept.push_back(line);
            if (kept.size() > MOST_LINES) {
                kept.pop_front();
                dropped++;
            }
        });
    }
};
Lines& TheLines()
{
    static auto* lines = new Lines; // threads log until the very end
    return *lines;
}
const bool LISTENING = (TheLines(), true);

void WriteLine(LogLevel level, const std::string& text)
{
    switch (level) {
    case LogLevel::Info:
        return Log::Info(text);
    case LogLevel::Warning:
        return Log::Warning(text);
    case LogLevel::Error:
        return Log::Error(text);
    case LogLevel::Assert:
        return Log::Assert(false, text);
    case LogLevel::Exception:
        return Log::Exception(std::make_exception_ptr(std::runtime_error(text)));
    }
}

const bool LOG = AddCommand("log", [](Arguments& arguments, JsonWriter& answer) {
    std::optional<std::pair<LogLevel, std::string>> line;
    if (auto write = arguments.Find("write")) {
        Arguments inside(*write);
        auto name = inside.NeededText("level"), text = inside.NeededText("text");
        inside.Finish();
        auto level = std::find(std::begin(LEVELS), std::end(LEVELS), name);
        if (level == std::end(LEVELS))
            throw std::invalid_argument("unknown level \"" + name + "\"");
        line = {LogLevel(level - std::begin(LEVELS)), text};
    }
    arguments.Finish();
    if (line)
        WriteLine(line->first, line->second);

    std::deque<LogLine> taken;
    uint64_t dropped;
    {
        std::lock_guard guard(TheLines().lock);
        taken = std::exchange(TheLines().kept, {});
        dropped = std::exchange(TheLines().dropped, 0);
    }
    answer.Key("lines");
    answer.Begin('[');
    for (auto& one : taken) {
        answer.Begin('{');
        answer.Key("level");
        answer.Text(LEVELS[int(one.level)]);
        answer.Key("text");
        answer.Text(one.text);
        answer.Key("stack");
        answer.Text(one.stack);
        answer.End('}');
    }
    answer.End(']');
    answer.Key("dropped");
    answer.Whole(dropped);
});

} // namespace
