/*
 * Puts overlaps, rays, swept spheres and capsules and nearest points to the physics world, and
 * checks the answers against distances worked out by hand or against a search through single
 * triangles. Changes to places, sizes, layers and switches have to show in the very next query,
 * without a frame step between. The fixture remembers the parentless objects it makes and destroys
 * them after each test, because queries see one world that the tests share.
 */
#include "engine/physics/Physics.h"

#include <random>

#include <gtest/gtest.h>

#include "engine/frame/Frame.h"
#include "engine/frame/Log.h"
#include "engine/scene/Template.h"

using namespace engine;

namespace {

// Has all 32 bits set, so a query with this mask leaves out no layer.
constexpr uint32_t ALL = ~0u;

class Queries : public testing::Test {
protected:
    ~Queries() override
    {
        for (auto object : objects)
            DestroyNow(object);
        Frame::Step(0);
    }
    // The position is local to the parent, or in the world if there is none. Only parentless
    // objects are remembered, as children go with their root.
    Ref<SceneObject> Object(Vector3 position, Ref<Transform> parent = {})
    {
        auto object = SceneObject::Create("Object", parent);
        object->transform->SetLocalPosition(position);
        if (!parent)
            objects.push_back(object);
        return object;
    }
    template <class C>
    Ref<C> Add(Vector3 position, Ref<Transform> parent = {})
    {
        return Object(position, parent)->template Add<C>();
    }
    std::vector<Ref<SceneObject>> objects;
};

std::vector<Vector3> CubeCorners()
{
    std::vector<Vector3> corners;
    // Each bit of i picks the sign on one axis: 5 has bits 1 and 4 set and gives (0.5, -0.5, 0.5).
    for (int i = 0; i < 8; ++i)
        corners.emplace_back(i & 1 ? 0.5f : -0.5f, i & 2 ? 0.5f : -0.5f, i & 4 ? 0.5f : -0.5f);
    return corners;
}

// Two triangles, 2 m wide, that show upwards or downwards.
std::shared_ptr<const CollisionTree> Floor(bool upwards = true)
{
    // For 0, 2, 1 the cross product of the edges (2, 0, 2) and (2, 0, 0) is (0, 4, 0), which
    // points up. Swapping the last two corners of each triangle turns the floor over without
    // moving it.
    return CollisionTree::Build(
        std::make_shared<std::vector<Vector3>>(
            std::vector<Vector3>{{-1, 0, -1}, {1, 0, -1}, {1, 0, 1}, {-1, 0, 1}}),
        std::make_shared<std::vector<uint32_t>>(upwards ? std::vector<uint32_t>{0, 2, 1, 0, 3, 2}
                                                        : std::vector<uint32_t>{0, 1, 2, 0, 2, 3}));
}

void ExpectNear(Vector3 a, Vector3 b, float most = 1e-4f)
{
    EXPECT_LT(glm::distance(a, b), most) << a.x << " " << a.y << " " << a.z;
}

} // namespace

TEST_F(Queries, SeeEverythingAsItIsNow)
{
    auto root = Object({0, 0, 0});
    auto box = Add<BoxCollider>({0, 0, 0}, root->transform);
    auto finds = [&](Vector3 where, uint32_t mask = ALL, bool triggers = false) {
        return !Physics::OverlapSphere(where, 0.1f, mask, triggers).empty();
    };
    // The box's face is at 0.5, and the ball reaches down to 0.45.
    EXPECT_TRUE(finds({0.55f, 0, 0}));
    root->transform->SetPosition({10, 0, 0});
    EXPECT_FALSE(finds({0, 0, 0}));
    EXPECT_TRUE(finds({10, 0, 0}));
    root->transform->SetLocalScale({4, 1, 1});
    // The root's scale of 4 stretches the box from 8 to 12 along x.
    EXPECT_TRUE(finds({11.9f, 0, 0}));
    box->size = Vector3(0.1f);
    // The box is now 0.1 * 4 = 0.4 wide and ends at 10.2, while the ball begins at 11.8.
    EXPECT_FALSE(finds({11.9f, 0, 0}));
    box->center = Vector3(0.5f, 0, 0);
    // The center is scaled along with the box: 0.5 * 4 = 2, added to the root's 10.
    EXPECT_TRUE(finds({12, 0, 0}));
    box->object->layer = 5;
    EXPECT_TRUE(finds({12, 0, 0}, 1 << 5));
    EXPECT_FALSE(finds({12, 0, 0}, ~(1 << 5)));
    box->trigger = true;
    // Triggers are left out unless the query asks for them, as the next line does.
    EXPECT_FALSE(finds({12, 0, 0}));
    EXPECT_TRUE(finds({12, 0, 0}, ALL, true));
    box->trigger = false;
    root->SetActive(false);
    EXPECT_FALSE(finds({12, 0, 0}));
    root->SetActive(true);
    EXPECT_TRUE(finds({12, 0, 0}));
    auto other = Object({0, 50, 0});
    box->transform->SetParent(other->transform, Keep::Local);
    // Keep::Local holds on to the local place, not the one in the world, so the box jumps to its
    // new parent at height 50. Without the old scale, its center lies only 0.5 to the side.
    EXPECT_TRUE(finds({0.5f, 50, 0}));
    Destroy(box->object);
    EXPECT_TRUE(finds({0.5f, 50, 0})); // until the frame clears it
    Frame::Step(0);
    EXPECT_FALSE(finds({0.5f, 50, 0}));
}

