#include "tools/selecting/SelectionSearch.h"

#include <random>

#include "core/MyVector3Extension.h"
#include "geometry/PeerModelTest.h"

using namespace engine;

namespace {

// The part of a line that runs through the box isn't empty.
bool Touches(const Vector3d& a, const Vector3d& b, const SelectionBox& box)
{
    double enter = 0, leave = 1;
    for (int axis = 0; axis < 3; ++axis) {
        const double way = b[axis] - a[axis];
        double near = box.min_ref[axis] - a[axis], far = box.max_ref[axis] - a[axis];
        if (way == 0) {
            if (near > 0 || far < 0)
                return false;
            continue;
        }
        near /= way, far /= way;
        enter = std::max(enter, std::min(near, far));
        leave = std::min(leave, std::max(near, far));
    }
    return enter <= leave;
}

// The middle of what the plane cuts out of the box lies on the face.
bool CutsTheInside(const FaceGeometry& face, const SelectionBox& box)
{
    Vector3d sum;
    int crossings = 0;
    for (int k = 0; k < 8; ++k)
        for (const int axis : {1, 2, 4}) {
            const Vector3d a = box.Corner(k), b = box.Corner(k ^ axis);
            const double over_a = face.GetLocalPlane().SignedDistanceToPoint(a);
            const double over_b = face.GetLocalPlane().SignedDistanceToPoint(b);
            if (over_a * over_b < 0) {
                sum += a + (b - a) * (over_a / (over_a - over_b));
                ++crossings;
            }
        }
    return crossings > 0 && face.PointInsideFace(sum / crossings);
}

class SelectionSearchTest : public PeerModelTest {
protected:
    enum class Mode { Window, Touch, Bubble };

    PickedItems Search(Mode mode, const SelectionBox& box)
    {
        auto access = geometry->WaitBVHAccess();
        if (mode == Mode::Window)
            return SelectionSearch::SelectByWindow(
                *access, box, SelectionSearch::BoundsOfChildren(*access, box.axes));
        return mode == Mode::Touch
                   ? SelectionSearch::SelectByTouch(*access, box)
                   : SelectionSearch::SelectByBubble(*access, Center(box), Radius(box));
    }
    static Vector3 Center(const SelectionBox& box)
    {
        return Vector3(box.axes.Ref2Model((box.min_ref + box.max_ref) / 2));
    }
    static float Radius(const SelectionBox& box)
    {
        return float(box.max_ref.x - box.min_ref.x) / 2;
    }

    std::shared_ptr<GroupGeometry> ChildOnTheWay(std::shared_ptr<GroupGeometry> group)
    {
        const auto opened = geometry->current_ggeom();
        while (group && group->Parent() != opened)
            group = group->Parent();
        return group;
    }

    // Without index and short cuts.
    PickedItems PlainLoops(Mode mode, const SelectionBox& box,
                           const std::vector<std::shared_ptr<AbstractGeometry>>& leaves)
    {
        PickedItems found;
        const Vector3 center = Center(box);
        const float radius2 = Radius(box) * Radius(box);
        for (const auto& leaf : leaves) {
            const auto& group = leaf->group_geom;
            const bool own = group->is_active_self();
            if (leaf->IsHidden() || !group->is_active_rec() || (mode == Mode::Window && !own))
                continue;
            size_t sides = 0, taken = 0;
            for (const SymEdge& edge : leaf->Definition().EnumEdges()) {
                const Vector3d a = group->matrix().MultiplyPoint(edge.v1);
                const Vector3d b = group->matrix().MultiplyPoint(edge.v2);
                const Vector3d a_ref = box.axes.Model2Ref(a), b_ref = box.axes.Model2Ref(b);
                const bool takes = mode == Mode::Window ? box.Contains(a_ref) && box.Contains(b_ref)
                                   : mode == Mode::Touch
                                       ? Touches(a_ref, b_ref, box)
                                       : MyVector3Extension::SqrDistanceFromPointToSegment(
                                             center, Vector3(a), Vector3(b)) < radius2;
                ++sides;
                taken += takes;
                if (takes && own)
                    found.edges.insert(edge);
            }
            bool whole = mode == Mode::Window ? taken == sides : taken > 0;
            if (auto face = std::dynamic_pointer_cast<FaceGeometry>(leaf)) {
                if (mode == Mode::Touch)
                    whole = whole || CutsTheInside(*face, box);
                if (mode == Mode::Bubble)
                    whole = face->SqrDistanceToPoint(center) < radius2;
                if (whole && own)
                    found.faces.insert(face->fdef);
            }
            if (whole && !own)
                found.groups.insert(ChildOnTheWay(group));
        }
        if (mode != Mode::Window)
            return found;
        for (const auto& child : geometry->current_ggeom()->children) {
            const auto bounds = geometry->WaitReadAccess()->GetLocalBoundsTransformed(
                *child->gdef->cdef, box.axes.Model2Ref_Matrix3x3() * Matrix4x4(child->matrix()));
            if (box.Contains(Vector3d(bounds.Min())) && box.Contains(Vector3d(bounds.Max())))
                found.groups.insert(child);
        }
        return found;
    }

