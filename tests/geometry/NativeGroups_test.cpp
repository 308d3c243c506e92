// Opening and closing groups on the headset, and components that turn to the user.

#include "geometry/ModelTest.h"
#include "geometry/NativeTransform.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

// Drives the geometry thread through opening, closing, editing and turning placed groups, then
// reads the result back. A test sends definitions with Update, takes a handle with Placed, and
// changes the open group with Open or with a queued request, after which Settle must come before
// any check. OpenPath and OpenRange then tell which group is open and where its definition lies.
// The rule under test is that an open definition is held in the coordinates of the model, with its
// group at the identity, and gets its own coordinates back when it closes.
class NativeGroupsTest : public ModelTest {
protected:
    using Entry = std::shared_ptr<GroupDefinition>;

    // Runs the change on the geometry thread and waits, so that an exception reaches the caller,
    // as EXPECT_THROW needs further down. The top group as target closes whatever is open.
    void Open(const std::shared_ptr<GroupGeometry>& ggeom)
    {
        OnThread([&] { thread->Th_ChangeNativeOpenedGroup(ggeom); });
    }
    // Keeps the faces and edges and swaps just the group entries. Handing back an entry object
    // that stood there before plays an undo, as the history holds that same object and not an
    // equal one.
    void ReplaceEntries(int definition, std::vector<Entry> entries)
    {
        auto cdef = Definition(definition);
        OnThread([&] { thread->Th_SetFacesEdges(cdef, cdef->FacesEdges(), entries); });
    }
    // The copy shares the definition and has the same id, so it stands for the same group after an
    // edit, yet is another object.
    static Entry CopyOf(const Entry& entry)
    {
        auto copy = std::make_shared<GroupDefinition>();
        copy->group_id = entry->group_id;
        copy->original_matrix = entry->original_matrix;
        copy->material = entry->material;
        copy->cdef = entry->cdef;
        return copy;
    }
    std::vector<int> OpenPath() const
    {
        // Walks from the open group up to the top, which has no parent and is left out. Ids go in
        // at the front, so the outermost comes first, and an empty list means that nothing is
        // open.
        std::vector<int> ids;
        for (auto ggeom = geometry->current_ggeom(); ggeom->Parent(); ggeom = ggeom->Parent())
            ids.insert(ids.begin(), ggeom->gdef->group_id);
        return ids;
    }
    // From where to where the corners of the opened definition run.
    std::pair<double, double> OpenRange() const
    {
        // The box starts inside out so that the first member sets both ends. Without members it
        // stays at 1e9 to -1e9.
        Vector3d min = Vector3d::one * 1e9, max = Vector3d::one * -1e9;
        for (auto& member : geometry->WaitReadAccess()->CurrentCDef()->FacesEdges())
            member->AddBounds(min, max);
        return {min.x, max.x};
    }
    // Fits group 7 at x = 2 with a square from 0 to 1. Once open, the definition itself runs from
    // 0 + 2 to 1 + 2 and the group has the identity, so the face stands where it stood before.
    void ExpectOpenFrom2To3() const
    {
        EXPECT_THAT(OpenPath(), ElementsAre(7));
        EXPECT_NEAR(OpenRange().first, 2, 1e-9);
        EXPECT_NEAR(OpenRange().second, 3, 1e-9);
        EXPECT_TRUE(geometry->current_ggeom()->is_identity());
        ASSERT_THAT(Leaves(), SizeIs(1));
        ExpectBox(TheFace()->bbox(), {2, 0, 0}, {3, 0, 1});
    }
};

