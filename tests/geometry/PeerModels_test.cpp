// The models of the scripted desktop, which is written apart from the program, and its own count of
// what they hold.

#include "geometry/PeerModelTest.h"

#include <gmock/gmock.h>

class PeerModels : public PeerModelTest, public testing::WithParamInterface<const char*> {};

TEST_P(PeerModels, CountTheSameHereAndThere)
{
    const peers::Model model = peers::MakeModel(GetParam());
    Play(model.frames);
    Settle();
    thread->EmitModelStats();
    EXPECT_EQ(screen.counters, model.counters);
    const auto leaves = Leaves().size();
    EXPECT_EQ(leaves, screen.counters["geometry faces"] + screen.counters["geometry edges"]);

    Play(model.AsUpdate());
    Settle();
    EXPECT_THAT(Leaves(), testing::SizeIs(leaves));
    EXPECT_THAT(log.Warnings(), testing::IsEmpty());
    EXPECT_THAT(log.Errors(), testing::IsEmpty());
    EXPECT_THAT(log.Exceptions(), testing::IsEmpty());
}

INSTANTIATE_TEST_SUITE_P(, PeerModels, testing::Values("square", "box", "town"));
