// People select with clicks, boxes and a laser, open groups, and work on what is selected.

#include "engine/TestFolder.h"
#include "engine/gpu/Texture.h"
#include "engine/platform/Files.h"
#include "stage/HandTest.h"

using namespace engine;

namespace {

class Selecting : public HandTest {
protected:
    static constexpr double L = 39.37007874015748; // a metre in the desktop's inches

    static constexpr Place EMPTY{-0.3, 0.6, -0.3}, FRONT{0.3, 0.6, -0.005},
        LOWER_EDGE{0.3, -0.008, -0.006};

    struct Selected { // as the desktop was told last
        std::vector<int> ids;
        size_t numbers;
        bool operator==(const Selected&) const = default;
    };
    friend std::ostream& operator<<(std::ostream& out, const std::optional<Selected>& selected)
    {
        return selected ? out << Json(selected->ids) << " and " << selected->numbers << " numbers"
                        : out << "nothing";
    }
    // None when it isn't told anything.
    std::optional<Selected> Selection()
    {
        Frames(3);
        const auto told = peer.Wait({{"cmd", "selection"}}, 0.3);
        if (!told)
            return std::nullopt;
        auto ids = told->record["id_list"].get<std::vector<int>>();
        std::sort(ids.begin(), ids.end());
        return Selected{ids, told->record["v"].size()};
    }
    std::optional<Json> Record(const char* cmd)
    {
        Frames(3);
        const auto told = peer.Wait({{"cmd", cmd}}, 5);
        return told ? std::optional(told->record) : std::nullopt;
    }
    void Rest() { Frames(80); } // the next press is no double click

    void Box(const Place& from, const Place& to, const std::function<void()>& meanwhile = {})
    {
        Tip(from);
        Rest();
        Trigger(true);
        Tip(to);
        Frames(60);
        if (meanwhile)
            meanwhile();
        Trigger(false);
    }
    void LetGo()
    {
        Hand({{"primary", false}});
        Frames(5);
    }
    std::vector<uint8_t> Picture()
    {
        const Path file = folder.path / "group.png";
        stage.Do(Json{{"do", "picture"},
                      {"file", file.string()},
                      {"size", {320, 240}},
                      {"from", {{"position", {4, 2, -3}}}}}
                     .dump());
        return DecodeImage(engine::ReadFile(file)).value().pixels;
    }

    TestFolder folder;
};

} // namespace

TEST_F(Selecting, WithClicks)
{
    Load(peers::MakeBox());
    Take("T_Select");
    Tip(FRONT);
    EXPECT_EQ(Hint(), "select face (double/triple click for adjacent)");
    Click();
    EXPECT_EQ(Selection(), (Selected{{23}, 0}));
    Click();
    EXPECT_EQ(Selection(), (Selected{{23}, 24})) << "with its sides";
    Click();
    const Selected all{{21, 22, 23, 24, 25, 26}, 72};
    EXPECT_EQ(Selection(), all) << "and all that hangs together";

    Tip(EMPTY);
    EXPECT_EQ(Hint(), "box selection (click to deselect all)");
    Click();
    EXPECT_EQ(Selection(), (Selected{{}, 0}));
    EXPECT_EQ(Hint(), "click to re-select");
    Click();
    EXPECT_EQ(Selection(), all);
}

TEST_F(Selecting, AsOnTheDesktopAlsoWhileItEditsQuickly)
{
    const peers::Model box = peers::MakeBox();
    Load(box);
    Take("T_Select");
    Tip(FRONT);
    Click();
    ASSERT_EQ(Selection(), (Selected{{23}, 0}));
    for (int edit = 0; edit < 6; ++edit) {
        peer.SendModel(box, {}, {}, true);
        peer.Send({{{"cmd", "selection"}, {"id_list", {23}}}, {}});
        peer.Flush();
        Frames(2); // the next one comes while this one ends
    }
    EXPECT_EQ(Hint(), "deselect face (double/triple click for adjacent)");
    EXPECT_EQ(Selection(), std::nullopt) << "the desktop would lose its own";
}

