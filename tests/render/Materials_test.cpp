#include <future>

#include "geometry/AbstractGeometry.h"
#include "render/MaterialTable.h"
#include "render/SourceUV.h"
#include "render/TextureOps.h"

using namespace engine;

namespace {

class MaterialsTest : public MaterialTable {
protected:
    MaterialsTest() { materials->SetNames({"M"}); }

    MaterialPairEntry PairOfTheSquare(int& kind)
    {
        for (const auto& mesh : renderer->Inside().drawn)
            if (!mesh->IsEdges() && mesh->nonempty) {
                kind = mesh->Kind();
                for (const auto& pair : mesh->info->material_pairs)
                    if (pair && pair->IsAssigned())
                        return mesh->info->PairTable().at(pair->materialpair_index);
            }
        ADD_FAILURE() << "nothing is drawn";
        return {};
    }
    void ExpectPair(std::array<uint32_t, 4> words, int expected_kind)
    {
        int kind = -1;
        const auto pair = PairOfTheSquare(kind);
        EXPECT_EQ(kind, expected_kind);
        EXPECT_EQ((std::array{pair.color_or_tex1, pair.color_or_tex2, pair.rough_metal1,
                              pair.rough_metal2}),
                  words);
    }
    static QCommand Pbr(std::vector<std::string> names, std::vector<double> v,
                        std::span<const uint8_t> bytes = {})
    {
        QCommand record = WithBytes("M", bytes);
        record.names = std::move(names);
        record.v = std::move(v);
        return record;
    }
};

} // namespace

TEST_F(MaterialsTest, ColoursChangeInPlaceAndTransparencyMovesFaces)
{
    QMaterialDef def = Plain(255);
    def.pbr = "rm";
    Add("M", def);
    materials->ImportPBRMaterial(Pbr({"rough", "metal"}, {0.25, 0.75}));
    ShowSquare();
    ExpectPair({0xFF0000FF, 0xFF7F725F, 0x000140BF, 0x0000FF00}, 0);
    def.color = 65280;
    Add("M", def);
    Frames();
    ExpectPair({0xFF00FF00, 0xFF7F725F, 0x000140BF, 0x0000FF00}, 0);
    def.alpha = 0.5f;
    Add("M", def);
    Frames();
    ExpectPair({0xFF7F725F, 0x80008000, 0x0001FF00, 0x000040BF}, 1);
}

TEST_F(MaterialsTest, RecordsBeforeTheirMaterialAreRefused)
{
    EXPECT_THROW(materials->ImportTexture(WithBytes("M", Png(1, 1, {}))), BadRecord);
    EXPECT_THROW(materials->ImportPBRMaterial(Pbr({}, {})), BadRecord);
    EXPECT_THROW(materials->ImportMaterial(Record("N", Plain(1))), BadRecord);
}

TEST_F(MaterialsTest, ARecordWithoutAValidSizeChangesNothing)
{
    const auto material = Add("M", Plain(255));
    const double infinite = std::numeric_limits<double>::infinity();
    for (auto [width, height, alpha] : {std::array{1.0, 0.0, 1.0},
                                        {1.0, -1.0, 1.0},
                                        {infinite, 1.0, 1.0},
                                        {1.0, 1.0, infinite}}) {
        QMaterialDef def = Plain(65280, float(alpha));
        def.width = width;
        def.height = height;
        EXPECT_THROW(Add("M", def), BadRecord);
        EXPECT_EQ(Color(material->color).r, 1);
        EXPECT_FALSE(material->has_texture);
    }
    Add("M", Plain(255, 7));
    EXPECT_EQ(Color(material->color).a, 1);
}

TEST_F(MaterialsTest, ANameMakesFacesShowTheRealRoom)
{
    const std::string long_name(1000000, ' ');
    for (auto [name, extra, shows] :
         {std::tuple{std::string("My SPECIAL PASSTHROUGH VR 12"), std::vector<double>{}, true},
          {"Special passthrough VR", {0}, false},
          {"Special passthrough VR 1 2", {}, false},
          {"passthrough VR", {}, false},
          {"special passthrough vr" + long_name, {}, true},
          {long_name, {}, false}}) {
        QMaterialDef def = Plain(1);
        def.display_name = name;
        def.extra = extra;
        EXPECT_EQ(Add("M", def)->SpecialPassthrough(), shows) << name.substr(0, 40);
    }
}

