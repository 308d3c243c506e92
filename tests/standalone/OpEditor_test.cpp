// Whole edits on a local model: applied, undone and redone, in groups and out of them.

#include <random>

#include <gmock/gmock.h>

#include "geometry/EntityStream.h"
#include "geometry/GeomBkgndThread.h"
#include "link/EditRecords.h"
#include "standalone/C_Erase.h"
#include "standalone/C_Pencil.h"
#include "standalone/LocalModel.h"
#include "standalone/ModelDump.h"
#include "wire/KSimpleCommand.h"

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;
using Loop = FaceDefinition::Loop;

namespace {

FaceRef Square(double x, double z, double y = 0)
{
    return ContentEdit::TryCreateFaceDefinition(
        Loop(std::vector<Vector3d>{{x, y, z}, {x, y, z + 1}, {x + 1, y, z + 1}, {x + 1, y, z}}),
        {});
}

auto Add(const FaceEdgeRef& fedef)
{
    return [fedef](ContentEdit& cedit) { cedit.AddFaceEdgeDefinition(fedef); };
}

Matrix4x4d Turned(const Vector3d& at, double degrees)
{
    return Matrix4x4d::GetTranslationRotationMatrix(at,
                                                    Quaterniond::AngleAxis(degrees, Vector3d::up));
}

class OpEditorTest : public LocalModelTest {
protected:
    // Places a new plain group in the opened one, and returns its id.
    int AddGroup(const std::vector<Matrix4x4d>& placements, const std::vector<FaceEdgeRef>& content,
                 const std::vector<GroupRef>& inner = {})
    {
        std::vector<GroupRef> placed;
        model.Edit(
            [&](ContentEdit& cedit) {
                auto cdef = FaceEdgeCollection::MakeNewComponentDefinition(content, inner, false);
                cedit.RecordExtraTransaction(
                    std::make_shared<ReplaceComponentDefinitionTransaction>(nullptr, cdef), true);
                for (auto& matrix : placements) {
                    placed.push_back(ContentEdit::NewGroupDefinition(cdef));
                    placed.back()->original_matrix = matrix;
                    cedit.AddGroupDefinition(placed.back());
                }
            },
            "Group");
        return placed.at(0)->group_id;
    }
    std::vector<double> Faces() // how many each placement in the model shows
    {
        std::vector<double> counts;
        for (auto& child : model.geometry->topggeom->children)
            counts.push_back(double(child->gdef->cdef->FacesEdges().size()));
        return counts;
    }
    void Line(const Vector3d& from, const Vector3d& to)
    {
        model.Edit([&](ContentEdit& cedit) { C_Pencil::AddEdgeOnly(cedit, from, to, nullptr); },
                   "Line");
    }
};

} // namespace

// ── Undo and redo ──

TEST_F(OpEditorTest, UndoAndRedoLeadToTheSameModelsBitForBit)
{
    const std::string empty = ModelDump(model);
    model.Edit(Add(Square(0, 0)), "First");
    CHECK_MODEL(model);
    const std::string first = ModelDump(model);
    model.Edit(
        [](ContentEdit& cedit) {
            cedit.RemoveFaceEdgeDefinition(cedit.EnumFedefs<FaceDefinition>().Collect().at(0));
            cedit.AddFaceEdgeDefinition(Square(0.1, 0.3));
        },
        "Second");
    CHECK_MODEL(model);
    const std::string second = ModelDump(model);
    EXPECT_NE(first, second);
    EXPECT_THAT(model.UndoNames(), ElementsAre("First", "Second"));

    model.Undo();
    EXPECT_EQ(ModelDump(model), first);
    model.Undo(5);
    EXPECT_EQ(ModelDump(model), empty);
    CHECK_MODEL(model);
    EXPECT_THAT(model.RedoNames(), ElementsAre("Second", "First"));
    model.Redo(2);
    EXPECT_EQ(ModelDump(model), second);
    CHECK_MODEL(model);

    model.Undo();
    model.Edit(Add(Square(5, 5)), "Third");
    EXPECT_THAT(model.UndoNames(), ElementsAre("First", "Third"));
    EXPECT_THAT(model.RedoNames(), IsEmpty());
}

