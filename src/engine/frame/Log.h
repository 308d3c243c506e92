#pragma once
// The program's log, for any thread. Every line also goes to standard error.

#include <cstdint>
#include <exception>
#include <functional>
#include <source_location>
#include <string>
#include <utility>

namespace engine {

enum class LogLevel { Info, Warning, Error, Assert, Exception };
struct LogLine {
    LogLevel level;
    std::string text, stack;
};
using Here = std::source_location;
struct Log {
    static void Info(std::string text, Here = Here::current());
    static void Warning(std::string text, Here = Here::current());
    static void Error(std::string text, Here = Here::current());
    static void Assert(bool holds, std::string text, Here = Here::current());
    // "Type: what it says"
    static void Exception(std::exception_ptr what = std::current_exception());
    // called on the thread that logs
    static uint64_t Listen(std::function<void(const LogLine&)> listener);
    static void Unlisten(uint64_t token); // the listener may still be running on another thread
};
template <class F>
bool Guarded(F&& run) // runs it; logs an exception and returns false
{
    try {
        std::forward<F>(run)();
        return true;
    } catch (...) {
        Log::Exception();
        return false;
    }
}

} // namespace engine