TEST_F(MaterialsTest, KeepsWhatKeepsItsName)
{
    materials->SetNames({"A", "B", "C"});
    const auto a = Add("A", Plain(1)), b = Add("B", Plain(2));
    Frames();
    refreshes = 0;
    materials->SetNames({"A", "B", "C"});
    Frames();
    EXPECT_EQ(refreshes, 0);
    materials->SetNames({"B", "A"});
    EXPECT_EQ(materials->GetMaterialFromIndex(0), b);
    EXPECT_EQ(materials->GetMaterialFromIndex(1), a);
    materials->SetNames({"A"});
    EXPECT_TRUE(b->material_was_freed);
    EXPECT_FALSE(a->material_was_freed);
    Frames();
    EXPECT_EQ(refreshes, 1);
    EXPECT_EQ(materials->GetAllModelMaterials(), (std::vector{default_material, a}));
}

TEST_F(MaterialsTest, ManyChangesAreHandedOverOnce)
{
    std::vector<std::string> names;
    for (int i = 0; i < 500; i++)
        names.push_back(std::to_string(i));
    materials->SetNames(names);
    for (uint32_t color : {1, 2}) {
        for (const auto& name : names)
            Add(name, Plain(color));
        refreshes = 0;
        Frames();
        EXPECT_EQ(refreshes, 1);
    }
}

// ── The palette and the bucket ──

TEST_F(MaterialsTest, ThePaletteHoldsTheMostUsedAndThenTheLatest)
{
    std::vector<std::string> names;
    for (int i = 0; i < 20; i++)
        names.push_back(std::to_string(i));
    materials->SetNames(names);
    for (const auto& name : names)
        Add(name, Plain(1))->usage_count = std::stoul(name);
    materials->GetSourceMaterialByName("18")->for_image = true;
    auto palette = [&] {
        std::string text;
        for (const auto& material : materials->GetQuickAccessMaterials())
            text += material->name + " ";
        return text;
    };
    EXPECT_EQ(palette(), "19 17 16 15 14 13 12 11 10 9 ");
    materials->AddQuickAccessMaterial(materials->GetSourceMaterialByName("3"));
    materials->AddQuickAccessMaterial(materials->GetSourceMaterialByName("4"));
    EXPECT_EQ(palette(), "4 3 19 17 16 15 14 13 12 11 10 ");
    materials->SetNames({"3", "19"});
    EXPECT_EQ(palette(), "3 19 ");
}

TEST_F(MaterialsTest, ALibraryMaterialBecomesTheModelsOwn)
{
    const auto in_model = Add("M", Plain(255));
    materials->TryReplaceMaterialByName("M");
    EXPECT_EQ(materials->GetSelectedMaterial(), default_material);
    const auto from_library =
        Materials::BuildTemporaryMaterialFromTexture("Brick", "/library/brick.png");
    materials->SetSelectedMaterial(from_library, nullptr);
    EXPECT_EQ(materials->GetSelectedMaterial(), from_library);
    EXPECT_EQ(materials->GetSelectedMaterialOpaqueColor().a, 0);
    materials->TryReplaceMaterialByName("unknown");
    EXPECT_EQ(materials->GetSelectedMaterial(), from_library);
    materials->TryReplaceMaterialByName("M");
    EXPECT_EQ(materials->GetSelectedMaterial(), in_model);
    EXPECT_EQ(in_bucket, in_model);
    EXPECT_EQ(materials->GetSelectedMaterialOpaqueColor().r, 1);
}

