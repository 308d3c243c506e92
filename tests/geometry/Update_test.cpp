// The road of a model: records, definitions, placed groups, index.

#include "geometry/ModelTest.h"
#include "geometry/TextDefinition.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

// Follows a model from the bytes of its records to definitions, placed groups, leaves in the index
// and calls to the renderer. Most tests build records with EntityStream, send them through Update
// or Change, and then look at the definitions, the leaves, the recorder's pieces and the log.
// Where the cycle itself matters they call RStartUpdate, Send and RFlush one by one, in that
// order, and Settle before checking. The log is part of the contract: a broken record costs an
// error and changes nothing, while a bad entity costs a warning and only itself. Ids gives the
// entity ids in their stored order, repeats included.
std::vector<int> Ids(const FaceEdgeList& members)
{
    std::vector<int> ids;
    for (auto& member : members)
        ids.push_back(member->entity_id);
    return ids;
}

} // namespace

class UpdateTest : public ModelTest {};

TEST_F(UpdateTest, ASquareBecomesOneLeafThatToolsFind)
{
    const auto square = EntityStream().Square();
    // Four edges of 64 bytes and a face of 96.
    ASSERT_EQ(square.bytes.size(), 352u);
    Update({{0, square}});

    EXPECT_EQ(geometry->WaitReadAccess()->CountTotalCDefs(), 1);
    auto face = TheFace();
    ASSERT_TRUE(face);
    ExpectBox(face->bbox(), {0, 0, 0}, {1, 0, 1});
    EXPECT_THAT(feed->pieces, SizeIs(1));

    // The ends are given the other way round than stored; the search accepts that and writes the
    // stored order back.
    SymEdge edge{{1, 0, 0}, {0, 0, 0}};
    EXPECT_TRUE(geometry->WaitBVHAccess()->TryFindExactEdge(edge));
    EXPECT_EQ(edge.v1, Vector3d(0, 0, 0)) << "as stored, not as asked for";
    float distance;
    // The ray starts at y = 2 and runs down to the square in the plane y = 0. The point below lies
    // 1 beyond the side x = 1.
    EXPECT_TRUE(face->IntersectCast({{0.25f, 2, 0.25f}, {0, -1, 0}}, distance));
    EXPECT_FLOAT_EQ(distance, 2);
    EXPECT_FLOAT_EQ(face->SqrDistanceToPoint({2, 0, 0.5f}), 1);

    thread->EmitModelStats();
    // The whole map is compared. The four edges belong to the face and don't count, and neither
    // does the top level count as a group.
    const std::map<std::string, double> expected{{"geometry faces", 1},     {"geometry edges", 0},
                                                 {"geometry groups", 0},    {"model groups", 0},
                                                 {"model faces", 1},        {"model edges", 0},
                                                 {"model group bytes", 352}};
    EXPECT_EQ(screen.counters, expected);
    EXPECT_THAT(log.Errors(), IsEmpty());
}

TEST_F(UpdateTest, ARecordThatBreaksOffChangesNothing)
{
    const auto square = EntityStream().Square();
    // Content that differs from the square, so that a refused record can be told from one that was
    // taken.
    Update({{0, EntityStream().Edge(9, {0, 0, 0}, {5, 0, 0})}});
    const auto before = Definition(0)->FacesEdges();
    size_t errors = 0;
    for (size_t length = 0; length <= 352; length++) {
        Update({{0, square.Cut(length)}});
        const auto& members = Definition(0)->FacesEdges();
        if (length == 352) {
            // A cut between two edges leaves a valid record: 128 bytes give two standing edges.
            // The old content is then put back for the next length. A cut at 320 falls inside the
            // face and is an error.
            EXPECT_THAT(Ids(members), ElementsAre(5));
        } else if (length % 64 == 0 && length <= 256) {
            EXPECT_THAT(members, SizeIs(length / 64));
            Update({{0, EntityStream().Edge(9, {0, 0, 0}, {5, 0, 0})}});
        } else {
            EXPECT_THAT(Ids(members), ElementsAre(9)) << length;
            errors++;
        }
        EXPECT_THAT(log.Errors(), SizeIs(errors)) << length;
    }
    // Of the 353 lengths, one is complete and five end between entities: 0, 64, 128, 192 and 256.
    EXPECT_EQ(errors, 347u);
    EXPECT_THAT(log.Exceptions(), IsEmpty());
}

