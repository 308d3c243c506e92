/*
 * Checks shared state that is made on first use and taken down in reverse order, and offers of an
 * interface that may be absent. The destructors write to a common string, which reveals their
 * order.
 */
#include "core/RunState.h"

#include <string>

#include <gtest/gtest.h>

#include "core/Offered.h"

namespace {

std::string ended;

struct Lower {
    int value = 1;
    ~Lower() { ended += "lower "; }
};
RunState<Lower> lower;

struct Upper {
    // Using Lower here completes it before Upper, so Upper goes first and can still read it.
    int seen = lower->value; // made while this one is made
    ~Upper() { ended += lower->value == 2 ? "upper " : "too late "; }
};
RunState<Upper> upper;

struct IGreeter {
    virtual ~IGreeter() = default;
    virtual int Greet() = 0;
};
struct Greeter : IGreeter {
    int Greet() override { return 42; }
};

} // namespace

TEST(RunState, GoesInReverseOrderAndBeginsAnew)
{
    ended.clear();
    EXPECT_EQ(upper->seen, 1);
    lower->value = 2;
    run_state::TakeDownAll();
    EXPECT_EQ(ended, "upper lower ");
    EXPECT_FALSE(lower.Exists());
    // Access after the teardown makes a new Lower, with 1 instead of the 2 set before.
    EXPECT_EQ(lower->value, 1);
    run_state::TakeDownAll();
}

TEST(Offered, AnswersWhileSomeoneOffers)
{
    EXPECT_FALSE(Offered<IGreeter>());
    EXPECT_THROW(Offered<IGreeter>()->Greet(), NotOffered);
    Greeter first, second;
    Offer<IGreeter>(&first);
    Offer<IGreeter>(&second);
    // Taking back an offer that was since replaced leaves the newer one in place.
    TakeBack<IGreeter>(&first); // no longer the one
    EXPECT_EQ(Offered<IGreeter>()->Greet(), 42);
    TakeBack<IGreeter>(&second);
    EXPECT_FALSE(Offered<IGreeter>());
}
