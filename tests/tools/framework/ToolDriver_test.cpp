// One use of a tool, from its press to its end; and the wheel at the controllers.

#include <gmock/gmock.h>

#include "ToolTest.h"
#include "tools/framework/ToolDriver.h"

using namespace engine;
using testing::ElementsAre;

ENGINE_COMPONENT(TestTool)

namespace {

class Uses : public ToolTest {
public:
    using ToolTest::Change;
    using ToolTest::Trigger;
    void Run(const char* name, const std::function<void(TestTool&)>& how,
             const std::map<int, std::function<void(Uses&)>>& hand, int frames,
             const std::vector<std::string>& expected)
    {
        SCOPED_TRACE(name);
        tool->stops = tool->both_hands = tool->goes_on = false;
        if (how)
            how(*tool);
        for (int frame = 0; frame < frames; ++frame) {
            if (frame == 0)
                Trigger(true);
            if (auto now = hand.find(frame); now != hand.end())
                now->second(*this);
            Frames(1, FRAME);
        }
        EXPECT_EQ(Heard(), expected);
        Trigger(false, 0);
        Trigger(false);
        Change({.tracked = true});
        TipAt(PLACE);
        Frames(2, FRAME);
        ToolDriver::CancelFollowTool();
        Frames(70, FRAME); // no double click with the next one
        Heard();
    }
    void MoveBy(float metres) { TipAt(PLACE + Vector3(metres, 0, 0)); }
};

} // namespace

TEST_F(Uses, EndWhenTheHandSaysSo)
{
    auto release = [](Uses& t) { t.Trigger(false); };
    auto press = [](Uses& t) { t.Trigger(true); };
    auto lose = [](Uses& t) { t.Change({.tracked = false}); };
    auto find = [](Uses& t) { t.Change({.tracked = true}); };
    const std::vector<std::string> goes_on{"start"}, accepted{"start", "accept"},
        cancelled{"start", "cancel"};

    Run("a click goes on", {}, {{45, release}}, 60, goes_on);
    Run("the next press accepts, and starts nothing while it is held", {},
        {{45, release}, {60, press}}, 70, accepted);
    Run("a long press ends with its release", {}, {{46, release}}, 47, accepted);
    Run("a small movement is a click", {}, {{5, [](Uses& t) { t.MoveBy(0.04f); }}, {10, release}},
        20, goes_on);
    Run("a large one is a drag", {}, {{5, [](Uses& t) { t.MoveBy(0.06f); }}, {10, release}}, 11,
        accepted);
    Run(
        "no click for this tool", [](TestTool& tool) { tool.stops = true; }, {{10, release}}, 11,
        accepted);
    Run(
        "the other hand ends it", [](TestTool& tool) { tool.both_hands = true; },
        {{60, [](Uses& t) { t.Trigger(true, 0); }}}, 61, accepted);
    Run("a hand that is lost early", {}, {{10, lose}, {11, find}}, 20, cancelled);
    Run("a hand that is lost late", {}, {{60, lose}, {61, find}}, 70, cancelled);
    Run("a chain", [](TestTool& tool) { tool.goes_on = true; }, {{60, release}}, 80, accepted);
}

TEST_F(Uses, AToolThatFailsHearsOfAPressOnce)
{
    tool->fails = true;
    Trigger(true);
    Frames(10, FRAME);
    EXPECT_THAT(Heard(), ElementsAre("start"));
}

TEST_F(Uses, WhatAUseHasFoundGoesWithItWhicheverWayItEnds)
{
    EXPECT_FALSE(tool->found);
    EXPECT_THROW(tool->found->face.reset(), std::logic_error);
    struct Case {
        const char* name;
        std::function<void()> end;
        bool stays = false;
    };
    auto release = [&] {
        Trigger(false);
        Frames(1, FRAME);
    };
    auto failing = [&] {
        tool->fails_in_accept = true;
        release();
        tool->fails_in_accept = false;
    };
    auto chain = [&] {
        tool->goes_on = true;
        release();
        tool->goes_on = false;
    };
    for (const Case& c :
         {Case{"accepted", release}, Case{"accepted by a tool that fails", failing},
          Case{"cancelled", [&] { tool->Cancel(); }}, Case{"goes on", chain, true}}) {
        SCOPED_TRACE(c.name);
        Trigger(true);
        Frames(60, FRAME); // a drag
        ASSERT_TRUE(tool->found);
        c.end();
        EXPECT_EQ(bool(tool->found), c.stays);
        EXPECT_EQ(tool->face.expired(), !c.stays);
        Trigger(false);
        Frames(2, FRAME);
        ToolDriver::CancelFollowTool();
        Frames(70, FRAME); // no double click with the next one
    }
}

