#include "engine/frame/Log.h"

#include <cstdio>
#include <memory>
#include <mutex>
#include <vector>

#include <cxxabi.h>

#include "engine/frame/Stack.h"

namespace engine {

namespace {

struct Listener {
    uint64_t token;
    std::function<void(const LogLine&)> hear;
};
using Listeners = std::vector<std::shared_ptr<const Listener>>;
struct State {
    std::mutex lock;
    std::shared_ptr<const Listeners> listeners = std::make_shared<Listeners>(); // only replaced
    uint64_t last_token = 0;
};
State& TheState()
{
    static auto* state = new State; // threads log until the very end
    return *state;
}
thread_local std::vector<uint64_t> hearing; // the listeners that run on this thread

const char* LevelName(LogLevel level)
{
    constexpr const char* NAMES[] = {"info", "warning", "error", "assert", "exception"};
    return NAMES[static_cast<int>(level)];
}
void Print(const LogLine& line)
{
    std::string out = std::string(LevelName(line.level)) + ": " + line.text + "\n";
    if (line.level >= LogLevel::Error) {
        size_t start = 0;
        while (start < line.stack.size()) {
            size_t end = std::min(line.stack.find('\n', start), line.stack.size());
            out += "    " + line.stack.substr(start, end - start) + "\n";
            start = end + 1;
        }
    }
    std::fwrite(out.data(), 1, out.size(), stderr);
}
void Write(LogLevel level, std::string text, std::string stack)
{
    LogLine line{level, std::move(text), std::move(stack)};
    Print(line);
    std::shared_ptr<const Listeners> listeners;
    {
        std::lock_guard guard(TheState().lock);
        listeners = TheState().listeners;
    }
    for (auto& listener : *listeners) {
        if (std::find(hearing.begin(), hearing.end(), listener->token) != hearing.end())
            continue;
        hearing.push_back(listener->token);
        try {
            listener->hear(line);
        } catch (const std::exception& error) { // logging it could go round in circles
            std::fprintf(stderr, "error: a listener of the log failed: %s\n", error.what());
        } catch (...) {
            std::fprintf(stderr, "error: a listener of the log failed\n");
        }
        hearing.pop_back();
    }
}
std::string CallerLine(const Here& here)
{
    return inner::StackLine(here.function_name(), here.file_name(), int(here.line()));
}
std::string TypeText(const std::type_info* type)
{
    if (!type)
        return "unknown exception";
    std::string name = inner::Demangled(type->name());
    size_t colons = name.substr(0, name.find('<')).rfind("::");
    return colons == name.npos ? name : name.substr(colons + 2);
}

} // namespace

void Log::Info(std::string text, Here here)
{
    Write(LogLevel::Info, std::move(text), CallerLine(here));
}
void Log::Warning(std::string text, Here here)
{
    Write(LogLevel::Warning, std::move(text), CallerLine(here));
}
void Log::Error(std::string text, Here)
{
    Write(LogLevel::Error, std::move(text), inner::Stack::Take(1).Text());
}
void Log::Assert(bool holds, std::string text, Here)
{
    if (!holds)
        Write(LogLevel::Assert, std::move(text), inner::Stack::Take(1).Text());
}
void Log::Exception(std::exception_ptr what)
{
    if (!what)
        return;
    std::string text;
    try {
        std::rethrow_exception(what);
    } catch (const std::exception& error) {
        text = TypeText(&typeid(error)) + ": " + error.what();
    } catch (...) {
        text = TypeText(abi::__cxa_current_exception_type());
    }
    Write(LogLevel::Exception, std::move(text), inner::StackOfThrow(what).Text());
}
uint64_t Log::Listen(std::function<void(const LogLine&)> listener)
{
    auto& state = TheState();
    std::lock_guard guard(state.lock);
    auto changed = std::make_shared<Listeners>(*state.listeners);
    changed->push_back(
        std::make_shared<Listener>(Listener{++state.last_token, std::move(listener)}));
    state.listeners = std::move(changed);
    return state.last_token;
}
void Log::Unlisten(uint64_t token)
{
    std::shared_ptr<const Listeners> old; // ends after the lock
    std::lock_guard guard(TheState().lock);
    auto changed = std::make_shared<Listeners>(*TheState().listeners);
    std::erase_if(*changed, [token](auto& listener) { return listener->token == token; });
    old = std::exchange(TheState().listeners, std::move(changed));
}

} // namespace engine
