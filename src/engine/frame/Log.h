#pragma once
// The program's log, for any thread.

#include <cstdint>
#include <exception>
#include <functional>
#include <source_location>
#include <string>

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
    static void
    Exception(std::exception_ptr what = std::current_exception()); // "Type: what it says"
    static uint64_t
    Listen(std::function<void(const LogLine&)> listener); // called on the thread that logs
    static void Unlisten(uint64_t token);
};
template <class F>
bool Guarded(F&& run); // runs it; logs an exception and returns false

} // namespace engine
