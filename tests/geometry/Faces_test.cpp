// Faces and edges: how they are kept, moved and asked, in their definition and in the model.

#include <gmock/gmock.h>

#include "core/CheckFinite.h"
#include "geometry/AbstractGeometry.h"
#include "geometry/Allocations.h"
#include "geometry/SourceMaterial.h"
#include "geometry/UVFrom3PointsBuilder.h"

using engine::Vector3;
using testing::ElementsAre;
using Loop = FaceDefinition::Loop;

namespace {

constexpr double INFINITE = std::numeric_limits<double>::infinity();

// The plane comes from the first corner and the given normal, not from the other corners, so a
// loop that is not level needs its own normal.
std::shared_ptr<FaceDefinition> Face(Loop loop, std::vector<Loop> holes = {},
                                     const Vector3d& normal = {0, 1, 0})
{
    const auto plane = AffineSpace::Plane::FromPointAndNormal(loop[0], normal);
    return std::make_shared<FaceDefinition>(1, std::move(loop), std::move(holes), plane, nullptr,
                                            nullptr);
}

// A level rectangle at y = 0. Flag i belongs to the edge from corner i to the next, so {1, 0, 0,
// 0} marks the one along z0 from x0 to x1.
Loop Rectangle(double x0, double x1, double z0, double z1, std::vector<uint16_t> flags = {})
{
    return Loop(std::vector<Vector3d>{{x0, 0, z0}, {x1, 0, z0}, {x1, 0, z1}, {x0, 0, z1}}, flags);
}

std::shared_ptr<GroupGeometry> PlacedBy(const Matrix4x4d& matrix)
{
    auto gdef = std::make_shared<GroupDefinition>();
    return std::make_shared<GroupGeometry>(std::weak_ptr<Geometry>(), gdef, matrix, nullptr, false,
                                           false, false);
}

// Its own inverse, so it can be handed over both as the matrix and as the inverse.
const Matrix4x4d MIRROR = Matrix4x4d::GetTranslationScalingMatrix({0, 0, 0}, {-1, 1, 1});

} // namespace

// x takes the low 15 bits as 16384 + 16380 x, z the top 15 as a signed number. Of y just the sign
// is kept, in 0x8000; its size follows from the unit length, so normals must be normalized. Bit 16
// is set in each case, which keeps a packed normal apart from 0, the mark for a corner without
// one.
TEST(Loop, PacksNormals)
{
    struct Case {
        Vector3 normal;
        uint32_t packed;
    };
    const std::vector<Case> cases{{{0, 1, 0}, 0x10000 | 16384},
                                  {{0, -1, 0}, 0x18000 | 16384},
                                  {{1, 0, 0}, 0x10000 | (16384 + 16380)},
                                  {{0, 0, -1}, 0x10000 | 16384 | unsigned(-16380) << 17}};
    for (auto& c : cases) {
        EXPECT_EQ(Loop::PackNormal(c.normal), c.packed);
        EXPECT_EQ(Loop::NonZeroUnpackNormal(c.packed), c.normal);
    }
    const Vector3 slanted = glm::normalize(Vector3(-0.3f, -0.5f, 0.8f));
    EXPECT_LT(glm::length(Loop::NonZeroUnpackNormal(Loop::PackNormal(slanted)) - slanted), 1e-4f);
}