TEST_F(OpEditorTest, CountsAsSavedWheneverItIsInTheSavedState)
{
    auto saved = [&] { return model.saved_state_marker.load() == model.state_marker.load(); };
    model.Edit(Add(Square(0, 0)));
    model.saved_state_marker = model.state_marker.load();
    model.Edit(Add(Square(2, 0)));
    model.Edit(Add(Square(4, 0)));
    model.Undo();
    EXPECT_FALSE(saved());
    model.Undo();
    EXPECT_TRUE(saved());
    model.Undo();
    EXPECT_FALSE(saved());
    model.Redo();
    EXPECT_TRUE(saved());
    model.Redo();
    EXPECT_FALSE(saved());
}

TEST_F(OpEditorTest, ForgetsTheOldestStepBeyondAHundred)
{
    for (int i = 0; i < 102; i++)
        model.Edit(Add(Square(2 * i, 0)), std::to_string(i));
    EXPECT_THAT(model.UndoNames(), SizeIs(100));
    EXPECT_EQ(model.UndoNames()[0], "2");
    model.Undo(1000);
    EXPECT_THAT(model.Opened()->FacesEdges(), SizeIs(2));
}

// Each operation of the callback fails once: the edit then has never been.
TEST_F(OpEditorTest, TakesBackAnEditThatFailsHalfWay)
{
    const int group = AddGroup({Matrix4x4d::identity, Turned({3, 0, 0}, 30)}, {Square(0, 0)});
    model.Edit(Add(Square(9, 9)), "undone");
    model.Undo();
    model.Open(group);
    const std::string before = ModelDump(model);

    int failures = 0;
    for (int fail_at = 0;; fail_at++) {
        int calls = 0;
        model.before_each = [&](const char* operation) {
            if (calls++ == fail_at)
                throw std::runtime_error(operation);
        };
        bool failed = false;
        try {
            model.Edit([](ContentEdit& cedit) {
                cedit.AddFaceEdgeDefinition(Square(0, 0, 1));
                cedit.RecordExtraTransaction(
                    std::make_shared<ReplaceComponentDefinitionTransaction>(
                        nullptr, FaceEdgeCollection::MakeNewComponentDefinition({}, {}, false)),
                    false);
            });
        } catch (const std::runtime_error&) {
            failed = true;
        }
        model.before_each = {};
        if (!failed)
            break;
        failures++;
        ASSERT_EQ(ModelDump(model), before) << fail_at;
        ASSERT_THAT(model.UndoNames(), ElementsAre("Group"));
        ASSERT_THAT(model.RedoNames(), ElementsAre("undone"));
        CHECK_MODEL(model);
    }
    EXPECT_GT(failures, 8);
    EXPECT_THAT(model.UndoNames(), ElementsAre("Group", "edit"));
}

TEST_F(OpEditorTest, KeepsTheStepOfAnUndoThatFails)
{
    model.Edit(Add(Square(0, 0)), "First");
    const std::string before = ModelDump(model);
    for (int fail_at : {1, 2, 3}) {
        int calls = 0;
        model.before_each = [&](const char*) {
            if (calls++ == fail_at)
                throw std::runtime_error("fails once");
        };
        EXPECT_THROW(model.Undo(), std::runtime_error) << fail_at;
        model.before_each = {};
        EXPECT_EQ(ModelDump(model), before);
        EXPECT_THAT(model.UndoNames(), ElementsAre("First"));
        EXPECT_THAT(model.RedoNames(), IsEmpty());
    }
}

// ── Groups that are placed more than once ──

TEST_F(OpEditorTest, GivesTheOpenedGroupAPrivateCopyAlsoForAQuickSecondEdit)
{
    const int group = AddGroup({Matrix4x4d::identity, Turned({3, 0, 0}, 0)}, {Square(0, 0)});
    const std::string shared = ModelDump(model);
    model.Open(group);
    // Both lists are made before the first one runs, as in one frame.
    RecordList lists[2];
    for (int i = 0; i < 2; i++) {
        auto apply = NewRecord<KApplyGeometry>();
        apply->op_name = "Line";
        lists[i] = {ExecuteOp::EditingContext(model.geometry->current_ggeom()), apply};
    }
    for (int i = 0; i < 2; i++)
        model.OnThread([&] {
            OpEditor editor({lists[i][0]}, model, model.default_material);
            editor.PerformLoop();
            editor.CEdit().AddEdgeDefinition({0, double(i) + 1, 0}, {1, double(i) + 1, 0});
            editor.Apply(dynamic_cast<const KApplyGeometry&>(*lists[i][1]));
        });
    model.Close();
    CHECK_MODEL(model);
    EXPECT_THAT(Faces(), testing::UnorderedElementsAre(3, 1));
    EXPECT_THAT(model.Definitions(), SizeIs(3));
    model.Undo(2);
    model.Close();
    EXPECT_EQ(ModelDump(model), shared);
}