TEST_F(NativeGroupsTest, AnUndoFindsTheGroupThatTookTheOldOnesPlace)
{
    Update({{0, EntityStream().Group(7, 3, {2, 0, 0})}, {3, EntityStream().Square()}});
    const auto first = Placed(3);
    const auto entry = first->gdef;
    Open(first);
    ExpectOpenFrom2To3();
    Open(geometry->topggeom);
    EXPECT_THAT(OpenPath(), IsEmpty());
    EXPECT_FALSE(Definition(3)->native_transform);

    // Another entry at x = 5 replaces the group, then the old entry comes back. The group geometry
    // is made anew on the way, so first is an outdated handle, and opening it must find the one
    // that now stands for the entry.
    auto moved = CopyOf(entry);
    moved->original_matrix = Matrix4x4d::GetTranslationMatrix({5, 0, 0});
    ReplaceEntries(0, {moved});
    ReplaceEntries(0, {entry});
    ASSERT_NE(Placed(3), first);
    Open(first);
    ExpectOpenFrom2To3();

    // The edit gives the open group a definition of its own, and the undo takes it back.
    auto own = std::make_shared<ComponentDefinition>();
    // The faces are copied with the identity because the open definition already runs from 2 to 3.
    // Applying the placement again would put them at 4 to 5.
    own->face_edge_definitions.emplace();
    for (auto& member : entry->cdef->FacesEdges())
        own->face_edge_definitions->push_back(FaceDefinition::TemporaryTransformedFace(
            *member->IfFace(), Matrix4x4d::identity, false));
    auto copy = CopyOf(entry);
    copy->cdef = own;
    ReplaceEntries(0, {copy});
    EXPECT_EQ(geometry->current_ggeom()->gdef, copy);
    ExpectOpenFrom2To3();
    ReplaceEntries(0, {entry});
    EXPECT_EQ(geometry->current_ggeom()->gdef, entry);
    ExpectOpenFrom2To3();

    // An edit removes it while it is open. The undo history still holds its entry.
    ReplaceEntries(0, {});
    EXPECT_THAT(OpenPath(), IsEmpty());
    EXPECT_TRUE(geometry->CurrentGroupIsTopLevel());
    EXPECT_THAT(Leaves(), IsEmpty());
    // The forced close must give the entry its placement back, or adding it again below would not
    // bring the square to 2 to 3.
    EXPECT_NEAR(entry->original_matrix.m03, 2, 1e-12);
    ReplaceEntries(0, {entry});
    ExpectBox(TheFace()->bbox(), {2, 0, 0}, {3, 0, 1});
    Open(first);
    ExpectOpenFrom2To3();

    Open(geometry->topggeom);
    EXPECT_NEAR(entry->original_matrix.m03, 2, 1e-12);
    EXPECT_THAT(log.Exceptions(), IsEmpty());
}

TEST_F(NativeGroupsTest, AWayThatLeadsNowhereClosesNothing)
{
    // Group 9 has the scale 0 in y, so its matrix has no inverse. Group 8 is left out of the
    // entries below, while the handle to its geometry lives on.
    Update({{0, EntityStream()
                    .Group(7, 3, {2, 0, 0})
                    .Group(8, 4)
                    .Group(9, 5, Matrix4x4d::GetTranslationScalingMatrix({}, {1, 0, 1}))},
            {3, EntityStream().Square()},
            {4, EntityStream().Square()},
            {5, EntityStream().Square()}});
    const auto removed = Placed(4), flat = Placed(5);
    ReplaceEntries(0, {Placed(3)->gdef, flat->gdef});
    Open(Placed(3));
    // Both targets must be turned down before group 7 is closed, so that a failed opening leaves
    // path and coordinates as they were.
    for (auto& target : {removed, flat}) {
        EXPECT_THROW(Open(target), std::runtime_error);
        EXPECT_THAT(OpenPath(), ElementsAre(7));
        EXPECT_NEAR(OpenRange().first, 2, 1e-9);
    }
}

