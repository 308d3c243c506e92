// What a hand picks, where its point may go, and what is read and sent about it.

#include <future>

#include <gmock/gmock.h>

#include "core/Options.h"
#include "tools/overlays/FloatStream.h"
#include "tools/snapping/SelectionQueries.h"
#include "tools/snapping/SnapTest.h"

using namespace engine;
using testing::ElementsAre;

ENGINE_SCENE("Scene 1", BuildSnapTestScene)

namespace {

using C = SnapCodes;

} // namespace

TEST_F(SnapTest, ReadsWhatTheHandIsAt)
{
    Load(peers::MakeBox());
    // Middles draw the point to them: 0.51 on the top becomes the face center at 0.5, but stays
    // 0.51 when only faces are asked for. In the same way 0.501 on an edge is kept when midpoints
    // are ignored. In the last row nothing is near, and the pick's point is the place of the hand
    // itself.
    struct Case {
        Vector3d place;
        int ignore;
        const char* text;
        Vector3d point;
    } cases[] = {{{0.005, 0.003, -0.004}, 0x50, "vertex", {0, 0, 0}},
                 {{0.5, -0.008, -0.006}, 0x50, "midpoint", {0.5, 0, 0}},
                 {{0.3, -0.008, -0.006}, 0x50, "edge", {0.3, 0, 0}},
                 {{0.501, -0.008, -0.006}, 0x50 | C::IGN_MIDPOINT, "edge", {0.501, 0, 0}},
                 {{0.3, 1.005, 0.3}, 0x50, "face", {0.3, 1, 0.3}},
                 {{0.51, 1.005, 0.5}, 0x50, "face center", {0.5, 1, 0.5}},
                 {{0.51, 1.005, 0.5}, C::ONLY_FACE | C::ACCEPT_ANYGROUP, "face", {0.51, 1, 0.5}},
                 {{0.5, 0.5, 0.5}, 0x50, "", {0.5, 0.5, 0.5}}};
    for (auto& c : cases) {
        auto pick = PickAt(c.place, c.ignore);
        EXPECT_EQ(pick->_GetText(""), c.text) << c.place.ToString();
        EXPECT_LT(Vector3d::Distance(pick->GetPoint(), c.point), 1e-6) << c.place.ToString();
    }
    // The answer is an old one, the place is that of now.
    PickAt({0.3, 1.005, 0.3});
    // No frame runs in between, so the answer comes from the search at (0.3, 1.005, 0.3). Its face
    // is kept and the new place is projected onto it, which gives (0.7, 1, 0.2).
    EXPECT_LT(
        Vector3d::Distance(SnappingTool::FindClosest(Hand(), 0x50, {0.7, 1.005, 0.2})->GetPoint(),
                           {0.7, 1, 0.2}),
        1e-6);
}

TEST_F(SnapTest, APickThatReachesTheMiddleStays)
{
    auto edge = Selection::TurnToSelection({0, 0, 0}, {2, 0, 0}, 0.25);
    edge->Adjust({5, 1, 0});
    EXPECT_EQ(edge->GetPoint(), Vector3d(2, 0, 0)) << "it ends there";
    // The edge is 2 long, so no point on it is 3 away from its start. The call says so and leaves
    // the point where it was.
    EXPECT_FALSE(edge->AdjustAtDistance({0, 0, 0}, 3));
    EXPECT_EQ(edge->GetPoint(), Vector3d(2, 0, 0));
    EXPECT_TRUE(edge->AdjustAtDistance({0, 0, 0}, 0.5));
    EXPECT_EQ(edge->GetPoint(), Vector3d(0.5, 0, 0));
    edge->Adjust({0.999999, 1, 0});
    EXPECT_EQ(edge->_GetText("to "), "to midpoint");
    // Without the midpoint this would move the point to the start of the edge. Once reached, the
    // middle holds, and the pick counts as a point of dimension 0 and no longer as a line.
    edge->Adjust({0, 0, 0});
    EXPECT_EQ(edge->GetPoint(), Vector3d(1, 0, 0));
    EXPECT_EQ(edge->GetSubspace()->Dimension(), 0);
}

