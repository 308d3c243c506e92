// Groups, components, axes and labels.

#include "geometry/SourceMaterial.h"
#include "link/EditRecords.h"
#include "render/TextureProjection.h"
#include "standalone/C_Notes.h"
#include "standalone/ModelDump.h"
#include "standalone/ModellingTest.h"

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

class Groups : public ModellingTest {
protected:
    // The square x 2 to 3, z 5 to 6, with a texture, in a group of its own.
    void MakeSquareGroup()
    {
        Run({Face({{2, 0, 5}, {3, 0, 5}, {3, 0, 6}, {2, 0, 6}})});
        auto brick = std::make_shared<SourceMaterial>();
        brick->name = "brick";
        brick->has_texture = true;
        brick->width_inches = brick->height_inches = 7;
        model.materials.push_back(brick);
        auto paint = NewRecord<KPaint>();
        paint->matname = "brick";
        Run({Pick(Faces().at(0)), paint});
        before = Picture(*Faces().at(0), {0, 0, 0});
        Run({Pick(Faces().at(0)), Simple("edit_make_group")});
    }
    // The texture's coordinates at two places of the model; `offset`: where the face's frame is.
    static std::vector<double> Picture(const FaceDefinition& face, const Vector3d& offset)
    {
        std::vector<double> at;
        for (const Vector3d& point : {Vector3d{2.25, 0, 5.5}, Vector3d{3, 0, 6}}) {
            const engine::Vector3 p(point - offset);
            const auto& uv = *face.uv1;
            const engine::Vector3 coordinates = uv[0] + p.x * uv[1] + p.y * uv[2] + p.z * uv[3];
            at.push_back(coordinates.x);
            at.push_back(coordinates.y);
        }
        return at;
    }
    // A door: it moves when it is clicked.
    void MakeDoor()
    {
        MakeSquareGroup();
        model.Edit([&](ContentEdit& cedit) {
            const GroupRef door = ContentEdit::Replacement(*Group());
            auto animation = std::make_shared<GroupDefinition::Animation>();
            animation->maximum = 1;
            door->animation = animation;
            cedit.RemoveGroupDefinition(Group());
            cedit.AddGroupDefinition(door);
        });
    }
    std::vector<double> before;
};

} // namespace

TEST_F(Groups, HoldWhatWasSelectedAndLookTheSame)
{
    MakeSquareGroup();
    EXPECT_THAT(Faces(), IsEmpty());
    EXPECT_EQ(Group()->cdef->cdef_name, "Group#1");
    EXPECT_TRUE(Matrix4x4d::AlmostEqual(Group()->original_matrix,
                                        Matrix4x4d::GetTranslationMatrix({2, 0, 5}), 1e-12));
    EXPECT_THAT(model.selected.groups, ElementsAre(Group()));
    ASSERT_THAT(Group()->cdef->FacesEdges(), SizeIs(1));
    const auto inside = AsKind<FaceDefinition>(Group()->cdef->FacesEdges()[0]);
    for (auto& corner : inside->loop) {
        EXPECT_NEAR(corner.x * (1 - corner.x), 0, 1e-12);
        EXPECT_NEAR(corner.z * (1 - corner.z), 0, 1e-12);
    }
    EXPECT_THAT(Picture(*inside, {2, 0, 5}), Nearly(before));

    auto explode = NewRecord<KExplode>();
    explode->id = Group()->group_id;
    Run({explode});
    EXPECT_THAT(model.Opened()->subgroups(), SizeIs(0));
    EXPECT_THAT(Areas(), Nearly({1}));
    EXPECT_THAT(Picture(*Faces().at(0), {}), Nearly(before));
}

TEST_F(Groups, KeepTheirBricksWhereTheyAreWhenAFaceIsMovedInside)
{
    MakeSquareGroup();
    Run({PickGroup(Group()->group_id), Move({1, 0, 0})});
    model.Open(Group()->group_id);
    Run({Pick(Faces().at(0)), Move({0.25, 0, 0.1})});
    EXPECT_THAT(Picture(*Faces().at(0), {-1, 0, 0}), Nearly(before));
}

TEST_F(Groups, HoldOtherGroupsAlone)
{
    MakeSquareGroup();
    Run({PickGroup(Group()->group_id), Simple("edit_make_component")});
    EXPECT_EQ(Group()->cdef->cdef_name, "Component#1");
    EXPECT_TRUE(Matrix4x4d::AlmostEqual(Group()->original_matrix,
                                        Matrix4x4d::GetTranslationMatrix({2, 0, 5}), 1e-12));
}

