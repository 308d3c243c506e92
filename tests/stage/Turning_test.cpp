// Hands turn, scale and sculpt what the desktop has sent, and it hears exactly that.

#include "engine/KeepPicture.h"
#include "engine/TestFolder.h"
#include "engine/platform/Files.h"
#include "stage/HandTest.h"

using namespace engine;

namespace {

peers::Model BoxAndGroup()
{
    peers::BoxLook look;
    look.groups = {{{2, 0, 0}, 0.5}};
    return peers::MakeBox(look);
}

class Turning : public HandTest {
protected:
    explicit Turning(std::vector<std::string> arguments = {}) : HandTest(std::move(arguments)) {}

    void LoadSelectedGroup()
    {
        Load(BoxAndGroup());
        peer.Send({{{"cmd", "selection"}, {"id_list", {41}}}, {}});
        peer.Flush();
        Frames(20);
    }
    // As a person sees it who stands there and looks at the place. Only for those who look.
    void Picture(const std::string& name, const Place& from, const Place& at)
    {
        if (!std::getenv("PICTURES"))
            return;
        constexpr double DEGREES = 180 / std::numbers::pi;
        const double x = at[0] - from[0], y = at[1] - from[1], z = at[2] - from[2];
        stage.Do(Json{{"do", "head"},
                      {"tracked", true},
                      {"position", from},
                      {"rotation",
                       {-std::atan2(y, std::hypot(x, z)) * DEGREES, std::atan2(x, z) * DEGREES, 0}}}
                     .dump());
        Frames(5); // labels turn to the eyes
        const Path file = folder.path / "picture.png";
        stage.Do(Json{{"do", "picture"}, {"file", file.string()}, {"size", {1200, 900}}}.dump());
        KeepPicture(DecodeImage(engine::ReadFile(file)).value(), name);
    }
    void Prefer(const char* key, const char* value)
    {
        stage.Do(Json{{"do", "preference"}, {"key", key}, {"value", value}}.dump());
    }
    // Of the selected group: its picks, what is done to it, the name of the step.
    static void ExpectEdit(const std::vector<Json>& edit, int copies,
                           const std::vector<double>& delta, const std::string& name)
    {
        ASSERT_EQ(edit.size(), 5u);
        EXPECT_EQ(edit[0], (Json{{"cmd", "edit_pick_group"}, {"id", 41}}));
        EXPECT_EQ(edit[1]["cmd"], "edit_save_old_selection");
        EXPECT_EQ(edit[2], edit[0]);
        EXPECT_EQ(edit[3]["copy"], copies);
        EXPECT_THAT(edit[3]["delta"].get<std::vector<double>>(),
                    testing::Pointwise(testing::DoubleNear(1e-6), delta));
        EXPECT_EQ(edit[4], (Json{{"cmd", "apply"}, {"op_name", name}, {"selected", 1}}));
    }

private:
    TestFolder folder;
};

} // namespace

TEST_F(Turning, AGroupByAQuarter)
{
    LoadSelectedGroup();
    Take("T_Rotate");
    Tip({1.996, -0.003, -0.004});
    EXPECT_EQ(Hint(), "rotate selection");
    Picture("rotate-1-hover", {1.8, 0.25, -0.4}, {2, 0.03, 0});
    Trigger(true);
    Tip({2.504, -0.003, -0.003});
    Frames(60);
    Picture("rotate-2-where-it-begins", {2.6, 0.4, -0.4}, {2.5, 0, 0});
    Trigger(false);
    Tip({2.002, 0.003, 0.1});
    EXPECT_EQ(Hint(), "rotate by 90°");
    Picture("rotate-3-a-quarter", {2.1, 0.7, -0.3}, {2.0, 0, 0.1});
    Click();
    ExpectEdit(Edit(), 0, {0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1, 0, 78.740157, -78.740157, 0, 1},
               "Rotate");
}

TEST_F(Turning, AGroupInARingOfSteps)
{
    LoadSelectedGroup();
    Take("T_Rotate");
    Tip({1.996, -0.003, -0.004});
    Drag({2.504, -0.003, -0.003});
    Tip({1.95, 0.002, 0.0866});
    Hand({{"stick", {0, -0.9}}});
    Frames(50, 1 / 64.0);
    Hand({{"stick", {0, 0}}});
    Frames(5);
    EXPECT_TRUE(FindText("30°×4"));
    Picture("rotate-4-steps", {2.0, 1.3, -1.3}, {2.0, 0.1, 0.1});
    Click();
    ExpectEdit(Edit(), 4,
               {0.866025, 0.5, 0, 0, -0.5, 0.866025, 0, 0, 0, 0, 1, 0, 10.549181, -39.370079, 0, 1},
               "Rotate copy");
}

