/*
 * Tests what surrounds the model: which objects each tableau shows, and whether the sky is a
 * picture, a plain colour or the real room. Most tests set a sky through SkyboxPicker, directly or
 * from a stored preference, and then measure it with GreenAt, which renders a tiny view in one
 * direction. Changes of the device's blend and the rig's camera arrive as posted work, so those
 * tests call RunPosted before they look.
 */
#include <fstream>

#include "core/RunTest.h"
#include "engine/frame/Frame.h"
#include "engine/gpu/Camera.h"
#include "engine/xr/ScriptedDevice.h"
#include "render/SkyboxPicker.h"
#include "render/TableauChanger.h"

using namespace engine;

namespace {

class SurroundingsTest : public RunTest {
protected:
    SurroundingsTest()
    {
        UseDevice(std::make_unique<ScriptedDevice>(64, 64));
        TheSurroundings().sky = Resource<Material>("Sky/Default");
        LightProbe probe;
        probe.values.fill(0.25f);
        TheSurroundings().probes = {probe};
    }
    // Surroundings and device are global and would otherwise reach the next test.
    ~SurroundingsTest() override
    {
        TheSurroundings() = {};
        UseDevice(nullptr);
    }

    // What a camera sees at that elevation, straight ahead, as the brightness of green.
    static int GreenAt(float elevation)
    {
        auto eye = SceneObject::Create("Eye");
        // A positive turn about x looks down, so the elevation is negated.
        eye->transform->SetRotation(Euler({-elevation, 0, 0}));
        auto camera = eye->Add<Camera>();
        // So narrow a view makes the whole picture stand for almost a single elevation.
        camera->field_of_view = 2;
        TargetInfo info;
        info.width = info.height = 8;
        info.srgb = true;
        camera->target = RenderTexture::Create(info);
        camera->Render();
        // Pixel 27 of the 8 by 8 picture is column 3 of row 3, beside the centre, and + 1 picks
        // its green byte.
        int green = ReadTexture(camera->target, Format::RGBA32).pixels.at(4 * 27 + 1);
        DestroyNow(camera->target);
        DestroyNow(eye);
        return green;
    }

    // Upper half white, lower half black.
    static std::string SkyPicture(int width = 64, int height = 32, Format format = Format::RGBA32)
    {
        const int bytes = PixelBytes(format);
        Image image;
        image.width = width;
        image.height = height;
        image.format = format;
        image.pixels.assign(size_t(width * height * bytes), 255);
        // Rows start at the bottom, so the first half of the bytes is the lower half. Alpha, byte
        // 3 of each RGBA pixel, stays 255; in RGB24 the remainder is at most 2, so all bytes turn
        // black.
        for (int i = 0; i < width * height / 2 * bytes; i++)
            image.pixels[size_t(i)] = i % bytes == 3 ? 255 : 0;
        auto png = EncodePng(image);
        // The name is fixed, so each call overwrites the picture before it. The space in it shows
        // whether a stored path is kept whole.
        auto path = DocumentsFolder() / "my sky.png";
        std::filesystem::create_directories(path.parent_path());
        std::ofstream(path, std::ios::binary)
            .write(reinterpret_cast<const char*>(png.data()), std::streamsize(png.size()));
        return path.string();
    }
};

} // namespace

TEST_F(SurroundingsTest, ObjectsSayWhereTheyAreShown)
{
    std::vector<Ref<SceneObject>> objects;
    // The selection works as bits, 1 for Warehouse and 2 for Outside, so 3 is shown in both and 0
    // in neither.
    for (int selection : {0, 1, 2, 3}) {
        objects.push_back(SceneObject::Create("Object"));
        objects.back()->Add<TableauChanger>()->tableauxSelection = selection;
    }
    auto shown = [&] {
        std::string flags;
        for (auto& object : objects)
            flags += object->ActiveSelf() ? '1' : '0';
        return flags;
    };
    auto baked = TheSurroundings().probes.at(0).values;
    TableauChanger::UpdateTableau(TableauChanger::Warehouse);
    EXPECT_EQ(shown(), "0101");
    TableauChanger::UpdateTableau(TableauChanger::Outside);
    EXPECT_EQ(shown(), "0011");
    EXPECT_NE(TheSurroundings().probes.at(0).values, baked);
    // Switched on by hand: if the repeated call below applied the tableau again, this object would
    // go off.
    objects[1]->SetActive(true);
    TableauChanger::UpdateTableau(TableauChanger::Outside); // is there already
    EXPECT_EQ(shown(), "0111");
    TableauChanger::UpdateTableau(TableauChanger::Warehouse);
    EXPECT_EQ(TheSurroundings().probes.at(0).values, baked);
    for (auto& object : objects)
        DestroyNow(object);
}

