#include "tools/selecting/T_LaserSelect.h"

#include "tools/selecting/SelectTest.h"

using namespace engine;

namespace {

class Laser : public SelectTest {
protected:
    void AddTools(SceneObject& icon) override
    {
        auto laser = icon.Add<T_LaserSelect>();
        laser->plusPointer = laser->minusPointer = Resource<O_Pointer>("Selecting/Laser Add");
        laser->plusMat = laser->minusMat = laser->cantApplyMat =
            Resource<Material>("Selecting/Adding Ray");
    }
    int Count() { return selection().currently_selected.Count(); }
};

} // namespace

TEST_F(Laser, SelectsWhatItHasFoundWhileTheModelIsBusy)
{
    Load(peers::MakeBox());
    Hold({0.5, 0.5, -1});
    ASSERT_EQ(ToolDriver::CurrentHints(Hand()).hint,
              "select face (double/triple click for adjacent)");
    {
        const BusyModel busy(*Root().geometry);
        SettledFrames(3); // searches that find it busy
        Trigger(true);
        Frames(1);
        EXPECT_EQ(Count(), 1);
    }
    Trigger(false);
    SettledFrames(2);
    EXPECT_EQ(Count(), 1);
}

TEST_F(Laser, SweepsInOneSenseAndDeselectsAllInEmptySpace)
{
    Load(peers::MakeBox());
    Hold({0.5, 0.5, -1});
    Trigger(true);
    SettledFrames(2);
    MoveTo({0.5, 2, -1}); // over it, into nothing
    SettledFrames(2);
    manager->objects[1]->transform->SetRotation(Euler({35, 0, 0})); // down to the top
    SettledFrames(3);
    EXPECT_EQ(Count(), 2);
    manager->objects[1]->transform->SetRotation({1, 0, 0, 0});
    SettledFrames(3);
    Trigger(false);
    SettledFrames(2);
    EXPECT_EQ(Count(), 2);
    Rest();
    EXPECT_EQ(ToolDriver::CurrentHints(Hand()).hint, "deselect all");
    Click();
    EXPECT_EQ(Count(), 0);

    Hold({0.5, 0.5, -1});
    Rest();
    DoubleClick();
    EXPECT_EQ(Count(), 1 + 4) << "a face with its sides";
    Click();
    EXPECT_EQ(Count(), 6 + 12);
}

TEST_F(Laser, TakesQuickClicksOnTwoThingsForOneClickEach)
{
    Load(peers::MakeBox({.groups = {{{2, 5, 0}}, {{3, 5, 0}}}}));
    Hold({2.8, 0.5, 0});
    Click();
    manager->objects[1]->transform->SetRotation(Euler({0, 5, 0})); // the hand stays in its place
    SettledFrames(3);
    Click();
    EXPECT_EQ(Count(), 2);
    EXPECT_THAT(Told(), testing::IsEmpty());
    Rest();
    DoubleClick();
    const auto told = Told();
    ASSERT_FALSE(told.empty());
    EXPECT_EQ(told[0], (Json{{"cmd", "open_close_group"}, {"id", 42}, {"close_group", 0}}));
}

TEST_F(Laser, OpensWhatTheFirstClickWasOnThoughTheHandTrembles)
{
    struct Case {
        const char* name;
        double x; // of the hand, before a group from 2 to 3 and its neighbour
        float in_first_click, in_second; // degrees
    };
    for (const auto& [name, x, in_first_click, in_second] :
         {Case{"to the next group", 2.98, 0, 0.4f},
          {"off all groups", 2.02, 0, -0.4f},
          {"to the next group and back", 2.98, 0.4f, 0}}) {
        SCOPED_TRACE(name);
        Load(peers::MakeBox({.groups = {{{2, 5, 0}}, {{3, 5, 0}}}}));
        auto turn = [&](float degrees) {
            manager->objects[1]->transform->SetRotation(Euler({0, degrees, 0}));
            SettledFrames(3);
        };
        turn(0);
        Hold({x, 0.5, 0});
        Rest();
        Trigger(true);
        SettledFrames(2);
        turn(in_first_click);
        Trigger(false);
        turn(in_second);
        Click();
        const auto told = Told();
        ASSERT_FALSE(told.empty());
        EXPECT_EQ(told[0], (Json{{"cmd", "open_close_group"}, {"id", 41}, {"close_group", 0}}));
    }
}