TEST_F(Queries, KnowEveryShape)
{
    // All of them reach 1 m up from their place.
    auto box = Add<BoxCollider>({0, 0, 0});
    box->size = Vector3(2);
    auto ball = Add<SphereCollider>({10, 0, 0});
    ball->transform->SetLocalScale({0.5f, 2, 1}); // the largest counts
    auto capsule = Add<CapsuleCollider>({20, 0, 0});
    // The capsule lies along x in its own space and is stood up by the quarter turn, so its top
    // comes out right only if both axis and rotation are heeded.
    capsule->axis = 0;
    capsule->object->transform->SetLocalRotation(Euler({0, 0, 90}));
    auto hull = Add<MeshCollider>({30, 0, 0});
    auto cube = Mesh::Create("Cube");
    cube->vertices = CubeCorners();
    hull->mesh = cube;
    hull->convex = true;
    // The negative scale mirrors the hull, and its top must still be at 0.5 * 2 = 1.
    hull->transform->SetLocalScale({2, -2, 2});
    std::vector<Ref<engine::Object>> references;
    ForEachReference(*hull, [&](Ref<engine::Object> seen) { references.push_back(seen); });
    EXPECT_EQ(references, std::vector<Ref<engine::Object>>{cube});
    auto copy = Instantiate(hull);
    // A copy shares the mesh instead of getting one of its own, and it stands in the same place as
    // the original, so the next query finds two.
    EXPECT_EQ(copy->mesh.Get(), cube);
    EXPECT_EQ(Physics::OverlapSphere({30, 0, 0}, 0.1f, ALL).size(), 2u);
    // The copy has to go, because the loop below expects a single collider at each place.
    DestroyNow(copy->object);
    auto floor = Add<MeshCollider>({40, 1, 0});
    floor->tree = Floor();
    // The order matters: all[i] has to be the shape that stands at x = 10 * i.
    std::vector<Ref<Collider>> all{box, ball, capsule, hull, floor};

    for (int i = 0; i < 5; ++i) {
        SCOPED_TRACE(i);
        Vector3 place(10.0f * i, 0, 0), top = place + Vector3(0, 1, 0);
        auto expect = [&](const std::optional<RayHit>& hit, float distance) {
            ASSERT_TRUE(hit);
            EXPECT_EQ(hit->collider, all[i]);
            EXPECT_NEAR(hit->distance, distance, 1e-4f);
            ExpectNear(hit->point, top);
            ExpectNear(hit->normal, {0, 1, 0}, 2e-3f);
        };
        // The direction is 3 long on purpose. Distances are expected in metres and not in
        // multiples of it, so the ray's answer is 2 rather than 2/3.
        Vector3 above = top + Vector3(0, 2, 0), down(0, -3, 0);
        expect(Physics::Raycast({above, down}, 5, ALL), 2);
        // The ball touches when its centre is 0.5 above the top, so it travels 2 - 0.5 = 1.5. The
        // capsule's lower end starts at the same point and goes equally far.
        expect(Physics::SphereCast(above, 0.5f, down, 5, ALL), 1.5f);
        expect(Physics::CapsuleCast(above, above + Vector3(0, 1, 0), 0.5f, down, 5, ALL), 1.5f);
        EXPECT_FALSE(Physics::Raycast({above, down}, 1.99f, ALL));
        EXPECT_FALSE(Physics::Raycast({above, -down}, 5, ALL));
        EXPECT_FALSE(Physics::SphereCast(above, 0.5f, down, 1.49f, ALL));
        // The shapes reach at most 1 m along z, and the ball adds 0.5, so at 1.6 it falls past.
        EXPECT_FALSE(Physics::SphereCast(above + Vector3(0, 0, 1.6f), 0.5f, down, 5, ALL));

        ExpectNear(all[i]->ClosestPoint(above), top);
        EXPECT_NEAR(all[i]->WorldBounds().Max().y, 1, 1e-4f);
        // The centre is 0.1 above the top: a radius of 0.11 just reaches it, and 0.09 just fails
        // to.
        EXPECT_EQ(Physics::OverlapSphere(top + Vector3(0, 0.1f, 0), 0.11f, ALL).size(), 1u);
        EXPECT_EQ(Physics::OverlapSphere(top + Vector3(0, 0.1f, 0), 0.09f, ALL).size(), 0u);
        Vector3 side(0, 0, 3); // the ends lie far outside
        // Only the middle of the capsule comes near the shape, so testing its two ends alone would
        // find nothing.
        EXPECT_EQ(Physics::OverlapCapsule(top - side, top + side, 0.01f, ALL).size(), 1u);
        EXPECT_EQ(Physics::OverlapCapsule(above - side, above + side, 1.9f, ALL).size(), 0u);
    }
    DestroyNow(cube);
}