TEST(FaceDefinition, MirroringTurnsLoopsAndKeepsFlagsNormalsAndTextures)
{
    const uint32_t up = Loop::PackNormal({0, 1, 0}), side = Loop::PackNormal({1, 0, 0});
    const std::vector<Vector3d> corners{{0, 0, 0}, {1, 0, 0}, {1, 0, 1}};
    auto face =
        Face(Loop(corners, std::vector<uint16_t>{1, 2, 4}, std::vector<uint32_t>{up, side, 0}));
    face->uv1 = face->uv2 = std::make_shared<FaceUV>(FaceUV{{{1, 2, 1}, {3, 0, 0}, {}, {0, 4, 0}}});
    face->custom_mesh = std::make_unique<FaceDefinition::CustomMesh>(
        FaceDefinition::CustomMesh{{{0, 0, 0}, {1, 0, 0}, {1, 0, 1}}, {1, -2, 3}});
    const auto shape = face->shape;
    face->TransformFaceEdge(MIRROR, MIRROR, true);

    EXPECT_THAT(face->loop.Vertices(),
                ElementsAre(Vector3d(-1, 0, 1), Vector3d(-1, 0, 0), Vector3d(0, 0, 0)));
    // Edges A-B, B-C and C-A carried 1, 2 and 4. Backwards the loop runs C-B, B-A, A-C, so the
    // flags become 2, 1, 4 and not the plain reverse 4, 2, 1. Normals go with corners and are
    // simply reversed.
    EXPECT_THAT(face->loop.EdgeFlagsCopy(), ElementsAre(2, 1, 4));
    EXPECT_FALSE(face->loop.CustomNormal(0));
    EXPECT_EQ(face->loop.CustomNormal(1), Vector3(-1, 0, 0));
    // Numbers count corners from 1, and the sign belongs to the edge that starts there. The minus
    // sat on 2 to 3; backwards that edge starts at 3.
    EXPECT_THAT(face->custom_mesh->triangles, ElementsAre(-3, 2, 1));
    EXPECT_EQ(face->plane.normal, Vector3d(0, 1, 0)) << "still the front side";
    // One object served as uv1 and uv2. Turned twice, its x part would be 3 again.
    EXPECT_EQ(face->uv1, face->uv2);
    EXPECT_EQ((*face->uv1)[1], Vector3(-3, 0, 0));
    EXPECT_NE(face->shape, shape) << "what others made of the old corners is no longer right";

    // An infinite offset means the default position. Multiplied through a matrix it would give
    // NaN, so a finite (0, 0, 1) has to take its place.
    const float infinite = std::numeric_limits<float>::infinity();
    auto standard = std::make_shared<FaceUV>(
        FaceUV{{{infinite, infinite, infinite}, {3, 0, 0}, {0, 3, 0}, {}}});
    EXPECT_EQ(*FaceDefinition::TransformUV(standard, MIRROR),
              (FaceUV{{{0, 0, 1}, {-3, 0, 0}, {0, 3, 0}, {}}}))
        << "the default position turns with the face, too";
}

// The ramp is y = z. Stretched tenfold in z it becomes y = z / 10 with a normal along (0, 1,
// -0.1), while the stretch itself would send the old normal to (0, 1, -10). So normals need the
// inverse, transposed, and a new length.
TEST(FaceDefinition, NormalsOfCornersStayUprightOnAStretchedFace)
{
    const Vector3d up = Vector3d(0, 1, -1).normalized();
    const std::vector<Vector3d> ramp{{0, 0, 0}, {2, 0, 0}, {2, 2, 2}, {0, 2, 2}};
    for (const Vector3d& stretch : {Vector3d(1, 1, 10), Vector3d(-3, 0.2, 1)}) {
        auto face = Face(Loop(ramp, {}, std::vector(4, Loop::PackNormal(Vector3(up)))), {}, up);
        const auto way = Matrix4x4d::GetTranslationScalingMatrix({5, 0, 0}, stretch);
        face->TransformFaceEdge(way, Matrix4x4d::Inverse(way), way.NegativeDet());
        EXPECT_LT(glm::length(*face->loop.CustomNormal(0) - Vector3(face->plane.normal)), 1e-3f);
    }
}

TEST(FaceDefinition, AnswersInItsOwnOrder)
{
    const auto face = Face(Rectangle(0, 3, 0, 3, {1, 0, 0, 0}), {Rectangle(1, 2, 1, 2)});
    const auto edges = face->EnumEdges();
    ASSERT_EQ(edges.size(), 8u);
    EXPECT_EQ(edges[0].v1, Vector3d(0, 0, 3)) << "the closing edge first";
    EXPECT_EQ(edges[4].v1, Vector3d(1, 0, 2));
    EXPECT_EQ(face->EnumNonHiddenEdges().size(), 7u);
    EXPECT_THAT(face->EnumHiddenEdges(), ElementsAre(SymEdge{{0, 0, 0}, {3, 0, 0}}));

    std::vector<Vector3d> ends;
    int asked = 0;
    // The first function is called once a corner and its result handed to both edges that meet
    // there: 8 calls for 16 edge ends.
    face->ForEachVertexAndEdge(
        [&](const Vector3d&) { return asked++; },
        [&](const Vector3d&, int, const Vector3d& end, int) { ends.push_back(end); });
    EXPECT_EQ(asked, 8);
    Vector3d sum;
    const int before = allocations; // searches go through thousands of faces a frame
    face->ForEachVertex([&](const Vector3d& v) { sum = sum + v; });
    face->ForEachEdge([&](const SymEdge& edge) { sum = sum + edge.v1; }, true);
    face->ForEachVertexAndEdge(
        [&](const Vector3d&) { return asked++; },
        [&](const Vector3d& start, int, const Vector3d&, int) { sum = sum + start; });
    EXPECT_EQ(allocations, before);
    EXPECT_GT(sum.x, 0);
    EXPECT_EQ(ends[3], Vector3d(0, 0, 0)) << "here the closing edge comes last";
    EXPECT_EQ(face->EnumBiDirVertexTriplets()[0].v2, Vector3d(0, 0, 3));

    EXPECT_EQ(face->ContainsEdgeOrientation({{0, 0, 0}, {3, 0, 0}}), 1);
    EXPECT_EQ(face->ContainsEdgeOrientation({{3, 0, 0}, {0, 0, 0}}), -1);
    // Either direction will do, and an end may be off by 1e-5: 9e-6 passes, 1.1e-5 does not.
    EXPECT_TRUE(face->ContainsApproxEdge({{3, 0, 9e-6}, {0, 0, 0}}));
    EXPECT_FALSE(face->ContainsApproxEdge({{3, 0, 1.1e-5}, {0, 0, 0}}));
    // The asked edge must lie within an edge of the face: 1 to 2 is part of 0 to 3, but an end
    // 2e-5 past 3 is too far.
    EXPECT_TRUE(face->ContainsApproxExtensionOfEdge({{1, 0, 0}, {2, 0, 0}}));
    EXPECT_FALSE(face->ContainsApproxExtensionOfEdge({{1, 0, 0}, {3 + 2e-5, 0, 0}}));
}

