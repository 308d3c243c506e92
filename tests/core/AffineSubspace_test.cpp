#include "core/AffineSubspace.h"

#include <gtest/gtest.h>

using AffineSpace::Plane;

namespace {

const Vector3d X{1, 0, 0}, Y{0, 1, 0}, Z{0, 0, 1};

Subspace MakePlane(Vector3d point, Vector3d normal)
{
    return std::make_shared<Plane>(Plane::FromPointAndNormal(point, normal.normalized()));
}
Subspace MakeLine(Vector3d point, Vector3d axis)
{
    return std::make_shared<Line>(point, axis.normalized());
}
Subspace MakePoint(Vector3d point)
{
    return std::make_shared<SinglePoint>(point);
}

} // namespace

TEST(AffineSubspace, Intersections)
{
    struct Case {
        const char* what;
        Subspace a, b, common; // none: they don't meet
    };
    const Subspace all = WholeSpace::singleton(), floor = MakePlane({}, Y);
    for (const Case& c : {
             Case{"floor and wall", floor, MakePlane({3, 0, 0}, X), MakeLine({3, 0, 7}, Z)},
             Case{"tilted planes", MakePlane({0, 1, 0}, X + Y), MakePlane({0, 1, 0}, Y - X),
                  MakeLine({0, 1, 0}, Z)},
             Case{"the same plane, reversed", floor, MakePlane({5, 0, 5}, -Y), floor},
             Case{"planes nearly in one", floor, MakePlane({0, 0.5e-5, 0}, Y), floor},
             Case{"planes side by side", floor, MakePlane({0, 2e-5, 0}, Y), nullptr},
             Case{"line through plane", floor, MakeLine({1, 2, 3}, -Y), MakePoint({1, 0, 3})},
             Case{"line in plane", floor, MakeLine({1, 0, 3}, X), MakeLine({5, 0, 3}, X)},
             Case{"line along plane", floor, MakeLine({1, 1, 3}, X), nullptr},
             Case{"crossing lines", MakeLine({1, 0, 0}, X), MakeLine({5, 1, 1}, Y + Z),
                  MakePoint({5, 0, 0})},
             Case{"skew lines", MakeLine({}, X), MakeLine({0, 0, 1e-4}, Y), nullptr},
             Case{"parallel lines", MakeLine({}, X), MakeLine(Y, X), nullptr},
             Case{"point on the limit", floor, MakePoint({0, 1e-5, 0}), MakePoint({0, 1e-5, 0})},
             Case{"point off the plane", floor, MakePoint({0, 1.1e-5, 0}), nullptr},
             Case{"all of space", all, floor, floor},
             Case{"all of space with itself", all, all, all},
         }) {
        for (auto [a, b] : {std::pair(c.a, c.b), {c.b, c.a}}) {
            Subspace common = a;
            ASSERT_EQ(AffineSubspace::TryIntersect(common, *b), c.common != nullptr) << c.what;
            if (c.common) {
                EXPECT_TRUE(common->SameAs(*c.common)) << c.what;
                EXPECT_TRUE(a->Contains(*common) && b->Contains(*common)) << c.what;
            } else {
                EXPECT_EQ(common, a) << c.what;
                EXPECT_THROW(a->Intersect(*b), EmptyIntersection) << c.what;
            }
        }
    }
    EXPECT_FALSE(floor->Contains(Vector3d(0, 1e-5, 0))); // Intersect still keeps it
}

TEST(AffineSubspace, UnionsGrowAsFarAsNeeded)
{
    struct Case {
        const char* what;
        std::vector<Vector3d> points;
        int dimension;
    };
    for (const Case& c : {
             Case{"one point twice", {X, X}, 0},
             Case{"nearly one point", {X, X + 0.9e-5 * Y}, 0},
             Case{"in a row", {X, 2 * X, 7 * X}, 1},
             Case{"a square", {{}, X, X + Z, Z}, 2},
             Case{"a corner", {{}, X, Y, Z}, 3},
         }) {
        Subspace all = AffineSubspace::UnionOfPoints(c.points);
        EXPECT_EQ(all->Dimension(), c.dimension) << c.what;
        for (const Vector3d& p : c.points)
            EXPECT_TRUE(all->Contains(p)) << c.what;
    }
    EXPECT_EQ(AffineSubspace::UnionOfPoints({}), nullptr);
}

TEST(AffineSubspace, NamesFollowTheDesktopsAxes)
{
    EXPECT_EQ(MakeLine({}, Y)->AxisOrPlaneName(), "Z axis");
    EXPECT_EQ(MakeLine({}, -Z)->AxisOrPlaneName(), "Y axis");
    EXPECT_EQ(MakeLine({}, X + Y)->AxisOrPlaneName(), "line");
    EXPECT_EQ(MakePlane({}, Z)->AxisOrPlaneName(), "XZ plane");
    EXPECT_EQ(MakePlane({}, Y)->AxisOrPlaneName(), "XY plane");
    EXPECT_EQ(WholeSpace::singleton()->AxisOrPlaneName(), "whole space");
}

