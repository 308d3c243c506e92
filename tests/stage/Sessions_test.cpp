// Two people in one session, each with a program and a desktop of their own.

#include "peers/Cloud.h"
#include "stage/StageTest.h"

namespace {

using peers::Json;

struct Person {
    explicit Person(const peers::Cloud& cloud)
        : stage({"--set", "unity_multiedit_server=" + cloud.Address("/multiedit/f1"), "--set",
                 "unity_continuous_movement=0"})
    {
        stage.Do(R"({"do":"frames","n":30})");
        desktop.Connect("127.0.0.1", stage.Port());
        desktop.Send({{{"cmd", "load_remote_model"}, {"name", "multiedit:123 456 789"}}, {}});
    }
    // Whether that other person's figure has something there.
    bool Sees(const std::string& player, std::array<double, 3> place)
    {
        const engine::JsonValue tree = stage.Do(R"({"do":"tree"})");
        for (const auto& root : tree.At("tree").List())
            if (IsThere(root, player, place, false))
                return true;
        return false;
    }

    StageProcess stage;
    peers::Peer desktop;

private:
    static bool IsThere(const engine::JsonValue& object, const std::string& player,
                        const std::array<double, 3>& place, bool within)
    {
        within |= object.At("name").Text() == player;
        const auto& position = object.At("position").List();
        double distance = 0;
        for (size_t axis = 0; axis < 3; ++axis)
            distance = std::max(distance, std::abs(position[axis].Number() - place[axis]));
        if (within && object.At("shown").Bool() && distance < 0.001)
            return true;
        for (const auto& child : object.At("children").List())
            if (IsThere(child, player, place, within))
                return true;
        return false;
    }
};

} // namespace

TEST(Sessions, ShowEachOneWhereTheOtherStands)
{
    peers::Cloud cloud;
    Person anna(cloud), ben(cloud);
    const auto meet = [&](std::array<double, 3> place) {
        const auto end = std::chrono::steady_clock::now() + PATIENCE;
        while (!ben.Sees("Player 1", place)) {
            if (std::chrono::steady_clock::now() > end)
                return false;
            for (Person* person : {&anna, &ben})
                person->stage.Do(R"({"do":"frames","n":5})");
        }
        return true;
    };
    // Who comes into a model stands where it wants them, wherever their head was before.
    ASSERT_TRUE(meet({0, 1.6, 0}));
    anna.stage.Do(R"({"do":"head","position":[1,1.6,2],"rotation":[0,90,0],"tracked":true})");
    EXPECT_TRUE(meet({1, 1.6, 2}));
}