    void CompareAtRandom(int rounds)
    {
        const Matrix4x4d axes = Matrix4x4d::GetTranslationRotationMatrix(
            {3, 1, -2}, Quaterniond::AngleAxis(30, Vector3d::up));
        const TrAxes turned(axes, Matrix4x4d::Inverse(axes));
        const auto leaves = Leaves();
        std::mt19937 random(7);
        auto number = [&](double from, double to) {
            return from + (to - from) * double(random() % 100000) / 100000;
        };
        size_t faces = 0, edges = 0, groups = 0;
        for (int round = 0; round < rounds; ++round) {
            const auto mode = Mode(round % 3);
            const double size = std::pow(10, number(-1, 1.6));
            const Vector3d corner =
                turned.Model2Ref({number(-28, 28), number(-1, 6), number(-28, 28)});
            const SelectionBox box{
                corner, corner + Vector3d(size, number(0.1, 1) * size, number(0.1, 1) * size),
                turned};
            const PickedItems found = Search(mode, box), expected = PlainLoops(mode, box, leaves);
            ASSERT_TRUE(found.SameAs(expected))
                << "round " << round << ": " << found.faces.size() << "/" << expected.faces.size()
                << " faces, " << found.edges.size() << "/" << expected.edges.size() << " edges, "
                << found.groups.size() << "/" << expected.groups.size() << " groups";
            faces += found.faces.size(), edges += found.edges.size();
            groups += found.groups.size();
        }
        EXPECT_GT(edges, size_t(rounds)) << "the boxes met something";
        EXPECT_GT(groups, size_t(rounds) / 2);
        EXPECT_GT(faces, size_t(rounds));
    }
};

} // namespace

TEST_F(SelectionSearchTest, FindsWhatPlainLoopsFind)
{
    Play(peers::MakeTown().frames);
    Settle();
    thread->RNativeOpenGroup(geometry->topggeom->children.at(0)); // the town, without its meadow
    Settle();
    ASSERT_FALSE(geometry->CurrentGroupIsTopLevel());
    CompareAtRandom(1000);
}

TEST(SegmentAndBox, TheirBordersTouch)
{
    struct Case {
        Vector3d v1, v2;
        bool touches;
        const char* what;
    } cases[] = {
        {{0.2, 0.2, 0.2}, {0.3, 0.4, 0.5}, true, "inside"},
        {{0, 0.2, 0.2}, {0, 0.8, 0.8}, true, "on a side"},
        {{-1, 0.5, 0.5}, {2, 0.5, 0.5}, true, "right through"},
        {{-1, 0.5, 0.5}, {0.5, 0.5, 0.5}, true, "from outside"},
        {{-9, 2, 0.5}, {9, 2, 0.5}, false, "beside it"},
        {{-0.4, 0.7, 0.5}, {0.4, 1.5, 0.5}, false, "past a corner"},
        {{0.5, 0.5, 0.5}, {0.5, 0.5, 0.5}, true, "a point inside"},
        {{2, 0.5, 0.5}, {2, 0.5, 0.5}, false, "a point outside"},
    };
    for (const Case& one : cases) {
        EXPECT_EQ(SelectionSearch::SegmentTouchesBox(one.v1, one.v2, {0, 0, 0}, {1, 1, 1}),
                  one.touches)
            << one.what;
        EXPECT_EQ(SelectionSearch::SegmentTouchesBox(one.v2, one.v1, {0, 0, 0}, {1, 1, 1}),
                  one.touches)
            << one.what << ", backwards";
    }
}