// ── Typed lengths ──

TEST(TypedLength, TakesWhatIsTypedAsLongAsItIsThere)
{
    auto length = std::make_unique<TypedLength>();
    const NumberRecognized typed = length->Listener();
    struct Case {
        char op;
        double value, expected;
    };
    for (const Case& c : {Case{' ', 0.5, 0.5}, Case{'+', 1, 3}, Case{'/', 4, 0.5}, Case{'-', 5, 0},
                          Case{'*', 3, 6}, Case{'*', 1e308, 6}}) { // infinite: no length
        length->Show(c.op == '*' && c.value > 3 ? 1e308 : 2);
        typed(c.op, c.value);
        EXPECT_EQ(length->Fixed(), c.expected) << c.op << c.value;
    }
    TypedLength moved = std::move(*length);
    typed(' ', 1);
    EXPECT_EQ(moved.Fixed(), 1) << "the keypad stays open over the move";
    moved = {};
    typed(' ', 2);
    EXPECT_EQ(moved.Fixed(), 0);
}

// ── The wheel ──

TEST_F(ToolTest, AHeldStickStepsAfterAWhileAndThenFaster)
{
    for (float other_stick : {0.0f, 0.3f}) {
        tool->SetTextOnControllersWithWheel("1");
        Frames(1, FRAME);
        Change({.stick = Vector2(0, other_stick)}, 0);
        Change({.stick = Vector2(0, 1)});
        std::vector<int> steps;
        for (int frame = 0; frame < 64; ++frame) {
            Frames(1, FRAME);
            if (!Heard().empty())
                steps.push_back(frame);
        }
        EXPECT_THAT(steps, ElementsAre(0, 29, 39, 49, 59)) << "other stick at " << other_stick;
        Change({.stick = Vector2(0)});
        Frames(2, FRAME);
        Heard();
    }
}

TEST_F(ToolTest, AStickThatSprangBackStepsAgainAtOnce)
{
    tool->SetTextOnControllersWithWheel("1");
    Frames(1, FRAME);
    for (int push = 0; push < 2; ++push) {
        Change({.stick = Vector2(0, 1)});
        Frames(5, FRAME);
        Change({.stick = Vector2(0)});
        Frames(1, FRAME);
    }
    EXPECT_THAT(Heard(), ElementsAre("up", "up"));
}

TEST_F(ToolTest, AStickPushedAsideTurnsNoWheel)
{
    tool->SetTextOnControllersWithWheel("1");
    Frames(1, FRAME);
    Change({.stick = Vector2(1, 0)});
    Frames(64, FRAME);
    EXPECT_THAT(Heard(), testing::IsEmpty());
}

// ── Texts ──

TEST_F(ToolTest, TheHighestTextShowsAndTheNextOneComesBackWithItsWheel)
{
    auto shown = [&] {
        auto text = texts->object->Below<Text>(true).at(0);
        return texts->object->ActiveSelf() ? text->text : "none";
    };
    EXPECT_EQ(shown(), "none");
    tool->SetTextOnControllersWithWheel("<left!>8 sides");
    EXPECT_EQ(shown(), "8 sides");
    EXPECT_TRUE(TextOnController::scroll_wheels_active());
    texts->SetText(TextOnController::Temporary, "saved", {}, 5);
    EXPECT_EQ(shown(), "saved");
    EXPECT_FALSE(TextOnController::scroll_wheels_active());
    Frames(int(4.9 / FRAME), FRAME);
    EXPECT_EQ(shown(), "saved");
    Frames(int(0.2 / FRAME), FRAME);
    EXPECT_EQ(shown(), "8 sides");
    EXPECT_TRUE(TextOnController::scroll_wheels_active());

    texts->SetText(TextOnController::Temporary, "saved", {}, 5);
    texts->SetText(TextOnController::Scale, "1:10"); // ends a notice at once
    EXPECT_EQ(shown(), "1:10");
    texts->Deactivate(TextOnController::Scale);
    ToolBase::RemoveTextOnControllers();
    EXPECT_EQ(shown(), "none");
}