TEST_F(Selecting, WithBoxes)
{
    Load(peers::MakeBox());
    Take("T_Select");
    const Place from{-0.1, 0.5, -0.1}, to{1.1, 1.1, 1.1};
    Box(from, to);
    EXPECT_EQ(Selection(), (Selected{{22}, 24}));
    Tip(EMPTY);
    Rest();
    Click();
    EXPECT_EQ(Selection(), (Selected{{}, 0}));

    Box(from, to, [&] {
        Hand({{"stick", {0, -1}}});
        Frames(3);
        Hand({{"stick", {0, 0}}});
        Frames(20);
    });
    EXPECT_EQ(Selection(), (Selected{{22, 23, 24, 25, 26}, 48})) << "each edge once";
    EXPECT_EQ(stage.Do(R"({"do":"preference","key":"unity_select_box"})").At("value").Text(),
              "by_touch");
    Tip(EMPTY);
    Rest();
    Click();
    EXPECT_EQ(Selection(), (Selected{{}, 0}));

    Box(from, to, [&] {
        Hand({{"primary", true}});
        Frames(3);
        Hand({{"primary", false}});
        Frames(3);
    });
    EXPECT_EQ(Selection(), std::nullopt) << "it was cancelled";
}

TEST_F(Selecting, GroupsThatOpenAndExplode)
{
    Load(peers::MakeBox({.groups = {{{2, 0, 0}, 2}}}));
    Take("T_Select");
    Tip({3, 1, -0.005});
    EXPECT_EQ(Hint(), "select group (double-click to open)");
    Click();
    Click();
    EXPECT_EQ(Record("open_close_group"),
              (Json{{"cmd", "open_close_group"}, {"id", 41}, {"close_group", 0}}));
    EXPECT_FALSE(peer.Wait({{"cmd", "apply"}}, 0));
    peer.Send({{{"cmd", "cancelwait"}, {"id", 0}}, {}});
    ASSERT_TRUE(FramesUntil([&] { return !IsBlinking(); }));
    Rest();

    Click();
    Hand({{"tracked", false}});
    Frames(20);
    const auto selected = Picture();
    Hand({{"tracked", true}});
    Tip({3, 1.2, -0.3});
    Rest();
    Menu();
    const auto explode = FindText("explode");
    ASSERT_TRUE(explode);
    Tip(*explode);
    Click();
    const auto edit = Edit();
    ASSERT_GE(edit.size(), 2u);
    EXPECT_EQ(edit[edit.size() - 2], (Json{{"cmd", "edit_explode"}, {"id", 41}}));
    EXPECT_EQ(edit.back(), (Json{{"cmd", "apply"}, {"op_name", "Explode"}, {"selected", 1}}));

    Hand({{"tracked", false}});
    Frames(5);
    const auto blinking = Picture();
    Frames(20);
    EXPECT_NE(Picture(), blinking);
    peer.Send({{{"cmd", "cancelwait"}, {"id", edit_id}}, {}});
    ASSERT_TRUE(FramesUntil([&] { return !IsBlinking(); }));
    Frames(5);
    const auto after = Picture();
    EXPECT_NE(after, selected);
    Frames(20);
    EXPECT_EQ(Picture(), after) << "nothing blinks any more";
}

TEST_F(Selecting, AndMakingAGroupOfIt)
{
    Load(peers::MakeBox());
    Take("T_Select");
    Tip(FRONT);
    Rest();
    Click();
    Tip(LOWER_EDGE);
    Rest();
    Click();
    EXPECT_EQ(Selection(), (Selected{{23}, 0}));
    EXPECT_EQ(Selection(), (Selected{{23}, 6}));
    Tip({0.15, 1.25, 0.45});
    Rest();
    Menu();
    const auto line = FindText("make group");
    ASSERT_TRUE(line);
    Tip(*line);
    Click();

    std::vector<Json> edit; // and the selection after it
    FramesUntil([&] {
        for (const auto& frame : peer.Received()) {
            const std::string cmd = frame.record.at("cmd");
            if (cmd.starts_with("edit_") || cmd == "apply" || cmd == "selection")
                edit.push_back(frame.record);
        }
        return !edit.empty() && edit.back().at("cmd") == "selection";
    });
    const Json face{{"cmd", "edit_pick_face"}, {"id", 23}};
    const Json edge{{"cmd", "edit_pick_edge"}, {"v1", {0, 0, 0}}, {"v2", {L, 0, 0}}};
    const Json backwards{{"cmd", "edit_pick_edge"}, {"v1", {L, 0, 0}}, {"v2", {0, 0, 0}}};
    ASSERT_EQ(edit.size(), 8u);
    for (const size_t picks : {0, 3}) {
        EXPECT_EQ(edit[picks], face);
        EXPECT_TRUE(edit[picks + 1] == edge || edit[picks + 1] == backwards) << edit[picks + 1];
    }
    EXPECT_EQ(edit[2], (Json{{"cmd", "edit_save_old_selection"}}));
    EXPECT_EQ(edit[5], (Json{{"cmd", "edit_make_group"}}));
    EXPECT_EQ(edit[6], (Json{{"cmd", "apply"}, {"op_name", "Make group"}, {"selected", 1}}));
    EXPECT_EQ(edit[7],
              (Json{{"cmd", "selection"}, {"id_list", Json::array()}, {"v", Json::array()}}));
}