TEST_F(Queries, SkipWhatACastOverlapsAtItsStart)
{
    auto around = Add<SphereCollider>({0, 0, 0});
    around->radius = 3.0f;
    auto behind = Add<BoxCollider>({0, 0, 10});
    // Both casts start inside the ball of radius 3, which must not be reported, neither at
    // distance 0 nor where they leave it.
    for (auto hit : {Physics::Raycast({{0, 0, 0}, {0, 0, 1}}, 100, ALL),
                     Physics::SphereCast({0, 0, 0}, 0.5f, {0, 0, 1}, 100, ALL)}) {
        ASSERT_TRUE(hit);
        EXPECT_EQ(hit->collider, behind);
    }
    // What only rests on something can be cast against it, and along it.
    auto floor = Add<MeshCollider>({50, 0, 0});
    floor->tree = Floor();
    EXPECT_FALSE(Physics::SphereCast({50, 1, 0}, 1, {1, 0, 0}, 0.5f, ALL));
    auto down = Physics::SphereCast({50, 1, 0}, 1, {0, -1, 0}, 0.5f, ALL);
    ASSERT_TRUE(down);
    EXPECT_NEAR(down->distance, 0, 1e-5f);
    // Touching at exactly the radius is no overlap, which is why the cast downwards was not
    // skipped and could report a hit at distance 0.
    EXPECT_TRUE(Physics::OverlapSphere({50, 1, 0}, 1, ALL).empty());
}

TEST_F(Queries, HitTrianglesFromBothSides)
{
    for (bool upwards : {true, false}) {
        auto floor = Add<MeshCollider>({0, 0, 0});
        floor->tree = Floor(upwards);
        for (float side : {1.0f, -1.0f}) {
            auto hit = Physics::Raycast({{0.2f, side, 0.1f}, {0, -side, 0}}, 5, ALL);
            ASSERT_TRUE(hit);
            // The normal faces the side that the cast came from, whichever way the triangle is
            // wound.
            ExpectNear(hit->normal, {0, side, 0});
            hit = Physics::SphereCast({0.2f, side, 0.1f}, 0.1f, {0, -side, 0}, 5, ALL);
            ASSERT_TRUE(hit);
            ExpectNear(hit->normal, {0, side, 0});
        }
        // Removed at once, so that the next round meets only the floor with the other winding.
        DestroyNow(floor->object);
    }
}