TEST_F(UpdateTest, ARecordThatContradictsItselfChangesNothing)
{
    constexpr double NAN_ID = std::numeric_limits<double>::quiet_NaN();
    // The length counts numbers of eight bytes, the header included: a header and an id make 2 *
    // 1024 + kind.
    auto header = [](int length, int kind) { return length * 1024.0 + kind; };
    struct Case {
        const char* what;
        EntityStream bad;
        bool incremental = false;
    };
    const std::vector<Case> cases{
        {"header", EntityStream().Add(NAN_ID).Add(77)},
        {"id", EntityStream().Add(header(2, 9)).Add(NAN_ID)},
        {"id beyond whole numbers", EntityStream().Add(header(2, 9)).Add(1e10)},
        {"too short to have an id", EntityStream().Add(header(1, 9)).Add(77)},
        {"longer than the stream", EntityStream().Add(header(3, 9)).Add(77)},
        {"unknown kind without a length", EntityStream().Add(9).Add(77)},
        {"edge without an end", EntityStream().Entity(QEntity::T_EDGE, 77, {0, 0, 0})},
        {"loop without an end",
         EntityStream().Entity(QEntity::T_FACE, 77, {0, 1, 0, -1, -1, 1, 2, 3, 4})},
        {"loop of no number",
         EntityStream().Entity(QEntity::T_FACE, 77, {0, 1, 0, -1, -1, 1, NAN_ID, 0})},
        {"mesh larger than its face",
         EntityStream().Face(77, {0, 1, 0}, {{1, 2, 3, 4}}, -1, -1, {1e9, 1e9, 0, 0, 0})},
        {"polyline", EntityStream().Polyline(77, 1'000'000'000, {{0, 0, 0}, {1, 0, 0}})},
        {"text", EntityStream().Entity(QEntity::T_TEXT, 77, {0, 0, 0, 0, 0, 0, 2e9, 65})},
        {"definition of a group", EntityStream().Entity(QEntity::T_GROUP, 77, {NAN_ID, -1})},
        {"count of removals", EntityStream().Add(2e9).Add(5), true},
        {"less than no removals", EntityStream().Add(-1).Add(5), true},
        {"removal of no number", EntityStream().Removing({NAN_ID}), true}};
    // Definition 3 is placed once, so a change to it would show both in its members and in the
    // leaf.
    Update({{0, EntityStream().Group(7, 3)}, {3, EntityStream().Square()}});
    size_t errors = 0;
    for (auto& c : cases) {
        EntityStream stream;
        // A good square comes first, so the bad entity starts at byte 352, which the message must
        // name. That square has side 2 and was already read, yet must not appear. A change starts
        // with its count of removals, so nothing can precede it.
        if (!c.incremental)
            stream.Square(2);
        stream.bytes.insert(stream.bytes.end(), c.bad.bytes.begin(), c.bad.bytes.end());
        if (c.incremental) {
            Change(3, stream);
        } else {
            // Sent by hand rather than through Update, to give the definition a name for the
            // message.
            thread->RStartUpdate(std::vector<int>{3});
            thread->RSetEntities(3, stream, {}, 0, "shed", {});
            thread->RFlush(false);
            Settle();
            EXPECT_THAT(log.Errors().back(), testing::StartsWith("Definition 3 \"shed\""))
                << c.what;
            EXPECT_THAT(log.Errors().back(), testing::EndsWith("(at byte 352)")) << c.what;
        }
        EXPECT_THAT(log.Errors(), SizeIs(++errors)) << c.what;
        EXPECT_THAT(Ids(Definition(3)->FacesEdges()), ElementsAre(5)) << c.what;
        ExpectBox(TheFace()->bbox(), {0, 0, 0}, {1, 0, 1});
    }
    // Nobody knows this kind either, but it says where the next one begins.
    Update({{3, EntityStream().Entity(9, 77, {NAN_ID, 1, 2}).Square(2)}});
    // Side 2 shows that the square behind the unknown entity was read, although the skipped
    // numbers include a NaN.
    ExpectBox(TheFace()->bbox(), {0, 0, 0}, {2, 0, 2});
    EXPECT_THAT(log.Errors(), SizeIs(errors));
    EXPECT_THAT(log.Exceptions(), IsEmpty());
}

TEST_F(UpdateTest, EdgesMeshesAndPolylinesInTheirOrder)
{
    EntityStream stream;
    // The hidden edge and the one that may not stand alone leave no member.
    stream.Edge(31, {0, 0, 0}, {1, 0, 0}, QEntity::FL_EDGE_HIDDEN)
        .Edge(32, {0, 0, 0}, {1, 0, 0}, QEntity::FL_NOT_STANDALONE)
        .Edge(33, {0, 0, 0}, {1, 0, 0}, QEntity::FL_EDGE_EXTRA, {6})
        .Polyline(40, -3, {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}})
        .Polyline(41, 3, {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}});
    stream.Mesh(60, {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {5, 0, 0}, {6, 0, 0}, {6, 1, 0}});
    Update({{0, stream}});

    const auto& members = Definition(0)->FacesEdges();
    // Count -3 gives one member per segment, two for three points, while 3 gives a single one. The
    // mesh gives one face for each three points. Edge 33 was sent early but comes last: only at
    // the end of a record is it known which edges no face has used.
    ASSERT_THAT(Ids(members), ElementsAre(40, 40, 41, 60, 60, 33));
    EXPECT_EQ(members[5]->IfEdge()->GetEdgeMaterialIndex(), 245);
    EXPECT_FALSE(members[3]->IfFace()->loop.EdgeHidden(0));
    EXPECT_NE(members[3]->IfFace()->hs_face_zshift, 0);
    // Triangles of one mesh share their offset, so they stay in one plane.
    EXPECT_EQ(members[3]->IfFace()->hs_face_zshift, members[4]->IfFace()->hs_face_zshift);
}

