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

} // namespace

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