TEST_F(Queries, MeetOnlyWhatABorderLeavesOfAMesh)
{
    auto floor = Add<MeshCollider>({0, 0, 0}); // from -1 to 1
    floor->tree = Floor();
    Add<BoxCollider>({0, -5, 0});
    // A half space is a point and a direction, and what lies on the side of that direction is
    // kept. Over the floor a ball falls 1 - 0.1 = 0.9. Where the floor is cut away it goes on to
    // the box, whose top is at -4.5, and falls 5.4. At -0.06 it catches the cut edge at x = 0 when
    // its centre is sqrt(0.1² - 0.06²) = 0.08 high, after 0.92. The box is met even outside the
    // half space, since the border cuts only meshes.
    const struct {
        const char* what;
        HalfSpace within;
        float x;     // where a ball of 10 cm falls from 1 m
        float falls; // metres
    } cases[] = {{"left", {{0, 0, 0}, {1, 0, 0}}, 0.5f, 0.9f},
                 {"cut away", {{0, 0, 0}, {1, 0, 0}}, -0.5f, 5.4f},
                 {"at the cut", {{0, 0, 0}, {1, 0, 0}}, -0.06f, 0.92f},
                 {"askew", {{0.2f, 0, 0.2f}, {-1, 0, -1}}, 0.3f, 0.9f},
                 {"all of it", {{0, 1, 0}, {0, 1, 0}}, 0.5f, 5.4f}};
    for (const auto& one : cases) {
        SCOPED_TRACE(one.what);
        const Vector3 from(one.x, 1, 0), ground(one.x, 0, 0);
        // With both ends at one point, the capsule is a ball.
        const auto hit = Physics::CapsuleCast(from, from, 0.1f, {0, -1, 0}, 9, ALL, one.within);
        if (!hit)
            ADD_FAILURE();
        else
            EXPECT_NEAR(hit->distance, one.falls, 1e-4f);
        // A fall of more than 1 m means that the ball went through the floor's height, so a ball
        // placed there must touch nothing.
        EXPECT_EQ(Physics::OverlapCapsule(ground, ground, 0.1f, ALL, one.within).empty(),
                  one.falls > 1);
    }
}

// A body of triangles, asked by every way there is, against each triangle on its own.
TEST_F(Queries, FindTheNearestTriangleOfMany)
{
    // The fixed seed repeats the same triangles and questions in each run with the same library.
    std::mt19937 random(11);
    auto number = [&] { return std::uniform_real_distribution<float>(-1, 1)(random); };
    auto points = std::make_shared<std::vector<Vector3>>();
    auto triangles = std::make_shared<std::vector<uint32_t>>();
    for (uint32_t i = 0; i < 300; ++i) {
        Vector3 middle(number() * 5, number() * 5, number() * 5);
        for (int corner = 0; corner < 3; ++corner) {
            points->push_back(middle + Vector3(number(), number(), number()));
            // Triangles share no corners, so triangle i owns the points 3 * i to 3 * i + 2, which
            // the single parts below rely on.
            triangles->push_back(3 * i + corner);
        }
    }
    auto whole = Object({1, 2, 3});
    whole->transform->SetLocalRotation(Euler({20, 30, 40}));
    whole->transform->SetLocalScale({1, 0.5f, -2});
    auto turned = Object({0, 0, 0}, whole->transform);
    turned->transform->SetLocalRotation(Euler({0, 45, 0})); // sheared by the uneven scale above
    auto mesh = turned->Add<MeshCollider>();
    mesh->tree = CollisionTree::Build(points, triangles);
    // Layer 1 holds all triangles in one tree, and layer 2 holds the same triangles as 300
    // colliders of one each. The mask then chooses which of the two answers a question.
    mesh->object->layer = 1;
    for (uint32_t i = 0; i < 300; ++i) {
        // With no offset of its own, each part inherits the same turn, mirroring and shear as the
        // whole mesh.
        auto part = Add<MeshCollider>({0, 0, 0}, turned->transform);
        part->object->layer = 2;
        part->tree =
            CollisionTree::Build(points, std::make_shared<std::vector<uint32_t>>(
                                             std::vector<uint32_t>{3 * i, 3 * i + 1, 3 * i + 2}));
    }
    int hits = 0;
    for (int i = 0; i < 300; ++i) {
        Vector3 from(number() * 8, number() * 8, number() * 8);
        Vector3 way(number(), number(), number());
        Vector3 rod = from + Vector3(number(), number(), number());
        // The plus turns each lambda into a plain function pointer. Without it the three would
        // have different types and could not stand in one list.
        for (auto cast : {+[](Vector3 a, Vector3, Vector3 way, uint32_t mask) {
                              return Physics::Raycast({a, way}, 20, mask);
                          },
                          +[](Vector3 a, Vector3, Vector3 way, uint32_t mask) {
                              return Physics::SphereCast(a, 0.3f, way, 20, mask);
                          },
                          +[](Vector3 a, Vector3 b, Vector3 way, uint32_t mask) {
                              return Physics::CapsuleCast(a, b, 0.2f, way, 20, mask);
                          }}) {
            auto one = cast(from, rod, way, 1 << 1), many = cast(from, rod, way, 1 << 2);
            // A mesh that the shape overlaps at the start is skipped whole.
            if (!Physics::OverlapCapsule(from, rod, 0.3f, 1 << 1).empty())
                continue;
            ASSERT_EQ(one.has_value(), many.has_value());
            if (!one)
                continue;
            ++hits;
            EXPECT_NEAR(one->distance, many->distance, 1e-4f);
            // The normal must point back against the cast, even though the scale mirrors the mesh.
            EXPECT_LE(glm::dot(one->normal, way), 0);
        }
        // The smallest distance over all the parts is the reference for the one tree's own search.
        float nearest = INFINITY;
        for (auto part : turned->Below<MeshCollider>())
            if (part->object->layer == 2)
                nearest = std::min(nearest, glm::distance(from, part->ClosestPoint(from)));
        EXPECT_NEAR(glm::distance(from, mesh->ClosestPoint(from)), nearest, 1e-4f);
    }
    // Guards against a test that compares nothing: if no cast hit, the checks above would pass or
    // be passed over.
    EXPECT_GT(hits, 100);
}