// As the tool sends them that copies along a path: each way leads from the original.
TEST_F(Groups, AreCopiedSeveralTimesFromOnePlace)
{
    MakeSquareGroup();
    const Record again = Simple("edit_pick_last_copied_entities");
    Run({PickGroup(Group()->group_id), Move({1, 0, 0}, 1), again, Move({2, 0, 0}, 1), again,
         Move({0, 0, 1})});
    std::vector<std::pair<double, double>> places;
    for (auto& [id, gdef] : model.Opened()->subgroups()) {
        const Vector3d at = gdef->original_matrix.MultiplyPoint({});
        places.emplace_back(std::round(at.x), std::round(at.z));
    }
    EXPECT_THAT(places,
                testing::UnorderedElementsAre(std::pair{3, 5}, std::pair{4, 5}, std::pair{2, 6}));
}

TEST_F(Groups, StayWhatTheyAreWhateverHappensToThem)
{
    MakeDoor();
    auto paint = NewRecord<KPaint>();
    paint->matname = "brick";
    auto rename = NewRecord<KRenameComponent>();
    rename->name = "Component#1";
    rename->new_name = "Door";
    auto pick = [&] { return PickGroup(Group()->group_id); };
    for (const RecordList& records : std::vector<RecordList>{
             {Move({1, 0, 0})},
             {Simple("edit_lock_group")},
             {paint},
             {Simple("edit_turn_group_into_component")},
             {rename},
         }) {
        RecordList picked{pick()};
        picked.insert(picked.end(), records.begin(), records.end());
        Run(picked);
        ASSERT_TRUE(Group()->animation);
    }
    EXPECT_TRUE(Group()->locked);
    EXPECT_EQ(Group()->cdef->cdef_name, "Door");
    EXPECT_EQ(Group()->material->name, "brick");

    Run({pick(), Simple("edit_make_group")});
    EXPECT_TRUE(Group()->cdef->subgroups().begin()->second->animation);

    auto explode = NewRecord<KExplode>();
    explode->id = Group()->group_id;
    Run({explode});
    EXPECT_TRUE(Group()->animation);
}

TEST_F(Groups, LeaveTheirPaintOnWhatHasNoneWhenTheyAreExploded)
{
    auto red = std::make_shared<SourceMaterial>();
    red->name = "red";
    model.materials.push_back(red);
    auto paint = NewRecord<KPaint>();
    paint->matname = "red";
    auto explode = NewRecord<KExplode>();
    Run({Face({{0, 0, 0}, {1, 0, 0}, {1, 0, 1}, {0, 0, 1}})});
    Run({Pick(Faces().at(0)), Simple("edit_make_group")});
    Run({PickGroup(Group()->group_id), Simple("edit_make_group")});
    Run({PickGroup(Group()->group_id), paint});
    explode->id = Group()->group_id;
    Run({explode});
    EXPECT_EQ(Group()->material, red);
    explode->id = Group()->group_id;
    Run({explode});
    EXPECT_EQ(Faces().at(0)->mat1, red);
    EXPECT_EQ(Faces().at(0)->mat2, red);
}

TEST_F(Groups, LeaveTheirPictureWhereItLiesWhenTheyAreExploded)
{
    auto brick = std::make_shared<SourceMaterial>();
    brick->name = "brick";
    brick->has_texture = true;
    model.materials.push_back(brick);
    auto paint = NewRecord<KPaint>();
    paint->matname = "brick";
    auto explode = NewRecord<KExplode>();
    Run({Face({{2, 0, 5}, {3, 0, 5}, {3, 0, 6}, {2, 0, 6}})});
    Run({Pick(Faces().at(0)), Simple("edit_make_group")});
    Run({PickGroup(Group()->group_id), paint});
    explode->id = Group()->group_id;
    Run({explode});
    const FaceRef in_group = ContentEdit::Duplicate(*Faces().at(0));
    in_group->uv1 = DefaultPosition(engine::Vector3(in_group->plane.normal));
    EXPECT_THAT(Picture(*Faces().at(0), {}), Nearly(Picture(*in_group, {2, 0, 5})));
}

TEST_F(Groups, GoWithTheirComponent)
{
    MakeSquareGroup();
    Run({PickGroup(Group()->group_id), Simple("edit_turn_group_into_component")});
    Run({PickGroup(Group()->group_id), Move({2, 0, 0}, 2)});
    EXPECT_THAT(model.Opened()->subgroups(), SizeIs(3));
    auto erase = NewRecord<KDeleteComponent>();
    erase->name = "Component#1";
    Run({erase});
    EXPECT_THAT(model.Opened()->subgroups(), SizeIs(0));
    EXPECT_THAT(model.Definitions(), SizeIs(1));
}