TEST_F(MaterialsTest, SaysWhereATextureLiesOnAFace)
{
    Add("M", Textured());
    ShowSquare();
    auto access = geometry->WaitReadAccess();
    for (const auto& leaf : Leaves())
        if (auto face = std::dynamic_pointer_cast<FaceGeometry>(leaf)) {
            // Nobody has laid it: as it is drawn.
            EXPECT_TRUE(Materials::SourceUV(face->fdef, true, geometry->topggeom).Active());
            face->fdef->uv1 = std::make_shared<FaceUV>(
                FaceUV{Vector3(0, 0, 1), {39.37f, 0, 0}, {0, 0, 0}, {0, 39.37f, 0}});
            Materials::SourceUV uv(face->fdef, true, geometry->topggeom);
            ASSERT_TRUE(uv.Active());
            EXPECT_NEAR(uv.GetUV({0.5f, 0, 0.25f}).x, 0.5, 1e-4);
            EXPECT_NEAR(uv.GetUV({0.5f, 0, 0.25f}).y, 0.25, 1e-4);
        }
}

// ── Pictures ──

TEST_F(MaterialsTest, TwelveLargePicturesLowerTheBudget)
{
    std::vector<std::string> names{"M"};
    for (int i = 0; i < 12; i++)
        names.push_back(std::to_string(i));
    materials->SetNames(names);
    for (const auto& name : names)
        Add(name, name == "M" ? Textured(8192, 16) : Textured(4096, 4096));
    QCommand record = WithBytes("M", Png(8192, 16, {255, 0, 0, 255}));
    record.transform = {0, 0, 1, 0, 0, 1, 0, 0, 1, 0, 0, 0};
    materials->ImportTexture(record);
    EXPECT_TRUE(Logged("MAXIMUM TEXTURE SIZE: 3072"));
    const auto shown = Shown(*materials->GetSourceMaterialByName("M"));
    EXPECT_EQ(shown->Width(), 2048);
    EXPECT_EQ(shown->Height(), 4);
    EXPECT_EQ(FirstPixel(shown), (std::array{0, 0, 255, 255}));
}

TEST_F(MaterialsTest, PicturesAddedWhileAModelIsEditedHereLowerTheBudget)
{
    materials->keeps_what_leaves = true;
    std::vector<std::string> names;
    for (int i = 0; i < 12; i++) {
        names.push_back(std::to_string(i));
        materials->SetNames(names);
        const auto added = Add(names.back(), Textured(4096, 4096));
        EXPECT_EQ(materials->GetMaximumTextureSize(added.get()), i < 10 ? 4096 : 3072) << i;
    }
}

TEST_F(MaterialsTest, RecoloursPicturesWithoutAlphaToo)
{
    const auto material = Add("M", Textured(2, 1));
    Image image{2, 1, Format::RGB24, {255, 0, 0, 0, 255, 0}};
    QCommand record = WithBytes("M", EncodePng(image));
    record.transform = {0, 0, 1, 0, 0, 1, 0, 0, 1, 0, 0, 0};
    materials->ImportTexture(record);
    auto pixels = ReadTexture(Shown(*material), Format::RGB24).pixels;
    EXPECT_EQ(pixels, (std::vector<uint8_t>{0, 0, 255, 0, 255, 0}));
    EXPECT_FALSE(material->transparency_in_texture);
}

TEST_F(MaterialsTest, ACutOutPictureHasNoRimAndKeepsItsPixels)
{
    const auto material = Add("M", Textured(5, 1));
    const Image image{5, 1, Format::RGBA32, {255, 255, 255, 0,   10,  80, 20,  255, 9,   8,
                                             7,   0,   255, 255, 255, 0,  255, 255, 255, 0}};
    materials->ImportTexture(WithBytes("M", EncodePng(image)));
    const auto shown = Shown(*material);
    const auto pixels = ReadTexture(shown, Format::RGBA32).pixels;
    for (size_t i = 0; i < 5; i++)
        EXPECT_EQ((std::array{pixels[4 * i], pixels[4 * i + 1], pixels[4 * i + 2]}),
                  (std::array<uint8_t, 3>{10, 80, 20}));
    EXPECT_EQ(DecodeImage(Materials::GetTextureAsPng(shown, true))->pixels, image.pixels);
}

