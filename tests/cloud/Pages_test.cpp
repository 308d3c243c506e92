// What the cloud's pages reckon.

#include "cloud/SettingsCollaborators.h"
#include "cloud/SettingsMicrophone.h"
#include "cloud/T_PlaceWarehouseModel.h"

#include <gtest/gtest.h>

#include "core/RunTest.h"

TEST(WarehouseModels, AreAsLargeAsPeopleSay)
{
    const std::pair<int64_t, const char*> cases[] = {
        {0, "0 B"},          {1023, "1023 B"},      {1024, "1 KB"},
        {1536, "1.5 KB"},    {1'500'000, "1.4 MB"}, {1ll << 30, "1 GB"},
        {1ll << 41, "2 TB"}, {1ll << 52, "4096 TB"}};
    for (auto [size, text] : cases)
        EXPECT_EQ(T_PlaceWarehouseModel::GetModelSizeHint(size), text);
}

class Warehouse : public RunTest {};
TEST_F(Warehouse, AsksNobodyWhileNoneIsSetUp)
{
    SceneLoader::Register(engine::SceneObject::Create("SceneLoader")->Add<SceneLoader>());
    std::string why;
    WarehouseData::QuerySuggestions("chair", [&why](bool, const std::string& text) { why = text; });
    EXPECT_EQ(why, "no warehouse is set up");
}

TEST(MicrophoneTest, TakesTheBestRateThatThereIs)
{
    const std::pair<std::pair<int, int>, int> cases[] = {
        {{0, 0}, 48000}, {{8000, 16000}, 16000}, {{96000, 192000}, 96000}, {{8000, 96000}, 48000}};
    for (const auto& [rates, chosen] : cases)
        EXPECT_EQ(SettingsMicrophone::ChooseRate(rates), chosen);
    for (auto [rate, delay] : {std::pair(48000, 69120), {44100, 63503}, {16000, 23039}})
        EXPECT_EQ(SettingsMicrophone::DelaySamples(rate), delay);
}