TEST_F(SnapTest, AnEdgeWithoutLengthIsPickedLikeAPoint)
{
    Load(BoxWithGroup());
    auto pick = PickAt({0.005, 0, 0}, C::ONLY_EDGE);
    EXPECT_EQ(pick->_GetText(""), "edge");
    EXPECT_EQ(pick->GetPoint(), Vector3d::zero);
    // There is no direction to slide along, so the point must stay, and the subspace is that of a
    // point although the text still says edge.
    pick->Adjust({1, 0, 0});
    EXPECT_EQ(pick->GetPoint(), Vector3d::zero);
    EXPECT_EQ(pick->GetSubspace()->Dimension(), 0);
}

TEST_F(SnapTest, AGroupIsPickedAsAWholeAndKeepsItsItem)
{
    Load(BoxWithGroup(true));
    auto pick = PickAt({2.005, 0.003, -0.004});
    auto group = std::dynamic_pointer_cast<Selection::SelectGroup>(pick);
    ASSERT_TRUE(group);
    EXPECT_EQ(pick->_GetText("from "), "from group");
    EXPECT_EQ(pick->GetPoint(), Vector3d(2, 0, 0));
    // The pick gives the point where the group stands in the model, its item the same corner in
    // the group's own coordinates: (2, 0, 0) outside is (0, 0, 0) inside.
    EXPECT_EQ(group->item_select->GetPoint(), Vector3d::zero) << "in its definition";
    Quaternion rotation{1, 0, 0, 0};
    // The icon is that of the item inside, with the bit for being in a group added.
    EXPECT_EQ(pick->GetSnatchIcon(rotation), C::SN_VERTEX | C::_SN_IN_GROUP);

    auto middle = PickAt({3, -0.008, -0.006});
    EXPECT_EQ(middle->GetPoint(), Vector3d(3, 0, 0));
    // What counts is the group and not the point: one pick is at x = 2, the other at x = 3.
    EXPECT_TRUE(middle->SameAs(*pick)) << "the same group";

    EXPECT_EQ(pick->LockedHint(), "locked group");
    selection().EnsureSelection(pick);
    // Returns false because the group is already selected through the first pick, so it is not
    // added twice.
    EXPECT_FALSE(selection().EnsureSelection(middle));
    // Something is selected, but it is locked, and that must count as no selection that a tool may
    // change.
    EXPECT_FALSE(SelectionQueries::AnyUnlockedSelection());
    RecordList records;
    SelectionQueries::AddPickMsg({}, records, pick);
    ASSERT_EQ(records.size(), 1u);
    // The message names the group, not the corner in it that the hand touched.
    EXPECT_EQ(records[0]->ToJson(), R"({"cmd":"edit_pick_group","id":7})");
}

TEST_F(SnapTest, PicksLieWhereAFigureHasTurnedToThePerson)
{
    peers::ModelWriter writer;
    auto& top = writer.AddDefinition("top").content;
    auto& figure = writer.AddDefinition("figure");
    // The flag makes the figure turn towards the camera. Its polygon covers x from 0 to 1 at
    // first, so places with a negative x touch it only after the turn.
    figure.flags = ComponentDefinition::CF_ALWAYS_FACING_CAMERA;
    figure.content.AddPolygon({{{0, 0, 0}, {1, 0, 0}, {1, 0, 2}, {0, 0, 2}}});
    top.AddGroup(figure.id, peers::Placement::At({0, 0, 0}));
    Load(writer.Finish());
    Root().geometry->bkgnd_thread->RReorientComponentInstances({0, 0, 5});
    SettledFrames(2); // it was to the right of its place, and is to the left now

    // One hand is at the far side of the turned figure, the other within it. Both are 5 mm in
    // front of it, so a pick on the figure is just inside the 0.006 allowed.
    for (const Vector3d& hand : {Vector3d{-1, 0.3, 0.005}, {-0.3, 0.8, 0.005}}) {
        const auto pick = PickAt(hand, C::ACCEPT_ANYGROUP);
        EXPECT_EQ(pick->_GetText(""), "group") << hand.ToString();
        EXPECT_LT(Vector3d::Distance(pick->GetPoint(), hand), 0.006) << hand.ToString();
    }
}