TEST_F(UpdateTest, EdgeColoursAndDashes)
{
    struct Case {
        double extra_flags;
        int slot;
    };
    // Small values give 242 plus half of them: 2 gives 243 and 22 gives 253, but 24 is past the
    // end and gives 0. Multiples of 65536 pick a material, whose slots start at 2; the 1 added in
    // the last case doesn't change the slot.
    const std::vector<Case> cases{{2, 243}, {22, 253}, {24, 0}, {65536, 2}, {131072 + 1, 3}};
    const std::vector materials{MakeMaterial("red"), MakeMaterial("blue")};
    for (auto& c : cases) {
        Update({{0, EntityStream().Edge(1, {0, 0, 0}, {1, 0, 0}, QEntity::FL_EDGE_EXTRA,
                                        {c.extra_flags})}},
               {}, Visibility::Hidden, materials);
        EXPECT_EQ(Definition(0)->FacesEdges()[0]->IfEdge()->GetEdgeMaterialIndex(), c.slot)
            << c.extra_flags;
    }
    // Slots are handed out on first use, and only the last two cases use a material.
    EXPECT_EQ(feed->edge_colors.size(), 2u);
}

TEST_F(UpdateTest, TheColourAfterTheLastSlotIsBlackUntilAMaterialIsFreed)
{
    std::vector<std::shared_ptr<SourceMaterial>> many;
    EntityStream stream;
    // Slots 2 to 241 hold 240 colours, so the material with i = 240 finds none left and gets 0.
    for (int i = 0; i < 241; i++) {
        many.push_back(MakeMaterial("m" + std::to_string(i)));
        stream.Edge(i + 1, {0, 0, 0}, {1, 0, double(i)}, QEntity::FL_EDGE_EXTRA,
                    {65536.0 * (i + 1)});
    }
    Update({{0, stream}}, {}, Visibility::Hidden, many);
    const auto& members = Definition(0)->FacesEdges();
    EXPECT_EQ(members[0]->IfEdge()->GetEdgeMaterialIndex(), 2);
    EXPECT_EQ(members[239]->IfEdge()->GetEdgeMaterialIndex(), 241);
    EXPECT_EQ(members[240]->IfEdge()->GetEdgeMaterialIndex(), 0);
    EXPECT_TRUE(geometry->overflow_edge_colors);

    // This one held slot 7 + 2 = 9, which the next new material takes over.
    many[7]->material_was_freed = true;
    auto fresh = MakeMaterial("fresh");
    Update({{0, EntityStream().Edge(1, {0, 0, 0}, {1, 0, 0}, QEntity::FL_EDGE_EXTRA, {65536})}}, {},
           Visibility::Hidden, {fresh});
    EXPECT_EQ(fresh->edge_color_index, 9);
}

TEST_F(UpdateTest, AFaceWithoutAllItsEdgesLeavesThemStanding)
{
    size_t warnings = 0;
    // The missing edge 36 comes last in one loop and first in the other. Edge 35 is sent after the
    // face that names it, so faces can't be judged until the record has been read.
    for (const std::vector<double>& loop : {std::vector<double>{34, 35, 36}, {36, 34, 35}}) {
        Update({{0, EntityStream()
                        .Edge(34, {0, 0, 0}, {1, 0, 0})
                        .Face(50, {0, 1, 0}, {loop})
                        .Edge(35, {1, 0, 0}, {1, 0, 1})}});
        EXPECT_THAT(Ids(Definition(0)->FacesEdges()), ElementsAre(34, 35));
        EXPECT_THAT(log.Warnings(), SizeIs(++warnings));
        EXPECT_EQ(log.Warnings().back(), "Bogus face, or missing edges of face");
    }
}

