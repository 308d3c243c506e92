// What the first screen reckons: codes, switches, dates and order.

#include "cloud/CollabCode.h"
#include "cloud/HandFeatures.h"
#include "cloud/LocalFiles.h"
#include "core/MessageBox.h"
#include "core/RunTest.h"
#include "engine/platform/Preferences.h"

#include <gtest/gtest.h>

using namespace engine;

TEST(SessionCode, HasNineDigitsWhateverTheBlanks)
{
    const std::pair<std::string, std::optional<std::string>> cases[] = {
        {"123456789", "123 456 789"},
        {" 123456789\n", "123 456 789"},
        {"12 34 567 89", "123 456 789"},
        {"12345678", {}},
        {"1234567890", {}},
        {"12345678a", {}},
        {"", {}},
        {"123456789" + std::string(91, ' '), {}}};
    for (const auto& [typed, valid] : cases)
        EXPECT_EQ(CollabSession::ValidCode(typed), valid) << typed;
}

TEST(SessionCode, FallsIntoGroupsUnderTheCaret)
{
    struct Case {
        CollabCode::Typed typed, grouped;
    };
    for (const auto& [typed, grouped] :
         {Case{{"12", 2}, {"12", 2}}, Case{{"123", 3}, {"123 ", 4}},
          Case{{"1234", 4}, {"123 4", 5}}, Case{{"123 456 789", 11}, {"123 456 789", 11}},
          Case{{"19 23 456 78", 2}, {"192 345 678", 2}}, Case{{"12a456", 0}, {"12a 456 ", 0}}}) {
        const auto result = CollabCode::Grouped(typed);
        EXPECT_EQ(result.text, grouped.text);
        EXPECT_EQ(result.caret, grouped.caret) << typed.text;
    }
}

TEST(SessionCode, BreaksLongMessagesAtABlank)
{
    const std::string forty(40, 'x'), rest(29, 'y');
    EXPECT_EQ(CollabCode::WrapMessage(" " + forty + " " + rest + "\n"), forty + "\n" + rest);
    for (const std::string& whole :
         {std::string(49, 'x'), std::string(80, 'x'), "too early " + std::string(60, 'x')})
        EXPECT_EQ(CollabCode::WrapMessage(whole), whole);
}

class HandSwitches : public RunTest {};
TEST_F(HandSwitches, KeepWhatEarlierVersionsStored)
{
    struct Case {
        std::optional<std::string> stored, older;
        std::string codes, summary;
    };
    for (const auto& [stored, older, codes, summary] :
         {Case{{}, {}, "IR", "interact, two hands"}, Case{"", "T", "", "no extra features enabled"},
          Case{{}, "TRICD", "TRICDR", "all features enabled"},
          Case{"XTT", {}, "XTT", "teleport"}}) {
        EndRun(); // each case is a start of the program
        for (auto [key, value] : {std::pair("unity_hand_tracking_features2", stored),
                                  std::pair("unity_hand_tracking_features", older)}) {
            Preferences::Remove(key);
            if (value)
                Preferences::Set(key, *value);
        }
        EXPECT_EQ(HandFeatures::GetHandTrackingFeatures(), codes);
        EXPECT_EQ(HandFeatures::Summary(), summary);
        HandFeatures::SetHandTrackingFeature(HandFeatures::RotateTwoHands, false);
        EXPECT_FALSE(HandFeatures::GetHandTrackingFeature(HandFeatures::RotateTwoHands));
        HandFeatures::SetHandTrackingFeature(HandFeatures::ClickDialog, true);
        EXPECT_EQ(MessageBox::ReadRegistry("unity_hand_tracking_features2"),
                  HandFeatures::GetHandTrackingFeatures());
    }
}

TEST(LocalFilesTest, SortsUnknownDatesFirstAndNamesAsPeopleDo)
{
    const auto day = [](int number) { return LocalFileDesc::Date(std::chrono::days(number)); };
    const std::vector<LocalFileDesc> files{
        {"/m/B.quorvane", day(1), 1}, {"/m/a.quorvane", day(3), 1}, {"/m/c.quorvane", {}, {}}};
    for (const auto& [sort, order] : {std::pair<int, std::string>{LocalFiles::ByName, "aBc"},
                                      {1, "aBc"},
                                      {LocalFiles::NewestFirst, "caB"},
                                      {LocalFiles::OldestFirst, "cBa"}}) {
        auto sorted = files;
        LocalFiles::SortFiles(sorted, sort);
        std::string names;
        for (const auto& file : sorted)
            names += file.Name();
        EXPECT_EQ(names, order);
    }
}