// Points are looked at along the normal, so a height of 77 changes nothing. The hole counts as
// outside, which leaves an area of 9 - 1 = 8.
TEST(FaceDefinition, KnowsWhatLiesOverIt)
{
    const auto ring = Face(Rectangle(0, 3, 0, 3), {Rectangle(1, 2, 1, 2)});
    EXPECT_TRUE(ring->PointInsideFace(Vector3(0.5f, 77, 0.5f)));
    EXPECT_FALSE(ring->PointInsideFace(Vector3(1.5f, 0, 1.5f)));
    EXPECT_FALSE(ring->PointInsideFace(Vector3(3.5f, 0, 1.5f)));
    EXPECT_NEAR(ring->FaceArea(), 8, 1e-12);

    // A loop that winds twice round its middle.
    std::vector<Vector3d> twice;
    // Steps of 144 degrees make a five-pointed star, 720 degrees in all. Counting crossings by odd
    // and even would put its middle outside; counting turns puts it inside.
    for (int i = 0; i < 5; i++)
        twice.push_back({std::cos(i * 0.8 * M_PI), 0, std::sin(i * 0.8 * M_PI)});
    EXPECT_TRUE(Face(Loop(twice))->PointInsideFace(Vector3(0, 0, 0)));
}

// Equal angles are enough, so the 3 by 1 rectangle counts. The first case has five corners, but
// (1, 0, 0) lies on a straight side and drops out, leaving a square.
TEST(FaceDefinition, FindsCentreAndRegularPolygons)
{
    struct Case {
        std::vector<Vector3d> corners;
        bool regular;
    };
    const std::vector<Case> cases{
        {{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {2, 0, 2}, {0, 0, 2}}, true}, // one corner is none
        {{{0, 0, 0}, {3, 0, 0}, {3, 0, 1}, {0, 0, 1}}, true},
        {{{0, 0, 0}, {1, 0, 0}, {0, 0, 2}}, false},
        {{{0, 0, 0}, {1, 0, 0}, {0.5, 0, std::sqrt(0.75)}}, true}};
    for (auto& c : cases)
        EXPECT_EQ(Face(Loop(c.corners))->IsSemiregularPolygon(), c.regular);
    // The mean of the five corners would have z = 0.8; the corner on the straight side must not
    // pull the centre.
    EXPECT_EQ(Face(Loop(cases[0].corners))->Center(), Vector3d(1, 0, 1));
}

