// The page with the model's scenes, under a hand.

#include "stage/PageTest.h"

namespace {

class ScenesPage : public PageTest {
protected:
    ScenesPage() : PageTest("Scenes", {Scenes({"Door [QUORVANE auto]", "Roof"})}) {}

    static Json Scenes(const std::vector<std::string>& names)
    {
        return {{"cmd", "scenes"}, {"names", names}};
    }
    static std::vector<std::string> Renames(const std::vector<Json>& edit)
    {
        std::vector<std::string> renames;
        for (const Json& record : edit)
            if (record["cmd"] == "edit_rename_scene")
                renames.push_back(record["index"].dump() + record["old_name"].get<std::string>() +
                                  " > " + record["new_name"].get<std::string>());
        return renames;
    }
};

class Sample : public PageTest {
protected:
    Sample() : PageTest("Scenes", {}, peers::MakeTown()) { peer.is_sample = true; }
    double Scale()
    {
        const auto model = stage.Do(R"({"do":"tree","root":"Model"})");
        return model.At("tree").List().at(0).At("scale").List().at(0).Number();
    }
};

} // namespace

TEST_F(Sample, LeadsToItsScenesAndSaysThatItKeepsNoEdit)
{
    EXPECT_LT(Scale(), 0.1);
    Press("At the fountain");
    EXPECT_TRUE(FramesUntil([&] { return Scale() == 1; }));
    Press("Add scenes");
    Tip({0.3, 1.2, 0.3});
    Click();
    EXPECT_TRUE(FramesUntil([&] { return FindText("A sample keeps\nno changes").has_value(); }));
}

TEST_F(ScenesPage, OneSceneAtMostIsAutomatic)
{
    OpenMenuOf("Roof");
    Press("go here when opening model");
    std::vector<Json> edit = Edit();
    EXPECT_EQ(Renames(edit), (std::vector<std::string>{"0Door [QUORVANE auto] > Door",
                                                       "1Roof > Roof [Quorvane auto]"}));
    ASSERT_FALSE(edit.empty());
    EXPECT_EQ(edit.back(), (Json{{"cmd", "apply"}, {"op_name", "Rename scene"}, {"selected", 1}}));

    peer.Send({Scenes({"Door", "Roof [Quorvane auto]"}), {}});
    peer.Flush();
    EXPECT_TRUE(FramesUntil([&] { return FindText("Roof [Quorvane auto]").has_value(); }));
    OpenMenuOf("Roof");
    Press("go here when opening model");
    EXPECT_EQ(Renames(Edit()), (std::vector<std::string>{"1Roof [Quorvane auto] > Roof"}));
}

TEST_F(ScenesPage, TheButtonIsStillPressedWhenTheDesktopAddsASceneMeanwhile)
{
    Tip(FindText("Add scenes").value());
    Trigger(true);
    peer.Send({Scenes({"Door", "Roof", "Yard"}), {}});
    peer.Flush();
    Frames(20);
    Trigger(false);
    EXPECT_TRUE(FramesUntil([&] { return FindText("Yard").has_value(); }));
    Tip({0.3, 1.2, 0.3});
    EXPECT_EQ(Hint(), "add scene at your view position");
}

TEST_F(ScenesPage, APressLeadsThereUnlessTheModelIsLocked)
{
    Press("Roof");
    const auto change = peer.Wait({{"cmd", "change_to_scene"}});
    ASSERT_TRUE(change);
    EXPECT_EQ(change->record.at("index"), 1);

    Press("Lock model position");
    Press("lock current position");
    EXPECT_TRUE(FramesUntil([&] { return FindText("Unlock model position").has_value(); }));
    Press("Roof");
    Press("Unlock model position");
    EXPECT_TRUE(FramesUntil([&] { return FindText("Lock model position").has_value(); }));
    EXPECT_FALSE(peer.Wait({{"cmd", "change_to_scene"}}, 0));
}

TEST_F(ScenesPage, AFlippedModelIsLockedAsItStands)
{
    auto turned = [&] {
        const auto model = stage.Do(R"({"do":"tree","root":"Model"})");
        return model.At("tree").List().at(0).At("rotation").List().at(0).Number();
    };
    Take("T_Teleport");
    Tip({0.3, 1, 0.1});
    Menu();
    Frames(10);
    Press("flip world 90°");
    Frames(60); // behind the black
    const double flipped = turned();
    ASSERT_NE(flipped, 0);
    Take("Settings");
    Frames(20);
    Press("Scenes");
    Press("Lock model position");
    Tip(FindText("lock current position").value());
    Click();
    for (int i = 0; i < 40; ++i) {
        Frames(1);
        ASSERT_EQ(turned(), flipped) << "after " << i << " frames";
    }
    EXPECT_TRUE(FindText("Unlock model position"));
}

TEST_F(ScenesPage, EachPressKeepsTheViewAsAScene)
{
    using testing::DoubleNear;
    using testing::Pointwise;
    Press("Add scenes");
    stage.Do(R"({"do":"head","position":[1,1.6,2],"rotation":[0,0,0]})");
    Tip({0.3, 1.2, 0.3});
    EXPECT_EQ(Hint(), "add scene at your view position");
    Click();
    const std::vector<Json> edit = Edit();
    ASSERT_EQ(edit.size(), 3u); // the first names the opened group
    EXPECT_EQ(edit[1]["cmd"], "edit_add_scene");
    EXPECT_EQ(edit[2]["op_name"], "Add scene");
    const double metre = 39.37007874015748;
    auto near = [&](const char* field, std::vector<double> expected) {
        EXPECT_THAT(edit[1][field].get<std::vector<double>>(),
                    Pointwise(DoubleNear(0.01), expected))
            << field;
    };
    near("eye", {metre, 2 * metre, 1.6 * metre});
    near("target", {metre, 18 * metre, 1.6 * metre});
    near("teleport", {metre, 2 * metre, 0, 0, metre, 0, 1, 0, 1, 0, 1});

    EXPECT_EQ(Hint(), "add more scenes at your view position");
    constexpr int LONG = 60; // frames
    Trigger(true);
    Frames(LONG);
    Trigger(false);
    EXPECT_EQ(Edit().size(), 3u);
    EXPECT_FALSE(peer.Wait({{"cmd", "edit_add_scene"}}, 0.5)) << "one press has added two";
}
