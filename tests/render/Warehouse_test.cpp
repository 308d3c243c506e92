#include "engine/physics/Physics.h"
#include "engine/scene/Life.h"
#include "render/CustomSceneData.h"
#include "render/CustomWarehouse.h"
#include "render/LargeSketchPiece.h"
#include "render/MaterialTable.h"
#include "render/WarehouseFile.h"

using namespace engine;

namespace {

class WarehouseTest : public MaterialTable {
protected:
    WarehouseTest()
    {
        SceneLoader::Register(Resource<CustomWarehouse>("CustomWarehouse"));
        CustomWarehouse::Initialize();
    }
    ~WarehouseTest() override
    {
        CustomWarehouse::ResetStandardWarehouse();
        DestroyNow(room);
    }

    void ShowPictureOnSquare(std::array<uint8_t, 4> pixel = {200, 100, 0, 255})
    {
        materials->SetNames({"M"});
        Add("M", Textured());
        materials->ImportTexture(WithBytes("M", Png(4, 2, pixel)));
        ShowSquare();
    }
    void Keep()
    {
        CustomWarehouse::DumpNew(false);
        CustomWarehouse::Reload(false);
        CustomWarehouse::ConfirmNewFile();
        CustomWarehouse::StoreUpdatedRegistry();
    }
    static std::vector<uint8_t> NewFile()
    {
        return ReadFile(CustomWarehouse::GetNewWarehouseFilename());
    }
    static std::vector<size_t> Places(const std::vector<uint8_t>& file, std::string_view tag)
    {
        std::vector<size_t> places;
        std::string_view text(reinterpret_cast<const char*>(file.data()), file.size());
        for (auto at = text.find(tag); at != text.npos; at = text.find(tag, at + 1))
            places.push_back(at);
        return places;
    }
    static std::array<int, 3> Alive()
    {
        Frame::Step(0.01); // what was dropped goes
        return {LiveCount<Texture>(), LiveCount<Mesh>(), LiveCount<SceneObject>()};
    }

    Ref<SceneObject> room = SceneObject::Create("Static Geometry");
    Ref<SceneObject> studio = SceneObject::Create("Studio", room->transform);
};

} // namespace

TEST_F(WarehouseTest, HoldsThePiecesAndPicturesOfTheModel)
{
    ShowPictureOnSquare();
    CustomWarehouse::DumpNew(false);
    const auto file = NewFile();
    EXPECT_EQ(std::vector(file.begin(), file.begin() + 8),
              (std::vector<uint8_t>{0x51, 0x55, 0x4F, 0x4E, 0x7A, 0x86, 0x12, 0x09}));
    EXPECT_EQ(Places(file, "Txtr").size(), 1u);
    const auto pieces = Places(file, "Piec");
    ASSERT_EQ(pieces.size(), 2u);
    EXPECT_EQ(pieces[1] - pieces[0], 216u);
    EXPECT_EQ(file.size() - pieces[1], 160u);
    auto head = [&](size_t at) {
        return std::vector<int>(file.begin() + ptrdiff_t(at) + 4,
                                file.begin() + ptrdiff_t(at) + 12);
    };
    EXPECT_EQ(head(pieces[0]), (std::vector{255, 255, 255, 255, 0, 0, 0, 0}));
    EXPECT_EQ(head(pieces[1]), (std::vector{0xA4, 0xB2, 0xBB, 0xFF, 255, 255, 255, 255}));
}

TEST_F(WarehouseTest, LooksLikeTheModelAndComesBackAtTheNextStart)
{
    root->transform->SetPosition({0.5f, 0.25f, 0});
    root->transform->SetRotation(Euler({0, 90, 0}));
    ShowPictureOnSquare();
    camera->transform->SetParent(nullptr);
    LookFrom({1, 2, -0.5f}, {90, 0, 0});
    Draw("warehouse-model");
    const Pixel model = At(256, 256);
    Keep();
    EXPECT_FALSE(studio->ActiveSelf());
    root->transform->SetPosition({100, 0, 0}); // the model itself, out of the picture
    room->SetActive(false);
    Draw();
    ASSERT_LT(At(256, 256).r, model.r / 2);
    room->SetActive(true);
    Draw("warehouse-room");
    const Pixel shown = At(256, 256);
    EXPECT_NEAR(double(shown.g) / shown.r, double(model.g) / model.r, 0.1);
    EXPECT_GT(shown.r, 50);
    const auto before = image.pixels;

    CustomWarehouse::ResetStandardWarehouse();
    EXPECT_TRUE(studio->ActiveSelf());
    CustomWarehouse::RemoveOldFile(); // the program ends while the question is open
    CustomWarehouse::LoadFromRegistry(false);
    EXPECT_TRUE(CustomWarehouse::HasGotCustomWarehouse());
    Draw();
    EXPECT_EQ(image.pixels, before);

    CustomWarehouse::ResetStandardWarehouse();
    CustomWarehouse::StoreUpdatedRegistry();
    EXPECT_FALSE(std::filesystem::exists(CustomWarehouse::GetCustomWarehouseFilename()));
    EXPECT_EQ(Preferences::Get("unity_customwarehouse"), "0");
}