TEST(FaceGeometry, AnswersWhereItStands)
{
    const auto turned =
        Matrix4x4d::GetTranslationRotationMatrix({5, 0, 0}, Quaterniond::AngleAxis(90, {0, 0, 1}));
    const FaceGeometry face(PlacedBy(turned), Face(Rectangle(0, 2, 0, 2, {1, 0, 0, 0})));
    const FaceGeometry ring(PlacedBy(Matrix4x4d::identity),
                            Face(Rectangle(0, 3, 0, 3), {Rectangle(1, 2, 1, 2)}));
    // Upright now, at x = 5, from y = 0 to 2 and z = 0 to 2.
    EXPECT_NEAR(face.SqrDistanceToPoint({8, 1, 1}), 9, 1e-4);
    EXPECT_NEAR(face.SqrDistanceToPoint({5, 3, 1}), 1, 1e-4);
    EXPECT_NEAR(face.AbsoluteDistanceToFaceIfInside({8, 1, 1}), 3, 1e-9);
    // Moved onto the plane this point is at y = 3, past the edge at 2, so there is no distance.
    // SqrDistanceToPoint would go to the nearest edge instead.
    EXPECT_EQ(face.AbsoluteDistanceToFaceIfInside({8, 3, 1}), INFINITE);

    float distance;
    EXPECT_TRUE(face.IntersectCast({{0, 1, 1}, {1, 0, 0}}, distance));
    EXPECT_NEAR(distance, 5, 1e-5);
    EXPECT_FALSE(face.IntersectCast({{0, 1, 1}, {-1, 0, 0}}, distance));
    EXPECT_FALSE(face.IntersectCast({{0, 1, 1}, {0, 1, 0}}, distance));

    Vector3d vertex;
    EXPECT_NEAR(face.ClosestVertex2({5, 2, -1}, vertex), 1, 1e-9);
    EXPECT_EQ(vertex, Vector3d(2, 0, 0)) << "in the definition's coordinates";
    // True leaves a corner or edge out.
    const std::vector<bool> all(4, true), first{true, false, false, false};
    EXPECT_EQ(face.ClosestVertex2({5, 2, -1}, vertex, &all), INFINITE);
    std::vector<bool> first_of_hole(8);
    first_of_hole[4] = true; // the count goes on through the holes
    // The corner left out, (1, 0, 1), is the nearest. Of the rest (1, 0, 2) wins with 0.01 + 0.64
    // = 0.65, distances being squared.
    EXPECT_NEAR(ring.ClosestVertex2({1.1, 0, 1.2}, vertex, &first_of_hole), 0.65, 1e-6);
    EXPECT_EQ(vertex, Vector3d(1, 0, 2));
    SymEdge edge;
    EXPECT_NEAR(face.ClosestEdge2({5, 1, 0}, edge), 0, 1e-9);
    EXPECT_NEAR(face.ClosestEdge2({5, 1, 0}, edge, nullptr, true), 1, 1e-9) << "it is hidden";
    // The mask counts edges as EnumEdges does, from the closing edge, which is the one this point
    // lies on. The flags count from the edge after it.
    EXPECT_NEAR(face.ClosestEdge2({5, 0, 1}, edge, &first), 1, 1e-9);
}

TEST(FaceGeometry, CutsOutThePartOfASegmentThatRunsOverIt)
{
    const auto face = Face(Rectangle(0, 2, 0, 2));
    struct Case {
        Vector3d from, to;
        // Fractions of the way between the ends. From x = -2 to 6 is 8 long and meets the face at
        // 0 and 2, which gives 0.25 and 0.5. A segment of no length has no part inside, even where
        // it stands on the face.
        double enter, leave; // none: -1
    };
    const std::vector<Case> cases{
        {{1, 0, 1}, {5, 0, 1}, 0, 0.25},   {{-2, 0, 1}, {6, 0, 1}, 0.25, 0.5},
        {{-2, 0, 1}, {0.5, 0, 1}, 0.8, 1}, {{3, 0, 1}, {5, 0, 1}, -1, -1},
        {{-2, 0, 5}, {6, 0, 5}, -1, -1},   {{0.5, 0, 0.5}, {1, 0, 1}, 0, 1},
        {{1, 0, 1}, {1, 0, 1}, -1, -1}};
    for (bool mirrored : {false, true}) {
        const FaceGeometry geom(PlacedBy(mirrored ? MIRROR : Matrix4x4d::identity), face);
        auto place = [&](Vector3d v) { return mirrored ? Vector3d{-v.x, v.y, v.z} : v; };
        for (auto& c : cases) {
            double enter, leave;
            const bool found =
                geom.TryFindSegmentPartInsideFace(place(c.from), place(c.to), enter, leave);
            EXPECT_EQ(found, c.enter >= 0) << c.from.ToString() << c.to.ToString();
            if (found) {
                EXPECT_NEAR(enter, c.enter, 1e-9);
                EXPECT_NEAR(leave, c.leave, 1e-9);
            }
        }
    }
}