TEST_F(UpdateTest, WhatIsWrongInsideAnEntityCostsThatEntityOnly)
{
    const double nan = std::nan("");
    // Three points and one triangle, then the coordinates, then the corners. Corners count from 1,
    // so 0 lies before the first point and the 4 in the other list lies behind the third.
    const std::vector<double> corner_0{3, 1, 0, 0, 0, 1, 0, 0, 1, 1, 0, 0, 2, 3};
    const std::vector<double> corner_4{3, 1, 0, 0, 0, 1, 0, 0, 1, 1, 0, 1, 2, 4};
    // The polygon takes ids 1 to 4 and is the one member that must remain. Face 77 uses its three
    // edges again, so only the mesh can be at fault.
    auto with_mesh = [](std::vector<double> mesh) {
        return EntityStream()
            .Polygon({{0, 0, 0}, {1, 0, 0}, {1, 0, 1}}, {0, 1, 0}, 1)
            .Face(77, {0, 1, 0}, {{1, 2, 3}}, -1, -1, std::move(mesh));
    };
    // Beside each bad entity stands a good one. 1e39 is a valid double but exceeds the largest
    // float, about 3.4e38, and 0xD800 is half of a surrogate pair.
    const std::vector<std::pair<const char*, EntityStream>> cases{
        {"edge", EntityStream().Square().Edge(77, {nan, 0, 0}, {1, 0, 0})},
        {"edge beyond single precision", EntityStream().Square().Edge(77, {1e39, 0, 0}, {1, 0, 0})},
        {"polyline", EntityStream().Square().Polyline(77, 2, {{nan, 0, 0}, {1, 0, 0}})},
        {"normal", EntityStream().Square().Face(77, {0, 0, 0}, {{1, 2, 3, 4}})},
        {"mesh corner 0", with_mesh(corner_0)},
        {"mesh corner beyond", with_mesh(corner_4)},
        {"placement", EntityStream().Square().Group(77, 3, {nan, 0, 0})},
        {"no character", EntityStream().Square().Text(77, {0, 0, 0}, {65, 0xD800})},
    };
    size_t warnings = 0;
    for (auto& [what, stream] : cases) {
        Update({{0, stream}});
        EXPECT_THAT(Definition(0)->FacesEdges(), SizeIs(1)) << what;
        EXPECT_TRUE(Definition(0)->subgroups().empty()) << what;
        EXPECT_TRUE(Definition(0)->text_definitions.empty()) << what;
        EXPECT_THAT(log.Warnings(), SizeIs(++warnings)) << what;
    }
    EXPECT_THAT(log.Errors(), IsEmpty());
}

TEST_F(UpdateTest, LoopsKnowWhatTheirEdgesLookLike)
{
    // One normal for each end of the edge, with y and z exchanged in the result: (0, 0, 1) is read
    // as (0, 1, 0).
    const std::vector<double> up_then_side{0, 0, 1, 1, 0, 0}; // as the desktop turns its axes
    // The face runs along edge 2 backwards, so the normals of its ends must change places as well.
    Update({{0, EntityStream()
                    .Edge(1, {0, 0, 0}, {1, 0, 0}, QEntity::FL_EDGE_HIDDEN)
                    .Edge(2, {1, 0, 1}, {1, 0, 0}, QEntity::FL_EDGE_SMOOTH, up_then_side)
                    .Edge(3, {1, 0, 1}, {0, 0, 0}, QEntity::FL_EDGE_SOFT | QEntity::FL_EDGE_EXTRA,
                          {QEntity::FLX_EDGE_CURVE + 2.0})
                    .Face(5, {0, 1, 0}, {{1, -2, 3}})}});
    const auto& loop = TheFace()->fdef->loop;
    using Loop = FaceDefinition::Loop;
    EXPECT_THAT(loop.Vertices(),
                ElementsAre(Vector3d(0, 0, 0), Vector3d(1, 0, 0), Vector3d(1, 0, 1)));
    // The colour slot sits above the low eight bits: 243 << 8.
    EXPECT_THAT(loop.EdgeFlagsCopy(),
                ElementsAre(Loop::EDGE_NOT_DRAWN | Loop::EDGE_NO_PROFILE, Loop::EDGE_SMOOTH,
                            Loop::EDGE_NOT_DRAWN | Loop::EDGE_CURVE | 243 << 8));
    EXPECT_FALSE(loop.CustomNormal(0));
    // Corner 1 is where edge 2 ends, so it gets that edge's second normal.
    EXPECT_EQ(loop.CustomNormal(1), engine::Vector3(1, 0, 0));
    EXPECT_EQ(loop.CustomNormal(2), engine::Vector3(0, 1, 0));
}

