/*
 * Adds, hides, moves and removes unit squares and checks the collider pieces and scene objects
 * that come of them. Changes gather in AddRemoveFaces; Done closes them, Th_Prepare works out the
 * pieces in mdata, and Apply brings the children of base in line and says whether something
 * changed. The three must run in that order, which Update does. Comparing the children's ids
 * before and after shows which objects were kept and which were built anew.
 */
#include <map>
#include <random>

#include "core/RunTest.h"
#include "engine/physics/Physics.h"
#include "render/AddRemoveFaces.h"

using namespace engine;

namespace {

class MeshColliders : public RunTest {
protected:
    // Squares of 1 m in a row, two triangles each; returns the id of the first.
    int AddSquares(int count)
    {
        // Zero means none yet, so ids must not be zero, or the second one would be returned.
        int first = 0;
        for (int i = 0; i < count; i++, made++) {
            // Both are read before anything is added, so v to v + 3 are the corners added next and
            // t is where the face's triangles start.
            const int v = faces.GetBaseVertex(), t = faces.GetBaseTriangles();
            // Squares are numbered across calls, 1000 to a row: number 1234 lies at x 234, z 1.
            const float x = float(made % 1000), z = float(made / 1000);
            for (Vector3 corner : {Vector3(0, 0, 0), {1, 0, 0}, {1, 0, 1}, {0, 0, 1}})
                faces.AddVertex({corner + Vector3(x, 0, z), 0}, 0);
            faces.AddTriangle(v, v + 1, v + 2, 0);
            faces.AddTriangle(v, v + 2, v + 3, 0);
            bool new_page;
            const int id = faces.AddFace(v, t, new_page);
            first = first ? first : id;
        }
        return first;
    }
    MeshColliderData::EApplyResult Update()
    {
        faces.Done();
        faces.mdata.Th_Prepare(faces);
        return faces.mdata.Apply(prefab, base->transform);
    }
    std::vector<uint64_t> Objects() const
    {
        std::vector<uint64_t> ids;
        for (const auto& child : base->transform->Children())
            ids.push_back(child->Id());
        return ids;
    }

    AddRemoveFaces faces;
    Ref<SceneObject> prefab = SceneObject::Create("Collider"), base = SceneObject::Create("Base");
    int made = 0;
};

} // namespace

TEST_F(MeshColliders, ShareCornersAndLeaveOutWhatHasNoArea)
{
    EXPECT_EQ(faces.mdata.Apply(prefab, base->transform), MeshColliderData::ENoChanges);
    AddSquares(1);
    // Two of its corners are one, so it has no area, and the counts below stay at 4 shared corners
    // and 2 * 3 indices.
    faces.AddTriangle(0, 1, 1, 0);
    EXPECT_EQ(Update(), MeshColliderData::EModified);
    ASSERT_EQ(faces.mdata.Pieces().size(), 1u);
    EXPECT_EQ(faces.mdata.Pieces()[0].vertices->size(), 4u);
    EXPECT_EQ(faces.mdata.Pieces()[0].indices->size(), 6u);
    // Without a new Th_Prepare there is nothing left to apply.
    EXPECT_EQ(faces.mdata.Apply(prefab, base->transform), MeshColliderData::ENoChanges);
}

TEST_F(MeshColliders, KeepTheObjectsOfPiecesThatStayAsTheyWere)
{
    const int first = AddSquares(100000);
    Update();
    const auto before = Objects();
    ASSERT_GT(before.size(), 2u);
    for (const auto& piece : faces.mdata.Pieces())
        EXPECT_LE(piece.vertices->size(), size_t(MeshColliderData::MOST_VERTICES));

    AddSquares(20000);
    Update();
    auto after = Objects();
    // New squares fill up the last piece and go on behind it, so all objects but the last keep
    // their ids.
    EXPECT_TRUE(std::equal(before.begin(), before.end() - 1, after.begin()));
    EXPECT_NE(after[before.size() - 1], before.back());

    // A hidden face that stays hidden is no change.
    faces.HideTemporarily(first);
    EXPECT_EQ(Update(), MeshColliderData::EModified);
    EXPECT_EQ(Update(), MeshColliderData::ENoChanges);

    // Relies on ids being consecutive over both calls of AddSquares; made is 120,000 by now.
    for (int i = 0; i < made; i++)
        faces.Remove(first + i);
    EXPECT_EQ(Update(), MeshColliderData::EModified);
    EXPECT_TRUE(Objects().empty());
}

