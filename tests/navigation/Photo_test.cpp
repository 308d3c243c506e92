#include "navigation/PhotoImageFrame.h"

#include "core/MessageBox.h"
#include "navigation/NavigationTest.h"

using namespace engine;

namespace {

class ThePhotoFrame : public NavigationTest {
protected:
    Ref<PhotoImageFrame> Show()
    {
        auto frame = Instantiate(Resource<PhotoImageFrame>("Navigation/Photo Frame"));
        frame->SetActiveText(0, T_Photo::TextOverride::None, 0);
        return frame;
    }
    // Pictures of what the frame's camera sees.
    int PicturesWithin(const Ref<PhotoImageFrame>& frame, const std::function<void()>& act)
    {
        int count = 0;
        const auto token = Camera::before_cull.Add(
            [&](Camera& camera) { count += &camera == &*frame->localCamera; });
        act();
        Camera::before_cull.Remove(token);
        return count;
    }
};

} // namespace

TEST_F(ThePhotoFrame, DrawsEveryThirdFrameWhileItShowsAndNeverOtherwise)
{
    PhotoSettings::StoreImageResolutionSettings(false, {.width = 64, .height = 36});
    Load(peers::MakeBox());
    auto frame = Show();
    EXPECT_EQ(PicturesWithin(frame, [&] { Frames(30); }), 10);
    frame->object->SetActive(false);
    EXPECT_EQ(PicturesWithin(frame, [&] { Frames(30); }), 0);
    frame->object->SetActive(true);
    EXPECT_EQ(PicturesWithin(frame, [&] { frame->TakePhoto(false); }), 1)
        << "what it showed last is long ago";
    EXPECT_EQ(PicturesWithin(frame, [&] { Frames(1); }), 1) << "it comes first";

    [[maybe_unused]] const auto second = Show();
    EXPECT_NEAR(PicturesWithin(frame, [&] { Frames(30); }), 10, 1) << "they take turns";
}

TEST_F(ThePhotoFrame, ShowsNeitherItselfNorTheHintsOfHands)
{
    auto frame = Show();
    auto hint =
        Instantiate(Resource<SceneObject>("PelmoraUI/ControllerOculusTouch/HintRightTrigger"));
    for (auto& shown : {frame->visualFrame, hint})
        for (auto& renderer : shown->Below<Renderer>(true))
            EXPECT_FALSE(frame->localCamera->culling_mask >> renderer->object->layer & 1)
                << renderer->object->name;
}

TEST(PhotoSettingsTest, OddPreferencesGiveTheUsualPicture)
{
    const struct {
        const char* stored;
        int width, height;
    } cases[] = {{"", 1920, 1080},
                 {"0 0", 1920, 1080},
                 {"words", 1920, 1080},
                 {"1280 720", 1280, 720},
                 {"2000000000 9", 1920, 1080}};
    for (const auto& one : cases) {
        MessageBox::WriteRegistry("unity_quality_photo", one.stored);
        const auto read = PhotoSettings::GetImageResolutionSettings(false);
        EXPECT_EQ(read.width, one.width) << one.stored;
        EXPECT_EQ(read.height, one.height) << one.stored;
        EndRun();
    }
    EXPECT_EQ(ImageResolutionSettings().WithHeight(480).width, 852);
    EXPECT_EQ(ImageResolutionSettings().WithHeight(240).width, 426);
}

TEST(PhotoSettingsTest, AnOddFieldOfViewIsTheUsualOne)
{
    constexpr int USUAL = PhotoSettings::DEFAULT_HFOV;
    for (const auto& [stored, degrees] :
         {std::pair("50", 50), {"", USUAL}, {"words", USUAL}, {"0", USUAL}, {"180", USUAL}}) {
        MessageBox::WriteRegistry("unity_photo_hfov", stored);
        EXPECT_EQ(PhotoSettings::GetHorizontalFieldOfView(), degrees) << stored;
        EndRun();
    }
}