TEST_F(WarehouseTest, ADamagedFileLeavesTheStudioAndNothingElse)
{
    ShowPictureOnSquare();
    Keep();
    const auto good = ReadFile(CustomWarehouse::GetCustomWarehouseFilename());
    CustomWarehouse::ResetStandardWarehouse();
    const auto alive = Alive();
    auto refuses = [&](const std::vector<uint8_t>& file, const std::string& what) {
        SCOPED_TRACE(what);
        SaveFile(CustomWarehouse::GetNewWarehouseFilename(), file);
        EXPECT_THROW(CustomWarehouse::Reload(false), InvalidDataException);
        EXPECT_TRUE(studio->ActiveSelf());
        EXPECT_FALSE(CustomWarehouse::HasGotCustomWarehouse());
        EXPECT_EQ(Alive(), alive);
    };
    std::vector<size_t> cuts{0, 3, 4, 8, 9, 40, good.size() - 1};
    for (const char* tag : {"Txtr", "Piec"})
        for (size_t place : Places(good, tag))
            cuts.insert(cuts.end(), {place, place + 2, place + 9, place + 60});
    for (size_t cut : cuts)
        refuses({good.begin(), good.begin() + ptrdiff_t(cut)}, "cut at " + std::to_string(cut));
    auto changed = [&](std::string_view from, std::string_view to) {
        auto file = good;
        const auto places = Places(file, from);
        ASSERT_FALSE(places.empty()) << from;
        std::copy(to.begin(), to.end(), file.begin() + ptrdiff_t(places[0]));
        refuses(file, std::string(to));
    };
    changed("\x7A\x86", "\x7B\x86");
    changed("\"bytes_per_pixel\":3", "\"bytes_per_pixel\":2");
    changed("\"width\":4", "\"width\":9");
    changed("\"scale\":1", "\"scale\":0");
    changed("Piec", "Peic");

    // A run that begins with such a file keeps it.
    SaveFile(CustomWarehouse::GetCustomWarehouseFilename(), std::span(good).first(300));
    CustomWarehouse::LoadFromRegistry(false);
    CustomWarehouse::RemoveOldFile();
    EXPECT_TRUE(std::filesystem::exists(CustomWarehouse::GetCustomWarehouseFilename()));
}

TEST_F(WarehouseTest, WhatCannotBeKeptLeavesTheOldFile)
{
    ShowPictureOnSquare();
    Keep();
    const auto old = ReadFile(CustomWarehouse::GetCustomWarehouseFilename());
    CustomWarehouse::DumpNew(true);
    CustomWarehouse::Reload(false);
    CustomWarehouse::RemoveNewFile(); // as if the disk had failed
    CustomWarehouse::ConfirmNewFile();
    CustomWarehouse::ResetStandardWarehouse();
    CustomWarehouse::StoreUpdatedRegistry();
    EXPECT_TRUE(Logged("can't be kept"));
    EXPECT_EQ(Preferences::Get("unity_customwarehouse"), "1");
    EXPECT_EQ(ReadFile(CustomWarehouse::GetCustomWarehouseFilename()), old);
}

TEST_F(WarehouseTest, IsNotWrittenWhileTheModelChanges)
{
    ShowPictureOnSquare();
    thread->RStartUpdate(std::vector<int>{0}, {}, {}, {});
    EXPECT_THROW(CustomWarehouse::DumpNew(false), std::runtime_error);
    thread->RSetEntities(0, EntityStream().Square(), {}, 0, "", {});
    thread->RFlush(false); // still on its way: the file waits for its end
    CustomWarehouse::DumpNew(false);
    EXPECT_EQ(Places(NewFile(), "Piec").size(), 2u);
    EXPECT_TRUE(Places(NewFile(), "Txtr").empty()); // as the new square has none
}