TEST_F(MeshColliders, LeaveOutWhatAnAnimationHasMovedAndBuildNoOtherPieceAnew)
{
    const int first = AddSquares(100000);
    Update();
    const auto corners = [&] { return faces.mdata.Pieces()[1].indices->size(); };
    const size_t all = corners();
    // Two triangles make a square, so half the triangle number at which the first piece ends is
    // the number of squares in it. Added to first, it gives the id of the first square in the
    // second piece.
    const int in_second = first + faces.mdata.Pieces()[0].source_triangle_end / 2;
    for (const bool opened : {true, false}) {
        const auto before = Objects();
        faces.SetAnimation(in_second, opened ? ANIMATION_MIN : NOANIMATION_CAST_SHADOWS);
        EXPECT_EQ(Update(), MeshColliderData::EModified);
        EXPECT_EQ(corners(), opened ? all - 6 : all);
        auto after = Objects();
        // The last one is always built anew.
        EXPECT_EQ(std::ranges::count_if(
                      after, [&](auto id) { return std::ranges::count(before, id) == 0; }),
                  2);
    }
    // Pieces that were built with much left out are too small for all of it.
    for (const uint8_t slot : {ANIMATION_MIN, NOANIMATION_CAST_SHADOWS}) {
        for (int i = 0; i < made; i++)
            faces.SetAnimation(first + i, slot);
        Update();
    }
    EXPECT_EQ(corners(), all);
}

// Whatever changes, the pieces hold what a plain list says.
TEST_F(MeshColliders, HoldWhatIsThereAfterRandomChanges)
{
    constexpr int FACES = 30'000;
    std::mt19937 random(5);
    struct Square {
        int id, number; // which says where it lies
        bool hidden = false, moved = false;
    };
    std::vector<Square> squares;
    auto add = [&](int count) {
        for (int i = 0; i < count; i++) {
            const int number = made;
            squares.push_back({AddSquares(1), number});
        }
    };
    add(FACES);
    for (int round = 0; round < 40; round++) {
        // Now and then much goes at once.
        for (int i = round % 10 == 9 ? FACES / 4 : 20; i > 0; i--) {
            // About half of the picks remove a square. The four big rounds pick 7500 each and so
            // take about 15,000 of the 30,000, which keeps the size well above zero for the
            // modulus.
            const size_t at = random() % squares.size();
            switch (random() % 4) {
            case 0:
                faces.HideTemporarily(squares[at].id);
                squares[at].hidden = true;
                break;
            case 1:
                squares[at].moved = !squares[at].moved;
                faces.SetAnimation(squares[at].id,
                                   squares[at].moved ? ANIMATION_MIN : NOANIMATION_CAST_SHADOWS);
                break;
            default:
                faces.Remove(squares[at].id);
                squares.erase(squares.begin() + ptrdiff_t(at));
            }
        }
        if (random() % 4 == 0) {
            faces.UnhideAll();
            for (Square& square : squares)
                square.hidden = false;
        }
        if (random() % 2)
            add(int(random() % 100));
        Update();

        std::map<int, int> expected, found; // triangles by their square
        for (const Square& square : squares)
            if (!square.hidden && !square.moved)
                expected[square.number] = 2;
        for (const auto& piece : faces.mdata.Pieces())
            for (size_t i = 0; i < piece.indices->size(); i += 3) {
                Vector3 corner = piece.vertices->at(piece.indices->at(i));
                for (size_t k = 1; k < 3; k++)
                    corner = glm::min(corner, piece.vertices->at(piece.indices->at(i + k)));
                // The least corner of either triangle is the square's own, so x + 1000 * z gives
                // its number back. A missing square has no entry in found and a stray one has an
                // extra entry, so comparing the maps catches both.
                found[int(corner.x) + 1000 * int(corner.z)]++;
            }
        ASSERT_EQ(found, expected) << round;
    }
}

TEST_F(MeshColliders, AChangeWhilePreparedDataWaitsSendsThemBack)
{
    AddSquares(1);
    faces.Done();
    faces.mdata.Th_Prepare(faces);
    // This change comes after Th_Prepare, so what was prepared no longer matches the faces and
    // Apply must not use it.
    AddSquares(1);
    faces.Done();
    EXPECT_EQ(faces.mdata.Apply(prefab, base->transform), MeshColliderData::EMustTryAgain);
    EXPECT_EQ(Update(), MeshColliderData::EModified);
    faces.mdata.Dispose();
    AddSquares(1);
    EXPECT_EQ(Update(), MeshColliderData::ENoChanges);
}
