/*
 * Draws freehand lines through a few places and checks the points that are sent. Draw() presses at
 * the first place, visits them in order and gives back the points in metres. The tests cover a
 * line held in a plane of the axes, one held on a section plane, and the spacing of the points at
 * several scales of the model.
 */
#include "tools/drawing/T_FreeHand.h"

#include "tools/drawing/DrawingTest.h"
#include "tools/snapping/FakeSectionPlane.h"

using namespace engine;

namespace {

class FreeHandTest : public DrawingTest<T_FreeHand> {
protected:
    // From one place through the next ones: the sent points, in the model's metres.
    std::vector<Vector3d> Draw(const std::vector<Vector3d>& places)
    {
        Hold(places[0]);
        Trigger(true);
        for (const Vector3d& place : places)
            Hold(place, 20);
        Trigger(false);
        std::vector<Vector3d> points;
        // Without an edit the result is empty, so a caller that needs points has to check their
        // number first.
        const auto edit = Edit();
        if (edit.empty())
            return points;
        const std::vector<double> numbers = edit[0]["v_list"];
        for (size_t i = 0; i + 2 < numbers.size(); i += 3)
            points.push_back(Vector3d(numbers[i], numbers[i + 2], numbers[i + 1]) * 0.0254);
        return points;
    }
};
const std::vector<Vector3d> IN_THE_AIR{{-0.5, 0.5, -0.5}, {-0.6, 0.65, -0.4}, {-0.8, 0.7, -0.7}};

} // namespace

TEST_F(FreeHandTest, ALineStaysInTheChosenPlaneOfTheAxes)
{
    struct Case {
        int mode;
        Vector3d across; // the height counts as Z
    };
    const Case cases[] = {{T_FreeHand::XY, Vector3d::up},
                          {T_FreeHand::XZ, Vector3d::forward},
                          {T_FreeHand::YZ, Vector3d::right}};
    Load(peers::MakeBox());
    for (const Case& one : cases) {
        // The chosen plane is static and outlives the tool, so it is set back to NO_PLANE after
        // the loop.
        T_FreeHand::SetSnapToPlane(one.mode);
        const auto points = Draw(IN_THE_AIR);
        ASSERT_GE(points.size(), 3u);
        for (const Vector3d& point : points)
            EXPECT_NEAR(point.Along(one.across), -0.5 + one.across.y, 1e-6) << one.mode;
        const Vector3d last = IN_THE_AIR.back();
        EXPECT_LT(
            Vector3d::Distance(Vector3d::ProjectOnPlane(points.back() - last, one.across), {}),
            1e-5);
    }
    T_FreeHand::SetSnapToPlane(T_FreeHand::NO_PLANE);
    EXPECT_LT(Vector3d::Distance(Draw(IN_THE_AIR).back(), IN_THE_AIR.back()), 1e-5);
}

TEST_F(FreeHandTest, ASmallModelIsDrawnAsFinelyAsALargeOne)
{
    Load(peers::MakeBox());
    T_FreeHand::SetSnapToPlane(T_FreeHand::NO_PLANE);
    for (const float scale : {0.1f, 1.0f, 10.0f}) {
        PlaceModel(scale);
        Hold({5, 5, -5});
        Trigger(true);
        for (int millimetres = 0; millimetres <= 100; ++millimetres)
            Hold({5 + millimetres * 0.001, 5, -5}, 10);
        Trigger(false);
        const auto edit = Edit();
        ASSERT_FALSE(edit.empty());
        // The hand travels 100 mm, and a point per 5 mm makes 21 points of three numbers. Two
        // points more or fewer are accepted, at the same count for all three scales.
        EXPECT_NEAR(double(edit[0]["v_list"].size()), 3 * 21, 3 * 2) << scale;
    }
}

TEST_F(FreeHandTest, ALineNextToTheSectionPlaneLiesOnIt)
{
    // The plane lies at y = 0.504, 4 mm above the first place. The later places are up to 0.2 m
    // away from it, and the line must stay on it all the same.
    const FakeSectionPlane section(AffineSpace::Plane(Vector3d::up, -0.504));
    Load(peers::MakeBox());
    Hold(IN_THE_AIR[0]);
    EXPECT_EQ(Hint(), "draw freehand on section plane");
    for (const Vector3d& point : Draw(IN_THE_AIR))
        EXPECT_NEAR(point.y, 0.504, 1e-6);
}