TEST_F(SurroundingsTest, APictureBecomesTheSkyAtItsElevation)
{
    std::string path = SkyPicture();
    // Two angles, a space and the path. The middle of the picture stands at 90 plus the second
    // angle: -60 puts it at 30°, and -90 on the horizon.
    Preferences::Set("unity_skybox", "0,-60 " + path);
    SkyboxPicker::LoadFromRegistry();
    EXPECT_LT(GreenAt(20), 10); // the picture's middle is at 30°
    EXPECT_GT(GreenAt(40), 245);
    SkyboxPicker::SetCustomSkyboxOrientation(0, -90);
    EXPECT_LT(GreenAt(-20), 10);
    EXPECT_GT(GreenAt(20), 245);
    SkyboxPicker::SetCustomSkyboxOrientation(12.5, -3);
    SkyboxPicker::SaveInRegistry();
    EXPECT_EQ(Preferences::Get("unity_skybox"), "12.5,-3 " + path);
}

TEST_F(SurroundingsTest, TheSkyGoesOnAboveAndBelowAPictureWithoutAlpha)
{
    ASSERT_TRUE(SkyboxPicker::SetCustomSkybox(SkyPicture(64, 16, Format::RGB24)));
    SkyboxPicker::SetCustomSkyboxOrientation(0, -45);
    EXPECT_LT(GreenAt(-80), 10);
    EXPECT_GT(GreenAt(80), 245);
}

TEST_F(SurroundingsTest, WhatCannotBeASkyLeavesTheOldOne)
{
    ASSERT_TRUE(SkyboxPicker::SetCustomSkybox(SkyPicture(16, 4)));
    auto sky = TheSurroundings().sky;
    EXPECT_FALSE(SkyboxPicker::SetCustomSkybox(SkyPicture(8, 8)));
    EXPECT_FALSE(SkyboxPicker::SetCustomSkybox(DocumentsFolder() / "missing.png"));
    // The picture itself has an accepted shape, so the angle that is not a number has to be the
    // reason for refusal.
    Preferences::Set("unity_skybox", "1,nan " + SkyPicture());
    SkyboxPicker::LoadFromRegistry();
    // The file has been overwritten several times by now, so the comparison is with the material
    // that was in use.
    EXPECT_EQ(TheSurroundings().sky, sky);
}

TEST_F(SurroundingsTest, TheRealRoomShowsOnlyWithoutFogAndPicture)
{
    Preferences::Set("unity_skybox", "32");
    SkyboxPicker::LoadFromRegistry();
    EXPECT_TRUE(SkyboxPicker::AlwaysHideWarehouse());
    RunPosted();
    EXPECT_EQ(TheDevice().CurrentBlend(), Blend::Alpha);
    SkyboxPicker::SetUniformColor(Color{0.25f, 0.5f, 0.75f, 1});
    EXPECT_FALSE(SkyboxPicker::AlwaysHideWarehouse());
    // The green of 0.5 comes back from the sRGB target as 0.5 * 255, about 128.
    EXPECT_NEAR(GreenAt(0), 128, 2);
    RunPosted();
    EXPECT_EQ(TheDevice().CurrentBlend(), Blend::Opaque);
    SkyboxPicker::SetUniformColor({});
    EXPECT_TRUE(SkyboxPicker::AlwaysHideWarehouse());
    ASSERT_TRUE(SkyboxPicker::SetCustomSkybox(SkyPicture()));
    EXPECT_EQ(SkyboxPicker::DefaultSkyboxMode(), SkyboxPicker::DEFAULT_SKY) << "chosen last";
}

TEST_F(SurroundingsTest, TheSkyStaysWhereTheRealRoomCannotShow)
{
    struct Closed : ScriptedDevice {
        // Ignoring the request leaves the blend as it was, as on a device that cannot show the
        // room.
        void SetBlend(Blend) override {}
    };
    UseDevice(std::make_unique<Closed>());
    auto rig = SceneObject::Create("Rig")->Add<XrRig>();
    rig->camera = rig->object->Add<Camera>();
    SkyboxPicker::SetDefaultSkybox(SkyboxPicker::PASSTHROUGH);
    RunPosted();
    EXPECT_EQ(rig->camera->clear, Clear::Sky);
    UseDevice(std::make_unique<ScriptedDevice>());
    SkyboxPicker::SetDefaultSkybox(SkyboxPicker::PASSTHROUGH);
    RunPosted();
    EXPECT_EQ(rig->camera->clear, Clear::Color);
    DestroyNow(rig->object);
}
