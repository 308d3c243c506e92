// What tools and the material table ask for on geometry that stands.

#include "geometry/HSMaterial.h"
#include "geometry/ModelTest.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

// Checks requests on geometry that already stands: animation numbers, replaced materials, hiding
// and extraction. The tests queue requests on the thread, wait with Settle, and read from the
// scripted feed what became of the drawn pieces. A piece is looked up by its drawn number, which
// changes when a face is drawn again, so the number is read afresh after such a step.
class PlacedRequestsTest : public ModelTest {};

TEST_F(PlacedRequestsTest, AGroupWithoutShadowMovesAgainAfterAnAnimation)
{
    Update({{0, EntityStream().Group(7, 3, Vector3d(), QEntity::FL_GROUP_MOREFLAGS,
                                     {QEntity::FL_GROUPMORE_NO_CASTS_SHADOWS})},
            {3, EntityStream().Square().Group(8, 4)},
            {4, EntityStream().Square()}});
    const auto group = Placed(3), inner = Placed(4);
    thread->RSetAnimation(group, 0, 2);
    thread->RCancelAnimations(2);
    thread->RSetAnimation(inner, 0, 5); // has a number of its own: the next call leaves it alone
    thread->RSetAnimation(group, 0, 3);
    Settle();
    // The outer piece got 2, then 1 from the cancelling, then 3. The inner group keeps its 5
    // although the group around it changed.
    EXPECT_THAT(feed->pieces.at(group->RenderedGeometries()->at(0)->drawn_name.number).anims,
                ElementsAre(2, 1, 3));
    EXPECT_EQ(inner->hs_anim, 5);

    // New faces of a moving group move along.
    Change(3, EntityStream().Removing({}).Edge(20, {0, 0, 0}, {1, 1, 1}));
    EXPECT_THAT(feed->pieces.at(group->RenderedGeometries()->at(1)->drawn_name.number).anims,
                ElementsAre(3));
}

TEST_F(PlacedRequestsTest, FacesOfReplacedMaterialsAreDrawnAgain)
{
    Update(
        {{0, EntityStream().Square().Polygon({{5, 0, 0}, {6, 0, 0}, {6, 0, 1}}, {0, 1, 0}, 11)}});
    thread->RSetAnimation(geometry->topggeom, 0, 4);
    Settle();
    const auto before = geometry->topggeom->RenderedGeometries();
    // Copied as a number, since drawing again gives the same face object another one.
    const int name = before->at(0)->drawn_name.number;
    feed->calls.clear();

    auto updates = std::make_shared<MaterialUpdates>();
    thread->RApplyMaterialReplacements(updates);
    Settle();
    EXPECT_THAT(feed->calls, IsEmpty()) << "nothing was replaced";

    updates->old_materials = {std::make_shared<HSMaterial>(engine::Color{1, 0, 0, 1})};
    updates->must_walk = true;
    feed->uses_replaced_material = [](const FaceGeometry&) { return true; };
    // The edges of the triangle have the ids 11 to 13 and its face has 14, so the feed refuses the
    // triangle alone.
    feed->refuses = [](const FaceGeometry& face) { return face.fdef->entity_id == 14; };
    thread->RApplyMaterialReplacements(updates);
    Settle();
    EXPECT_THAT(feed->calls, ElementsAre("replace start", "flush after animate", "replace done"));
    EXPECT_NE(before->at(0)->drawn_name.number, name);
    EXPECT_THAT(feed->pieces.at(before->at(0)->drawn_name.number).anims, ElementsAre(4));
    // A refused face leaves an empty slot in the list, and tools no longer find it either.
    EXPECT_FALSE(geometry->topggeom->RenderedGeometries()->at(1));
    EXPECT_THAT(Leaves(), SizeIs(1));
}

TEST_F(PlacedRequestsTest, HidingAndCopying)
{
    Update({{0, EntityStream().Square()}});
    const auto geoms = *geometry->topggeom->RenderedGeometries();
    thread->RHideTemporarily(geoms);
    Settle();
    EXPECT_TRUE(feed->pieces.begin()->second.hidden);
    thread->RUnhideAll();
    Settle();
    EXPECT_FALSE(feed->pieces.begin()->second.hidden);

    // The action comes also when there is nothing to copy, and after the end.
    int back = 0;
    thread->RExtractToNewMesh(geoms, nullptr, [&] { back++; });
    thread->RExtractToNewMesh({}, nullptr, [&] { back++; });
    Settle();
    RunPosted();
    EXPECT_EQ(back, 2);
    // One of the two calls fails, and its action has come all the same.
    EXPECT_THAT(log.Exceptions(), SizeIs(1));
    // After the shutdown there is no Settle, just RunPosted: the action must still be posted.
    thread->RShutdown();
    thread->RExtractToNewMesh(geoms, nullptr, [&] { back++; });
    RunPosted();
    EXPECT_EQ(back, 3);
}
