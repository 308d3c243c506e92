/*
 * Checks what the log hands to its listeners: the text and stack of lines at several levels, the
 * origin of an exception, and which lines a listener hears. Lines collects what is logged while it
 * lives, and the tests compare that.
 */
#include "engine/frame/Log.h"

#include <gmock/gmock.h>

using namespace engine;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

// The listener keeps this object's address, so a Lines must stay where it was made. lines stands
// before token so that it exists when listening starts.
struct Lines {
    std::vector<LogLine> lines;
    uint64_t token = Log::Listen([this](const LogLine& line) { lines.push_back(line); });
    ~Lines() { Log::Unlisten(token); }
};
struct Fault : std::runtime_error {
    using runtime_error::runtime_error;
};
[[gnu::noinline]] void ThrowHere()
{
    throw Fault("broken");
}

TEST(Log, AnExceptionCarriesItsTypeAndTheStackOfItsThrow)
{
    Lines heard;
    std::exception_ptr kept;
    try {
        ThrowHere();
    } catch (...) {
        kept = std::current_exception();
    }
    // Kept and logged on another thread, after others have been thrown.
    std::thread([kept] {
        // An int has no message, so its line is the type's name alone.
        Guarded([] { throw 5; });
        Log::Exception(kept);
    }).join();
    ASSERT_EQ(heard.lines.size(), 2);
    EXPECT_EQ(heard.lines[0].text, "int");
    EXPECT_EQ(heard.lines[1].text, "Fault: broken");
    EXPECT_THAT(heard.lines[1].stack,
                HasSubstr("ThrowHere() (at tests/engine/frame/Log_test.cpp:"));
}

TEST(Log, StacksByLevel)
{
    Lines heard;
    Log::Info("i");
    Log::Error("e");
    Log::Assert(true, "nothing");
    Log::Assert(false, "a");
    ASSERT_EQ(heard.lines.size(), 3);
    EXPECT_THAT(heard.lines[0].stack, HasSubstr("Log_test.cpp:"));
    // One line break is one frame, the caller's; the other two lines reach down to main.
    EXPECT_EQ(std::count(heard.lines[0].stack.begin(), heard.lines[0].stack.end(), '\n'), 1);
    for (int i : {1, 2}) {
        EXPECT_THAT(heard.lines[i].stack, HasSubstr("TestBody"));
        EXPECT_THAT(heard.lines[i].stack, HasSubstr("main"));
    }
}

TEST(Log, AListenerDoesNotHearItsOwnLines)
{
    Lines others;
    int heard = 0;
    uint64_t token = Log::Listen([&](const LogLine&) {
        heard++;
        Log::Info("from the listener");
    });
    Log::Info("first");
    Log::Unlisten(token);
    Log::Info("last");
    EXPECT_EQ(heard, 1);
    // "first", the listener's own line and "last".
    EXPECT_EQ(others.lines.size(), 3);
}

} // namespace
