// A local model in the whole scene: made, edited through the link, saved and left.

#include <gmock/gmock.h>

#include "engine/gpu/Texture.h"
#include "geometry/HSMaterial.h"
#include "geometry/OwnFrame.h"
#include "link/EditRecords.h"
#include "link/InboundCommands.h"
#include "model/DisplayOptions.h"
#include "render/Materials.h"
#include "standalone/C_Group.h"
#include "standalone/IUpperSides.h"
#include "standalone/OpEditor.h"
#include "standalone/StandaloneHandler.h"
#include "tools/snapping/SnapTest.h"
#include "wire/KSimpleCommand.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

// Notes how many members the model's own definition had in each file written.
struct Disk : IModelFiles {
    std::vector<std::pair<std::string, size_t>> written;
    std::mutex lock; // guards it
    std::vector<std::string> bases;
    std::atomic<bool> full = false;
    std::atomic<bool> busy = false; // a save waits until it isn't
    std::function<void()> opened;

    Disk() { Offer<IModelFiles>(this); }
    ~Disk() override { TakeBack<IModelFiles>(this); }
    std::optional<std::string> TryGetNextFreeFileName(const std::string& base) override
    {
        bases.push_back(base);
        return "/models/" + (base.empty() ? "Untitled" : base) + " " +
               std::to_string(bases.size()) + ".quorvane";
    }
    void Open(const std::string&, std::function<void()> done) override { opened = done; }
    void Th_Save(const std::shared_ptr<Geometry>& geometry, const std::string& path) override
    {
        while (busy)
            std::this_thread::yield();
        if (full)
            throw std::runtime_error("the disk is full");
        std::lock_guard hold(lock);
        written.emplace_back(path, OwnFrame(*geometry->topggeom->gdef->cdef).fedefs.size());
    }
};

struct Boxes : SnapTestRooms {
    std::vector<std::string> shown;
    void OpenMessageBox(const MessageBoxRequest& box) override
    {
        shown.push_back(box.title + (box.is_red ? " (red): " : ": ") + box.text);
    }
};

struct KNotKnown : KBase {
    std::string cmd = "edit_not_known";
};
BOOST_DESCRIBE_STRUCT(KNotKnown, (KBase), (cmd))

class StandaloneHandlerTest : public SnapTest {
protected:
    void SetUp() override
    {
        SnapTest::SetUp();
        Offer<IUserSide>(&boxes);
        OfferLocalEngine();
    }
    void TearDown() override { EXPECT_EQ(log.Exceptions().size(), logged_exceptions); }
    ~StandaloneHandlerTest() override { TakeBack<IUserSide>(&boxes); }

    std::shared_ptr<StandaloneHandler> NewModel()
    {
        auto handler = std::make_shared<StandaloneHandler>();
        EXPECT_TRUE(handler->NewStandaloneModel());
        EXPECT_TRUE(FramesUntil([&] { return Hub().model_is_updating == false; }));
        SettledFrames(2);
        return handler;
    }
    // Until rows of commands are needed, edges come as a row of the test's own would make them.
    void AddEdge(double x)
    {
        auto handler = std::dynamic_pointer_cast<StandaloneHandler>(Hub().StandaloneHandler());
        auto apply = NewRecord<KApplyGeometry>();
        apply->op_name = "Line";
        Root().geometry->bkgnd_thread->RWaitForSync(
            [=, material = Root().geometry->default_material] {
                OpEditor editor({}, *handler, material);
                editor.PerformLoop();
                editor.CEdit().AddEdgeDefinition({x, 0, 0}, {x, 1, 0});
                editor.Apply(*apply);
            });
    }
    void Undo(int delta)
    {
        auto undo = NewRecord<KUndoHistory>();
        undo->delta = delta;
        Hub().ExecuteOperations({undo}, true);
    }
    std::vector<size_t> Written()
    {
        SettledFrames(2);
        std::vector<size_t> members;
        for (auto& [path, count] : std::exchange(disk.written, {}))
            members.push_back(count);
        return members;
    }