// The inner group stands in the model once for each placement of the outer one.
TEST_F(OpEditorTest, CopiesEveryLevelBelowTheFirstCopiedOne)
{
    const int outer = AddGroup({Turned({1, 0, 2}, 30), Turned({5, 0, 0}, 0)}, {Square(0, 0)});
    model.Open(outer);
    // Into the definition that both share, as a desktop would have sent it.
    const int inner = [&] {
        auto cdef = FaceEdgeCollection::MakeNewComponentDefinition({Square(0, 0, 1)}, {}, false);
        auto placed = ContentEdit::NewGroupDefinition(cdef);
        placed->original_matrix = Turned({0, 1, 0}, 0);
        placed->group_id = 77;
        const CDefRef shared = model.Opened();
        model.Close();
        model.OnThread([&] {
            model.Th_ReplaceComponentDefinition(nullptr, cdef, "inner");
            model.Th_SetFacesEdges(shared, shared->FacesEdges(), std::vector<GroupRef>{placed}, {});
        });
        return 77;
    }();
    const std::string before = ModelDump(model);
    model.Open(outer);
    model.Open(inner);
    Line({0, 3, 0}, {1, 3, 0});
    CHECK_MODEL(model);
    Line({0, 4, 0}, {1, 4, 0});
    CHECK_MODEL(model);
    model.Close(2);
    std::vector<size_t> members;
    for (auto& child : model.geometry->topggeom->children)
        members.push_back(child->children.at(0)->gdef->cdef->FacesEdges().size());
    EXPECT_THAT(members, testing::UnorderedElementsAre(3u, 1u));
    model.Undo(2);
    model.Close(2);
    EXPECT_EQ(ModelDump(model), before);
}

TEST_F(OpEditorTest, LeavesAGroupItsOwnOriginAndAxes)
{
    const Matrix4x4d placement = Turned({2, 0, 5}, 30);
    const int group = AddGroup({placement, Turned({9, 0, 9}, 10)}, {Square(0, 0)});
    model.Open(group);
    Line({2, 1, 5}, {3, 1, 5});
    model.Close();
    auto gdef = model.Opened()->Subgroup(group);
    ASSERT_TRUE(gdef);
    EXPECT_EQ(gdef->original_matrix, placement);
    const Vector3d corner{0, 0, 1};
    EXPECT_TRUE(gdef->cdef->FacesEdges()[0]->ContainsVertex(corner)); // to the bit
}

// ── Opening and closing ──

TEST_F(OpEditorTest, ClosedGroupsAreWhatTheyWereToTheBit)
{
    std::mt19937 random(1);
    std::uniform_real_distribution<double> place(0, 10);
    std::vector<FaceEdgeRef> edges;
    for (int i = 0; i < 1000; i++)
        edges.push_back(ContentEdit::NewEdgeDefinition({place(random), place(random), 1},
                                                       {place(random), place(random), 2}));
    const int group = AddGroup({Turned({0.1, 0.2, 0.3}, 30)}, edges);
    const std::string before = ModelDump(model);
    model.Open(group);
    EXPECT_EQ(ModelDump(model), before); // in its own frame, whatever is open
    Line({20, 0, 0}, {21, 0, 0});
    auto drawn = model.Opened()->FacesEdges().back();
    model.Close();
    const std::string after = ModelDump(model);
    for (int i = 0; i < 3; i++) {
        model.Open(group);
        EXPECT_TRUE(drawn->ContainsVertex({20, 0, 0}));
        model.Close();
        EXPECT_EQ(ModelDump(model), after);
    }
    model.Undo();
    model.Close();
    EXPECT_EQ(ModelDump(model), before);
}

