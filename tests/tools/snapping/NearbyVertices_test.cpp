/*
 * Steps from one close vertex or edge to the next with the stick, and checks how long the choice
 * holds and what the search lists. Find and Push both run a frame, ask FindClosest and wait for
 * the background work, so a later round can use what an earlier one set going. The last test calls
 * the search itself, without hand or stick.
 */
#include "tools/snapping/NearbyVertices.h"

#include "tools/snapping/SnapTest.h"

using namespace engine;

namespace {

class NearbyTest : public SnapTest {
protected:
    void SetUp() override
    {
        SnapTest::SetUp();
        // Three upright edges, 10 mm and 12 mm apart. The model is written with its height last,
        // so the end written as (2, 2, 0) is found at (2, 0, 2).
        Load(peers::MakeBox(1, {{{{1.99, 2, 0}, {1.99, 2, 1}}},
                                {{{2, 2, 0}, {2, 2, 1}}},
                                {{{2.012, 2, 0}, {2.012, 2, 1}}}}));
    }
    Vector3d Find(int ignore = 0x50)
    {
        Selection::Pick pick;
        for (int i = 0; i < 3; ++i) {
            Frames(1);
            NearbyVertices::FindClosest(Hand(), ignore, pick);
            EXPECT_TRUE(inner::WaitUntilIdle(60));
        }
        return pick->GetPoint();
    }
    void Push(float x, int frames)
    {
        // The stick stays where it is put after the frames have run, so a test has to call Push
        // with 0 to let it go.
        right().raw.touchpad_or_joystick_position = {x, 0};
        for (int i = 0; i < frames; ++i) {
            Frames(1);
            Selection::Pick pick;
            NearbyVertices::FindClosest(Hand(), 0x50, pick);
            ASSERT_TRUE(inner::WaitUntilIdle(60));
        }
    }
};

} // namespace

TEST_F(NearbyTest, TheStickStepsToTheNeighbourAndTheHandStaysThere)
{
    MoveTo({2, 0, 2});
    EXPECT_EQ(Find(), Vector3d(2, 0, 2));
    right().pulses.clear();
    // Two frames are far shorter than the 0.45 s after which a held stick steps again, so one
    // pulse is expected.
    Push(0.9f, 2);
    Push(0, 2);
    EXPECT_EQ(right().pulses.size(), 1u);
    EXPECT_EQ(Find(), Vector3d(2.012, 0, 2));
    // It holds on until the hand is clearly away from where it began.
    MoveTo({2.04, 0, 2});
    EXPECT_EQ(Find(), Vector3d(2.012, 0, 2));
    // The distance counts from x = 2, where the hand was when it stepped: 0.04 away still holds
    // the neighbour, 0.08 lets it go.
    MoveTo({2.08, 0, 2});
    EXPECT_NEAR(Find().x, 2.08, 1e-6);
}

TEST_F(NearbyTest, AHeldStickStepsAgainAndSoDoesTheOtherWay)
{
    MoveTo({2, 0, 2});
    Find();
    right().pulses.clear();
    Push(0.9f, 50); // 0.69 s: at once, after 0.45 s, after 0.6 s
    EXPECT_EQ(right().pulses.size(), 3u);
    Push(0, 1);
    // One frame at rest is enough for the next push to count at once, without the wait of a held
    // stick.
    Push(-0.9f, 1);
    EXPECT_EQ(right().pulses.size(), 4u);
}

TEST_F(NearbyTest, FindsEachNeighbourOnce)
{
    auto access = Root().geometry->WaitBVHAccess();
    // The box's corner belongs to three faces.
    EXPECT_EQ(NearbyVertices::Th_FindPoints(*access, {0.001, 0, 0}, 0x40,
                                            NearbyVertices::EMode::Vertex, 0.022f)
                  .size(),
              1u);
    const auto edges =
        NearbyVertices::Th_FindPoints(*access, {2, 0.5, 2}, 0, NearbyVertices::EMode::Edge, 0.022f);
    // Halfway up, the edges are 0.01, 0 and 0.012 away, all within the radius of 0.022.
    ASSERT_EQ(edges.size(), 3u);
    EXPECT_NEAR(edges.back().x, 2, 1e-9) << "the nearest comes last";
}