// The group that is open closes, or another one opens in its place. Undo finds each where it was.
TEST_F(Groups, GoWithTheirComponentAlsoWhileOneIsOpen)
{
    MakeSquareGroup();
    auto pick = [&] { return PickGroup(model.Opened()->subgroups().begin()->first); };
    Run({pick(), Simple("edit_turn_group_into_component")});
    Run({pick(), Simple("edit_make_component")}); // Component#2 around Component#1
    Run({pick(), Move({1, 2, 3}, 2)});
    auto rename = NewRecord<KRenameComponent>();
    rename->name = "Component#2";
    rename->new_name = "Door";
    auto remove = NewRecord<KDeleteComponent>();
    remove->name = "Door";
    for (const Record& record : {Record(rename), Record(remove)}) {
        model.Open(model.Opened()->subgroups().begin()->first);
        auto axes = NewRecord<KMoveAxes>(); // then no placement is as it was drawn
        axes->org = {3, 0, 0};
        axes->x = {0, 1, 0};
        axes->y = {-1, 0, 0};
        axes->z = {0, 0, 1};
        Run({axes});
        model.Open(model.Opened()->subgroups().begin()->first);
        Run({record});
        model.Close(2);
    }
}

// A window in a wall that stands twice. One is open, and something is selected in it.
TEST_F(Groups, LoseTheirComponentAlsoWhereOneOfThemIsOpen)
{
    MakeSquareGroup();
    auto pick = [&] { return PickGroup(model.Opened()->subgroups().begin()->first); };
    Run({pick(), Simple("edit_turn_group_into_component")});
    Run({pick(), Simple("edit_make_group")});
    Run({pick(), Move({4, 0, 0}, 1)});
    const CDefRef wall = model.Opened()->subgroups().begin()->second->cdef;
    auto rename = NewRecord<KRenameComponent>();
    rename->name = "Component#1";
    rename->new_name = "Window";
    auto remove = NewRecord<KDeleteComponent>();
    remove->name = "Window";

    model.Open(model.Opened()->subgroups().begin()->first);
    Run({pick(), Simple("edit_save_old_selection"), rename});
    EXPECT_EQ(wall->subgroups().begin()->second->cdef->cdef_name, "Window");
    Run({pick(), Simple("edit_save_old_selection"), remove});
    EXPECT_THAT(wall->subgroups(), SizeIs(0));
    model.Close();
    for (auto& [id, gdef] : model.Opened()->subgroups())
        EXPECT_EQ(gdef->cdef, wall);
}

// While a component is only in the history, the group in it that was open closes.
TEST_F(Groups, StandWhereTheyStoodWhenTheirComponentComesBack)
{
    MakeSquareGroup();
    Run({PickGroup(Group()->group_id), Move({4, 0, 0}, 1)});
    RecordList both;
    for (auto& [id, gdef] : model.Opened()->subgroups())
        both.push_back(PickGroup(id));
    both.push_back(Simple("edit_make_component"));
    Run(both);
    Run({PickGroup(Group()->group_id), Move({0, 0, 9}, 1)});

    model.Open(model.Opened()->subgroups().begin()->first);
    model.Open(model.Opened()->subgroups().begin()->first);
    const std::string drawn = ModelDump(model);
    auto rename = NewRecord<KRenameComponent>();
    rename->name = "Component#1";
    rename->new_name = "Door";
    model.Run({rename});
    model.Run({Line({2, 1, 5}, {3, 1, 5})});
    model.Undo(2);
    EXPECT_EQ(ModelDump(model), drawn);
}

TEST_F(Groups, AreFoundByTheirNameAlone)
{
    MakeSquareGroup();
    const std::string dump = ModelDump(model);
    for (const char* name : {"", "Sofa"}) {
        auto erase = NewRecord<KDeleteComponent>();
        erase->name = name;
        Run({erase});
    }
    EXPECT_EQ(ModelDump(model), dump);
}

// ── Axes ──

TEST_F(ModellingTest, AxesFollowTheirDirectionsAlone)
{
    constexpr double L = KApplyGeometry::RSCALE;
    auto record = NewRecord<KMoveAxes>();
    record->org = {L, 0, 0};
    record->x = {0, 2 * L, 0};
    record->y = {-L, 0, 0};
    record->z = {0, 0, L};
    Run({record});
    Matrix4x4d expected;
    expected.m02 = -1;
    expected.m03 = expected.m11 = expected.m20 = expected.m33 = 1;
    EXPECT_TRUE(Matrix4x4d::AlmostEqual(model.axes, expected, 1e-12));

    auto reset = NewRecord<KMoveAxes>();
    reset->org = {0, 0, 0};
    reset->x = {L, 0, 0};
    reset->y = {0, L, 0};
    reset->z = {0, 0, L};
    Run({reset});
    EXPECT_TRUE(Matrix4x4d::AlmostEqual(model.axes, Matrix4x4d::identity, 1e-12));

    reset->x = {0, 0, 0};
    EXPECT_THROW(model.Run({reset}), BadInternalState);
}