TEST(PlainRows, AreTurnedAndHalved)
{
    const std::vector<uint8_t> row{0,  0, 2, 255, 0, 0, 1, 255, 9, 9,
                                   10, 1, 9, 9,   9, 0, 1, 2,   3, 4}; // 5 pixels
    const auto image = TextureOps::LoadPlainRows({5, 1, 0, row}, 2, "row");
    ASSERT_TRUE(image);
    EXPECT_EQ(image->width, 2);
    EXPECT_EQ(image->height, 1);
    EXPECT_EQ(image->pixels, (std::vector<uint8_t>{1, 0, 0, 255, 9, 9, 9, 1}));

    const std::vector<uint8_t> rows{1, 2, 3, 77, 4, 5, 6, 77}; // 2 rows with padding
    const auto two = TextureOps::LoadPlainRows({1, 2, 1, rows}, 2, "rows");
    ASSERT_TRUE(two);
    EXPECT_EQ(two->pixels, (std::vector<uint8_t>{6, 5, 4, 255, 3, 2, 1, 255}));
}

TEST(PlainRows, AreRefusedUnlessTheirSizeIsRight)
{
    const std::vector<uint8_t> bytes(24);
    const int64_t huge = int64_t{1} << 40;
    for (auto [width, height, padding] : {std::array<int64_t, 3>{-2, -4, 0},
                                          {2, 4, 1},
                                          {3, 4, -3},
                                          {0, 4, 6},
                                          {4, 0, 0},
                                          {huge, huge, 0},
                                          {1, 1, huge},
                                          {2, 4, -1}})
        EXPECT_FALSE(TextureOps::LoadPlainRows({width, height, padding, bytes}, 64, "bad"))
            << width << " " << height << " " << padding;
    EXPECT_TRUE(TextureOps::LoadPlainRows({2, 4, 0, bytes}, 64, "good"));
}

TEST_F(MaterialsTest, ABrokenPictureLeavesTheOldLook)
{
    const auto material = Add("M", Textured());
    materials->ImportTexture(WithBytes("M", Png(4, 4, {1, 2, 3, 255})));
    const auto before = Shown(*material);
    auto broken = Png(4, 4, {9, 9, 9, 255});
    broken.resize(broken.size() / 2);
    materials->ImportTexture(WithBytes("M", broken));
    EXPECT_TRUE(Logged("Failed to load texture M"));
    Frames();
    EXPECT_EQ(Shown(*material), before);
    EXPECT_TRUE(before);
}

TEST_F(MaterialsTest, APictureRepeatsAsTheLastRecordSays)
{
    QMaterialDef def = Textured();
    def.width = 10;
    const auto material = Add("M", def);
    materials->ImportTexture(WithBytes("M", Png(4, 4, {1, 2, 3, 255})));
    const auto before = Shown(*material);
    def.width = 40;
    Add("M", def);
    EXPECT_EQ(Shown(*material), before);
    EXPECT_FLOAT_EQ(material->variants.Get()->front->texture->texsize.x, 1 / 40.0f);
}

TEST_F(MaterialsTest, AReplacedPictureLivesUntilNoFaceShowsIt)
{
    const auto material = Add("M", Textured());
    materials->ImportTexture(WithBytes("M", Png(4, 4, {200, 0, 0, 255})));
    ShowSquare();
    const auto old = Shown(*material);
    LookFrom({0.5f, 2, 0.5f}, {90, 0, 0});
    Draw();
    const Pixel red = At(256, 256);
    EXPECT_GT(red.r, red.g + 50);

    std::promise<void> go;
    thread->RWaitForSync([held = go.get_future().share()] { held.wait(); });
    materials->ImportTexture(WithBytes("M", Png(4, 4, {0, 200, 0, 128})));
    for (int i = 0; i < 5; i++) {
        RunPosted();
        Draw();
        EXPECT_TRUE(old);
        EXPECT_EQ(At(256, 256), red);
    }
    go.set_value();
    Frames();
    Draw();
    EXPECT_GT(At(256, 256).g, At(256, 256).r);
    EXPECT_FALSE(old);
}

// ── Surfaces ──

