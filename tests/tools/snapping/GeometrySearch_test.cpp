/*
 * Checks SearchGeometry in two ways: against a table of places around a box, and against a plain
 * loop over the leaves of a larger model. At fills in the request and searches while it holds
 * access to the geometry, and Name turns the answer into a word that tests can compare. The second
 * test compares how deep inside its radius an answer lies, not which item was found, because
 * several items may be equally good.
 */
#include "tools/snapping/GeometrySearch.h"

#include <random>

#include "geometry/PeerModelTest.h"

using engine::Vector3;

namespace {

constexpr int ANY = SnapCodes::ACCEPT_REFERENTIAL | SnapCodes::ACCEPT_ANYGROUP;
constexpr double SNAP = 0.022 / 0.05; // a radius of 22 mm for corners

class SearchTest : public PeerModelTest {
protected:
    std::optional<Found> At(Vector3d position, int ignore = ANY, double snap = SNAP)
    {
        SearchFor wanted;
        wanted.position = position;
        wanted.snap_factor = snap;
        wanted.ignore = ignore;
        // Stays alive until the search has returned, as the search reads through it.
        auto access = geometry->WaitBVHAccess();
        return SearchGeometry(*access, wanted);
    }
    static std::string Name(const std::optional<Found>& found)
    {
        if (!found)
            return "nothing";
        switch (found->kind) {
        case Found::Kind::Vertex:
            return "vertex";
        case Found::Kind::Edge:
            return "edge";
        case Found::Kind::Face:
            return "face";
        case Found::Kind::Intersection:
            // The same kind covers two results: a subspace of dimension 0 is a point, and a larger
            // one is named a line.
            return found->subspace->Dimension() == 0 ? "intersection" : "intersection line";
        default:
            return "frame";
        }
    }
};

} // namespace

TEST_F(SearchTest, TellsCornersEdgesAndFacesOfABox)
{
    Play(peers::MakeModel("box").frames);
    Settle();
    using C = SnapCodes;
    // The first, fifth and sixth rows share one place: the corner wins when nothing is masked, the
    // edge when corners are ignored, and the face when only faces count. Above the top at y = 1, a
    // face is found from 5 mm but no longer from 20 mm.
    struct Case {
        Vector3d position;
        int ignore;
        const char* found;
    } cases[] = {{{0.005, 0.003, -0.004}, ANY, "vertex"},
                 {{0.3, -0.008, -0.006}, ANY, "edge"},
                 {{0.5, 1.005, 0.5}, ANY, "face"},
                 {{0.5, 1.02, 0.5}, ANY, "nothing"},
                 {{0.005, 0.003, -0.004}, ANY | C::IGN_VERTEX, "edge"},
                 {{0.005, 0.003, -0.004}, ANY | C::ONLY_FACE, "face"},
                 {{0.5, 1.005, 0.5}, ANY | C::IGN_FACE, "nothing"},
                 {{0.5, 0.5, 0.5}, ANY, "nothing"}};
    for (auto& c : cases)
        EXPECT_EQ(Name(At(c.position, c.ignore)), c.found)
            << c.position.x << " " << c.position.y << " " << c.position.z << " " << c.ignore;
    auto corner = At({0.005, 0.003, -0.004});
    EXPECT_EQ(corner->vertex, Vector3d::zero);
    EXPECT_EQ(corner->geometries.size(), 3u);
    auto edge = At({0.3, -0.008, -0.006});
    EXPECT_EQ(edge->edge, (SymEdge{{0, 0, 0}, {1, 0, 0}}));
    EXPECT_EQ(edge->geometries.size(), 2u); // once, though both faces have it
}

TEST_F(SearchTest, FindsWhatAPlainLoopFinds)
{
    Play(peers::MakeModel("town").frames);
    Settle();
    // What a person would do by hand: ask every leaf.
    struct Leaf {
        std::shared_ptr<AbstractGeometry> geometry;
    };
    const auto leaves = Leaves();
    // The fixed seed repeats the same draws from run to run, so the i in a failure message leads
    // back to its case.
    std::mt19937 random(7);
    auto number = [&](double from, double to) {
        return std::uniform_real_distribution<double>(from, to)(random);
    };
    int found_some = 0;
    for (int i = 0; i < 10'000; ++i) {
        // The masks take turns by i % 3 and the kinds of place by i % 2, so six rounds in a row
        // cover each pairing once.
        const int ignore = std::array{0x50, 0x54, 0x23}[size_t(i % 3)];
        const auto& leaf = *leaves[random() % leaves.size()];
        const auto corners = leaf.EnumVertices();
        const Vector3d& a = corners[random() % corners.size()];
        const Vector3d& b = corners[random() % corners.size()];
        // Odd rounds start at a corner, even ones somewhere on the line between two corners of the
        // leaf, which may also run across a face. The shift that follows is up to 0.02 along each
        // axis.
        Vector3d position = a + (b - a) * (i % 2 ? 0.0 : number(0, 1));
        position =
            position + Vector3d(number(-0.02, 0.02), number(-0.02, 0.02), number(-0.02, 0.02));

        const SearchFor radii{position, SNAP, ignore, nullptr};
        // Starting from the radii means that an item farther away than its radius changes nothing
        // and leaves a score of zero.
        double vertex = radii.VertexRadius(), edge = radii.EdgeRadius(), face = radii.FaceRadius();
        for (const auto& one : leaves) {
            // A squared distance of 0.001 is about 0.032, well beyond the 0.022 for corners, so
            // skipping these leaves just saves time.
            if (one->bbox().SqrDistance(Vector3(position)) > 0.001f)
                continue;
            Vector3d corner;
            SymEdge side;
            if (!(ignore & SnapCodes::IGN_VERTEX))
                vertex = std::min(vertex, std::sqrt(one->ClosestVertex2(position, corner)));
            if (!(ignore & SnapCodes::IGN_EDGE))
                edge = std::min(edge, std::sqrt(one->ClosestEdge2(position, side)));
            if (one->Definition().IfFace() && !(ignore & SnapCodes::IGN_FACE))
                face =
                    std::min(face, std::sqrt(double(one->SqrDistanceToPoint(Vector3(position)))));
        }
        // A score is how far inside its radius the nearest item of a kind lies: a corner at 5 mm
        // with a radius of 22 mm scores 0.017. This makes kinds with different radii comparable.
        const double scores[] = {radii.VertexRadius() - vertex, radii.EdgeRadius() - edge,
                                 radii.FaceRadius() - face};
        const auto found = At(position, ignore);
        const double best = *std::max_element(scores, scores + 3);
        if (best < 1e-4) {
            continue; // at the very limit either answer is right
        }
        ++found_some;
        ASSERT_TRUE(found) << i;
        if (found->kind == Found::Kind::Intersection)
            continue; // a loop over single leaves can't know
        const double own = scores[found->kind == Found::Kind::Vertex ? 0
                                  : found->kind == Found::Kind::Edge ? 1
                                                                     : 2];
        // Near ties may go to either kind, so the score of the kind found has to match the best
        // one, whatever kind that was.
        EXPECT_NEAR(own, best, 3e-5) << i << ": " << Name(found);
    }
    // Keeps the test from passing on empty rounds: more than half of them must have had something
    // to find.
    EXPECT_GT(found_some, 5000);
}