TEST_F(UpdateTest, GroupsMoveAsTheirAnimationSays)
{
    struct Case {
        std::vector<double> rest;
        double maximum;
        float speed;
        std::vector<float> sequence;
        int layer;
    };
    // The first number selects the variable: 0 scales the maximum of 100 by 0.0254 to 2.54, while
    // 3 leaves it as it is. Behind the speed and two more numbers comes a counted sequence and
    // then the layer. Three values are taken as a sequence; two are not, but must still be stepped
    // over to find layer 6.
    const std::vector<Case> cases{
        {{0, 0, 10, 100}, 2.54, 0, {}, -1},
        {{3, 0, 10, 100, 2, 0.1, 0.2}, 100, 2, {}, -1}, // this length hides the layer
        {{3, 0, 10, 100, 2, 0.1, 0.2, 3, 10, 50, 100, 6}, 100, 2, {10, 50, 100}, 6},
        {{3, 0, 10, 100, 2, 0.1, 0.2, 2, 10, 50, 6}, 100, 2, {}, 6}};
    const int flags = QEntity::FL_GROUP_ANIMATION | QEntity::FL_GROUP_LAYER;
    for (auto& c : cases) {
        Update({{0, EntityStream().Group(7, 3, Vector3d(), flags, c.rest)}});
        const auto gdef = Definition(0)->Subgroup(7);
        ASSERT_TRUE(gdef && gdef->animation);
        EXPECT_NEAR(gdef->animation->maximum, c.maximum, 1e-9);
        EXPECT_EQ(gdef->animation->speed, c.speed);
        EXPECT_EQ(gdef->animation->sequence, c.sequence);
        EXPECT_EQ(gdef->group_layer, c.layer);
    }
    // The group itself stays, without movement and with one warning.
    Update({{0, EntityStream().Group(7, 3, Vector3d(), flags, {9, 0, 10, 100})}});
    EXPECT_FALSE(Definition(0)->Subgroup(7)->animation) << "nobody knows this variable";
    EXPECT_THAT(log.Warnings(), SizeIs(1));
}

TEST_F(UpdateTest, ToolsAskAboutTheOpenedGroupOnly)
{
    // Before anything was sent there is nothing to enclose, and the answer is zero rather than an
    // empty box.
    EXPECT_EQ(geometry->WaitBVHAccess()->GetBoundsOrZero().extents.x, 0);
    // Group 8 lies inside group 7, and both are opened, so only definition 4 with face 25 is
    // current.
    Update({{0, EntityStream().Square(1, 1).Group(7, 3)},
            {3, EntityStream().Square(2, 11).Group(8, 4)},
            {4, EntityStream().Square(4, 21)}},
           {7, 8}, Visibility::Alternate);
    {
        auto access = geometry->WaitBVHAccess();
        EXPECT_THAT(Ids(access->AllCurrentFacesAndEdgesNear({{0, 0, 0}, {99, 0, 0}})),
                    ElementsAre(25));
        EXPECT_THAT(access->AllCurrentFacesAndEdgesNear({}), IsEmpty());
        // This edge exists, but in definition 3, outside the opened group.
        SymEdge outside{{0, 0, 0}, {2, 0, 0}};
        EXPECT_FALSE(access->TryFindExactEdge(outside));
        ExpectNear(access->GetBoundsOrZero().extents, {2, 0, 2});
        auto& content = access->read_access;
        // 5 and 21 don't count: face 5 is in the top level, and 21 is an edge that belongs to face
        // 25.
        EXPECT_THAT(content.FindCurrentFacesWithIds({5, 21, 25}), SizeIs(1));
        EXPECT_TRUE(content.CurrentPathContainsCDefId(3));
        EXPECT_FALSE(content.CurrentPathContainsCDefId(5));
        // Definition 3 includes definition 4 inside it, so it reaches from 0 to 4. The middle at 2
        // moves by 9 to 11.
        ExpectNear(content
                       .GetLocalBoundsTransformed(
                           *content.TryGetCDefFromId(3),
                           engine::Matrix4x4(Matrix4x4d::GetTranslationMatrix({9, 0, 0})))
                       .center,
                   {11, 0, 2});
    }
    EXPECT_TRUE(geometry->CurrentGroupIsMoreThanOneLevelDeep());

    thread->RClearGeometry();
    Settle();
    EXPECT_TRUE(geometry->CurrentGroupIsTopLevel());
    // The top level itself survives clearing.
    EXPECT_EQ(geometry->WaitReadAccess()->CountTotalCDefs(), 1);
}

TEST_F(UpdateTest, TextsKeepTheirCharacters)
{
    // Characters of one, two, three and four bytes in UTF-8; the last lies beyond what 16 bits can
    // hold.
    Update({{0, EntityStream().Text(3, {1, 2, 3}, {0x41, 0xE9, 0x20AC, 0x1F600},
                                    QEntity::FL_TEXT_DISPLAY_LEADER |
                                        QEntity::FL_TEXT_DISPLAY_ARROW_END)}});
    auto text = Definition(0)->text_definitions.at(0);
    EXPECT_EQ(text->text, "A\u00E9\u20AC\U0001F600");
    EXPECT_EQ(text->style, TextDefinition::Style::Arrow);
    EXPECT_NEAR(text->v1.y, 2, 1e-12);
    EXPECT_TRUE(geometry->any_text_note);
}