TEST_F(Selecting, AndUndoingSeveralSteps)
{
    Load(peers::MakeBox());
    Json update = peers::MakeBox().AsUpdate().front().record;
    update["id_list"] = Json::array();
    update["history"] = {"Line", "Push/Pull", "Erase"};
    update["undone_ops"] = 1;
    peer.Send({update, {}});
    peer.Send({{{"cmd", "updatecomplete"}}, {}});
    peer.Flush();
    Frames(60);

    HoldCommand("Redo");
    EXPECT_TRUE(FindText("redo Erase"));
    LetGo();
    EXPECT_EQ(Record("undo_history"), (Json{{"cmd", "undo_history"}, {"delta", 1}}));
    HoldCommand("Undo");
    EXPECT_TRUE(FindText("undo Push/Pull"));
    Hand({{"tracked", false}}); // lost, so nothing is chosen
    Frames(5);
    LetGo();
    HoldCommand("Undo", 1);
    EXPECT_TRUE(FindText("undo Line (+ 1 above)"));
    LetGo();
    EXPECT_EQ(Record("undo_history"), (Json{{"cmd", "undo_history"}, {"delta", -2}}));
}

TEST_F(Selecting, LeavesNothingOfAToolboxWithManySteps)
{
    Load(peers::MakeBox());
    Json update = peers::MakeBox().AsUpdate().front().record;
    update["id_list"] = Json::array();
    update["history"] = Json::array();
    for (int i = 0; i < 105; ++i)
        update["history"].push_back(i % 2 ? "Line" : "Explode");
    update["undone_ops"] = 5;
    peer.Send({update, {}});
    peer.Send({{{"cmd", "updatecomplete"}}, {}});
    peer.Flush();
    Frames(60);
    Tip({0, 1.3, 0.45});
    auto after = [&](int times) {
        for (int i = 0; i < times; ++i) {
            Hand({{"primary", true}});
            Frames(2);
            Hand({{"primary", false}});
            Frames(2);
        }
        Frames(10);
        return Live();
    };
    const auto few = after(10);
    EXPECT_EQ(after(100), few);
}

TEST_F(Selecting, AndSavingOnTheDesktop)
{
    Load(peers::MakeBox());
    peer.Send(
        {{{"cmd", "setconfig"}, {"name", "allowed_actions"}, {"v", std::vector<double>(12, 1)}},
         {}});
    auto answer = [&](int id, const char* name) {
        peer.Send({{{"cmd", "model_filename_save"}, {"id", id}, {"name", name}}, {}});
        peer.Flush();
        Frames(60);
    };
    answer(1, R"(C:\work\hut.skp)");
    HoldCommand("Save");
    EXPECT_TRUE(FindText("save 'hut.skp' in\nC:\\work\\"));
    LetGo();
    EXPECT_EQ(Record("save"), (Json{{"cmd", "save"}, {"filename", R"(C:\work\hut.skp)"}}));

    answer(-1, R"(C:\work\hut 2.skp)");
    const auto ok = FindText("OK");
    ASSERT_TRUE(ok);
    Tip(*ok);
    Click();
    EXPECT_EQ(Record("save"), (Json{{"cmd", "save"}, {"filename", R"(C:\work\hut 2.skp)"}}));
}

TEST_F(Selecting, WithALaser)
{
    Load(peers::MakeBox());
    Take("T_LaserSelect");
    Tip({0.5, 0.5, -1});
    Rest();
    Click();
    EXPECT_EQ(Selection(), (Selected{{23}, 0}));
    // The same tip, with the hand turned to the right.
    Hand({{"position", {0.5 - 0.062, 0.506, -1}}, {"rotation", {0, 90, 0}}});
    EXPECT_EQ(Hint(), "deselect all");
    Click();
    EXPECT_EQ(Selection(), (Selected{{}, 0}));

    Hand({{"rotation", {0, 0, 0}}});
    Menu();
    for (const char* line : {"deselect all", "hide selection"}) { // grey, and it says why
        const auto place = FindText(line);
        ASSERT_TRUE(place) << line;
        Tip(*place);
        Rest();
        EXPECT_TRUE(FindText("Nothing is selected")) << line;
    }
}