TEST_F(SnapTest, TakesTheDesktopsSelectionAndSendsItBackOnlyForEdits)
{
    Load(peers::MakeBox());
    const double nan = std::numeric_limits<double>::quiet_NaN();
    // Unknown ids and edges are left out, and so is a last point without a partner.
    selection().SetSelection(
        {99, 22},
        {{0, 0, 0}, {0.5, 0, 0}, {0, 1, 0}, {0, 0, 0}, {nan, 0, 0}, {0, 0, 0}, {1, 0, 0}});
    // The points are read in pairs. The first pair ends halfway along an edge and so matches none,
    // the second is an edge of the box, the third has a NaN, and the last point stands alone. With
    // 99 unknown, face 22 and one edge remain.
    ASSERT_EQ(selection().currently_selected.Count(), 2);
    // Equal versions mark the selection as one the desktop already has, so it is not sent back
    // until it changes here.
    EXPECT_EQ(selection().version_selection_in_sketchup, selection().currently_selected.Version());
    EXPECT_TRUE(selection().IsSelected(Vector3d(0.2, 1, 0.3)));
    EXPECT_TRUE(selection().IsSelected(Vector3d(0, 0.3, 0)));
    EXPECT_FALSE(selection().IsSelected(Vector3d(0.2, 0, 0.3)));

    auto records = selection().PickMessages({});
    ASSERT_EQ(records.size(), 2u);
    EXPECT_EQ(records[0]->ToJson(), R"({"cmd":"edit_pick_face","id":22})");
    // The first 22 characters reach just to the end of the command's name.
    EXPECT_EQ(records[1]->ToJson().substr(0, 22), R"({"cmd":"edit_pick_edge)");

    // An update has replaced the face: the desktop knows it no more.
    std::dynamic_pointer_cast<Selection::SelectOnFace>(selection().currently_selected[0])
        ->face->entity_id = 0;
    // A face with id 0 cannot be named to the desktop and gives no message, so only the edge is
    // left.
    EXPECT_EQ(selection().PickMessages({}).size(), 1u);
}

TEST_F(SnapTest, TheDesktopsSelectionHoldsUntilAllUpdatesHaveEnded)
{
    const peers::Model box = peers::MakeBox();
    Load(box);
    auto& thread = *Root().geometry->bkgnd_thread;
    auto edit = [&] { peer.SendModel(box, {}, {}, true); };
    // Stops the update at "updatecomplete", so it stays open until peer.Continue is called.
    auto begin_edit = [&] { peer.SendModel(box, "updatecomplete", {}, true); };
    auto edit_here = [&] { Hub().LocalEditApplied(Root().geometry); };
    auto turn_figures = [&] {
        thread.RStartUpdate({});
        thread.RFlush(true);
    };
    auto select_edge = [&] { selection().AddToSelection({0, 0, 0}, {1, 0, 0}); };
    int marks = 0;
    // Sends a numbered mark and waits until it shows up in the log. Messages are read in order, so
    // those sent before the mark have been read by then. The number keeps an older mark from being
    // taken for this one.
    auto all_is_read = [&] {
        const std::string mark = "mark " + std::to_string(++marks);
        peer.Send({{{"cmd", "debug"}, {"name", mark}}, {}});
        return FramesUntil(
            [&] { return std::ranges::count(log.Of(LogLevel::Info), "net debug: " + mark) > 0; });
    };
    struct Case {
        // Steps that a case does not set do nothing, so each case names only what sets it apart.
        const char* what;
        std::function<void()> before = [] {}, after = [] {};
    };
    for (const Case& one : {Case{.what = "it edits twice", .before = edit},
                            {.what = "it has begun to edit again", .after = begin_edit},
                            {.what = "the headset's own engine edits, too", .after = edit_here},
                            {.what = "figures turn to the person", .before = turn_figures},
                            {.what = "the person selects something else", .after = select_edge}}) {
        // Keeps the geometry thread waiting, so that the selection is read while the edits before
        // it are still to be done. Face 23 can be found for good only once they have ended.
        std::promise<void> go_on;
        thread.RWaitForSync([&] { go_on.get_future().wait(); });
        one.before();
        edit();
        peer.Send({{{"cmd", "selection"}, {"id_list", {23}}}, {}});
        ASSERT_TRUE(all_is_read());
        one.after();
        ASSERT_TRUE(all_is_read());
        // From here the geometry thread works off what has piled up. It must come after the last
        // all_is_read, or updates could end before the case has done its part.
        go_on.set_value();
        SettledFrames(4);
        // Lets an update that begin_edit left open come to its end.
        peer.Continue();
        ASSERT_TRUE(all_is_read());
        SettledFrames(4);
        std::vector<std::string> selected;
        for (const Record& pick : selection().PickMessages({}))
            selected.push_back(pick->ToJson());
        // Also holds when the person has selected an edge meanwhile: the desktop's selection takes
        // its place and is not added to it.
        EXPECT_THAT(selected, ElementsAre(R"({"cmd":"edit_pick_face","id":23})")) << one.what;
        // What came from the desktop must not go back to it, or its selection would be overwritten
        // by an echo.
        EXPECT_FALSE(peer.Wait({{"cmd", "selection"}}, 0.1)) << one.what << ": it loses its own";
    }
}

