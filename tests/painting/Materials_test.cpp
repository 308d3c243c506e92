// Materials are edited in dialogs, with a desktop or without one.

#include "core/MessageBox.h"
#include "link/IStandaloneHandler.h"
#include "painting/EditMaterialDialog.h"
#include "painting/MaterialsDialog.h"
#include "painting/PaintingTest.h"
#include "painting/RemoteSkmReader.h"

using namespace engine;

namespace {

struct OwnEngine : IStandaloneHandler {
    std::vector<RecordList> edits;
    void ExecuteOperations(const RecordList& operations) override { edits.push_back(operations); }
    bool IssueAutoSave() override { return false; }
};

class MaterialEdits : public PaintingTest {
protected:
    void SetUp() override
    {
        PaintingTest::SetUp();
        Load(peers::MakeSamples());
    }
    static bool Reads(const std::string& words) // somewhere
    {
        return std::ranges::any_of(FindAll<Text>(), [&](const Ref<Text>& text) {
            return text->text.find(words) != text->text.npos;
        });
    }
};

} // namespace

TEST_F(MaterialEdits, TheEditorDocksAndComesOffByTheDistanceOfItsIcon)
{
    const auto panel = PopupDialogsContainer::OpenDialog<MaterialsDialog>({.ctrl = &Hand()});
    const auto editor = EditMaterialDialog::OpenMaterialEditor(&Hand(), nullptr, {});
    Frames(3);
    auto apart = [&] {
        return editor->attachIconGameObj->transform->Position() -
               panel->attachIconGameObj->transform->Position();
    };
    auto docked_after_a_move_to = [&](float distance) {
        const auto canvas = editor->Canvas();
        canvas->transform->SetPosition(canvas->transform->Position() - apart() +
                                       Vector3(0, distance, 0));
        canvas->onMovedOrResized();
        const bool docked = bool(MaterialsDialog::DockOfEditor());
        EXPECT_NEAR(glm::length(apart()), docked ? 0 : distance, 1e-4);
        return docked;
    };
    EXPECT_FALSE(docked_after_a_move_to(0.039f));
    EXPECT_TRUE(docked_after_a_move_to(0.038f));
    EXPECT_TRUE(docked_after_a_move_to(0.043f));
    EXPECT_FALSE(docked_after_a_move_to(0.045f));
}

TEST_F(MaterialEdits, NoFinishOfItsOwnIsSaidByEmptyLists)
{
    const auto red = Material("Red");
    red->metal_settings = red->rough_settings = true;
    red->uniform_rough_metal = {0.25f, 0.75f};
    auto record = MaterialCommands::MakeKColorMaterial(*red, true);
    EXPECT_EQ(record->pbr_names, (std::vector<std::string>{"metal", "rough"}));
    EXPECT_EQ(record->pbr_values, (std::vector<float>{0.75f, 0.25f}));
    red->metal_settings = red->rough_settings = false;
    record = MaterialCommands::MakeKColorMaterial(*red, true);
    EXPECT_EQ(record->pbr, "mr");
    EXPECT_TRUE(record->pbr_names.empty());
    EXPECT_TRUE(record->pbr_values.empty());
}

TEST_F(MaterialEdits, APictureGoesToTheOwnEngineWithItsBytes)
{
    const auto engine = std::make_shared<OwnEngine>();
    Hub().SetStandaloneHandler(engine);
    const Path file = DocumentsFolder() / "wall.png";
    EXPECT_FALSE(MaterialCommands::SetTextureFileName(Material("Red"), file));
    Frames(3);
    EXPECT_TRUE(Reads(file.string())) << "the person is told";
    EXPECT_TRUE(engine->edits.empty());
    SaveFile(file, std::vector<uint8_t>{1, 2, 3});
    EXPECT_TRUE(MaterialCommands::SetTextureFileName(Material("Red"), file));
    ASSERT_EQ(engine->edits.size(), 1u);
    const auto sent = std::dynamic_pointer_cast<const KSetMaterialTexture>(engine->edits[0].at(0));
    EXPECT_EQ(sent->rawdata.size(), 3u);
}

TEST_F(MaterialEdits, StoredOptionsThatAreNoNumbersCountAsTheirDefaults)
{
    MessageBox::WriteRegistry("unity_paint_whole_groups", "yes");
    MessageBox::WriteRegistry("unity_paint_contiguous", "yes");
    EXPECT_TRUE(T_Bucket::GetWholeGroupsOption());
    EXPECT_FALSE(T_Bucket::GetContiguousOption());
}

TEST(RemoteLibraries, ArePagesByTheFoldersOfTheirFiles)
{
    const std::string list =
        "C:/lib/A/x.skm\nC:/lib/A/y.skm\nD:\\woods\\\\oak.skm\nC:/lib/A/z.skm\nC:/lib/C/cut off";
    QCommand answer;
    answer.rawdata = RawBytes(std::vector<uint8_t>(list.begin(), list.end()));
    RemoteSkmReader::CommandSkmLoaded(answer);
    const RemoteSkmReader reader;
    EXPECT_EQ(reader.GetSkmDirNames(), (std::vector<std::string>{"A", "woods", "A"}));
    EXPECT_EQ(reader.GetSkmFiles(0),
              (std::vector<std::string>{"C:/lib/A/x.skm", "C:/lib/A/y.skm"}));
    EXPECT_TRUE(reader.GetSkmFiles(3).empty()) << "the list has become shorter";
}
