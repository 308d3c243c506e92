// Touched points, and how the next one lines up with them.

#include "tools/snapping/SnapTest.h"

using namespace engine;

namespace {

class AlignmentTest : public SnapTest {
protected:
    void SetUp() override
    {
        SnapTest::SetUp();
        PlaceModel(1);
        Root().SetAxesTransform({});
    }

    static InputPointRef PointAt(Vector3d position)
    {
        auto point = std::make_shared<InputPoint>();
        point->SetPosition(position);
        return point;
    }
    static InputPointRef PointOn(Selection::Pick pick)
    {
        auto point = std::make_shared<InputPoint>();
        point->SetPosition(pick, pick->GetSubspace());
        return point;
    }
    static Subspace Align(const InputPoint& point, Vector3d hand,
                          std::optional<Vector3d> origin = {}, IgnoreSnapsRef ignore = {})
    {
        Subspace subspace = WholeSpace::singleton();
        point.AddAlignment(hand, subspace, ignore, origin);
        return subspace;
    }
};

} // namespace

TEST_F(AlignmentTest, LinesBeforePlanesAndThePointItself)
{
    auto point = PointAt({1, 1, 1});
    struct Case {
        Vector3d hand;
        int dimension;
        const char* why;
    } cases[] = {{{2, 1.01, 1}, 1, "along x"},
                 {{1.01, 1.01, 1}, 0, "next to the point"},
                 {{2, 1.005, 2}, 2, "in the horizontal plane"},
                 {{2, 1.5, 2}, 3, "anywhere"},
                 {{3, 1.021, 1}, 1, "far away, 4 % count, up to the corner's radius"},
                 {{3, 1.03, 1.03}, 3, "too far from it"}};
    for (auto& c : cases)
        EXPECT_EQ(Align(*point, c.hand)->Dimension(), c.dimension) << c.why;
    // What the tool ignores is no alignment.
    EXPECT_EQ(Align(*point, {2, 1.01, 1}, {}, IgnoreSnaps::AlongModelAxes({1, 1, 1}))->Dimension(),
              2);
}

TEST_F(AlignmentTest, ALaterLineMustBeClearlyNearer)
{
    auto point = PointAt({0, 0, 0});
    const double radius = selection().DistanceVertexMin();
    // A forced direction comes after the axes. Seen from the hand, it is a little nearer than x.
    for (auto [nearer, wins] : {std::pair(0.97, false), std::pair(0.95, true)}) {
        const double off = 0.5 * radius;
        const Vector3d hand(0.5, off, 0);
        const double turn = (off - nearer * off) / 0.5; // small: the line passes that much nearer
        point->SetPositionWithForcedLineDirection({0, 0, 0}, {1, turn, 0});
        auto line = std::dynamic_pointer_cast<const Line>(Align(*point, hand));
        ASSERT_TRUE(line);
        EXPECT_EQ(line->axis.y != 0, wins) << nearer;
    }
}

TEST_F(AlignmentTest, RemoteAlignmentsFollowASlantedEdge)
{
    const Vector3d slant = Vector3d(1, 0, 1).normalized();
    auto point = PointOn(Selection::TurnToSelection({5, 0, 5}, Vector3d(5, 0, 5) + slant, 0.3));
    const Vector3d origin(0, 1, 0);
    struct Case {
        Vector3d hand;
        std::optional<Vector3d> origin;
        int dimension;
    } cases[] = {{origin + slant * 0.8 + Vector3d(0, 0.01, 0), origin, 1},
                 {origin + Vector3d(0.5, 0.3, -0.505), origin, 2}, // at right angles
                 {origin + slant * 0.8, std::nullopt, 3},
                 {origin, origin, 3}};
    for (auto& c : cases) {
        Subspace subspace = WholeSpace::singleton();
        const auto guide = point->TryRemoteAlign(c.hand, c.origin, subspace);
        EXPECT_EQ(subspace->Dimension(), c.dimension) << c.hand.ToString();
        EXPECT_EQ(guide, c.dimension == 3 ? InputPoint::None : InputPoint::Remote);
    }
    // Along an axis the usual alignments do.
    auto straight = PointOn(Selection::TurnToSelection({5, 0, 5}, {6, 0, 5}, 0.3));
    Subspace subspace = WholeSpace::singleton();
    EXPECT_EQ(straight->TryRemoteAlign({0.5, 1, 0}, origin, subspace), InputPoint::None);
}

