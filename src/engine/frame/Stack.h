#pragma once
// Inside the engine: where the program is, as text.

#include <cstdint>
#include <exception>
#include <string>
#include <string_view>

namespace engine::inner {

struct Stack { // raw addresses, cheap to take: innermost first
    static constexpr int DEPTH = 48;
    int count = 0;
    uintptr_t frames[DEPTH];
    [[gnu::noinline]] static Stack Take(int skip = 0); // skip: callers left out
    std::string Text() const; // a line each: function(arguments) (at file:line)
};
std::string StackLine(std::string_view function, std::string_view file, int line);
Stack StackOfThrow(std::exception_ptr what); // empty when it is no longer known
std::string Demangled(const char* name);

} // namespace engine::inner
