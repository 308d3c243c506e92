// Hands move, copy, turn and drop what the desktop has sent, and it hears exactly that.

#include "engine/KeepPicture.h"
#include "engine/TestFolder.h"
#include "engine/platform/Files.h"
#include "stage/HandTest.h"

using namespace engine;

namespace {

constexpr double METRE = 39.37007874015748; // inches

peers::Model BoxAndGroup(peers::Point corner, double size) // Z up, as the desktop counts
{
    peers::BoxLook look;
    look.groups = {{corner, size}};
    return peers::MakeBox(look);
}

class Carrying : public HandTest {
protected:
    explicit Carrying(std::vector<std::string> arguments = {}) : HandTest(std::move(arguments)) {}

    void Press(const Place& to, const std::function<void()>& meanwhile = {})
    {
        Trigger(true);
        Tip(to);
        Frames(60);
        if (meanwhile)
            meanwhile();
        Trigger(false);
    }
    static void ExpectDelta(const std::vector<Json>& edit, const std::vector<double>& expected,
                            double tolerance)
    {
        ASSERT_GE(edit.size(), 2u);
        const auto delta = edit[edit.size() - 2]["delta"].get<std::vector<double>>();
        ASSERT_EQ(delta.size(), expected.size());
        for (size_t i = 0; i < delta.size(); ++i)
            EXPECT_NEAR(delta[i], expected[i], tolerance) << i;
    }
    void Keep(const std::string& name, const Place& from = {2, 1.9, -1.9})
    {
        const Path file = folder.path / (name + ".png");
        stage.Do(Json{{"do", "picture"},
                      {"file", file.string()},
                      {"size", {1200, 900}},
                      {"from", {{"position", from}, {"rotation", {20, -25, 0}}}}}
                     .dump());
        KeepPicture(DecodeImage(engine::ReadFile(file)).value(), name);
    }
    TestFolder folder;
};

class CarryingWithoutScale : public Carrying {
protected:
    CarryingWithoutScale() : Carrying({"--set", "unity_freehand_rescale=0"}) {}
};

} // namespace

TEST_F(Carrying, AFaceAndItsCopies)
{
    Load(peers::MakeBox());
    Take("T_Move");
    Tip({0.5, 1.005, 0.5});
    EXPECT_EQ(Hint(), "move/copy face center");
    Press({0.503, 1.313, 0.498}, [&] { Keep("move a face"); });
    auto edit = Edit();
    ASSERT_EQ(edit.size(), 7u);
    ExpectDelta(edit, {0, 0, 0.31 * METRE}, 1e-9);
    EXPECT_TRUE(IsBlinking());
    Answer(peers::MakeBox());

    auto copy_by_stick = [&](double up) {
        Tip({0.5, 1.005, 0.5});
        Frames(20);
        Press({0.503, 1.313, 0.498}, [&] {
            Hand({{"stick", {0, up}}}, RIGHT);
            Frames(40, 1 / 64.0); // steps after 0.45 s, then after 0.15 s
            Hand({{"stick", {0, 0}}}, RIGHT);
            Frames(5);
            Keep(up > 0 ? "copy a face" : "copy a face in steps", {1, 1.6, -0.8});
        });
        return Edit();
    };
    edit = copy_by_stick(0.9);
    ASSERT_EQ(edit.size(), 3u);
    EXPECT_EQ(edit[1]["copy"], 3);
    EXPECT_EQ(edit[2]["op_name"], "Array");
    Answer(peers::MakeBox());

    Take("T_Pencil");
    Take("T_Move"); // moves again
    edit = copy_by_stick(-0.9);
    ASSERT_EQ(edit.size(), 3u);
    EXPECT_EQ(edit[1]["copy"], 3);
    ExpectDelta(edit, {0, 0, 0.31 * METRE / 3}, 1e-9);
    EXPECT_EQ(edit[2]["op_name"], "Copy Steps");
}

TEST_F(Carrying, ACornerTakesItsFacesAlong)
{
    Load(peers::MakeBox());
    Take("T_Move");
    Tip({1, 1, 1});
    Frames(20);
    Press({1.009, 1.009, 1.009}); // no other place near it keeps the faces flat
    Frames(20);
    for (const auto& frame : peer.Received())
        EXPECT_NE(frame.record.at("cmd"), "edit_move");
    Tip({1, 1, 1});
    Frames(20);
    Press({1.06, 1.05, 1.07}, [&] { Keep("move a corner"); });
    std::vector<int> faces;
    for (const Json& record : Edit())
        if (record["cmd"] == "edit_pick_vertices")
            faces.push_back(record["id"]);
    std::sort(faces.begin(), faces.end());
    EXPECT_EQ(faces, (std::vector{22, 24, 25}));
}