TEST_F(UpdateTest, AChangeKeepsWhatItDoesntTouch)
{
    // The square takes ids 1 to 5, the triangle edges 11 to 13 and face 14.
    Update(
        {{0, EntityStream().Square().Polygon({{5, 0, 0}, {6, 0, 0}, {6, 0, 1}}, {0, 1, 0}, 11)}});
    ASSERT_THAT(Ids(Definition(0)->FacesEdges()), ElementsAre(5, 14));
    const auto kept = geometry->topggeom->RenderedGeometries()->at(1);
    const int name = kept->drawn_name.number;

    Change(0, EntityStream().Removing({5}).Edge(20, {0, 0, 0}, {0, 3, 0}));
    EXPECT_THAT(Ids(Definition(0)->FacesEdges()), ElementsAre(14, 20));
    // The same object has moved from place 1 to place 0 in the list, because the square before it
    // is gone.
    EXPECT_EQ(geometry->topggeom->RenderedGeometries()->at(0), kept);
    EXPECT_EQ(kept->drawn_name.number, name) << "the renderer isn't told about it again";
    EXPECT_THAT(Leaves(), SizeIs(2));
    EXPECT_THAT(feed->pieces, SizeIs(2));

    Change(3, EntityStream().Removing({}).Square());
    EXPECT_THAT(Ids(Definition(3)->FacesEdges()), ElementsAre(5)) << "starts from nothing";
}

TEST_F(UpdateTest, OnlyThePlacesOfAChangedDefinitionAreRebuilt)
{
    const auto top = EntityStream().Group(7, 3).Group(8, 3, {2, 0, 0}).Group(9, 4);
    Update({{0, top}, {3, EntityStream().Square()}, {4, EntityStream().Square()}});
    // The list is held so that its pointer can be compared later: an equal pointer means the group
    // wasn't rebuilt.
    const auto other = Placed(4)->RenderedGeometries();
    const auto groups = Definition(3)->rendered_groups.All();
    ASSERT_THAT(groups, SizeIs(2));

    Update({{3, EntityStream().Square(2)}});
    EXPECT_EQ(Placed(4)->RenderedGeometries(), other);
    // The placed groups stay the same objects; only the leaves inside them are replaced.
    EXPECT_THAT(Definition(3)->rendered_groups.All(), testing::UnorderedElementsAreArray(groups));
    EXPECT_THAT(Leaves(), SizeIs(3));

    // The same entries again: nothing moves. One with another place: that one alone is new.
    Update({{0, EntityStream().Group(7, 3).Group(8, 3, {4, 0, 0}).Group(9, 4)}});
    EXPECT_EQ(Placed(4)->RenderedGeometries(), other);
    EXPECT_EQ(geometry->topggeom->children.size(), 3u);
    EXPECT_THAT(Definition(3)->rendered_groups.All(), testing::Contains(groups[0]));
    // Group 8 moved from x = 2 to x = 4, so its old placed group is dropped.
    EXPECT_THAT(Definition(3)->rendered_groups.All(), testing::Not(testing::Contains(groups[1])));
}

TEST_F(UpdateTest, WhatIsAnnouncedButNotSentStaysAndLaterUpdatesReachWhatLiesInside)
{
    Update({{0, EntityStream().Group(7, 3)},
            {3, EntityStream().Square().Group(8, 4)},
            {4, EntityStream().Square()}});
    // 3 is announced and never comes; 4 inside it does.
    thread->RStartUpdate(std::vector<int>{3, 4});
    Send(4, EntityStream().Square(2));
    thread->RFlush(false);
    Settle();
    ASSERT_THAT(Leaves(), SizeIs(2));
    // The kept square has side 1 and the new one inside it side 2, so half the width is 1.
    EXPECT_EQ(BoundsOf(0).extents.x, 1);
    ExpectBox(Placed(4)->RenderedGeometries()->at(0)->bbox(), {0, 0, 0}, {2, 0, 2});

    // Definition 4 is reached through 3, which means that the placed group inside 3 is still
    // linked after the incomplete update.
    Update({{4, EntityStream().Square(3)}});
    ExpectBox(Placed(4)->RenderedGeometries()->at(0)->bbox(), {0, 0, 0}, {3, 0, 3});
    EXPECT_THAT(Definition(3)->rendered_groups.All(), SizeIs(1));
}

TEST_F(UpdateTest, ADefinitionInsideItselfIsLeftOut)
{
    // The inner place of 5 is dropped with a warning, so one square remains and computing the
    // bounds comes to an end.
    Update({{0, EntityStream().Group(7, 5)}, {5, EntityStream().Square().Group(9, 5)}});
    EXPECT_THAT(Leaves(), SizeIs(1));
    EXPECT_THAT(log.Warnings(), SizeIs(1));
    const auto bounds = BoundsOf(0);
    ExpectNear(bounds.center, {0.5f, 0, 0.5f});
    ExpectNear(bounds.extents, {0.5f, 0, 0.5f});

    // A ring that an update opens again before its end does no harm.
    Update({{5, EntityStream().Group(9, 6)}, {6, EntityStream().Group(10, 5).Square()}});
    Update({{6, EntityStream().Square()}});
    EXPECT_THAT(Leaves(), SizeIs(1));
}