    Disk disk;
    Boxes boxes;
    size_t logged_exceptions = 0; // that the test brought about
};

} // namespace

TEST_F(StandaloneHandlerTest, ANewModelIsWrittenAtOnceAndCanBeEdited)
{
    auto handler = NewModel();
    EXPECT_TRUE(Hub().IsStandaloneEditing());
    EXPECT_TRUE(Hub().OpenGroupsNatively());
    EXPECT_EQ(disk.written[0].first, handler->local_filename());
    EXPECT_EQ(Root().local_filename, handler->local_filename());
    EXPECT_THAT(Written(), ElementsAre(0u));
    EXPECT_TRUE(Root().allowed_actions[Model::AA_EDITING]);
    EXPECT_FALSE(Root().allowed_actions[Model::AA_HIDE_EDGES]);

    AddEdge(1);
    AddEdge(2);
    Undo(-1);
    SettledFrames(3);
    EXPECT_THAT(Root().undo_history, ElementsAre("Line", "Line"));
    EXPECT_EQ(Root().undone_operations, 1);
    EXPECT_EQ(Hub().model_is_updating, false);
}

TEST_F(StandaloneHandlerTest, HidesWhatLiesAroundTheOpenGroupAsSoonAsOneWantsIt)
{
    NewModel();
    AddEdge(1);
    auto pick = NewRecord<KPickEdge>();
    constexpr double K = 39.37007874015748;
    pick->v1 = {K, 0, 0};
    pick->v2 = {K, 0, K};
    Hub().ExecuteOperations(
        {pick, KSimpleCommand::edit_make_component(), NewRecord<KApplyGeometry>()}, true);
    SettledFrames(3);
    const auto top = Root().geometry->topggeom;
    ASSERT_EQ(top->children.size(), 1u);
    Root().geometry->bkgnd_thread->RNativeOpenGroup(top->children[0]);
    SettledFrames(3);
    EXPECT_EQ(top->visibility, GroupGeometry::Visibility::Alternate);
    for (const bool hide : {true, false}) {
        DisplayOptions::Current().option_hide_rest_of_model = hide;
        Hub().HideRestOfModelSettingChanged();
        SettledFrames(3);
        EXPECT_EQ(top->visibility,
                  hide ? GroupGeometry::Visibility::Hidden : GroupGeometry::Visibility::Alternate);
        EXPECT_FALSE(Root().geometry->CurrentGroupIsTopLevel());
        EXPECT_TRUE(Hub().IsStandaloneEditing());
    }
    AddEdge(2);
    Undo(-1);
    SettledFrames(3);
    EXPECT_EQ(Root().undone_operations, 1);
}

TEST_F(StandaloneHandlerTest, ListsItsComponentsAsADesktopDoes)
{
    std::vector<std::string> names;
    std::vector<double> places;
    InboundCommands::Fill("components", [&](const Inbound& in) {
        names = in.record.names;
        places = in.record.transform;
    });
    NewModel();
    AddEdge(1);
    constexpr double K = 39.37007874015748;
    auto pick = NewRecord<KPickEdge>();
    pick->v1 = {K, 0, 0};
    pick->v2 = {K, 0, K};
    auto apply = NewRecord<KApplyGeometry>();
    Hub().ExecuteOperations({pick, KSimpleCommand::edit_make_component(), apply}, true);
    SettledFrames(3);
    EXPECT_THAT(names, ElementsAre("Component#1"));
    EXPECT_THAT(places, ElementsAre(0, 0, 0, 0, 0, K, 0, 0, 0)); // its box, and where it is held
    Undo(-1);
    SettledFrames(3);
    EXPECT_THAT(names, IsEmpty());
    InboundCommands::Fill("components", {});
}

