/*
 * Checks what the option getters answer for missing, damaged and changed preferences, and that a
 * changed setting is stored. Each test starts from an empty folder; Fresh then writes raw
 * preference texts and ends the run, so that the next getter reads them.
 */
#include "core/Options.h"

#include "core/MessageBox.h"
#include "core/Offered.h"
#include "core/RunTest.h"

namespace {

class OptionsTest : public RunTest {};

// Reads afresh with these preferences.
struct Fresh {
    Fresh(std::initializer_list<std::pair<const char*, const char*>> preferences)
    {
        for (const auto& [key, value] : preferences)
            engine::Preferences::Set(key, value);
        // Preferences outlive the end of a run, but values already read from them don't. Without
        // this call the getters could go on answering from an earlier read.
        EndRun();
    }
};

struct Advice : IMovementAdvice {
    bool InTutorial() override { return in_tutorial; }
    void Advise() override { ++advised; }
    bool in_tutorial = true;
    int advised = 0;
};

} // namespace

TEST_F(OptionsTest, FallBackWhenMissingOrDamaged)
{
    EXPECT_TRUE(GetOptionTextLabels());
    EXPECT_TRUE(GetOptionSunTurnsWithModel());
    EXPECT_EQ(GetOptionPseudoOpaqueAlpha(), 100);
    EXPECT_EQ(GetOptionEdgeStyle(), EEdgeStyle::OnFace);
    EXPECT_EQ(GetOptionEdgeWidth(), 1.6f);
    EXPECT_EQ(GetSnapScaleMm(), 22);
    EXPECT_TRUE(GetSnapRoundDistanceOption());
    EXPECT_FALSE(GetRememberLocationOption());

    Fresh damaged{{"unity_text_labels", "x"},    {"unity_sun_turns_with_model", "x"},
                  {"unity_text_scale", "-2"},    {"unity_q_shadows", "much"},
                  {"unity_edge_style3", "thin"}, {"unity_remember_location", "-1"},
                  {"cfg_snapscale3", "10"}};
    EXPECT_TRUE(GetOptionTextLabels());
    // Damaged is not the same as missing: this option is true when absent, yet false for a text
    // that is no number. The edge style below likewise differs from its default.
    EXPECT_FALSE(GetOptionSunTurnsWithModel());
    EXPECT_EQ(GetOptionTextScale(), 1);
    EXPECT_EQ(ShadowsPercentageSetting(), 80);
    EXPECT_EQ(GetOptionEdgeStyle(), EEdgeStyle::Standalone);
    EXPECT_FALSE(GetRememberLocationOption());
    // The stored 10 is in millimetres and comes back as 0.01.
    EXPECT_FLOAT_EQ(GetSnapScale(), 0.01f);
}

TEST_F(OptionsTest, EdgesBehindFacesCombineTheirPreferences)
{
    Fresh by_alpha{{"unity_edge_backfaces", "0.5"}};
    EXPECT_TRUE(GetOptionEdgeBackfaces().enabled);
    // The alpha of 0.5 stays from the Fresh above, as neither adds to a clean slate. An explicit 0
    // outweighs the alpha that alone had switched the edges on.
    Fresh switched_off{{"unity_edge_back_enabled", "0"}, {"unity_edge_back_maxdist", "5"}};
    const auto backfaces = GetOptionEdgeBackfaces();
    EXPECT_FALSE(backfaces.enabled);
    EXPECT_EQ(backfaces.alpha, 0.5f);
    EXPECT_EQ(backfaces.maxdist, 5);
}

TEST_F(OptionsTest, MovementComesWithAdviceOnceTheTutorialIsOver)
{
    Advice advice;
    Offer<IMovementAdvice>(&advice);
    EXPECT_FALSE(GetContinuousMovementOption());
    EXPECT_EQ(advice.advised, 0);
    advice.in_tutorial = false;
    EXPECT_TRUE(GetContinuousMovementOption());
    EXPECT_FALSE(GetWalkThroughWallsOption());
    EXPECT_EQ(advice.advised, 1);
    // The offer points to a local object, so it must end before that object does.
    TakeBack<IMovementAdvice>(&advice);
}

TEST_F(OptionsTest, SettingsAreKeptAndStoredLater)
{
    Options::Current().shadows.SetValue(30);
    EXPECT_EQ(ShadowsPercentageSetting(), 30);
    // The new value is readable at once but reaches the store only after some rounds of posted
    // actions.
    for (int run = 0; run < 21; ++run)
        RunPosted();
    EXPECT_EQ(MessageBox::ReadRegistry("unity_q_shadows"), "30");
}