TEST_F(SnapTest, TheOpenedGroupHasABoxAroundIt)
{
    Load(BoxWithGroup());
    const auto look = Selection::Current().looks.groupBoundingBoxMaterial;
    // Gathers the corners from overlays that have the material of the group's box, since other
    // overlays may be active too.
    auto edges = [&] {
        std::vector<Vector3> ends;
        for (auto& overlay : OverlayDrawing::GetOverlays()->EnumActiveOverlays())
            if (auto renderer = overlay->object->Get<Renderer>();
                renderer && renderer->materials.at(0) == look)
                for (const Vector3& end : overlay->object->Get<MeshHolder>()->mesh->vertices)
                    ends.push_back(end);
        return ends;
    };
    EXPECT_TRUE(edges().empty());
    const auto group = Root().geometry->topggeom->children.at(0);
    Root().geometry->bkgnd_thread->RNativeOpenGroup(group, {});
    // The group is opened on the geometry thread, so the test waits until its scale of 2 shows in
    // the transform for editing.
    ASSERT_TRUE(FramesUntil([&] { return Root().edit_transform_f[0][0] == 2; }));
    // A box has 12 edges with two ends each.
    ASSERT_TRUE(FramesUntil([&] { return edges().size() == 24; }));
    // The margin of 0.21 is added on both sides and grows with the group: 2 * 1.42 = 2.84.
    const float side = 2 * (1 + 2 * 0.21f); // a cube of one metre in a group twice as large
    const auto ends = edges();
    EXPECT_NEAR(glm::distance(ends.at(0), ends.at(1)), side, 0.01f);
    Root().geometry->bkgnd_thread->RNativeCloseGroup(1);
    EXPECT_TRUE(FramesUntil([&] { return edges().empty(); }));
}

TEST_F(SnapTest, StepsOfLengthsFollowTheScale)
{
    using Format = Model::LengthFormat;
    // The smaller the model is shown, the longer the step in its own units: with decimals 0.01 at
    // full size and 0.5 at a scale of 0.02, which is 0.01 in the room both times.
    struct Case {
        Format format;
        float scale;
        double unit;
    } cases[] = {{Format::Decimal, 1, 0.01},
                 {Format::Decimal, 0.16f, 0.1},
                 {Format::Decimal, 0.1f, 0.1},
                 {Format::Decimal, 0.02f, 0.5},
                 {Format::Architectural, 1, 0.0508},
                 {Format::Architectural, 0.16f, 0.1524},
                 {Format::Architectural, 0.1f, 0.1524},
                 {Format::Architectural, 0.02f, 0.6096},
                 {Format::Engineering, 1, 0.01524},
                 {Format::Engineering, 0.16f, 0.06096},
                 {Format::Engineering, 0.1f, 0.1524},
                 {Format::Engineering, 0.02f, 0.6096}};
    // The steps must not depend on the stored setting, not even when it is zero or negative.
    for (int stored : {22, 0, -5}) {
        Options::Current().snap_scale_mm.Set(stored);
        for (auto& c : cases) {
            Root().length_format = c.format;
            PlaceModel(c.scale);
            EXPECT_NEAR(SnappingTool::current_centimeter_scale(), c.unit, 1e-9)
                << int(c.format) << " " << c.scale << " " << stored;
        }
    }
    // The last round left a scale of 0.02 and a stored -5, yet the radius is that of 22 mm: 1.1 in
    // the model's units.
    EXPECT_NEAR(selection().DistanceVertexMin(), 0.022 / 0.02, 1e-6);
    // A new model that comes with a scale is placed without a word.
    Root().length_format = Format::Decimal;
    Root().transform->SetLocalScale(Vector3(1));
    selection().Setup();
    EXPECT_NEAR(SnappingTool::current_centimeter_scale(), 0.01, 1e-9);
    // Halves go to the even neighbour: 12.5 steps become 12, and 13.5 become 14.
    for (auto [length, rounded] : {std::pair(0.125, 0.12), std::pair(0.135, 0.14)}) {
        double distance = length;
        EXPECT_TRUE(SnappingTool::TryRoundDistanceToCmScale(distance));
        EXPECT_NEAR(distance, rounded, 1e-9);
    }
}