TEST_F(StandaloneHandlerTest, SavesItselfWheneverItIsntInTheSavedState)
{
    NewModel();
    Written();
    Hub().IssueAutoSave();
    EXPECT_THAT(Written(), IsEmpty());
    AddEdge(1); // still waits in the queue
    Hub().IssueAutoSave();
    EXPECT_THAT(Written(), ElementsAre(1u));
    AddEdge(2);
    AddEdge(3);
    Undo(-2);
    Hub().IssueAutoSave();
    EXPECT_THAT(Written(), IsEmpty());
    Undo(1);
    Hub().IssueAutoSave();
    EXPECT_THAT(Written(), ElementsAre(2u));
}

TEST_F(StandaloneHandlerTest, KeepsAnEditWhenAnotherModelComesRightAfterIt)
{
    auto first = NewModel();
    Written();
    AddEdge(1);
    auto second = std::make_shared<StandaloneHandler>();
    second->NewStandaloneModel();
    SettledFrames(3);
    ASSERT_EQ(disk.written.size(), 2u);
    EXPECT_EQ(disk.written[0], std::pair(first->local_filename(), size_t(1)));
    EXPECT_EQ(disk.written[1], std::pair(second->local_filename(), size_t(0)));
    EXPECT_FALSE(first->StartSavingFile(false, ""));
    EXPECT_THAT(log.Warnings(), testing::Contains("model changed, cancelling the save operation"));
}

TEST_F(StandaloneHandlerTest, TriesAgainAfterASaveThatFailed)
{
    NewModel();
    Written();
    AddEdge(1);
    disk.full = true;
    Hub().IssueAutoSave();
    EXPECT_THAT(Written(), IsEmpty());
    EXPECT_TRUE(FramesUntil([&] { return !boxes.shown.empty(); }));
    EXPECT_THAT(boxes.shown, ElementsAre(HasSubstr("Save Error (red): Failed to write '/models/")));
    auto comes_to = [&](bool unsaved) { // no answer while the model is being changed
        return FramesUntil([=] { return StandaloneHandler::AnyUnsavedChanges() == unsaved; });
    };
    EXPECT_TRUE(comes_to(true));
    disk.full = false;
    Hub().IssueAutoSave();
    EXPECT_TRUE(comes_to(false));
    EXPECT_THAT(Written(), ElementsAre(1u));
    logged_exceptions = 1;
}

TEST_F(StandaloneHandlerTest, DoesntBringBackAFileThatWasDeletedWhileASaveWaited)
{
    NewModel();
    Written();
    disk.busy = true;
    StandaloneHandler::SaveExistingModelToLocalFile(); // holds up the queue
    AddEdge(1);
    Hub().IssueAutoSave();
    Hub().SetStandaloneHandler(nullptr);
    disk.busy = false;
    EXPECT_THAT(Written(), ElementsAre(0u)); // the copy alone
}

TEST_F(StandaloneHandlerTest, ACopyLeavesTheOpenFileUnsaved)
{
    auto handler = NewModel();
    handler->set_local_filename("/models/House 3.quorvane");
    Written();
    AddEdge(1);
    StandaloneHandler::SaveExistingModelToLocalFile();
    SettledFrames(2);
    EXPECT_EQ(disk.bases.back(), "House 3");
    EXPECT_EQ(handler->local_filename(), "/models/House 3.quorvane");
    EXPECT_THAT(Written(), ElementsAre(1u));
    EXPECT_EQ(StandaloneHandler::AnyUnsavedChanges(), true);
}

TEST_F(StandaloneHandlerTest, GoesOnInTheCopyOfADesktopsModel)
{
    Load(peers::MakeBox());
    Root().remote_filename = "C:\\models\\House.skp";
    StandaloneHandler::SaveExistingModelToLocalFile();
    SettledFrames(3);
    EXPECT_THAT(disk.bases, ElementsAre("House (copy)"));
    EXPECT_TRUE(disk.opened); // reads the new file
}

TEST_F(StandaloneHandlerTest, LetsOneEditACopyOfWhatOnlyADesktopMayChange)
{
    Load(peers::MakeBox());
    std::vector<double> allowed(Model::_AA_COUNT, 1);
    Root().SetConfig("allowed_actions", allowed, {}, false);
    EXPECT_TRUE(Hub().EditsAreDisabled());
    NewModel();
    Root().SetConfig("allowed_actions", allowed, {}, false); // as the copy's file says
    EXPECT_FALSE(Hub().EditsAreDisabled());
}