TEST_F(UpdateTest, BoundsAskedForDuringAnUpdateAreNotKept)
{
    Update({{0, EntityStream().Group(7, 3)}, {3, EntityStream().Square()}});
    // The cycle is open but the new record hasn't come, so the bounds below are still those of the
    // old square, half of side 1.
    thread->RStartUpdate(std::vector<int>{3});
    Settle();
    EXPECT_EQ(BoundsOf(0).extents.x, 0.5f);
    EXPECT_EQ(BoundsOf(3).extents.x, 0.5f);
    // Definition 0 isn't sent again, but what was computed for it depends on 3 and has to be
    // dropped too.
    for (int id : {0, 3})
        Definition(id)->KeepInfoStatistics({0, 1});
    Send(3, EntityStream().Square(2));
    thread->RFlush(false);
    Settle();
    for (int id : {0, 3}) {
        EXPECT_FALSE(Definition(id)->InfoStatistics());
        ExpectNear(BoundsOf(id).center, {1, 0, 1});
        ExpectNear(BoundsOf(id).extents, {1, 0, 1});
    }
    // A definition the model doesn't know gets zero bounds, and these aren't stored in it.
    auto unknown = std::make_shared<ComponentDefinition>();
    EXPECT_EQ(geometry->WaitReadAccess()->ComputeBounds(*unknown).extents.x, 0);
    EXPECT_FALSE(unknown->GlobalBounds());
}

TEST_F(UpdateTest, APictureSentAgainAtTheSamePlaceShowsTheNewOne)
{
    // The pictures differ only in size, so the box tells which one is shown. Id and position are
    // the same, so an entry can't be judged unchanged by those alone.
    const std::vector materials{MakeMaterial("a", 2, 1), MakeMaterial("b", 3, 1)};
    Update({{0, EntityStream().Image(7, 0)}}, {}, Visibility::Hidden, materials);
    ExpectBox(TheFace()->bbox(), {0, 0, 0}, {2, 0, 1});
    Update({{0, EntityStream().Image(7, 1)}}, {}, Visibility::Hidden, materials);
    ExpectBox(TheFace()->bbox(), {0, 0, 0}, {3, 0, 1});
    EXPECT_EQ(TheFace()->fdef->mat1, materials[1]);
    EXPECT_EQ(TheFace()->fdef->uv1, TheFace()->fdef->uv2);

    // Inside a group, again and again: no mark is left that would stop a later one.
    Update({{0, EntityStream().Group(8, 3)}, {3, EntityStream().Image(7, 0)}}, {},
           Visibility::Hidden, materials);
    // Material 0 is 2 wide and material 1 is 3 wide, hence material + 2. A mark left over from one
    // round would make the next one show the old width.
    for (int material : {1, 0, 1}) {
        Update({{3, EntityStream().Image(7, material)}}, {}, Visibility::Hidden, materials);
        ExpectBox(TheFace()->bbox(), {0, 0, 0}, {material + 2.0f, 0, 1});
        EXPECT_FALSE(Placed(3)->Has(GroupGeometry::F_NEEDS_UPDATE));
        EXPECT_FALSE(geometry->topggeom->Has(GroupGeometry::F_NEEDS_UPDATE));
    }
}

TEST_F(UpdateTest, WhatLiesOutsideTheOpenedGroupIsHiddenOrPale)
{
    const Content content{{0, EntityStream().Group(7, 3).Group(8, 3)},
                          {3, EntityStream().Square()}};
    // Definition 3 is placed twice, but outside the opened group 7 nothing is shown by default.
    Update(content, {7});
    ASSERT_THAT(Leaves(), SizeIs(1));
    EXPECT_EQ(TheFace()->group_geom->gdef->group_id, 7);
    EXPECT_TRUE(TheFace()->group_geom->is_active_self());
    EXPECT_FALSE(geometry->CurrentGroupIsTopLevel());

    Update({}, {7}, Visibility::Alternate);
    EXPECT_THAT(Leaves(), SizeIs(2));
    Update({}, {});
    EXPECT_TRUE(geometry->CurrentGroupIsTopLevel());
    EXPECT_THAT(Leaves(), SizeIs(2));
    // The bad id has to be refused before the cycle starts, or the next start would meet one that
    // was never finished.
    EXPECT_THROW(thread->RStartUpdate(std::nullopt, std::vector<double>{std::nan("")}),
                 engine::BadRecord);
    thread->RStartUpdate({});
    EXPECT_THAT(log.Warnings(), IsEmpty()) << "the refused one opened no cycle";
}