TEST(AffineSubspace, TransformsFlattenWhatTheMatrixFlattens)
{
    auto scale = [](double x, double y, double z) {
        return Matrix4x4d::GetTranslationScalingMatrix({0, 0, 3}, {x, y, z});
    };
    const Subspace floor = MakePlane(Y, Y), line = MakeLine(Y, X);
    EXPECT_TRUE(floor->Transform(scale(1, 0, 1))->SameAs(Plane::horizontal()));
    EXPECT_TRUE(floor->Transform(scale(2, 2, 0))->SameAs(*MakeLine({0, 2, 3}, X)));
    EXPECT_TRUE(line->Transform(scale(2, 2, 2))->SameAs(*MakeLine({0, 2, 3}, X)));
    EXPECT_TRUE(line->Transform(scale(0, 2, 2))->SameAs(*MakePoint({0, 2, 3})));
    const Subspace tilted = MakePlane({1, 2, 3}, {1, 2, 3});
    const Matrix4x4d skew = scale(1, 5, 0.2) * Matrix4x4d::GetTranslationRotationMatrix(
                                                   X, Quaterniond::AngleAxis(40, {1, 1, 0}));
    for (const Vector3d& p : {X, Y, Z, -5 * X})
        EXPECT_TRUE(
            tilted->Transform(skew)->Contains(skew.MultiplyPoint(tilted->ProjectPointInside(p))));
}

TEST(AffineSubspace, PointsAtADistance)
{
    struct Case {
        const char* what;
        Subspace space;
        double distance;
        std::optional<Vector3d> result;
    };
    const Vector3d center{0, 3, 0}, point{2, 0, 0};
    for (const Case& c : {
             Case{"on the floor", MakePlane({}, Y), 5, {{4, 0, 0}}},
             Case{"floor out of reach", MakePlane({}, Y), 2, {}},
             Case{"floor just reached", MakePlane({}, Y), 3, {{0, 0, 0}}},
             Case{"forwards along a line", MakeLine({}, X), 5, {{4, 0, 0}}},
             Case{"backwards along a line", MakeLine({}, -X), 5, {{4, 0, 0}}},
             Case{"line out of reach", MakeLine({}, X), 2, {}},
             Case{"at the point", MakePoint({4, 0, 0}), 5, {{4, 0, 0}}},
             Case{"not at the point", MakePoint({4, 0, 0}), 5.1, {}},
         }) {
        const auto result = c.space->AdjustAtDistance(center, point, c.distance);
        ASSERT_EQ(result.has_value(), c.result.has_value()) << c.what;
        EXPECT_LT(Vector3d::Distance(result.value_or(X), c.result.value_or(X)), 1e-9) << c.what;
    }
    EXPECT_EQ(WholeSpace::singleton()->AdjustAtDistance(X, X, 2), X + 2 * Y);
    EXPECT_EQ(Plane::horizontal().AdjustAtDistance(center, {0, 0, 0}, 5),
              std::nullopt); // no side to go to
}

TEST(AffineSubspace, ClipsAnOutlineToHalfSpace)
{
    const std::vector<Vector3d> square{{0, -1, 0}, {1, -1, 0}, {1, 1, 0}, {0, 1, 0}};
    EXPECT_EQ(Plane::horizontal().BoundaryInHalfSpace(square),
              (std::vector<Vector3d>{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}));
    EXPECT_TRUE(Plane(Y, -5).BoundaryInHalfSpace(square).empty());
    EXPECT_TRUE(Plane(Y, -5).BoundaryInHalfSpace({}).empty());
}

TEST(AffineSubspace, ProjectsOntoOthersAndGrowsToPlanes)
{
    const Subspace floor = MakePlane({}, Y);
    EXPECT_TRUE(
        floor->ProjectSubspaceInside(*MakeLine({1, 2, 3}, X + Y))->SameAs(*MakeLine({1, 0, 3}, X)));
    EXPECT_TRUE(
        floor->ProjectSubspaceInside(*MakeLine({1, 2, 3}, Y))->SameAs(*MakePoint({1, 0, 3})));
    for (const Vector3d& axis : {X, Y, Z, X + Y, -Z})
        EXPECT_TRUE(
            MakeLine({1, 2, 3}, axis)->GrowRandomlyToPlane().Contains(*MakeLine({1, 2, 3}, axis)));
    EXPECT_THROW(WholeSpace::singleton()->GrowRandomlyToPlane(), std::logic_error);
    EXPECT_NEAR(Line({}, X).PointAlongLineClosestTo(Line({5, 1, 1}, (X + Y).normalized())), 4,
                1e-12);
}
