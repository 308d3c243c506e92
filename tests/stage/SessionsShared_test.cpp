// What people of a session have in common, and how one calls all the others.

#include "stage/SessionsTest.h"

namespace {

using peers::Json;

class SessionsShared : public testing::Test {
protected:
    SessionsShared()
    {
        anna.Join();
        ben.Join();
    }
    // Where she is in nobody's picture.
    void StandAside()
    {
        ASSERT_TRUE(Together({&anna, &ben}, [&] { return ben.SeesHeadAt(anna.id, {0, 1.6, 0}); }));
        anna.Stand({3, 1.6, -3}, {});
        ASSERT_TRUE(Together({&anna, &ben}, [&] { return ben.SeesHeadAt(anna.id, {3, 1.6, -3}); }));
    }
    static void Press(Person& who, const std::string& words)
    {
        ASSERT_TRUE(who.FramesUntil([&] { return bool(who.FindText(words)); })) << words;
        who.Tip(*who.FindText(words));
        who.Click();
        who.Frames(10);
    }
    static void OpenPage(Person& who, const std::string& page)
    {
        who.Take("Settings");
        Press(who, page);
    }
    static double HeightOfSun(Person& who) // in degrees
    {
        double height = 0;
        who.InTree(R"({"do":"tree","root":"Static Lighting"})", [&](const engine::JsonValue& part) {
            if (part.At("name").Text() == "Directional Light")
                height = part.At("rotation").List().at(0).Number();
        });
        return height;
    }

    peers::Cloud cloud;
    Person anna{cloud}, ben{cloud};
};

} // namespace

TEST_F(SessionsShared, CutTheModelOpenForAll)
{
    StandAside();
    auto from_above = [&] { return ben.Look("cut-open", {0.5, 2.2, 0.5}, {90, 0, 0}); };
    const auto whole = from_above();
    anna.Take("T_SectionPlane");
    anna.Tip({-0.3, 0.7, 0.5});
    anna.Drag({-0.302, 1.104, 0.503});
    constexpr size_t ITS_TOP = 20000; // pixels
    EXPECT_TRUE(Together({&anna, &ben},
                         [&] { return Person::DifferingPixels(whole, from_above()) > ITS_TOP; }));
}

TEST_F(SessionsShared, LightTheModelForAll)
{
    StandAside();
    // Who lets the date decide keeps that sun; and the room has a light of its own.
    for (Person* person : {&anna, &ben}) {
        OpenPage(*person, "Rendering");
        Press(*person, "Sun by date and time");
    }
    const Json outside{{"cmd", "teleport"}, {"v", {0, 0, 0, 0, 1, 0, 1, 1, 1, 0, 0}}};
    ben.Desktop({{"do", "send"}, {"record", outside}});
    Press(anna, "Point the sun by hand");
    constexpr int LEAVES_THE_ROOM = 60; // frames
    anna.Frames(LEAVES_THE_ROOM);
    anna.Hand({{"rotation", {30, 60, 0}}});
    anna.Frames(5);
    anna.Click();
    EXPECT_TRUE(Together({&anna, &ben}, [&] {
        return std::abs(HeightOfSun(ben) - 30) < 0.1 && std::abs(HeightOfSun(anna) - 30) < 0.1;
    })) << HeightOfSun(ben);
}

TEST_F(SessionsShared, StandTogetherWhenOneCallsThem)
{
    StandAside();
    OpenPage(anna, "Collaborators");
    Press(anna, "Everybody else");
    Press(anna, "teleport everybody to me");
    constexpr double BESIDE = 0.42; // metres: not within her
    EXPECT_TRUE(Together({&anna, &ben}, [&] {
        const auto head = ben.HeadOf(anna.id).value_or(Person::Place{});
        return std::abs(std::hypot(head[0], head[2]) - BESIDE) < 0.01;
    }));
    Together({&anna, &ben}, 60);
    ben.Look("called", {0, 1.6, 0});
}
