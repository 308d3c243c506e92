// What open pages cost and follow, and what closed ones leave behind.

#include "core/Options.h"
#include "engine/gpu/Camera.h"
#include "engine/scene/Life.h"
#include "settings/SettingsComponents.h"
#include "settings/SettingsLayers.h"
#include "tools/selecting/SelectTest.h"
#include "vrui/SettingsDialog.h"
#include "wire/DownloadStats.h"

using namespace engine;

namespace {

class PagesTest : public SelectTest {
protected:
    void SetUp() override
    {
        SelectTest::SetUp();
        SceneObject::Create("Records")->Add<ComponentRecords>();
        SceneObject::Create("Tags")->Add<LayersWatch>();
        Load(peers::MakeHouse());
        peer.Send({{{"cmd", "scenes"}, {"names", {"Door", "Roof"}}}, {}});
        peer.Send({{{"cmd", "layers"}, {"names", {"Layer0", "Walls"}}, {"id_list", {1, 1}}}, {}});
        peer.Send({{{"cmd", "components"},
                    {"names", {"Chair"}},
                    {"id_list", {3}},
                    {"transform", {0, 0, 0, 1, 1, 1, 0, 0, 0}}},
                   {}});
        peer.Flush();
        ASSERT_TRUE(FramesUntil([&] { return Root().all_external_components.Count() == 1; }));
    }
    void ForEachPage(const std::function<void(const std::string& name)>& see)
    {
        SettingsDialog::Open(Hand());
        auto dialog = PopupDialogsContainer::GetDialog<SettingsDialog>();
        for (size_t i = 0; i < dialog->allPages.size(); ++i)
            if (dialog->allPages[i]) {
                dialog->ActivatePage(SettingsPage(i));
                Frames(2);
                see(dialog->allPages[i]->pageName);
            }
        PopupDialogsContainer::CloseDialog<SettingsDialog>();
        Frames(3);
    }
};

} // namespace

TEST_F(PagesTest, LeaveNothingBehind)
{
    auto live = [&] {
        for (int round = 0; round < 10; ++round)
            ForEachPage([](auto&) {});
        std::array<int, 4> counts{}, before;
        do { // on a busy machine the last update of the shadows may come late
            before = counts;
            Frames(6 * 72); // 5 s after it, they let go of what only that needs
            counts = {LiveCount<SceneObject>(), LiveCount<Mesh>(), LiveCount<Texture>(),
                      LiveCount<Material>()};
        } while (counts != before);
        return counts;
    };
    const auto once = live();
    EXPECT_EQ(live(), once);
}

TEST_F(PagesTest, MakeNothingWhileNothingChanges)
{
    DownloadStats::show_main = false; // the label with the link's speed changes by itself
    ForEachPage([&](const std::string& name) {
        Frames(100); // until thumbnails have been asked for, and what was typed is stored
        TakeDrawCounters();
        const int made = inner::Life::Created();
        Frames(10);
        EXPECT_EQ(inner::Life::Created(), made) << name;
        EXPECT_EQ(TakeDrawCounters().uploaded, 0) << name;
    });
}

TEST_F(PagesTest, StandUpdatesThatStreamIn)
{
    const peers::Model house = peers::MakeHouse();
    ForEachPage([&](const std::string& name) {
        for (int update = 0; update < 2; ++update) {
            peer.SendModel(house, {}, {}, true);
            peer.Flush();
            Frames(5);
        }
        EXPECT_EQ(log.Errors(), std::vector<std::string>()) << name;
    });
}

TEST_F(PagesTest, FollowWhoMayEdit)
{
    SettingsDialog::Open(Hand(), SettingsPage::Tags);
    auto can_add = [] {
        for (auto& button : FindAll<Button>())
            if (button->object->name == "Add Tag")
                return button->interactable;
        return false;
    };
    EXPECT_TRUE(FramesUntil(can_add));
    for (bool off : {true, false}) {
        Root().DisableEditing(off); // as a session does
        Frames(3);
        EXPECT_EQ(can_add(), !off);
    }
    for (int read_only : {1, 0}) {
        const std::vector<int> allowed{1, 1, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, read_only};
        peer.Send({{{"cmd", "setconfig"}, {"name", "allowed_actions"}, {"v", allowed}}, {}});
        peer.Flush();
        EXPECT_TRUE(FramesUntil([&] { return can_add() == !read_only; }));
    }
}

// Also when the same model comes again, whose tags follow a moment later.
TEST_F(PagesTest, NewNotesHaveATagOfTheModelThatIsThere)
{
    const std::string& chosen = Options::Current().current_notes_layer_name = "Walls";
    peers::ModelWriter writer;
    writer.clear_values = {0, 0, 1, 0};
    writer.AddDefinition("top").content.AddEdge({0, 0, 0}, {1, 0, 0});
    writer.before_update = {
        {{{"cmd", "layers"}, {"names", {"Layer0", "Walls"}}, {"id_list", {1, 1}}}, {}}};
    Load(writer.Finish());
    Frames(3);
    EXPECT_EQ(chosen, "Walls");
    Load(peers::MakeBox());
    Frames(3);
    EXPECT_EQ(chosen, "Layer0");
}
