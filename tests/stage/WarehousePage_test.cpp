// The settings page that searches for models.

#include "engine/gpu/Texture.h"
#include "stage/CloudPageTest.h"

class WarehousePage : public CloudPageTest {
protected:
    WarehousePage()
    {
        Load(peers::MakeBox());
        SetPage("/wh/suggestions", "armchair\nwheelchair");
        OpenPage("Warehouse");
    }
    void SetPage(const std::string& path, const Json& body, bool hold = false)
    {
        cloud.Do({{"do", "page"}, {"path", path}, {"body", body}, {"hold", hold}});
    }
    void Type(const std::vector<std::string>& keys) // by their names
    {
        for (const std::string& key : keys) {
            const auto place = Find(key);
            ASSERT_TRUE(place) << key;
            Press(*place);
        }
    }
    Json Requests() { return cloud.Do({{"do", "requests"}}); }
    int Asked(const std::string& path) // how often
    {
        const Json requests = Requests()["requests"];
        return int(std::count(requests.begin(), requests.end(), path));
    }
    bool FramesUntilAsked(const std::string& path, int times = 1)
    {
        return FramesUntil([&] { return Asked(path) == times; });
    }
    Json Hits(int count) const
    {
        Json hits = Json::array();
        for (int i = 0; i < count; ++i)
            hits.push_back({{"name", "Chair " + std::to_string(i)},
                            {"author", "<b>Ben</b>"},
                            {"size", 1'500'000},
                            {"t", Page("/thumbnail/" + std::to_string(i))},
                            {"s", "https://models/" + std::to_string(i)}});
        return {{"results", hits}};
    }

    const std::vector<std::string> CHAIR{"S46", "S35", "S30", "S23", "S19"}, ENTER{"S28"};
    const std::string SEARCH = "/wh/search?q=chair&page=0&version=0";
};

TEST_F(WarehousePage, FindsAModelAndPlacesIt)
{
    SetPage("/wh/search", Hits(12));
    SetPage("/thumbnail/", "", true);
    Type(CHAIR);
    EXPECT_TRUE(FramesUntil([&] { return FindText("armchair").has_value(); }));
    Type(ENTER);
    ASSERT_TRUE(FramesUntilAsked(SEARCH));
    ASSERT_TRUE(FramesUntil([&] { return FindText("Chair 1").has_value(); }));
    EXPECT_TRUE(FindText("by <b>Ben</b>"));

    ASSERT_TRUE(FramesUntilAsked("/thumbnail/2"));
    Frames(50);
    EXPECT_EQ(Requests()["open"], 3);
    SetPage("/thumbnail/", "no picture");
    EXPECT_TRUE(FramesUntilAsked("/thumbnail/11"));
    EXPECT_LE(Requests()["most"], 3);

    const auto line = FindText("Chair 1");
    Tip(*line);
    Frames(100);
    EXPECT_TRUE(FindText("1.4 MB"));
    Press(*line);
    EXPECT_TRUE(FindText("Put it into the model"));
    Tip({1.004, 0.003, -0.003});
    EXPECT_EQ(Hint(), "download (1.4 MB)");
    Click();
    const auto edit = Edit();
    ASSERT_EQ(edit.size(), 2u);
    EXPECT_EQ(edit[0]["cmd"], "edit_download_model");
    EXPECT_EQ(edit[0]["model_url"], "https://models/1");
    const std::array center{39.37007874015748, 0.0, 0.0};
    for (size_t axis = 0; axis < 3; ++axis)
        EXPECT_NEAR(edit[0]["center"][axis], center[axis], 1e-6);
    EXPECT_EQ(edit[1]["op_name"], "Place warehouse model");
    EXPECT_EQ(edit[1]["selected"], 1);
    EXPECT_FALSE(FindText("Put it into the model"));
}

TEST_F(WarehousePage, CanSearchAgainAfterAnAnswerThatNeverCameOrWasNone)
{
    SetPage("/wh/search", "", true);
    Type(CHAIR);
    Type(ENTER);
    ASSERT_TRUE(FramesUntilAsked(SEARCH));
    EXPECT_TRUE(Find("Wait"));
    Frames(31 * 20, 1 / 20.0);
    EXPECT_FALSE(Find("Wait"));
    EXPECT_TRUE(FindText("Network problem"));

    SetPage("/wh/search", "oops");
    PressWords("Load more");
    ASSERT_TRUE(FramesUntilAsked(SEARCH, 2));
    EXPECT_TRUE(FramesUntil([&] { return !Find("Wait"); }));

    SetPage("/wh/search", Hits(0));
    PressWords("Load more");
    EXPECT_TRUE(FramesUntil([&] { return FindText("No models found").has_value(); }));

    SetPage("/wh/search", Hits(1));
    PressWords("Load more");
    EXPECT_TRUE(FramesUntil([&] { return FindText("Chair 0").has_value(); }));
}

TEST_F(WarehousePage, ListsOnesOwnModelsThroughTheDesktop)
{
    constexpr char PICTURE[] = // a PNG of 3 × 2 pixels
        "iVBORw0KGgoAAAANSUhEUgAAAAMAAAACCAIAAAASFvFNAAAAEE"
        "lEQVR4nGP4z8AAQQxwFgBB0gX7h/C5SAAAAABJRU5ErkJggg==";
    // The next request with that address of a thumbnail gets these fields.
    auto answer = [&](const std::string& thumbnail, Json reply) {
        std::optional<peers::Frame> asked;
        ASSERT_TRUE(FramesUntil([&] {
            return (asked = peer.Wait({{"cmd", "private_warehouse"}, {"thumb_url", thumbnail}}, 0))
                .has_value();
        }));
        reply["id"] = asked->record.at("id");
        peer.Send({{{"cmd", "private_warehouse_reply"}, {"name", reply.dump()}}, {}});
        peer.Flush();
    };
    PressWords("private models");
    answer("", {{"results", {{{"name", "Lamp"}, {"author", "me"}, {"t", "lamp.png"}}}}});
    EXPECT_TRUE(FramesUntil([&] { return FindText("Lamp").has_value(); }));
    answer("lamp.png", {{"data", PICTURE}});
    EXPECT_TRUE(FramesUntil([&] {
        const auto tree = stage.Ask(R"({"do":"tree","root":"SettingsDialog"})");
        return tree.find(R"("texture":[3,2])") != tree.npos;
    }));
}