TEST_F(WarehouseTest, EachChangeOfTheRoomGivesItsMemoryBack)
{
    ShowPictureOnSquare({200, 100, 0, 128});
    Keep();
    const auto alive = Alive();
    for (int i = 0; i < 3; i++)
        CustomWarehouse::Reload(true);
    EXPECT_EQ(Alive(), alive);
}

// ── Scenes of the desktop ──

namespace {

class CustomScene : public MaterialTable {
protected:
    CustomScene() { SceneLoader::Register(scenes); }
    ~CustomScene() override
    {
        scenes->ClearCustomSceneData();
        DestroyNow(lighting);
    }
    void Send(const std::string& s, const std::string& t)
    {
        for (auto& [name, content] : {std::pair{"android_s.unitybundle", s},
                                      {"android_t.unitybundle", t},
                                      {"windows_s.unitybundle", std::string("ignored")}})
            scenes->SetCustomSceneData(
                name, RawBytes(std::span(reinterpret_cast<const uint8_t*>(content.data()),
                                         content.size())));
    }
    static std::string Bundle(const std::string& scene, const std::string& object)
    {
        return R"({"format":"quorvane scene","scene":")" + scene + R"(","objects":[{"name":")" +
               object + R"(","collider":"box"},{"name":"Air"})" +
               (object == "Hedge" ? "" : R"(,{"name":"Sun","light":[1,1,0.8]})") + "]}";
    }

    Ref<CustomSceneData> scenes = Resource<CustomSceneData>("CustomSceneData");
    Ref<SceneObject> lighting = SceneObject::Create("Static Lighting");
};

} // namespace

TEST_F(CustomScene, HangsBelowTheModelUntilTheNextOne)
{
    const int count = Scenes::Count();
    Send(Bundle("Garden", "Wall"), Bundle("Shared", "Nothing"));
    Frames(8);
    auto wall = root->transform->Find("CustomScene/Wall");
    ASSERT_TRUE(wall);
    EXPECT_EQ(wall->object->layer, 18);
    EXPECT_EQ(root->transform->Find("CustomScene/Air")->object->layer, 0);
    EXPECT_FALSE(lighting->ActiveSelf());
    EXPECT_TRUE(CustomSceneData::custom_scene_ready());

    Send(Bundle("Garden", "Old"), Bundle("Shared", "Nothing"));
    Send(Bundle("Garden", "Hedge"), Bundle("Shared", "Nothing")); // the newest wins
    Frames(8);
    EXPECT_FALSE(root->transform->Find("CustomScene/Wall"));
    EXPECT_TRUE(root->transform->Find("CustomScene/Hedge"));
    EXPECT_TRUE(lighting->ActiveSelf()); // it would be dark without

    Send(Bundle("Garden", "Late"), Bundle("Shared", "Nothing"));
    scenes->ClearCustomSceneData();
    Frames(8);
    EXPECT_FALSE(root->transform->Find("CustomScene"));
    EXPECT_TRUE(lighting->ActiveSelf());
    EXPECT_FALSE(CustomSceneData::custom_scene_ready());
    EXPECT_EQ(Scenes::Count(), count);
}

TEST_F(CustomScene, WhatIsNoSceneLeavesRoomAndLight)
{
    Send("random bytes", "\x01\x02");
    Frames(8);
    EXPECT_TRUE(Logged("Failed to load AssetBundle!"));
    EXPECT_TRUE(lighting->ActiveSelf());
    EXPECT_FALSE(CustomSceneData::custom_scene_ready());
}

TEST_F(CustomScene, ThatCannotBeBuiltLeavesRoomAndLight)
{
    Send(Bundle("Garden", "Wall"), Bundle("Shared", "Nothing"));
    for (int i = 0; i < 8; ++i) { // it was read well, and then something goes wrong
        Frames(1);
        engine::inner::ReplaceSceneBuilder("Garden",
                                           [](Scene&) { throw std::runtime_error("too dry"); });
    }
    EXPECT_TRUE(Logged("Failed to load the new scene! (too dry)"));
    EXPECT_TRUE(lighting->ActiveSelf());
    EXPECT_FALSE(CustomSceneData::custom_scene_ready());
}