TEST_F(AlignmentTest, RemembersFourPointsAndMergesThoseThatMeanTheSame)
{
    auto& points = selection().input_points;
    for (int i = 0; i < 5; ++i)
        selection().AddInputPoint(PointAt({double(i), 0.5 * i, 0.3 * i}));
    ASSERT_EQ(points.size(), 4u);
    EXPECT_EQ(points.front()->GetPosition().x, 4);
    EXPECT_EQ(points.back()->GetPosition().x, 1);

    // Again the second oldest: it comes to the front and keeps what was known of it.
    auto pick = Selection::SelectArtificialVertex({2, 1, 0.6});
    selection().AddInputPoint(PointOn(pick));
    selection().AddInputPoint(PointAt({2, 1, 0.6}));
    ASSERT_EQ(points.size(), 4u);
    EXPECT_EQ(points.front()->GetPosition(), Vector3d(2, 1, 0.6));
    EXPECT_EQ(points.front()->single_selection(), pick);
}

TEST_F(AlignmentTest, AlignmentsAddUpToAPoint)
{
    selection().AddInputPoint(PointAt({-0.617, 0, -0.8}));
    auto start = PointAt({0, 0, 0});
    SnappingTool::AdjustOpt options;
    options.fixed_distance_origin = Vector3d::zero;
    options.ignore_snaps = IgnoreSnaps::AtPoint(Vector3d::zero);
    Selection::Pick pick = Selection::Select::GiveUpSelection({-0.613, 0.004, 0.002});
    auto token = SnappingTool::AutoAdjustStart(pick, options, start);
    EXPECT_EQ(token.subspace->Dimension(), 0);
    EXPECT_LT(Vector3d::Distance(pick->GetPoint(), {-0.617, 0, 0}), 1e-9);
}

TEST_F(AlignmentTest, ATypedLengthDropsTheSnapNotTheLength)
{
    SnappingTool::AdjustOpt options;
    options.fixed_distance_origin = Vector3d::zero;
    options.fixed_distance = 2;
    Selection::Pick pick = Selection::TurnToSelection({1, 0, 0}, {1, 0.5, 0}, 0.2); // too near
    SnappingTool::AutoAdjustStart(pick, options);
    EXPECT_NEAR(pick->GetPoint().magnitude(), 2, 1e-9);
    EXPECT_EQ(pick->_GetText("to "), "");
}

TEST_F(AlignmentTest, ALockKeepsThePointAndLetsGoAtAClick)
{
    using IPS = LockableInputPointSetting;
    using Result = IPS::LockResult;
    auto start = PointAt({0, 0, 0});
    auto frame = [&](Vector3d end) {
        IPS::Start(start, &Hand());
        EXPECT_FALSE(IPS::CurrentlyLocked()) << "until the frame's guides are there";
        IPS::TryAdd(start, AffineSubspace::UnionOfPoints({0, 0, 0}, {1, 0, 0}));
        IPS::SetFinalPosition(*Selection::Select::GiveUpSelection(end));
    };
    Vector3d lock;
    auto hover = [&](Vector3d other, bool click) {
        return IPS::HoverOverAlignmentGuide(other, selection(), start, lock, click);
    };
    frame({1, 0, 0});
    EXPECT_EQ(hover({0.5, 0.1, 0}, false), Result::None);
    EXPECT_EQ(hover({0.5, 0.01, 0}, false), Result::Unlocked);
    EXPECT_EQ(lock, Vector3d(0.5, 0, 0));
    EXPECT_EQ(hover({0, 0.01, 0}, true), Result::Locked);
    EXPECT_EQ(hover({9, 9, 9}, false), Result::Locked);
    EXPECT_NEAR(lock.x, 0.001, 1e-12) << "on neither end";

    frame({1, 0, 0});
    IPS::SelectLocked on_face(Selection::SelectArtificialVertex({0.7, 0.3, 0.1}));
    EXPECT_EQ(on_face.GetPoint(), Vector3d(0.7, 0, 0));
    EXPECT_EQ(on_face._GetText("to "), "to vertex constrained on line");
    auto face = std::make_shared<Selection::SelectOnFace>();
    face->plane = AffineSpace::Plane::FromPointAndNormal({0.4, 0, 0}, {1, 0, 0});
    IPS::SelectLocked through(face);
    EXPECT_EQ(through.GetPoint(), Vector3d(0.4, 0, 0));
    EXPECT_EQ(through._GetText("to "), "to plane of face");

    EXPECT_EQ(hover({9, 9, 9}, true), Result::None) << "any click lets go";
    frame({0, 0, 0}); // both ends in one place
    EXPECT_EQ(hover({0, 0, 0}, true), Result::None);
}
