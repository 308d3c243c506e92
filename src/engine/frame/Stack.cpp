#include "engine/frame/Stack.h"

#include <array>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <vector>

#include <backtrace.h>
#include <cxxabi.h>
#include <dlfcn.h>
#include <unwind.h>

namespace engine::inner {

namespace {

// The stacks of the last throws of all threads, found again by the address of what was thrown.
struct Throw {
    void* thrown = nullptr;
    Stack stack;
};
struct Throws {
    std::mutex lock;
    std::array<Throw, 64> last;
    size_t next = 0;
};
Throws& TheThrows()
{
    static auto* throws = new Throws; // exceptions fly until the very end of the program
    return *throws;
}

backtrace_state* Symbols() // for one thread at a time
{
    auto ignore = [](void*, const char*, int) {};
    static backtrace_state* state = backtrace_create_state(nullptr, 0, ignore, nullptr);
    return state;
}
struct Line {
    std::string function, file;
    int number = 0;
};

} // namespace

Stack Stack::Take(int skip)
{
    struct Walk {
        Stack stack;
        int skip;
    } walk{{}, skip + 1};
    _Unwind_Backtrace(
        [](_Unwind_Context* context, void* data) {
            auto& walk = *static_cast<Walk*>(data);
            int before = 0;
            uintptr_t address = _Unwind_GetIPInfo(context, &before);
            if (!address || walk.stack.count == DEPTH)
                return _URC_END_OF_STACK;
            if (walk.skip-- > 0)
                return _URC_NO_REASON;
            walk.stack.frames[walk.stack.count++] = before ? address : address - 1;
            return _URC_NO_REASON;
        },
        &walk);
    return walk.stack;
}

std::string Stack::Text() const
{
    static std::mutex one_at_a_time;
    std::lock_guard guard(one_at_a_time);
    std::string text;
    auto ignore = [](void*, const char*, int) {};
    for (int i = 0; i < count; i++) {
        std::vector<Line> lines; // several where functions were built into others, innermost first
        backtrace_pcinfo(
            Symbols(), frames[i],
            [](void* data, uintptr_t, const char* file, int number, const char* function) {
                auto& lines = *static_cast<std::vector<Line>*>(data);
                if (function || file)
                    lines.push_back(
                        {function ? Demangled(function) : "?", file ? file : "", number});
                return 0;
            },
            ignore, &lines);
        if (lines.empty())
            lines.push_back({"?"});
        // Only the table of symbols knows the arguments.
        backtrace_syminfo(
            Symbols(), frames[i],
            [](void* data, uintptr_t, const char* symbol, uintptr_t, uintptr_t) {
                if (symbol)
                    static_cast<std::vector<Line>*>(data)->back().function = Demangled(symbol);
            },
            ignore, &lines);
        for (auto& line : lines)
            text += StackLine(line.function, line.file, line.number);
    }
    return text;
}

std::string StackLine(std::string_view function, std::string_view file, int line)
{
    while (file.starts_with("../")) // the compiler names files from the build folder
        file.remove_prefix(3);
    std::string text(function);
    if (!file.empty())
        text += " (at " + std::string(file) + ":" + std::to_string(line) + ")";
    return text + "\n";
}

Stack StackOfThrow(std::exception_ptr what)
{
    void* thrown = nullptr; // an exception_ptr is the address of what was thrown
    static_assert(sizeof(what) == sizeof(thrown));
    std::memcpy(&thrown, static_cast<const void*>(&what), sizeof(thrown));
    auto& throws = TheThrows();
    std::lock_guard guard(throws.lock);
    for (size_t i = 1; i <= throws.last.size(); i++) { // the youngest first: addresses come again
        auto& one = throws.last[(throws.next - i) % throws.last.size()];
        if (one.thrown == thrown)
            return one.stack;
    }
    return {};
}

std::string Demangled(const char* name)
{
    int status = 0;
    char* text = abi::__cxa_demangle(name, nullptr, nullptr, &status);
    std::string result = text ? text : name;
    std::free(text);
    return result;
}

} // namespace engine::inner

// Stands in front of the C++ library's own function, which every throw calls, and hands on to it.
// The compiler has its own idea of how that is declared, so here it only gets its name.
extern "C" [[noreturn]] void KeepStackAndThrow(void* thrown, void* type,
                                               void* destroy) asm("__cxa_throw");
void KeepStackAndThrow(void* thrown, void* type, void* destroy)
{
    using Real = void (*)(void*, void*, void*);
    static const auto REAL = reinterpret_cast<Real>(dlsym(RTLD_NEXT, "__cxa_throw"));
    {
        auto stack = engine::inner::Stack::Take(1);
        auto& throws = engine::inner::TheThrows();
        std::lock_guard guard(throws.lock);
        throws.last[throws.next++ % throws.last.size()] = {thrown, stack};
    }
    REAL(thrown, type, destroy);
    std::abort();
}