TEST_F(Carrying, AGroupsCornersStickToTheBox)
{
    Load(BoxAndGroup({2, 0.2, 0.7}, 0.5));
    Take("T_Move");
    Tip({2.25, 1.205, 0.45});
    Frames(20);
    Press({0.45, 1.503, 0.45}, [&] { Keep("stand a group on the box"); });
    const auto edit = Edit();
    ASSERT_EQ(edit.size(), 3u);
    EXPECT_EQ(edit[0], (Json{{"cmd", "edit_pick_group"}, {"id", 41}}));
    ExpectDelta(edit, {-70.866, 0, 11.811}, 0.001);
}

TEST_F(Carrying, TheOtherHandTurns)
{
    Load(BoxAndGroup({2, 0, 0}, 0.5));
    Take("T_Move");
    Tip({2.25, 0.505, 0.25});
    Frames(20);
    Press({2.25, 0.813, 0.25}, [&] {
        Tip({2.505, 0.56, 0.25}, LEFT);
        EXPECT_EQ(Hint(LEFT), "rotate/scale");
        Keep("offer to turn");
        Trigger(true, LEFT);
        Tip({2.25, 0.56, 0.5}, LEFT);
        Frames(30);
        Keep("turn a group");
        Trigger(false, LEFT);
    });
    ExpectDelta(Edit(), {0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1, 0, 98.425, -78.740, 12.205, 1}, 0.001);
}

TEST_F(CarryingWithoutScale, AGroupIsSetDownFlush)
{
    Load(BoxAndGroup({0.3, 0.3, 1.5}, 0.4));
    Take("T_MoveFreehand");
    Tip({0.5, 1.905, 0.5});
    Frames(20);
    Trigger(true);
    // Tilted by 3°, and 7 mm above the box.
    Hand({{"position", {0.499686, 1.416992, 0.438}}, {"rotation", {0, 0, 3}}});
    Frames(60);
    Keep("set a group down");
    Trigger(false);
    ExpectDelta(Edit(), {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, -19.685, 1}, 0.001);
}

TEST_F(Carrying, AGroupFallsOntoTheBoxOrPastIt)
{
    auto select_and_drop = [&] {
        peer.Send({{{"cmd", "selection"}, {"id_list", {41}}}, {}});
        Tip({1.2, 1.7, -0.3});
        Hand({{"stick", {0, -0.9}}});
        Frames(2);
        Hand({{"stick", {0, 0}}});
    };
    Load(BoxAndGroup({0.3, 0.3, 2}, 0.4));
    Take("T_MoveFreehand");
    select_and_drop();
    const auto edit = Edit();
    ASSERT_GE(edit.size(), 3u);
    EXPECT_NEAR(edit[edit.size() - 2]["delta"][14].get<double>(), -METRE, 0.2);
    EXPECT_EQ(edit.back(), (Json{{"cmd", "apply"}, {"op_name", "Move freehand"}, {"selected", 1}}));
    Frames(5);
    Keep("after a fall, until the answer");
    Answer(BoxAndGroup({0.3, 0.3, 1}, 0.4));
    Keep("after a fall");

    Answer(BoxAndGroup({3, 0.3, 2}, 0.4));
    select_and_drop();
    Frames(400);
    for (const auto& frame : peer.Received())
        EXPECT_NE(frame.record.at("cmd"), "edit_move");
    Keep("after a fall past the model", {5, 1.9, -1.9});

    select_and_drop();
    Frames(20);
    Trigger(true); // catches it
    Trigger(false);
    Frames(400);
    Keep("a group caught in its fall", {5, 1.9, -1.9});
    for (const auto& frame : peer.Received())
        EXPECT_NE(frame.record.at("cmd"), "edit_move");
    Click();
    EXPECT_FALSE(Edit().empty());
}

TEST_F(Carrying, TheAxesGoToACorner)
{
    Load(peers::MakeBox());
    Take("T_Axes");
    Tip({0.2, 0.2, -0.3});
    Frames(20);
    Keep("axes", {0.4, 0.35, -0.6});
    Tip({1, 1, 1});
    Frames(20);
    Click();
    const auto edit = Edit();
    ASSERT_EQ(edit.size(), 2u);
    EXPECT_EQ(edit[0]["org"], (std::vector{METRE, METRE, METRE}));
    EXPECT_EQ(edit[1]["op_name"], "Move Axes");
}
