/*
 * Changes an event from inside its own handlers: removing, adding, throwing and even destroying it
 * must not disturb the handlers that remain.
 */
#include "engine/frame/Event.h"

#include <gtest/gtest.h>

using namespace engine;

namespace {

TEST(Event, HandlersComeAndGoWhileItRuns)
{
    Event<int> event;
    std::string calls;
    Event<int>::Token first = 0, third = 0;
    first = event.Add([&](int i) {
        calls += "a" + std::to_string(i);
        event.Remove(first);
        event.Remove(third);
        event.Add([&](int) { calls += "d"; });
    });
    event.Add([&](int) {
        calls += "b";
        throw std::runtime_error("one fails, the others run");
    });
    third = event.Add([&](int) { calls += "c"; });
    event.Add([&](int) { calls += "e"; });
    event(1);
    // The third was removed before its turn, and the one added meanwhile waits for the next call.
    EXPECT_EQ(calls, "a1be");
    event(2);
    EXPECT_EQ(calls, "a1bebed");
    event.RemoveAdded();
    event(3);
    EXPECT_EQ(calls, "a1bebed");
}

TEST(Event, MayEndInsideItsOwnHandler)
{
    auto event = std::make_unique<Event<>>();
    int calls = 0;
    event->Add([&, owned = std::string(100, 'x')] {
        event.reset();
        // The handler's captures must outlive the event, and the second handler still runs.
        calls += owned.size() == 100;
    });
    event->Add([&] { calls++; });
    (*event)();
    EXPECT_EQ(calls, 2);
}

} // namespace