TEST_F(StandaloneHandlerTest, TellsThePersonWhatItCannotDo)
{
    NewModel();
    Hub().ExecuteOperations({NewRecord<KNotKnown>()}, true);
    auto save = NewRecord<KSave>();
    Hub().ExecuteOperations({save}, true);
    EXPECT_TRUE(FramesUntil([&] { return boxes.shown.size() == 2; }));
    EXPECT_THAT(boxes.shown,
                ElementsAre("Not implemented: This operation (edit_not_known) is not available yet "
                            "in the local file editor",
                            HasSubstr("Geometry error (red): ")));
    EXPECT_THAT(boxes.shown.at(1), HasSubstr("not supported: T_Select.KSave"));
    logged_exceptions = 1;
}

TEST_F(StandaloneHandlerTest, TellsTheLogOnceWhenAnEditHarmsTheModel)
{
    NewModel();
    auto harmed = [&](double x) {
        AddEdge(x);
        Undo(0);
        SettledFrames(2);
        return log.Errors();
    };
    EXPECT_THAT(harmed(1), IsEmpty());
    EXPECT_THAT(harmed(1), ElementsAre(HasSubstr("an edge is there twice")));
    EXPECT_THAT(harmed(2), SizeIs(1));
}

// Undo steps hold faces with materials that have left the table.
TEST_F(StandaloneHandlerTest, AMaterialThatComesBackIsTheSameObject)
{
    NewModel();
    auto handler = std::dynamic_pointer_cast<StandaloneHandler>(Hub().StandaloneHandler());
    auto set = [&](std::vector<std::string> names) {
        std::vector<CMat> table;
        for (auto& name : names) {
            auto def = std::make_shared<QMaterialDef>();
            def->color = 0xFF;
            def->alpha = 1;
            table.push_back({name, def, nullptr});
        }
        Root().geometry->bkgnd_thread->RWaitForSync([=] { handler->Th_SetMaterials(table); });
        SettledFrames(3);
    };
    auto materials = SceneLoader::Get<Materials>();
    set({"wood", "stone"});
    const auto stone = materials->GetSourceMaterialByName("stone");
    ASSERT_TRUE(stone);
    set({"wood"});
    EXPECT_FALSE(materials->GetSourceMaterialByName("stone"));
    EXPECT_FALSE(stone->material_was_freed);
    set({"stone", "wood"});
    EXPECT_EQ(materials->GetSourceMaterialByName("stone"), stone);
}

// The headset draws the last table alone; the one before would have made room for the picture.
TEST_F(StandaloneHandlerTest, APictureComesBackWhenSeveralStepsAreDoneAgainAtOnce)
{
    NewModel();
    auto materials = SceneLoader::Get<Materials>();
    auto run = [&](const Record& record) {
        Hub().ExecuteOperations({record, NewRecord<KApplyGeometry>()}, true);
        SettledFrames(3);
    };
    run(NewRecord<KNewMaterial>());
    const auto material = materials->GetNonDefaultModelMaterials().at(0);
    auto shown_width = [&] {
        const auto shown = material->GetHSMaterial(false, false)->texture;
        return shown ? shown->texture->Width() : 0;
    };
    auto texture = NewRecord<KSetMaterialTexture>();
    auto rename = NewRecord<KRenameMaterial>();
    texture->name = rename->name = material->name;
    texture->rawdata = RawBytes(
        engine::EncodePng({8, 8, engine::Format::RGB24, std::vector<uint8_t>(size_t{3} * 8 * 8)}));
    rename->new_display_name = "Wood";
    run(texture);
    run(rename);
    ASSERT_EQ(shown_width(), 8);
    for (int step = 0; step < 2; step++) {
        Undo(-1);
        SettledFrames(3);
    }
    ASSERT_EQ(shown_width(), 0);
    Undo(2);
    SettledFrames(3);
    EXPECT_EQ(shown_width(), 8);
}
