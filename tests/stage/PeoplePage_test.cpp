// The settings page with the people of a session.

#include "stage/CloudPageTest.h"

class PeoplePage : public CloudPageTest {
protected:
    PeoplePage()
    {
        JoinSession();
        const Json anna{{"cmd", "connected"}, {"id", 2}, {"v", "Anna <b>"}, {"flags", 10}};
        cloud.Do({{"do", "text"}, {"to", 1}, {"text", anna}});
        OpenPage("Collaborators");
        EXPECT_TRUE(FramesUntil([&] { return FindText("Anna").has_value(); }));
    }
};

TEST_F(PeoplePage, ShowsNamesAsTheyAreAndWhatPeopleMayDo)
{
    EXPECT_TRUE(FindText("Anna <<i></i>b>")) << "a tag within the name would hide a part of it";
    EXPECT_TRUE(FindText("you</color>"));
    const auto editing = Find("Editing", "Anna");
    ASSERT_TRUE(editing);
    Press(*editing);
    EXPECT_TRUE(FramesUntil([&] {
        return CloudGets({{"cmd", "force_readonly"}, {"id", 2}, {"flags", 1}}).has_value();
    }));
    const auto knob = Find("Knob", "Anna");
    ASSERT_TRUE(knob);
    Press(*knob);
    EXPECT_FALSE(Find("Knob", "Anna")) << "until the session has answered";
    EXPECT_TRUE(FramesUntil(
        [&] { return CloudGets({{"cmd", "force_mute"}, {"id", 2}, {"flags", 1}}).has_value(); }));
    Frames(150);
    EXPECT_TRUE(Find("Knob", "Anna"));
}

TEST_F(PeoplePage, ASwitchIsStillPressedWhenSomebodyJoinsAndAnotherOneTurnsOffMyEditing)
{
    Tip(Find("Editing", "Anna").value());
    Trigger(true);
    const Json ben{{"cmd", "connected"}, {"id", 3}, {"v", "Ben"}, {"flags", 10}},
        view_only{{"cmd", "force_readonly"}, {"flags", 1}};
    for (const Json& text : {ben, view_only})
        cloud.Do({{"do", "text"}, {"to", 1}, {"text", text}});
    const Json behind{{"do", "send"}, {"record", {{"cmd", "debug"}, {"name", "Ben is there"}}}};
    cloud.Do({{"do", "desktop"}, {"to", 1}, {"line", behind}});
    ASSERT_TRUE(FramesUntil([&] { return !Logged("net debug: Ben is there").empty(); }));
    Frames(30);
    Trigger(false);
    EXPECT_TRUE(FramesUntil([&] {
        return CloudGets({{"cmd", "force_readonly"}, {"id", 2}, {"flags", 1}}).has_value();
    }));
    EXPECT_TRUE(FindText("Ben"));
}

TEST_F(PeoplePage, CallsEverybodyToWhereOneStands)
{
    stage.Do(R"({"do":"head","position":[1,1.6,2],"rotation":[0,90,0],"tracked":true})");
    PressWords("Everybody else");
    PressWords("teleport everybody to me");
    std::optional<Json> rally;
    ASSERT_TRUE(FramesUntil(
        [&] { return (rally = CloudGets({{"cmd", "teleport_around_me"}})).has_value(); }));
    constexpr double L = 39.37007874015748; // inches in a metre
    const std::pair<const char*, std::array<double, 3>> expected[] = {
        {"center", {L, 2 * L, 0}}, {"forward", {L, 0, 0}}, {"right", {0, L, 0}}};
    for (const auto& [key, value] : expected)
        for (size_t axis = 0; axis < 3; ++axis)
            EXPECT_NEAR((*rally)[key][axis], value[axis], 1e-3) << key;
    EXPECT_NEAR((*rally)["scale"], 1, 1e-3);
}

TEST_F(PeoplePage, WhatOneTypesTakesThePlaceOfTheOldName)
{
    PressWords("My figure");
    for (const char* key : {"S30", "S49", "S49", "S30"}) { // a, n
        const auto place = FindButton(key);
        ASSERT_TRUE(place) << key;
        Press(*place);
    }
    std::vector<std::string> texts;
    InTree(R"({"do":"tree"})",
           [&](const engine::JsonValue& object) { texts.push_back(TextOf(object).value_or("")); });
    EXPECT_THAT(texts, testing::Contains("anna"));
}
