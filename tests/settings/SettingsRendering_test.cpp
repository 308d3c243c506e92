#include "settings/SettingsRendering.h"

#include <limits>

#include "core/MessageBox.h"
#include "tools/snapping/SnapTest.h"
#include "vrui/SettingsDialog.h"

using namespace engine;

namespace {

class LookPage : public SnapTest {
protected:
    void Open()
    {
        SettingsDialog::Open(Hand(), SettingsPage::Rendering);
        Frames(3);
        page = SettingsDialog::GetPage<SettingsRendering>();
        ASSERT_TRUE(page);
    }
    std::string Stored(const char* key)
    {
        Frames(30); // it is written lazily
        return MessageBox::ReadRegistry(key, "nothing");
    }
    static Vector3 Light() { return *Options().option_sun_direction_manual * Vector3(0, 0, 1); }
    static DisplayOptions::State& Options() { return DisplayOptions::Current(); }
    void Point(Vector3 direction)
    {
        manager->objects[1]->transform->SetRotation(Look(direction));
        Frames(2);
    }
    static void ExpectNear(Vector3 one, Vector3 other, float within = 1e-4f)
    {
        EXPECT_LT(glm::distance(one, other), within)
            << one.x << ", " << one.y << ", " << one.z << " isn't " << other.x << ", " << other.y
            << ", " << other.z;
    }

    Ref<SettingsRendering> page;
};

} // namespace

TEST_F(LookPage, KeepsWhatItsSlidersSay)
{
    Open();
    page->alphaRestSlider->SetValue(17);
    EXPECT_EQ(Stored("unity_pseudo_opaque_alpha"), "85");
    page->textScaleSlider->SetValue(3);
    EXPECT_EQ(Stored("unity_text_scale"), "2.371374");
    EXPECT_TRUE(page->textScaleSlider->labelText->text.ends_with("(2.4x)"));
}

TEST_F(LookPage, IsStillThereWhenTheHandComesBackToItsTabAtOnce)
{
    Open();
    auto dialog = PopupDialogsContainer::GetDialog<SettingsDialog>();
    dialog->ActivatePage(SettingsPage::Options);
    dialog->ActivatePage(SettingsPage::Rendering);
    Frames(3);
    EXPECT_TRUE(page->object->Active());
    EXPECT_FALSE(dialog->allPages.at(size_t(SettingsPage::Options))->object->Active());
}

// ── Sun ──

TEST_F(LookPage, TheDateMovesTheSunAlsoWithoutADesktop)
{
    Open();
    DisplayOptions::SetupShadowTime(1704110400); // noon on the first of January 2024
    DisplayOptions::SetupGroundPosition({.latitude = 51.5});
    page->PreparePanel();
    page->shadowDateSlider->SetValue(172);
    Frames(2);
    ExpectNear(Options().option_sun_direction * Vector3(0, 0, 1), {-0.0077f, -0.8824f, 0.4705f});
    // What makes no time changes nothing, nor does a place beyond the poles.
    const auto noon = Options().option_shadow_time;
    for (double odd : {double(NAN), double(INFINITY), -1e15, 1e15})
        DisplayOptions::SetupShadowTime(odd);
    EXPECT_EQ(Options().option_shadow_time, noon);
    DisplayOptions::SetupGroundPosition({.latitude = NAN});
    EXPECT_TRUE(Options().ground_position && Options().ground_position->latitude == 51.5);
    page->shadowDateSlider->SetValue(365); // of a leap year
    EXPECT_TRUE(page->shadowDateSlider->labelText->text.ends_with("(dec.31)"));
    Frames(2);
}

TEST_F(LookPage, TheHandPointsTheSunUntilItIsCancelled)
{
    Load(peers::MakeBox());
    Open();
    const Quaternion before = Look({1, -1, 0});
    DisplayOptions::SetupSunDirectionManual(before);
    const Vector3 slanting = Normalized(Vector3(0.3f, -0.8f, 0.5f));
    page->sunTool->Setup(before);
    ToolBase::StartUsingTool(*page->sunTool, Hand(), false);
    Point(slanting);
    ExpectNear(Light(), slanting);
    Point(-slanting); // at the sun
    ExpectNear(Light(), slanting);

    const std::vector<double> shared{0, 0, -1}; // as the desktop writes it: straight down
    EXPECT_TRUE(T_PickSunDirection::SetSharedSunDirection(shared)) << "it has to wait";
    ExpectNear(Light(), slanting);
    page->sunTool->Cancel();
    ExpectNear(Light(), before * Vector3(0, 0, 1));
    EXPECT_FALSE(T_PickSunDirection::SetSharedSunDirection(shared));
    ExpectNear(Light(), {0, -1, 0});
}

TEST_F(LookPage, ASharedSunWithoutADirectionChangesNothing)
{
    DisplayOptions::SetupSunDirectionManual(Look({1, -1, 0}));
    const Vector3 before = Light();
    for (const std::vector<double>& odd :
         {std::vector<double>{}, {1, 1}, {0, 0, 0}, {1, NAN, 1}, {1, INFINITY, 1}}) {
        EXPECT_FALSE(T_PickSunDirection::SetSharedSunDirection(odd));
        ExpectNear(Light(), before);
    }
}

TEST_F(LookPage, ASunThatStaysBehindIsKeptAsItStandsInTheRoom)
{
    Open();
    Root().transform->SetLocalRotation(Euler({0, 90, 0}));
    for (bool turns : {true, false}) {
        page->turnsWithModelToggle->Set(turns);
        T_PickSunDirection::ChangeSunDirection({0, -1, 1});
        ExpectNear(Light(), Normalized(turns ? Vector3(0, -1, 1) : Vector3(1, -1, 0)));
    }
}

// ── Sky ──

TEST_F(LookPage, ASkyFollowsTheHandThatHoldsIt)
{
    Load(peers::MakeBox());
    Open();
    Image picture{64, 32, Format::RGBA32, std::vector<uint8_t>(64 * 32 * 4, 255)};
    SaveFile(DataFolder() / "sky.png", EncodePng(picture));
    ASSERT_TRUE(SkyboxPicker::SetCustomSkybox(DataFolder() / "sky.png"));
    SkyboxPicker::SetCustomSkyboxOrientation(10, -90);
    auto sky = [] {
        const auto at = SkyboxPicker::GetCustomSkyboxOrientation(false);
        return Vector3(at.yaw, at.pitch, 0);
    };
    bool is_back = false;
    page->skyTool->Setup();
    page->skyTool->reenable = [&] { is_back = true; };
    ToolBase::StartUsingTool(*page->skyTool, Hand(), false);
    Point({0, 0, 1});
    Frames(2);
    ExpectNear(sky(), {10, -90, 0});
    Trigger(true);
    Frames(3);
    Point({1, 0, 0}); // to the right
    ExpectNear(sky(), {100, -90, 0}, 0.01f);
    Point({1, 1, 0}); // and up
    ExpectNear(sky(), {100, -45, 0}, 0.01f);
    page->skyTool->Cancel();
    ExpectNear(sky(), {10, -90, 0}, 0.01f);
    EXPECT_TRUE(is_back);
}

// ── Numbers ──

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
