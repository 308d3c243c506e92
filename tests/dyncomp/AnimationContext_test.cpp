// What a click on a dynamic component moves, and in which order.

#include <gmock/gmock.h>

#include "core/RunTest.h"
#include "dyncomp/Components.h"

namespace {

class Clicks : public RunTest {
protected:
    // The value of that placement cell after so many seconds; none: it doesn't move.
    std::optional<double> After(double seconds, const char16_t* cell, const Group& clicked,
                                int action_number = 0)
    {
        errors.clear();
        auto context = AnimationContext::IsComplexAnimation(
            clicked, [this](const std::string& error) { errors.push_back(error); });
        if (!context)
            return std::nullopt;
        play = context->ExtractAnimation(action_number);
        play.activate_time(seconds);
        for (const auto& one : play.animated_geometry_cells)
            if (one->name == cell)
                return one->value.AsDouble();
        return std::nullopt;
    }
    AnimationContext::Play play;
    std::vector<std::string> errors;
};

} // namespace

TEST_F(Clicks, GoThroughTheStatesAndWrapAround)
{
    auto with_state = [](const char* state) {
        return MakeComponent({"x", "0", "onclick", "animate(nosuch,1);animate(x,10,20,30)",
                              "_onclick_state2", state});
    };
    const struct {
        const char* saved;
        int clicks;
        double from, to;
    } cases[] = {{"0", 0, 10, 20},           {"0", 2, 30, 10},
                 {"1", 0, 20, 30},           {"-1", 0, 30, 10},
                 {"-1000000000", 0, 30, 10}, {"2147483647", 2147483647, 30, 10},
                 {"no number", 1, 20, 30}};
    for (const auto& one : cases) {
        EXPECT_EQ(After(0, u"x", with_state(one.saved), one.clicks), one.from) << one.saved;
        EXPECT_EQ(After(1, u"x", with_state(one.saved), one.clicks), one.to) << one.saved;
    }
}

TEST_F(Clicks, ComputeWhatDependsOnThemInOrder)
{
    // Each names the next one before that has a value, and the ring at the end names itself.
    constexpr int LENGTH = 10000;
    std::vector<std::string> attrs{"onclick",
                                   "animate(c0,0,10)",
                                   "c0",
                                   "0",
                                   "x",
                                   "0",
                                   "_x_formula",
                                   "c9999+ring",
                                   "ring",
                                   "1",
                                   "_ring_formula",
                                   "ring+0*c0"};
    for (int i = 1; i < LENGTH; ++i) {
        const std::string name = "c" + std::to_string(i);
        attrs.insert(attrs.end(),
                     {name, "0", "_" + name + "_formula", "c" + std::to_string(i - 1) + "+1"});
    }
    EXPECT_EQ(After(1, u"x", MakeComponent(attrs)), 10 + LENGTH - 1 + 1);
    EXPECT_THAT(errors, testing::IsEmpty());
}

TEST_F(Clicks, LeaveOutWhatFailsAndSayWhere)
{
    const Group faulty = MakeComponent({"_name", "f", "x", "7", "_x_formula", "a!x+nosuch"}),
                infinite = MakeComponent({"_name", "i", "y", "8", "_y_formula", "a!x/0"}),
                good = MakeComponent({"_name", "g", "z", "9", "_z_formula", "a!x+1"}),
                clicked = MakeComponent({"_name", "a", "x", "0", "onclick", "animate(x,0,10)"});
    const Group all = MakeComponent({}, {clicked, faulty, infinite, good});
    EXPECT_EQ(After(1, u"z", clicked), 11);
    EXPECT_EQ(After(1, u"y", clicked), 8);
    ASSERT_EQ(errors.size(), 1u);
    EXPECT_EQ(errors[0], "component 'f' in 'x' formula 'a!x+nosuch': no attribute 'nosuch'");
    EXPECT_EQ(After(1, u"x", MakeComponent({"_name", "b", "x", "0", "onclick", "animate(x,1/"})),
              std::nullopt);
    ASSERT_EQ(errors.size(), 1u);
    EXPECT_EQ(errors[0], "component 'b' in 'onclick' formula 'animate(x,1/': unexpected EOF");
}

TEST_F(Clicks, TakeInchesWhenTheTargetIsNamed)
{
    const Group own = MakeComponent({"_name", "a", "x", "0", "_lengthunits", "Centimeters",
                                     "onclick", "animate(x,0,10)"}),
                named = MakeComponent({"_name", "a", "x", "0", "_lengthunits", "CENTIMETERS",
                                       "onclick", "animate(\"a!x\",0,10)"});
    EXPECT_EQ(After(1, u"x", own), 10);
    EXPECT_NEAR(After(1, u"x", named).value(), 25.4, 1e-9);
    EXPECT_EQ(play.animated_geometry_cells[0]->component->lengthunit, 0.01);
}

TEST_F(Clicks, PreferTheSimpleAnimationWhereItSaysTheSame)
{
    const struct {
        const char* onclick;
        bool simple;
    } cases[] = {{"animate(x,0,10)", true},
                 {"animate(x,0,10);alert(1)", false},
                 {"animate(x,0);animate(y,0)", false},
                 {"animate(x)", true},
                 {"alert(1)", false},
                 {" ", true}};
    for (const auto& one : cases) {
        const Group group = MakeComponent({"x", "0", "y", "0", "onclick", one.onclick});
        group->gdef->animation = std::make_shared<GroupDefinition::Animation>();
        EXPECT_EQ(AnimationContext::IsComplexAnimation(group, [](auto&) {}) == nullptr, one.simple)
            << one.onclick;
    }
}

// Cells and their components own each other.
TEST_F(Clicks, KeepNothingOfTheModel)
{
    for (const char* onclick : {"animate(x,0,10)", "animate(x,0,nosuch)", "nosuch", "alert(x)"}) {
        const Group clicked =
                        MakeComponent({"x", "0", "_x_formula", "parent!y", "onclick", onclick}),
                    around = MakeComponent({"y", "1"}, {clicked, MakeComponent({"x", "2"})});
        const auto before = around->children[1].use_count();
        for (int i = 0; i < 10; ++i)
            After(1, u"x", clicked);
        play = {};
        EXPECT_EQ(around->children[1].use_count(), before) << onclick;
        EXPECT_EQ(clicked.use_count(), 2) << onclick;
    }
}