TEST_F(OpEditorTest, ExchangesTheFrameOfTheOpenedGroupAndHasItBack)
{
    const int group = AddGroup({Turned({1, 2, 3}, 30)}, {Square(0.1, 0.2)});
    const std::string before = ModelDump(model);
    model.Open(group);
    const FaceRef face = AsKind<FaceDefinition>(model.Opened()->FacesEdges()[0]);
    const Vector3d corner = face->loop[0];
    const Matrix4x4d axes = Turned({7, 0, 0}, 50);
    model.Edit([&](ContentEdit& cedit) {
        cedit.RecordExtraTransaction(std::make_shared<SetAxesTransaction>(axes), false);
    });
    EXPECT_EQ(face->loop[0], corner);
    EXPECT_EQ(model.axes, Matrix4x4d::identity);
    model.Close();
    EXPECT_EQ(model.Opened()->Subgroup(group)->original_matrix, axes);
    const std::string exchanged = ModelDump(model);
    EXPECT_NE(exchanged, before);
    model.Undo();
    model.Close();
    EXPECT_EQ(ModelDump(model), before);
    model.Redo();
    model.Close();
    EXPECT_EQ(ModelDump(model), exchanged);
}

TEST_F(OpEditorTest, LeavesAnInnerGroupInPlaceWhenAxesReturnToWhereTheyWere)
{
    const Matrix4x4d here = Turned({7, 0, 0}, 50), there = Turned({0, 0, 5}, 10);
    auto move_axes = [&](const Matrix4x4d& axes) {
        model.Edit([&](ContentEdit& cedit) {
            cedit.RecordExtraTransaction(std::make_shared<SetAxesTransaction>(axes), false);
        });
    };
    model.Open(AddGroup({Turned({1, 2, 3}, 30)}, {Square(0, 0)}));
    const int inner = AddGroup({Turned({2, 0, 0}, 0)}, {Square(0, 0, 7)});
    auto move_inner_axes = [&](const Matrix4x4d& axes) {
        model.Open(inner);
        move_axes(axes);
        model.Close();
    };
    move_axes(here);
    move_inner_axes(here);
    move_axes(there);
    move_inner_axes(there);
    move_axes(here);
    model.Close();
    const GroupRef group = model.Opened()->subgroups().begin()->second,
                   placed = group->cdef->Subgroup(inner);
    const Vector3d corner = placed->cdef->FacesEdges()[0]->EnumVertices()[0];
    const Vector3d now = (group->original_matrix * placed->original_matrix).MultiplyPoint(corner);
    EXPECT_LT(Vector3d::Distance(now, {2, 7, 0}), 1e-9);
}

// ── Everything at once ──

// Random edits in nested groups, one of them turned, one mirrored, opened and closed in between.
TEST_F(OpEditorTest, ComesBackThroughAHundredRandomEditsInOpenedGroups)
{
    auto run = [this](unsigned seed) {
        std::mt19937 random(seed);
        auto corner = [&] {
            return Vector3d{double(random() % 5), double(random() % 2), double(random() % 5)};
        };
        const Matrix4x4d mirror = Matrix4x4d::GetTranslationScalingMatrix({0, 3, 0}, {-1, 1.5, 1});
        AddGroup({Turned({1, 0, 0}, 30), mirror}, {Square(0, 0), Square(2, 2)});

        std::vector<std::string> dumps{ModelDump(model)};
        auto edited = [&] {
            auto names = model.UndoNames();
            dumps.push_back(ModelDump(model));
            const auto faults = ModelCheck(model.Definitions());
            EXPECT_THAT(faults, IsEmpty()) << "edit " << dumps.size();
            return faults.empty();
        };
        while (dumps.size() <= 100) {
            const size_t steps = model.UndoNames().size();
            const IdentityToken state = model.state_marker;
            auto& children = model.geometry->current_ggeom()->children;
            switch (random() % 8) {
            case 0:
                if (!children.empty())
                    model.Open(children[random() % children.size()]->gdef->group_id);
                break;
            case 1:
                model.Close();
                break;
            case 2:
                if (children.size() < 3)
                    AddGroup({Turned(corner(), double(random() % 360))}, {Square(0, 0, 7)});
                break;
            case 3:
                model.Edit([&](ContentEdit& cedit) {
                    auto groups = cedit.current_cdef().EnumOriginalGdefs();
                    if (groups.size() > 1)
                        cedit.RemoveGroupDefinition(groups[random() % groups.size()]);
                });
                break;
            case 4:
                model.Edit([&](ContentEdit& cedit) {
                    auto all = cedit.EnumFedefs<FaceEdgeDefinition>().Collect();
                    if (all.empty())
                        return;
                    auto one = all[random() % all.size()];
                    if (auto face = AsKind<FaceDefinition>(one))
                        cedit.csel->Add(face);
                    else
                        cedit.csel->Add(AsKind<EdgeDefinition>(one)->AsEdge());
                    C_Erase().UpdateGeometry(cedit);
                });
                break;
            default:
                model.Edit([&](ContentEdit& cedit) {
                    const Vector3d from = corner(), to = corner();
                    C_Pencil(from, to, C_Pencil::AddFace, nullptr).UpdateGeometry(cedit);
                });
            }
            if (model.state_marker.load() != state && !edited())
                return dumps;
            (void)steps;
        }
        for (size_t i = 100; i-- > 0;) {
            model.Undo();
            EXPECT_EQ(ModelDump(model) == dumps[i], true) << "undone " << i;
            if (ModelDump(model) != dumps[i] || !ModelCheck(model.Definitions()).empty())
                return dumps;
        }
        for (size_t i = 1; i <= 100; i++) {
            model.Redo();
            EXPECT_EQ(ModelDump(model) == dumps[i], true) << "redone " << i;
            if (ModelDump(model) != dumps[i])
                return dumps;
        }
        return dumps;
    };
    run(1);
}

