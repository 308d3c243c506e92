// Planes of other people, and what a cut leaves to be picked.

#include <gmock/gmock.h>

#include "notes/MeasuringByTouch.h"
#include "notes/NotesTest.h"
#include "notes/T_SectionPlane.h"

using namespace engine;

namespace {

class SectionPlaneTest : public NotesTest<T_SectionPlane> {
protected:
    SectionPlane& Plane() { return SectionPlane::Current(); }
    // What lies above that height is cut away.
    void CutAbove(double height)
    {
        Frames(3);
        EXPECT_FALSE(Plane().SetSharedSectionPlane({0, 0, height / 0.0254, 0, 0, -39.37}));
    }
};

TEST_F(SectionPlaneTest, IgnoresOnesThatMakeNoSense)
{
    CutAbove(1);
    const double nan = std::numeric_limits<double>::quiet_NaN();
    for (const std::vector<double>& values :
         {std::vector<double>{0, 0, 0, 0, 0, 0}, {nan, 0, 0, 0, 0, 1}, {0, 0, 0, 0, nan, 1}}) {
        EXPECT_FALSE(Plane().SetSharedSectionPlane(values));
        ASSERT_TRUE(Plane().TryGetSectionPlane());
        EXPECT_NEAR(Plane().TryGetSectionPlane()->distance, 1, 1e-9);
    }
    Plane().DisplayCutPlaneCurrentlyModified();
    EXPECT_TRUE(Plane().SetSharedSectionPlane({})); // own changes first
    Frames(3);
    EXPECT_FALSE(Plane().SetSharedSectionPlane({}));
    EXPECT_FALSE(Plane().TryGetSectionPlane());
}

TEST_F(SectionPlaneTest, LeavesWhatLiesBelowAndMovesNearPicksOntoTheCut)
{
    CutAbove(1);
    EXPECT_TRUE(Plane().ConfirmPickVertex({0, 1, 0}));
    EXPECT_FALSE(Plane().ConfirmPickVertex({0, 1.001, 0}));
    struct Case {
        double top, picked;
        bool accepted;
        double at;
    };
    for (const Case& c : {Case{2, 0.25, true, 0.25}, {2, 0.505, true, 0.5}, {2, 0.9, false, 0}}) {
        double fraction = c.picked;
        bool exact = false;
        EXPECT_EQ(Plane().ConfirmPickEdge({0, 0, 0}, {0, c.top, 0}, fraction, exact), c.accepted);
        if (c.accepted)
            EXPECT_NEAR(fraction, c.at, 1e-9);
    }
    double fraction = 0.5;
    bool exact = false;
    EXPECT_FALSE(Plane().ConfirmPickEdge({0, 1.01, 0}, {0, 1.02, 0}, fraction, exact));
}

TEST(Angles, ReadAsPreciselyAsTheyAre)
{
    const std::pair<double, const char*> cases[] = {{90, "90°"},
                                                    {89.99999999999999, "90°"},
                                                    {45.5, "45.5°"},
                                                    {45.49999999999999, "45.5°"},
                                                    {33.33, "~ 33.3°"}};
    for (const auto& [degrees, text] : cases)
        EXPECT_EQ(AngleText(degrees), text);
}

} // namespace