TEST_F(SnapTest, ALargeSelectionShowsLikeASmallOne)
{
    Load(peers::MakeBox());
    // The six faces come first, with the indices 0 to 5, so edge i has the index 6 + i. The checks
    // below count on this order.
    auto select = [&](int edges) { // and the box itself
        selection().ClearSelection();
        for (const auto& one : Root().geometry->topggeom->gdef->cdef->FacesEdges())
            if (one->IfFace())
                selection().AddToSelection(std::static_pointer_cast<FaceDefinition>(one));
        for (int i = 0; i < edges; ++i)
            selection().AddToSelection({0, 0, double(i)}, {1, 0, double(i)});
    };
    auto draw = [] { SnappingTool::UpdateSelectionDisplay(Selection::SELECTION_COLOR); };
    // Draws first, so that a change in the selection is taken up, and then counts the numbers that
    // the overlays write.
    auto shown = [&] {
        draw();
        std::vector<float> floats;
        Serialization out(floats);
        SnappingTool::SerializeSelectionOverlays(out);
        return floats.size();
    };
    constexpr size_t EACH = 6; // numbers
    select(10);
    // The count for ten edges and the faces serves as a base, so the share of the faces need not
    // be known: 20'000 edges give few + 6 * 19'990.
    const size_t few = shown();
    for (const int edges : {20'000, 20'001}) {
        const size_t before = shown();
        select(edges);
        const size_t all = few + EACH * size_t(edges - 10);
        EXPECT_THAT(shown(), testing::AnyOf(before, all)) << "the old one until the new is ready";
        // A large selection is prepared in the background, so the exact count can be asked for
        // only after this wait.
        ASSERT_TRUE(inner::WaitUntilIdle(60));
        EXPECT_EQ(shown(), all);

        auto place = [&](const Vector3d& p1, const Vector3d& p2) {
            return selection().GetSelectedIndex(*Selection::TurnToSelection(p1, p2, 0.1));
        };
        // A difference of 4e-6 still finds the same edge, while the 2e-5 further down is too much
        // and gives -1.
        EXPECT_EQ(place({1, 0, 7}, {4e-6, 0, 7}), 6 + 7) << "the other way round, and rounded";
        EXPECT_EQ(place({0, 0, 19'999}, {1, 0, 19'999}), 6 + 19'999);
        EXPECT_EQ(place({0, 0, 7}, {1, 2e-5, 7}), -1);
        const auto face = selection().currently_selected[4];
        // Looks up an edge in between, so that the face asked for next cannot be answered with
        // what was remembered for the edge.
        place({0, 0, 0}, {1, 0, 0}); // the last answer is remembered
        EXPECT_EQ(selection().GetSelectedIndex(*face), 4);
    }
    selection().ClearSelection();
    draw();
    // With nothing selected, drawing has to take the overlays away altogether and not leave empty
    // ones.
    EXPECT_FALSE(SnappingTool::GetSelectionOverlays());
}