// ── Records ──

TEST_F(OpEditorTest, PicksWhatRecordsName)
{
    model.Edit([](ContentEdit& cedit) {
        cedit.AddFaceEdgeDefinition(Square(0, 0));
        cedit.AddEdgeDefinition({5, 0, 0}, {6, 0, 0});
    });
    const FaceEdgeList content = model.Opened()->FacesEdges();
    auto pick = [](int id) {
        auto record = NewRecord<KPickFace>();
        record->id = id;
        return record;
    };
    model.Run({pick(content[0]->entity_id), pick(content[1]->entity_id), pick(12345)}, "nothing",
              true);
    EXPECT_THAT(model.selected.faces, ElementsAre(content[0])); // an edge is no face
    EXPECT_THAT(model.UndoNames(), ElementsAre("edit"));        // nothing was changed
}

TEST_F(OpEditorTest, EditsAModelWhoseIdsRepeat)
{
    EntityStream stream;
    stream.Polyline(7, -3, {{0, 2, 0}, {1, 2, 0}, {1, 2, 1}}).Square(1, 3);
    stream.Group(20, 5).Group(20, 5, Vector3d{2, 0, 0});
    auto& thread = *model.geometry->bkgnd_thread;
    thread.RStartUpdate(std::vector<int>{0}, std::vector<double>(),
                        GroupGeometry::Visibility::Regular,
                        GeomBkgndThread::MaterialTable{model.default_material});
    thread.RSetEntities(0, stream, {}, 0, "", {});
    thread.RSetEntities(5, EntityStream().Square(), {}, 0, "", {});
    thread.RFlush(false);
    model.Settle();
    EXPECT_THAT(model.Opened()->subgroups(), SizeIs(2));
    Line({0, 1, 0}, {1, 1, 0});
    CHECK_MODEL(model);
}

TEST_F(OpEditorTest, RefusesWhatItCannotDoAndWhatIsNoNumber)
{
    const std::string before = ModelDump(model);
    EXPECT_THROW(model.Run({NewRecord<KSimpleCommand>("edit_hide")}), MissingOperation);
    for (const Record& record : {Record(NewRecord<KSave>()), Record(NewRecord<KSavePhoto>()),
                                 Record(NewRecord<KTutorial>())})
        EXPECT_THAT([&] { model.Run({record}); }, testing::ThrowsMessage<std::runtime_error>(
                                                      testing::StartsWith("not supported: ")));
    auto vertices = NewRecord<KPickVertices>();
    vertices->v_list = {0, 0, std::numeric_limits<double>::infinity()};
    EXPECT_THROW(model.Run({vertices}), BadInternalState);
    vertices->v_list = {0, 0};
    EXPECT_THROW(model.Run({vertices}), engine::BadRecord);
    auto nowhere = NewRecord<ExecuteOp::KSetCtx>();
    nowhere->cgids = {0, 99};
    EXPECT_THROW(model.Perform({nowhere}), BadInternalState);
    EXPECT_EQ(ModelDump(model), before);
    EXPECT_THAT(model.UndoNames(), IsEmpty());
}