TEST_F(UpdateTest, TheDesktopMayGoStraightIntoAnotherBranch)
{
    Update({{0, EntityStream().Group(7, 3).Group(8, 4)},
            {3, EntityStream().Group(9, 5)},
            {4, EntityStream().Square()},
            {5, EntityStream().Square()}},
           {7, 9});
    EXPECT_EQ(TheFace()->group_geom->gdef->group_id, 9);
    // Leaves two levels and enters another branch in a single step, without a stop at the top.
    Update({}, {8});
    EXPECT_EQ(TheFace()->group_geom->gdef->group_id, 8);
}

TEST_F(UpdateTest, LayersHideGroups)
{
    // Until the visibilities are set, both groups are shown. The list is indexed by layer, so only
    // group 7 on layer 1 comes and goes.
    Update({{0, EntityStream()
                    .Group(7, 3, Vector3d(), QEntity::FL_GROUP_LAYER, {1})
                    .Group(8, 3, Vector3d(), QEntity::FL_GROUP_LAYER, {0})},
            {3, EntityStream().Square()}});
    ASSERT_THAT(Leaves(), SizeIs(2));
    for (bool visible : {false, true}) {
        thread->RSetLayersForCloud({true, visible});
        // An update without records is enough to apply the new visibilities.
        Update({});
        EXPECT_THAT(Leaves(), SizeIs(visible ? 2 : 1));
    }
}

TEST_F(UpdateTest, SkippedContentIsAFrame)
{
    thread->RStartUpdate(std::vector<int>{0});
    Send(0, EntityStream().Square(), ComponentDefinition::CF_SKIPPED_CONTENT,
         {{0, 0, 0}, {1, 2, 3}});
    thread->RFlush(false);
    Settle();
    // The square isn't shown; the twelve edges of the given box stand for it, and half its size of
    // 1, 2, 3 gives the extents.
    ASSERT_THAT(Leaves(), SizeIs(12));
    ExpectNear(BoundsOf(0).extents, {0.5f, 1, 1.5f});
    EXPECT_EQ(Definition(0)->FacesEdges()[0]->IfEdge()->GetEdgeMaterialIndex(), 242);
}

TEST_F(UpdateTest, DefaultTexturePositionsAreAskedForOnceTheGroupOpens)
{
    std::vector<int> asked;
    thread->refresh_cdef = [&](auto& cdef) { asked.push_back(*cdef->cdef_id); };
    feed->wants_default_texture_pos = true;
    // The faces of definition 3 are outside the opened group 8, so their request is only
    // remembered. Opening group 7 makes it due, and definition 4 must not be asked about.
    Update({{0, EntityStream().Group(7, 3).Group(8, 4)},
            {3, EntityStream().Square()},
            {4, EntityStream().Square()}},
           {8}, Visibility::Alternate);
    EXPECT_THAT(asked, IsEmpty());
    Update({}, {7}, Visibility::Alternate);
    EXPECT_THAT(asked, ElementsAre(3));
}

TEST_F(UpdateTest, TenThousandGroupsInsideEachOther)
{
    Content content;
    // Each definition holds only the next one, moved by 0.001. The moves add up to 10, so the
    // square reaches from 10 to 11 with its middle at 10.5.
    for (int i = 0; i < 10'000; i++)
        content.push_back({i, EntityStream().Group(i + 1, i + 1, {0.001, 0, 0})});
    content.push_back({10'000, EntityStream().Square()});
    Update(content);
    ASSERT_THAT(Leaves(), SizeIs(1));
    EXPECT_NEAR(TheFace()->bbox().min.x, 10, 1e-3);
    EXPECT_NEAR(BoundsOf(0).center.x, 10.5, 1e-2);
    // Emptying the top level has to take down the whole chain below it.
    Update({{0, EntityStream()}});
    EXPECT_THAT(Leaves(), IsEmpty());
}

TEST_F(UpdateTest, NothingOutlivesItsModel)
{
    std::vector<std::weak_ptr<void>> gone;
    for (int i = 0; i < 100; i++) {
        // 5 and 6 contain each other, so owning pointers in both directions would keep them alive
        // for good.
        Update({{0, EntityStream().Group(7, 5).Square()},
                {5, EntityStream().Square().Group(9, 6)},
                {6, EntityStream().Group(10, 5)}});
        gone.push_back(Definition(0));
        gone.push_back(Definition(5));
        gone.push_back(Definition(6));
        gone.push_back(Placed(5));
        gone.push_back(geometry->topggeom);
        for (auto& leaf : Leaves())
            gone.push_back(leaf);
        gone.push_back(feed);
        NewModel();
    }
    // Eight for each round: three definitions, one placed group, the top group, two leaves and the
    // feed.
    EXPECT_THAT(gone, SizeIs(800));
    // The last model was replaced too, so nothing may be left of any round.
    EXPECT_TRUE(std::all_of(gone.begin(), gone.end(), [](auto& one) { return one.expired(); }));
}