TEST_F(Queries, SurviveBadShapesAndBadQuestions)
{
    std::vector<LogLine> lines;
    // The listener writes to a local vector by reference, so it has to be removed before the test
    // ends.
    auto token = Log::Listen([&](const LogLine& line) { lines.push_back(line); });
    auto good = Add<BoxCollider>({0, 0, 0});
    auto empty = Add<MeshCollider>({0, 0, 0});
    empty->tree = CollisionTree::Build(std::make_shared<std::vector<Vector3>>(),
                                       std::make_shared<std::vector<uint32_t>>());
    auto broken = Mesh::Create("Broken");
    broken->vertices = {{0, 0, 0}, {1, 0, 0}, {0, std::nanf(""), 0}};
    broken->sub_meshes = {{Topology::Triangles, {0, 1, 2}}};
    auto bad = Add<MeshCollider>({0, 0, 0});
    bad->mesh = broken;
    auto lost = Add<BoxCollider>({NAN, 0, 0});
    // The tree without triangles, the mesh with a NaN corner and the box at a NaN place must not
    // be found, nor keep the good box from being found.
    EXPECT_EQ(Physics::OverlapSphere({0, 0, 0}, 1, ALL), std::vector<Ref<Collider>>{good});
    EXPECT_TRUE(Physics::OverlapSphere({NAN, 0, 0}, 1, ALL).empty());
    EXPECT_FALSE(Physics::Raycast({{0, 0, -5}, {0, 0, 0}}, 10, ALL));
    EXPECT_FALSE(Physics::Raycast({{0, INFINITY, -5}, {0, 0, 1}}, 10, ALL));
    // An endless length is a proper question, unlike the zero direction and the infinite origin
    // before it.
    EXPECT_TRUE(Physics::Raycast({{0, 0, -5}, {0, 0, 1}}, INFINITY, ALL));
    // Five questions have been asked by now, yet just one line was logged, so a complaint is not
    // repeated with each query.
    EXPECT_EQ(lines.size(), 1u);
    // A bad place does no lasting harm: once it is finite again, the box is found beside the good
    // one.
    lost->transform->SetLocalPosition({0, 0, 0});
    EXPECT_EQ(Physics::OverlapSphere({0, 0, 0}, 1, ALL).size(), 2u);
    Log::Unlisten(token);
    DestroyNow(broken);
}
