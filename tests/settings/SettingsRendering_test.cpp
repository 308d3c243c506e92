#include "settings/SettingsRendering.h"

#include <limits>

#include <gtest/gtest.h>

TEST(RenderingPage, NamesTheSizeOfTextsWithTwoDigits)
{
    const std::pair<float, const char*> cases[] = {
        {1, "1x)"},     {1.5f, "1.5x)"}, {2.04f, "2x)"},    {9.96f, "10x)"},    {25, "25x)"},
        {150, "150x)"}, {0.5f, "0.5x)"}, {0.05f, "0.05x)"}, {0.015f, "0.015x)"}};
    for (auto [scale, label] : cases)
        EXPECT_EQ(SettingsRendering::TextScaleLabel(scale), label);
}

TEST(RenderingPage, TakesEightStepsForATenfoldSize)
{
    EXPECT_FLOAT_EQ(SettingsRendering::GetSliderValueFromTextScale(10), 8);
    EXPECT_FLOAT_EQ(SettingsRendering::GetTextScaleFromSliderValue(-8), 0.1f);
    for (float odd : {0.0f, -1.0f, std::numeric_limits<float>::infinity(),
                      std::numeric_limits<float>::quiet_NaN()})
        EXPECT_EQ(SettingsRendering::GetSliderValueFromTextScale(odd), 0);
}