// ── Labels ──

TEST_F(ModellingTest, LabelsAreAddedChangedAndDeleted)
{
    auto add = [&](const std::string& text) {
        auto record = NewRecord<KAddText>();
        record->arrowend = model.Point({1, 0, 0});
        record->textpivot = model.Point({1, 1, 0});
        record->text = text;
        return record;
    };
    Run({add("one"), add("two")});
    auto& texts = model.Opened()->text_definitions;
    ASSERT_THAT(texts, SizeIs(2));
    EXPECT_NE(texts[0]->entity_id, texts[1]->entity_id);
    EXPECT_EQ(texts[0]->style, TextDefinition::Style::Arrow);

    const int id = texts[0]->entity_id;
    for (auto [flags, style] : {std::pair{0x20, TextDefinition::Style::NoArrow},
                                {0x60, TextDefinition::Style::Arrow},
                                {0xE0, TextDefinition::Style::Dot},
                                {0x40, TextDefinition::Style::NoLeader},
                                {0, TextDefinition::Style::NoLeader}}) {
        auto change = NewRecord<KMoveText>();
        change->id = id;
        change->flags = flags;
        auto other_words = NewRecord<KMoveText>();
        other_words->id = id;
        other_words->settext = 1;
        other_words->text = "three";
        Run({change, other_words}); // both changes hold
        ASSERT_THAT(texts, SizeIs(2));
        EXPECT_EQ(texts.back()->style, style);
        EXPECT_EQ(texts.back()->text, "three");
    }
    auto erase = NewRecord<KMoveText>();
    erase->id = id;
    erase->erase = 1;
    Run({erase});
    ASSERT_THAT(texts, SizeIs(1));
    EXPECT_EQ(texts[0]->text, "two");
}

// ── Strokes ──

TEST_F(ModellingTest, StrokesAreOneStepAndAreSavedLayerByLayer)
{
    RecordList strokes;
    int key = 0;
    for (const char* layer : {"B", "A", "", "A"}) {
        auto stroke = NewRecord<KSetNote>();
        stroke->key = ++key;
        stroke->layer = layer;
        stroke->pts = {0, 0, 0, 1, 1, 1};
        strokes.push_back(stroke);
    }
    Run(strokes);
    auto saved = [&] {
        std::vector<std::pair<int, std::string>> result;
        for (auto& stroke : C_Notes::CopyAllNoteLinesForSave(&model.State()))
            result.emplace_back(stroke.key, stroke.newlayer);
        return result;
    };
    using Stroke = std::pair<int, std::string>;
    EXPECT_THAT(saved(), ElementsAre(Stroke{3, ""}, Stroke{2, "A"}, Stroke{4, ""}, Stroke{1, "B"}));

    Run({NewRecord<KSetNote>(2, 1, "A")});
    EXPECT_THAT(saved(), ElementsAre(Stroke{3, ""}, Stroke{4, "A"}, Stroke{1, "B"}));
    model.Undo(2);
    EXPECT_THAT(saved(), IsEmpty());
    EXPECT_THAT(C_Notes::CopyAllNoteLinesForSave(nullptr), IsEmpty());
}

// Tools send corners as the group itself sees them: round the other way, if it is mirrored.
TEST_F(Groups, ThatAreMirroredTakeFacesFromTheirOwnSide)
{
    const std::vector<Vector3d> corners{{0, 1, 0}, {1, 1, 0}, {1, 1, 1}, {0, 1, 1}};
    Run({Face(corners)});
    const Vector3d front = Faces().at(0)->plane.normal;
    Run({Pick(Faces().at(0)), Simple("edit_make_group")});
    auto mirror = NewRecord<KMove>();
    mirror->delta =
        model.Native().Matrix16a(Matrix4x4d::GetTranslationScalingMatrix({}, {-1, 1, 1}));
    Run({PickGroup(Group()->group_id), mirror});
    model.Open(Group()->group_id);
    Run({Face({{0, 2, 0}, {1, 2, 0}, {1, 2, 1}, {0, 2, 1}})});
    EXPECT_EQ(FaceAt({0.5, 2, 0.5})->plane.normal, -front);
}