TEST_F(NativeGroupsTest, GroupsInsideGroupsOpenLevelByLevelAndComeBackExactly)
{
    // A move with a turn about a slanted axis fills the matrix with uneven numbers, so that
    // rounding on the way there and back would show.
    const auto placement =
        Matrix4x4d::GetTranslationRotationMatrix({1, 2, 3}, Quaterniond::AngleAxis(30, {1, 1, 0}));
    // Definition 3 stands twice, as groups 7 and 8, and with it definitions 4 and 5. That makes
    // six squares at three depths.
    Update({{0, EntityStream().Group(7, 3, placement).Group(8, 3, {9, 0, 0})},
            {3, EntityStream().Square().Group(9, 4, placement)},
            {4, EntityStream().Square().Group(10, 5)},
            {5, EntityStream().Square()}});
    std::vector<BBox> boxes;
    for (auto& leaf : Leaves())
        boxes.push_back(leaf->bbox());
    std::map<int, Matrix4x4d> matrices;
    for (int id : {3, 4, 5})
        matrices[id] = Placed(id)->gdef->original_matrix;

    // The order of the two places is not relied on. The way up is 10, 9, then 7 or 8, so the
    // grandparent tells which place this is.
    auto innermost =
        Placed(5).get()->Parent()->Parent()->gdef->group_id == 7 ? Placed(5) : Placed(5, 1);
    Open(innermost);
    EXPECT_THAT(OpenPath(), ElementsAre(7, 9, 10));
    EXPECT_TRUE(Placed(3)->gdef->contains_natively_opened_group ||
                Placed(3, 1)->gdef->contains_natively_opened_group);
    // Two of the three levels close, 10 and 9, which leaves 7. The 99 further down is more than
    // are open and ends at the top.
    thread->RNativeCloseGroup(2);
    Settle();
    EXPECT_THAT(OpenPath(), ElementsAre(7));
    thread->RNativeCloseGroup(99);
    Settle();
    EXPECT_THAT(OpenPath(), IsEmpty());
    for (auto& [id, matrix] : matrices) {
        EXPECT_FALSE(Definition(id)->native_transform);
        // A turned matrix may come back with a tiny error, but the identity of group 10 must not
        // pick up any, hence the strict comparison after the loop.
        EXPECT_TRUE(Matrix4x4d::AlmostEqual(Placed(id)->gdef->original_matrix, matrix, 1e-12));
    }
    EXPECT_EQ(Placed(5)->gdef->original_matrix, Matrix4x4d::identity) << "exactly";
    EXPECT_THAT(Leaves(), SizeIs(boxes.size()));
}

TEST_F(NativeGroupsTest, AVeryDeepGroupOpensAndCloses)
{
    // A chain in which definition i places i + 1, moved by 0.001. The 3000 steps add up to 3, so
    // the innermost square runs from 3 to 4.
    constexpr int DEPTH = 3'000;
    NativeGroupsTest::Content content;
    for (int i = 0; i < DEPTH; i++)
        content.push_back({i, EntityStream().Group(i + 1, i + 1, {0.001, 0, 0})});
    content.push_back({DEPTH, EntityStream().Square()});
    Update(content);
    Open(Placed(DEPTH));
    EXPECT_NEAR(OpenRange().first, 3, 1e-6);
    Open(geometry->topggeom);
    ExpectBox(TheFace()->bbox(), {3, 0, 0}, {4, 0, 1});
}

TEST_F(NativeGroupsTest, PressesOpenGroupsUnlessTheyAreTooFlatOrGone)
{
    // The scale 1e-11 is not zero, yet the group counts as too flat to open. The request then
    // calls the given action.
    Update({{0, EntityStream()
                    .Group(7, 3, {2, 0, 0})
                    .Group(8, 4, Matrix4x4d::GetTranslationScalingMatrix({}, {1, 1e-11, 1}))},
            {3, EntityStream().Square()},
            {4, EntityStream().Square()}});
    bool too_cramped = false;
    thread->RNativeOpenGroup(Placed(4), [&] { too_cramped = true; });
    // Settle lets the thread decide, and RunPosted then runs the action it has posted. Both must
    // come before the flag is read.
    Settle();
    RunPosted();
    EXPECT_TRUE(too_cramped);
    EXPECT_THAT(OpenPath(), IsEmpty());

    const auto group = Placed(3);
    thread->RNativeOpenGroup(group);
    Settle();
    ExpectOpenFrom2To3();
    // What comes for an opened definition is in its own coordinates.
    Update({{3, EntityStream().Square(0.5)}});
    EXPECT_THAT(OpenPath(), ElementsAre(7));
    // The square sent as 0 to 0.5 gets the placement of the open group and ends at 2 + 0.5.
    EXPECT_NEAR(OpenRange().second, 2.5, 1e-9);

    // The desktop takes the group away: the flush closes it.
    Update({{0, EntityStream().Square()}});
    EXPECT_TRUE(geometry->CurrentGroupIsTopLevel());
    // The handle belongs to a group that is gone. This request passes over it without logging an
    // exception, whereas the direct call in Open throws for a removed group.
    thread->RNativeOpenGroup(group);
    Settle();
    EXPECT_TRUE(geometry->CurrentGroupIsTopLevel());
    EXPECT_THAT(log.Exceptions(), IsEmpty());
}