TEST_F(MaterialsTest, PacksSurfacePicturesAndIgnoresWhatIsNotThere)
{
    const auto material = Add("M", Textured(4, 4, "rnm"));
    materials->ImportTexture(WithBytes("M", Png(4, 4, {200, 100, 0, 255})));
    const auto rough = Png(2, 2, {128, 128, 128, 255}), occlusion = Png(8, 8, {0, 0, 0, 255});
    std::vector<uint8_t> bytes = rough;
    bytes.insert(bytes.end(), occlusion.begin(), occlusion.end());
    const double rough_size = double(rough.size()), all = double(occlusion.size());
    auto packed = [&] { return FirstPixel(material->variants.Get()->front->texture->pbr_texture); };

    materials->ImportPBRMaterial(Pbr({"rough_tex", "none_tex", "ao_tex", "ao", "metal", "rough"},
                                     {rough_size, 0.5, all, 0.5, 0.25, 1}, bytes));
    EXPECT_EQ(packed(), (std::array{128, 128, 128, 64}));
    EXPECT_EQ(Shown(*material)->Width(), 8);
    EXPECT_EQ(FirstPixel(Shown(*material)), (std::array{200, 100, 0, 128}));

    // The first reaches beyond the end, so the second has no place.
    materials->ImportPBRMaterial(
        Pbr({"ao_tex", "rough_tex", "rough"}, {1e9, rough_size, 0.5}, bytes));
    EXPECT_TRUE(Logged("Failed to load PBR texture"));
    EXPECT_EQ(packed(), (std::array{128, 128, 128, 255}));
    EXPECT_EQ(FirstPixel(Shown(*material)), (std::array{200, 100, 0, 255}));
}

TEST_F(MaterialsTest, ANormalMapKeepsItsPixelsAndRepeats)
{
    const auto material = Add("M", Textured(4, 4, "n"));
    materials->ImportTexture(WithBytes("M", Png(4, 4, {200, 100, 0, 255})));
    const Image normals{2, 1, Format::RGB24, {40, 128, 255, 220, 90, 255}};
    const auto bytes = EncodePng(normals);
    materials->ImportPBRMaterial(Pbr({"normal_tex"}, {double(bytes.size())}, bytes));
    const auto shown = material->variants.Get()->front->texture->pbr_texture;
    EXPECT_EQ(shown->wrap_u, Wrap::Repeat);
    EXPECT_EQ(shown->wrap_v, Wrap::Repeat);
    const Image packed = ReadTexture(shown, Format::RGBA32);
    ASSERT_EQ(packed.width, 2);
    EXPECT_EQ(packed.pixels, (std::vector<uint8_t>{40, 128, 255, 0, 220, 90, 255, 0}));
}

TEST_F(MaterialsTest, RoughnessAndMetalnessFollowTheLetters)
{
    for (auto [letters, alpha, roughness, metalness] :
         {std::tuple{"m", 1.0f, 1.0f, 0.3f}, {"r", 1.0f, 0.6f, 0.0f}, {"", 0.5f, 0.5f, 0.0f}}) {
        QMaterialDef def = Plain(1, alpha);
        def.pbr = letters;
        const auto material = Add("M", def);
        materials->ImportPBRMaterial(Pbr({"rough", "metal", "unpaired"}, {0.6, 0.3}));
        EXPECT_EQ(material->GetUniformRoughMetal(), Vector2(roughness, metalness)) << letters;
    }
}

TEST_F(MaterialsTest, AModelLeavesNothingBehind)
{
    std::array<int, 2> after_first{};
    for (int model = 0; model < 5; model++) {
        materials->ClearMaterials();
        materials->SetNames({"M"});
        Add("M", Textured(4, 4, "n"));
        materials->ImportTexture(WithBytes("M", Png(4, 4, {200, 0, 0, uint8_t(50 * model)})));
        materials->ImportPBRMaterial(Pbr({"rough"}, {0.5}));
        ShowSquare();
        Frames();
        const std::array now{LiveCount<Texture>(), LiveCount<engine::Material>()};
        if (model == 1)
            after_first = now;
        if (model > 1) {
            EXPECT_EQ(now, after_first);
        }
    }
}