TEST(EdgeGeometry, PrefersItsFirstEnd)
{
    const EdgeGeometry edge(
        PlacedBy(Matrix4x4d::identity),
        std::make_shared<EdgeDefinition>(1, Vector3d(0, 0, 0), Vector3d(2, 0, 0)));
    Vector3d vertex;
    EXPECT_EQ(edge.ClosestVertex2({1, 0, 0}, vertex), 1);
    EXPECT_EQ(vertex, Vector3d(0, 0, 0));
    const std::vector<bool> first{true, false};
    edge.ClosestVertex2({0, 0, 0}, vertex, &first);
    EXPECT_EQ(vertex, Vector3d(2, 0, 0));
    const EdgeGeometry point(PlacedBy(Matrix4x4d::identity),
                             std::make_shared<EdgeDefinition>(1, Vector3d(), Vector3d()));
    // Two equal ends give no direction for a line, so all of space is answered.
    EXPECT_EQ(point.GetSubspace()->Dimension(), 3);
    const SymEdge a{{0, 1, 2}, {3, 4, 5}};
    EXPECT_EQ(a, a.Reverse());
    // Equal edges must hash alike, or a hashed set could hold both directions as two.
    EXPECT_EQ(std::hash<SymEdge>()(a), std::hash<SymEdge>()(a.Reverse()));
}

TEST(UVFrom3Points, PutsTheTextureWhereThePointsSay)
{
    SourceMaterial material;
    material.width_inches = 10;
    material.height_inches = 20;
    const Vector3d p0{1, 2, 3}, p1{4, 2, 3}, p2{1, 2, 9};
    UVFrom3PointsBuilder builder(p0, p1, p2, {0, 1, 0});
    builder.ComputeUVs01();
    const FaceUV uv = builder.GetUVList(material);
    // An offset, then what each step in x, y and z adds. Three units in x span 10 inches, so uv[1]
    // begins with 10 / 3; six in z span 20, so the second part of uv[3] is 20 / 6.
    auto at = [&](const Vector3d& p) {
        return uv[0] + float(p.x) * uv[1] + float(p.y) * uv[2] + float(p.z) * uv[3];
    };
    EXPECT_LT(glm::length(at(p0) - Vector3(0, 0, 1)), 1e-4f);
    EXPECT_LT(glm::length(at(p1) - Vector3(10, 0, 1)), 1e-4f);
    EXPECT_LT(glm::length(at(p2) - Vector3(0, 20, 1)), 1e-4f);
}

// ── Attributes of groups ──

TEST(GroupDefinition, ReadsAttributesAndTheirBoxes)
{
    struct Case {
        std::vector<std::string> attrs;
        std::string boxes; // title: level key=value, … ("-" for a heading)
    };
    // Two stars open a box, three give an item of level 0, four one of level 1. A box left without
    // items gets one with an empty key, which carries the title's own value; a blank one does not
    // count. In the last case ***A comes before a box and ***B after a plain key has closed it, so
    // both are dropped.
    const std::vector<Case> cases{
        {{"**Classification", "", "***Type", "", "****Wall", "Yes"},
         "Classification: 0 Type=- 1 Wall=Yes;"},
        {{"**Info", " ", "***A", "1"}, "Info: 0 A=1;"},
        {{"**Info", "x"}, "Info: 0 =x;"},
        {{"**Info", ""}, "Info: 0 =-;"},
        {{"***A", "1", "**One", "", "plain", "2", "***B", "3"}, "One: 0 =-;"}};
    for (auto& c : cases) {
        GroupDefinition gdef;
        gdef.dyn_comp_attrs = std::make_shared<DynCompAttrs>(c.attrs);
        std::string boxes;
        for (auto& box : gdef.EnumStarredDynComp()) {
            boxes += box.title + ":";
            for (auto& item : box.items)
                boxes += " " + std::to_string(item.extra_ident) + " " + item.key + "=" +
                         item.value.value_or("-");
            boxes += ";";
        }
        EXPECT_EQ(boxes, c.boxes);
    }
    // A number of zero or less hides the edges. Cut to an integer, 0.5 would hide them, too.
    const std::vector<std::pair<std::string, bool>> hide{
        {"0", true}, {"-3", true}, {"1", false}, {"", false}, {"no", false}, {"0.5", false}};
    for (auto& [value, hidden] : hide) {
        // The last key has no value; an odd count must not lead past the end of the list.
        const DynCompAttrs attrs({"vr:show_edges", value, "odd"});
        EXPECT_EQ(GroupDefinition::AreEdgesHidden(&attrs), hidden) << value;
    }
}