TEST_F(Turning, AGroupTwiceAsWide)
{
    LoadSelectedGroup();
    Take("T_Scale");
    Tip({2.503, 0.252, 0.249});
    EXPECT_EQ(Hint(), "scale along axis");
    Picture("scale-1-hover", {2.9, 0.8, -0.6}, {2.3, 0.2, 0.2});
    Trigger(true);
    Tip({3.003, 0.252, 0.249});
    Frames(60);
    EXPECT_TRUE(FindText("2×"));
    Picture("scale-2-twice-as-wide", {3.2, 0.9, -0.8}, {2.6, 0.2, 0.2});
    Trigger(false);
    ExpectEdit(Edit(), 0, {2, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, -78.740157, 0, 0, 1}, "Scale");
    Picture("scale-3-blinks", {3.2, 0.9, -0.8}, {2.6, 0.2, 0.2});
}

TEST_F(Turning, TheOtherHandChoosesWhatStays)
{
    LoadSelectedGroup();
    Take("T_Scale");
    Tip({2.503, 0.252, 0.249});
    Frames(10);
    Trigger(true);
    Tip({2.25, 0.25, 0.25}, LEFT);
    EXPECT_EQ(Hint(LEFT), "change fixpoint");
    Click(LEFT);
    Tip({2.753, 0.252, 0.249});
    Frames(60);
    Picture("scale-4-about-the-centre", {3.2, 0.9, -0.8}, {2.4, 0.2, 0.2});
    Trigger(false);
    ExpectEdit(Edit(), 0, {2, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, -88.582677, 0, 0, 1}, "Scale");
}

TEST_F(Turning, ACornerIsPulled)
{
    constexpr double METRE = 39.37007874015748; // inches
    Prefer("unity_sculpt_split", "0");
    Load(peers::MakeBox());
    Take("T_Smoove");
    Tip({1.004, 1.003, 1.004});
    EXPECT_EQ(Hint(), "sculpt");
    Picture("sculpt-1-hover", {1.5, 1.3, 0.5}, {1, 1, 1});
    Drag({1.003, 1.203, 1.002});
    const auto edit = Edit();
    ASSERT_EQ(edit.size(), 2u);
    EXPECT_EQ(edit[0]["cmd"], "edit_sculpt");
    const auto places = edit[0]["vv"].get<std::vector<double>>();
    const auto edges = edit[0]["edges"].get<std::vector<int>>();
    ASSERT_EQ(places.size(), 7 * 6u);
    EXPECT_EQ(edges.size(), 12 * 2u);
    EXPECT_GE(*std::min_element(edges.begin(), edges.end()), 0);
    int moved = 0;
    for (auto at = places.begin(); at != places.end(); at += 6)
        if (!std::equal(at, at + 3, at + 3)) {
            ++moved;
            EXPECT_THAT(std::vector<double>(at, at + 6),
                        testing::Pointwise(testing::DoubleNear(1e-6),
                                           {METRE, METRE, METRE, METRE, METRE, 47.244094}));
        }
    EXPECT_EQ(moved, 1);
    EXPECT_EQ(edit[1], (Json{{"cmd", "apply"}, {"op_name", "Sculpt"}, {"selected", 1}}));
}

TEST_F(Turning, AFaceBends)
{
    constexpr double METRE = 39.37007874015748; // inches
    Prefer("unity_sculpt_split", "0.5");
    Prefer("unity_sculpt_smooth2", "1");
    Load(peers::MakeBox());
    Take("T_Smoove");
    Tip({0.5, 1.005, 0.5});
    Frames(20);
    Trigger(true);
    Tip({0.502, 1.203, 0.499});
    Frames(60);
    Picture("sculpt-2-a-face", {1.1, 1.75, -0.5}, {0.5, 1.05, 0.5});
    Trigger(false);
    const auto edit = Edit();
    ASSERT_EQ(edit.size(), 2u);
    const auto places = edit[0]["vv"].get<std::vector<double>>();
    const auto edges = edit[0]["edges"].get<std::vector<int>>();
    const struct {
        double x, y, rises;
    } cases[] = {{0.5, 0.5, 7.874}, {0.5, 0.25, 3.937}, {0.25, 0.25, 1.552}, {0, 0, 0}, {1, 1, 0}};
    for (const auto& one : cases) {
        int found = 0;
        for (size_t i = 0; i < places.size(); i += 6)
            if (std::hypot(places[i] - one.x * METRE, places[i + 1] - one.y * METRE) < 1e-6 &&
                std::abs(places[i + 2] - METRE) < 1e-6) {
                ++found;
                EXPECT_NEAR(places[i + 5] - places[i + 2], one.rises, 0.001) << one.x << one.y;
            }
        EXPECT_EQ(found, 1) << one.x << ", " << one.y;
    }
    std::set<std::pair<int, int>> pairs;
    for (size_t i = 0; i < edges.size(); i += 2)
        EXPECT_TRUE(
            pairs.insert(std::minmax({edges[i], edges[i + 1] < 0 ? ~edges[i + 1] : edges[i + 1]}))
                .second);
}

TEST_F(Turning, AnOldExtensionCantSculpt)
{
    peers::BoxLook look;
    look.extension = 260000;
    Load(peers::MakeBox(look));
    Take("T_Smoove");
    Tip({1.004, 1.003, 1.004});
    Frames(10);
    Drag({1.003, 1.203, 1.002});
    Frames(60);
    EXPECT_TRUE(FindText("26.0.1"));
    EXPECT_FALSE(peer.Wait({{"cmd", "edit_sculpt"}}, 0));
}