TEST_F(NativeGroupsTest, OtherPlacesOfAMirroredGroupKnowTheirPlanesAfterItOpened)
{
    const auto mirror = Matrix4x4d::GetTranslationScalingMatrix({}, {-1, 1, 1});
    Update({{0, EntityStream().Group(7, 3, mirror).Group(8, 3, {5, 0, 0})},
            {3, EntityStream().Square()}});
    auto check = [&] {
        for (auto& leaf : Leaves()) {
            auto& face = static_cast<FaceGeometry&>(*leaf);
            const auto plane =
                face.fdef->plane.Transform(face.group_geom->matrix())->GrowRandomlyToPlane();
            EXPECT_EQ(face.GetLocalPlane().normal, plane.normal);
        }
    };
    check(); // which also makes them known
    // Opening puts the placement into the shared definition, so the matrix of the other place must
    // change for its square to stay put. Planes kept from the first check would then no longer
    // fit.
    Open(Placed(3));
    check();
}

// ── Components that face the user ──

class FacingTest : public NativeGroupsTest {
protected:
    static constexpr int FACES_USER = ComponentDefinition::CF_ALWAYS_FACING_CAMERA;
    // Component 5 at the origin; in it, moved by (1, 0, 0), group 9 with an upright square.
    void UpdateWithComponent()
    {
        // The square spans x = 1 to 2 in the model, away from the axis of the component, so a turn
        // moves it to another place.
        thread->RStartUpdate(std::vector<int>{0, 5, 6});
        Send(0, EntityStream().Group(7, 5, Vector3d(), QEntity::FL_GROUP_IS_COMPONENT));
        Send(5, EntityStream().Group(9, 6, {1, 0, 0}), FACES_USER);
        Send(6, EntityStream().Polygon({{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}, {0, 0, 1}));
        thread->RFlush(false);
        Settle();
    }
    bool Inside(const Vector3d& point) const { return TheFace()->PointInsideFace(point); }
};

TEST_F(FacingTest, TheyTurnWithAllThatLiesInsideAndOpenAsTheyWerePlaced)
{
    UpdateWithComponent();
    EXPECT_TRUE(Inside({1.5, 0.5, 0}));
    // The component turns about the upright axis with its -z side towards the target. For x = -5
    // that is a quarter turn, which takes the middle of the square from (1.5, 0.5, 0) to (0, 0.5,
    // -1.5).
    thread->RReorientComponentInstances({-5, 1.6f, 0});
    Settle();
    EXPECT_NEAR(Placed(5)->Angle(), M_PI / 2, 1e-5);
    EXPECT_TRUE(Inside({0, 0.5, -1.5}));
    EXPECT_FALSE(Inside({1.5, 0.5, 0}));
    // A new target replaces the angle and does not add to it. Equal steps in x and z give -135
    // degrees.
    thread->RReorientComponentInstances({1, 1.6f, 1});
    Settle();
    EXPECT_NEAR(Placed(5)->Angle(), -3 * M_PI / 4, 1e-5);

    // The turn has to be undone on opening, or the turned position would end up in the opened
    // definition.
    Open(Placed(5));
    EXPECT_EQ(Placed(5)->Angle(), 0);
    EXPECT_EQ(Placed(5)->gdef->original_matrix, Matrix4x4d::identity);
    EXPECT_TRUE(Inside({1.5, 0.5, 0}));
    thread->RReorientComponentInstances({-5, 1.6f, 0});
    Settle();
    EXPECT_EQ(Placed(5)->Angle(), 0) << "not while it is open";
}

TEST_F(FacingTest, OneThatTheDesktopOpensStandsAsItWasPlaced)
{
    UpdateWithComponent();
    thread->RReorientComponentInstances({-5, 1.6f, 0});
    Settle();
    Update({}, {7});
    EXPECT_EQ(Placed(5)->Angle(), 0);
    EXPECT_TRUE(Inside({1.5, 0.5, 0}));
}

TEST_F(FacingTest, AllPlacesOfAnOpenedOneStandAsTheyWerePlaced)
{
    UpdateWithComponent();
    // Definition 0 now places the component twice, at 0 and 9. Definition 5 is not sent again and
    // still faces the user.
    Update({{0, EntityStream().Group(7, 5).Group(8, 5, {9, 0, 0})}});
    thread->RReorientComponentInstances({-5, 1.6f, 3});
    Settle();
    const auto other = Placed(5, 1);
    EXPECT_TRUE(Placed(5)->Th_HasOrientationAngle() && other->Th_HasOrientationAngle());
    // Both places share one definition, so opening one clears the angle of the other too.
    Open(Placed(5));
    EXPECT_EQ(other->Angle(), 0);
    thread->RReorientComponentInstances({5, 1.6f, 3});
    Settle();
    EXPECT_EQ(other->Angle(), 0) << "nor does another place turn";
    Open(geometry->topggeom);
    for (auto& placed : Definition(5)->rendered_groups.All())
        EXPECT_EQ(placed->gdef->original_matrix.m03, placed->gdef->group_id == 7 ? 0 : 9);
    std::vector<float> starts;
    for (auto& leaf : Leaves())
        starts.push_back(leaf->bbox().min.x);
    // The square starts 1 to the right of each placement: 0 + 1 and 9 + 1.
    EXPECT_THAT(starts, testing::UnorderedElementsAre(1, 10));
}

TEST_F(FacingTest, OneThatIsRemovedMeanwhileLeavesNoGhost)
{
    UpdateWithComponent();
    std::promise<void> go;
    // Holds up the thread until go is set, so that the turn is asked for while the component still
    // stands and is worked on after the removal. The shared future keeps the lambda copyable.
    thread->RWaitForSync([wait = go.get_future().share()] { wait.wait(); });
    thread->RStartUpdate(std::vector<int>{0});
    Send(0, EntityStream());
    thread->RFlush(false);
    thread->RReorientComponentInstances({-5, 1.6f, 0});
    go.set_value();
    Settle();
    EXPECT_THAT(Leaves(), IsEmpty());
    EXPECT_THAT(feed->pieces, IsEmpty());
}

TEST_F(FacingTest, TheNewestTargetWaitsForTheOpenCycle)
{
    UpdateWithComponent();
    // Opens a cycle without changes. Neither target may be applied before the flush, and then the
    // later one counts: a quarter turn, not the -135 degrees of the first.
    thread->RStartUpdate(std::vector<int>());
    thread->RReorientComponentInstances({1, 1.6f, 1});
    thread->RReorientComponentInstances({-5, 1.6f, 0});
    RunPosted();
    Settle();
    EXPECT_EQ(Placed(5)->Angle(), 0);
    thread->RFlush(false);
    Settle();
    RunPosted();
    Settle();
    EXPECT_NEAR(Placed(5)->Angle(), M_PI / 2, 1e-5);
}

TEST_F(FacingTest, OnlyTheNearestFiftyTurnAndNoneInsideAnother)
{
    EntityStream top;
    // 80 places at x = 0 to 79, seen from x = -10, so the nearest fifty are those at 0 to 49.
    for (int i = 0; i < 80; i++)
        top.Group(100 + i, 5, {double(i), 0, 0});
    thread->RStartUpdate(std::vector<int>{0, 5, 6});
    Send(0, top);
    Send(5, EntityStream().Square().Group(9, 6, {0.1, 0, 0}), FACES_USER);
    Send(6, EntityStream().Square(), FACES_USER);
    thread->RFlush(false);
    thread->RReorientComponentInstances({-10, 0, 3});
    Settle();
    // Asking once more must not turn any of the other 30.
    thread->RReorientComponentInstances({-10, 0, 3});
    Settle();
    auto turned = [&](int id) {
        auto all = Definition(id)->rendered_groups.All();
        return std::count_if(all.begin(), all.end(),
                             [](auto& ggeom) { return ggeom->Th_HasOrientationAngle(); });
    };
    EXPECT_EQ(turned(5), 50);
    // Holds also for those inside the 30 components that did not turn themselves.
    EXPECT_EQ(turned(6), 0);
    EXPECT_TRUE(geometry->topggeom->children[0]->Th_HasOrientationAngle());
}
