// Model files on their way there and back: opened, saved, and opened again.

#include <csignal>

#include <gmock/gmock.h>
#include <sys/resource.h>

#include "files/DefinitionWriter.h"
#include "files/FileOpenDialog.h"
#include "files/FilesTest.h"
#include "files/IShownStrokes.h"
#include "files/ModelFileReader.h"
#include "files/OpenModelDialog.h"
#include "files/WriteDae.h"
#include "geometry/OwnFrame.h"
#include "geometry/TextDefinition.h"
#include "link/EditRecords.h"
#include "link/InboundCommands.h"
#include "peers/Pictures.h"
#include "render/Materials.h"
#include "render/SourceUV.h"
#include "tools/drawing/DrawingTool.h"
#include "vrui/PopupDialogsContainer.h"
#include "wire/KApplyGeometry.h"
#include "wire/QEntity.h"

using engine::Path;

ENGINE_SCENE("Scene 1", BuildSnapTestScene)

namespace {

class ModelFileTest : public FilesTest {
protected:
    static void LimitFiles(rlim_t bytes) // a write beyond that fails, or ends the process
    {
        rlimit limit;
        getrlimit(RLIMIT_FSIZE, &limit);
        limit.rlim_cur = std::min(bytes, limit.rlim_max);
        setrlimit(RLIMIT_FSIZE, &limit);
    }
    static std::vector<double> Payload(const peers::Frame& frame)
    {
        std::vector<double> numbers(frame.raw.size() / 8);
        std::memcpy(numbers.data(), frame.raw.data(), frame.raw.size());
        return numbers;
    }

    // The whole content; a loop may begin at any of its corners.
    std::string Content()
    {
        std::ostringstream out;
        out << std::hexfloat;
        auto put = [&](const Vector3d& v) {
            out << v.x + 0.0 << ' ' << v.y + 0.0 << ' ' << v.z + 0.0 << ' ';
        };
        std::map<int, std::shared_ptr<ComponentDefinition>> definitions;
        for (auto& cdef : Root().geometry->Th_EnumAllComponentDefinitions())
            definitions[*cdef->cdef_id] = cdef;
        for (auto& [id, cdef] : definitions) {
            const OwnFrame own(*cdef);
            out << "definition " << id << ' ' << cdef->cdef_name << ' '
                << cdef->is_component_instance << ' ' << int(cdef->cdef_flags) << '\n';
            for (auto& fedef : own.fedefs) {
                const auto* face = fedef->IfFace();
                if (!face) {
                    out << "edge ";
                    put(fedef->IfEdge()->v1);
                    put(fedef->IfEdge()->v2);
                    out << '\n';
                    continue;
                }
                out << "face " << face->mat1->name << ' ' << face->mat2->name;
                for (auto& uv : {face->uv1, face->uv2})
                    for (int i = 0; uv && i < 4; i++)
                        put(Vector3d((*uv)[size_t(i)]));
                face->ForEachLoop([&](const FaceDefinition::Loop& loop) {
                    auto less = [](const Vector3d& a, const Vector3d& b) {
                        return std::tie(a.x, a.y, a.z) < std::tie(b.x, b.y, b.z);
                    };
                    const size_t first =
                        size_t(std::min_element(loop.begin(), loop.end(), less) - loop.begin());
                    out << " loop ";
                    for (size_t i = 0; i < size_t(loop.Length()); i++) {
                        const size_t at = (first + i) % size_t(loop.Length());
                        put(loop[at]);
                        out << loop.EdgeHidden(at) << loop.EdgeSmooth(at) << ' ';
                    }
                });
                out << '\n';
            }
            for (auto& text : own.texts) {
                out << "text " << text->text << ' ' << int(text->style) << ' ';
                put(text->v1);
                put(text->v2);
                out << '\n';
            }
            for (auto& [group_id, matrix] : own.placements) {
                const auto group = cdef->Subgroup(group_id);
                out << "group " << group->cdef->cdef_id.value_or(-1) << ' ' << group->material->name
                    << ' ' << group->locked << group->no_casts_shadows << group->no_receives_shadows
                    << ' ' << group->group_layer << ' ';
                for (int i = 0; i < 16; i++)
                    out << matrix(i, 0) + 0.0 << ' ';
                if (const auto& moves = group->animation)
                    out << int(moves->variable) << ' ' << moves->minimum << ' ' << moves->maximum
                        << ' ' << moves->speed << ' ' << moves->sequence.size();
                if (group->dyn_comp_attrs)
                    for (auto& attribute : group->dyn_comp_attrs->attrs)
                        out << ' ' << attribute;
                out << '\n';
            }
        }
        for (auto& material : Root().materials->GetNonDefaultModelMaterials()) {
            const engine::Color color = material->color;
            out << "material " << material->name << ' ' << material->display_name << ' ' << color.r
                << ' ' << color.a << ' ' << material->width_inches << ' ' << material->extra.size()
                << ' ' << material->transparency_in_texture << '\n';
        }
        return out.str();
    }
};

// The folder belongs to somebody else for as long as this lives.
class ForeignFolder {
public:
    ForeignFolder(Path folder, std::filesystem::perms rights) : folder(std::move(folder))
    {
        std::filesystem::permissions(this->folder, rights);
        constexpr uid_t NOBODY = 65534;
        if (was == 0) // who may write everywhere
            EXPECT_EQ(seteuid(NOBODY), 0);
    }
    ~ForeignFolder()
    {
        EXPECT_EQ(seteuid(was), 0);
        std::filesystem::permissions(folder, std::filesystem::perms::owner_all);
    }

private:
    const Path folder;
    const uid_t was = geteuid();
};

} // namespace

TEST_F(ModelFileTest, ATownIsTheSameEachTimeItIsOpened)
{
    Open(Write("town.quorvane", peers::MakeTown()));
    const std::string arrived = Content();
    ASSERT_EQ(Save(folder / "1.quorvane"), "");
    Open(folder / "1.quorvane");
    const std::string first = Content();
    ASSERT_EQ(Save(folder / "2.quorvane"), "");
    Open(folder / "2.quorvane");
    EXPECT_TRUE(Content() == first);
    auto lines = [](const std::string& text, const std::string& start) {
        std::multiset<std::string> found;
        std::istringstream in(text);
        for (std::string line; std::getline(in, line);)
            if (line.starts_with(start))
                found.insert(line);
        return found;
    };
    EXPECT_EQ(lines(first, "text"), lines(arrived, "text"));
    EXPECT_EQ(lines(first, "group"), lines(arrived, "group"));
    EXPECT_EQ(lines(first, "edge"), lines(arrived, "edge"));
    EXPECT_EQ(lines(first, "material"), lines(arrived, "material"));
    EXPECT_EQ(lines(first, "face").size(), lines(arrived, "face").size());
    EXPECT_THAT(boxes.shown, testing::IsEmpty());

    auto pictures = [&](const char* name) {
        std::map<std::string, peers::Bytes> files;
        for (const auto& frame : peers::ReadFrames((folder / name).string()))
            if (frame.record.at("cmd") == "texture" && !frame.record.contains("id_list"))
                files[frame.record.at("name")] = frame.raw;
        return files;
    };
    const auto stored = pictures("2.quorvane");
    EXPECT_EQ(stored.size(), 5u); // plain rows have become files, too
    for (auto& [name, file] : pictures("town.quorvane"))
        EXPECT_TRUE(stored.at(name) == file) << name; // to the byte
}

TEST_F(ModelFileTest, AHandMayHoverWhileAFileIsSaved)
{
    Open(Write("town.quorvane", peers::MakeTown()));
    const Path in_peace = folder / "1.quorvane", hovering = folder / "2.quorvane";
    ASSERT_EQ(Save(in_peace), "");
    std::atomic<bool> done = false;
    Root().geometry->bkgnd_thread->RWaitForSync([&, geometry = Root().geometry] {
        FileSaver(geometry).Th_SaveFile(hovering);
        done = true;
    });
    double x = -25;
    ASSERT_TRUE(FramesUntil([&] {
        SnappingTool::FindClosest(Hand(), 0x50, {x += 0.5, 1, 12});
        return done.load();
    }));
    EXPECT_TRUE(engine::ReadFile(hovering) == engine::ReadFile(in_peace));
}

TEST_F(ModelFileTest, ASquareAndATextAreStoredAsADesktopSendsThem)
{
    constexpr double K = 39.37007874015748;
    peers::ModelWriter writer;
    auto& top = writer.AddDefinition("").content;
    top.AddPolygon({peers::Loop{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}});
    top.AddText({0, 0, 0}, {0, 0, 1}, U"Hi", peers::Entities::Leader::Arrow);
    Open(Write("square.quorvane", writer.Finish()));
    ASSERT_EQ(Save(folder / "saved.quorvane"), "");
    const auto frames = peers::ReadFrames((folder / "saved.quorvane").string());
    EXPECT_EQ(frames.at(0).record["transform"], (peers::Json{0, 0, 0, K, K, 0}));
    const auto numbers = Payload(frames.at(3));
    ASSERT_EQ(numbers.size(), 44u + 11);
    EXPECT_EQ(std::vector(numbers.begin(), numbers.begin() + 12),
              (std::vector<double>{12293, 1, 0, 0, 1, -1, -1, 2, 3, 4, 5, 0}));
    EXPECT_EQ(numbers[12], 8193);
    EXPECT_EQ(std::vector(numbers.end() - 11, numbers.end()),
              (std::vector<double>{11366, 6, 0, 0, 0, 0, 0, K, 2, 72, 105}));
}

TEST(DefinitionWriterTest, AnEdgeThatOneOfItsFacesShowsStaysVisible)
{
    using FaceLoop = FaceDefinition::Loop;
    auto face = [](int id, const std::vector<Vector3d>& corners) {
        const std::vector<uint16_t> hidden(corners.size(), FaceLoop::EDGE_NOT_DRAWN);
        return std::make_shared<FaceDefinition>(
            id, FaceLoop(corners, id == 1 ? hidden : std::vector<uint16_t>()),
            std::vector<FaceLoop>(), AffineSpace::Plane(), nullptr, nullptr);
    };
    ComponentDefinition cdef;
    cdef.face_edge_definitions = FaceEdgeList{face(1, {{0, 0, 0}, {1, 0, 0}, {0, 0, 1}}),
                                              face(2, {{1, 0, 0}, {0, 0, 0}, {0, 0, -1}})};
    DefinitionWriter writer({});
    writer.Write(cdef);
    int soft = 0, shown = 0;
    QEntity entity(
        {reinterpret_cast<const uint8_t*>(writer.payload.data()), 8 * writer.payload.size()});
    for (size_t at = 0; at < 8 * writer.payload.size();)
        if (entity.ParseNext(at) == QEntity::T_EDGE)
            ++(entity.flags & QEntity::FL_EDGE_SOFT ? soft : shown);
    EXPECT_EQ(soft, 2);
    EXPECT_EQ(shown, 3);
}

// Its colour got a picture after it was painted. The back would follow it once the file is opened.
TEST(DefinitionWriterTest, AFrontThatNobodyHasLaidIsStoredWithItsBack)
{
    auto photo = std::make_shared<SourceMaterial>();
    photo->has_texture = true;
    ComponentDefinition cdef;
    cdef.face_edge_definitions = FaceEdgeList{std::make_shared<FaceDefinition>(
        1, FaceDefinition::Loop(std::vector<Vector3d>{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}),
        std::vector<FaceDefinition::Loop>(), AffineSpace::Plane(Vector3d::back, 0), photo,
        std::make_shared<SourceMaterial>())};
    DefinitionWriter writer({});
    writer.Write(cdef);
    QEntity entity(
        {reinterpret_cast<const uint8_t*>(writer.payload.data()), 8 * writer.payload.size()});
    size_t at = 0;
    while (entity.ParseNext(at) != QEntity::T_FACE) {
    }
    EXPECT_TRUE(entity.flags & QEntity::FL_FACE_UV1);
    EXPECT_TRUE(entity.flags & QEntity::FL_FACE_UV2);
}

TEST_F(ModelFileTest, AProcessThatDiesAtAWriteLosesNothing)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe"); // each one runs this test from its beginning
    const char* given = std::getenv("FILE_TO_SAVE");
    const Path path = given ? Path(given) : folder / "kept.quorvane";
    if (!given) {
        Write("kept.quorvane", peers::MakeBox());
        setenv("FILE_TO_SAVE", path.c_str(), 1);
    }
    const auto before = engine::ReadFile(path);
    auto save = [&](rlim_t bytes) {
        Open(Write("town.quorvane", peers::MakeTown()));
        std::filesystem::remove_all(folder.parent_path()); // nobody does it later
        LimitFiles(bytes);
        _exit(Save(path).empty() ? 0 : 1);
    };
    for (rlim_t bytes : {0, 100, 20'000, 200'000}) {
        EXPECT_EXIT(save(bytes), testing::KilledBySignal(SIGXFSZ), "");
        EXPECT_EQ(engine::ReadFile(path), before);
        EXPECT_LE(engine::ListFiles(folder).size(), 2u); // and what was begun
    }
    EXPECT_EXIT(save(RLIM_INFINITY), testing::ExitedWithCode(0), "");
    EXPECT_NE(engine::ReadFile(path), before);
    EXPECT_EQ(engine::ListFiles(folder).size(), 1u);
    unsetenv("FILE_TO_SAVE");
}

TEST_F(ModelFileTest, AFullDiskLeavesTheOldFile)
{
    const Path path = Write("town.quorvane", peers::MakeTown());
    const auto before = engine::ReadFile(path);
    Open(path);
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    LimitFiles(20'000);
    EXPECT_NE(Save(path), "");
    LimitFiles(RLIM_INFINITY);
    std::signal(SIGXFSZ, handler);
    EXPECT_EQ(engine::ReadFile(path), before);
    EXPECT_EQ(engine::ListFiles(folder).size(), 1u);
    EXPECT_TRUE(FramesUntil([&] { return boxes.shown.size() == 1; }));
}

TEST_F(ModelFileTest, AFileThatIsRenamedWhileItIsSavedDoesntComeBack)
{
    const Path path = Write("box.quorvane", peers::MakeBox()), renamed = folder / "new.quorvane";
    Open(path);
    EXPECT_NE(Save(path, [&] { std::filesystem::rename(path, renamed); }), "");
    EXPECT_EQ(engine::ListFiles(folder).size(), 1u);
    EXPECT_EQ(Save(renamed), "");
    SettledFrames(5);
    EXPECT_THAT(boxes.shown, testing::IsEmpty());
}

TEST_F(ModelFileTest, ASaveThatFailsLeavesTheOldFileAndNothingBeside)
{
    Open(Write("box.quorvane", peers::MakeBox()));
    const Path path = folder / "box.quorvane";
    const auto before = engine::ReadFile(path);
    std::filesystem::create_directories(folder / "full.quorvane" / "in the way");
    EXPECT_NE(Save(folder / "full.quorvane"), "");
    EXPECT_FALSE(std::filesystem::exists(folder / "full.quorvane.new"));
    EXPECT_TRUE(FramesUntil([&] { return boxes.shown.size() == 1; }));
    EXPECT_EQ(engine::ReadFile(path), before);
}

TEST_F(ModelFileTest, AFolderWithoutRightsKeepsTheOldFile)
{
    const Path path = Write("box.quorvane", peers::MakeBox());
    const auto before = engine::ReadFile(path);
    Open(path);
    {
        const ForeignFolder read_only(folder, std::filesystem::perms(0555));
        EXPECT_THAT(Save(path), testing::HasSubstr("box.quorvane.new"));
    }
    EXPECT_TRUE(FramesUntil([&] { return boxes.shown.size() == 1; }));
    EXPECT_EQ(engine::ReadFile(path), before);
    EXPECT_EQ(engine::ListFiles(folder).size(), 1u);
}

TEST_F(ModelFileTest, NewFilesGoElsewhereWhenTheirFolderRefusesThem)
{
    std::filesystem::permissions(engine::DataFolder(), std::filesystem::perms::all);
    {
        const ForeignFolder documents(folder, std::filesystem::perms(0555));
        const Path other = engine::DataFolder() / "Quorvane";
        EXPECT_EQ(OpenModelDialog::TryGetNextFreeFileName(), other / "Untitled 1.quorvane");
        EXPECT_THAT(boxes.shown, testing::IsEmpty());
    }
    const ForeignFolder hidden(OpenModelDialog::GetModelDirectory(), std::filesystem::perms::none);
    EXPECT_EQ(OpenModelDialog::TryGetNextFreeFileName(), std::nullopt);
    ASSERT_TRUE(FramesUntil([&] { return !boxes.shown.empty(); }));
    EXPECT_THAT(boxes.shown[0], testing::HasSubstr("lacks permission to access this directory"));
}

TEST_F(ModelFileTest, AFileThatBreaksOffSaysSoAndHoldsNothingUp)
{
    const Path path = Write("town.quorvane", peers::MakeTown());
    const auto whole = engine::ReadFile(path);
    for (size_t size : {size_t(0), size_t(10), whole.size() / 2, whole.size() - 1}) {
        engine::SaveFile(path, std::span(whole).first(size));
        boxes.shown.clear();
        std::make_shared<StandaloneHandler>()->LoadStandaloneModel(path.string());
        ASSERT_TRUE(FramesUntil([&] { return !boxes.shown.empty(); })) << size;
        EXPECT_THAT(boxes.shown[0], testing::EndsWith("truncated file"));
        EXPECT_FALSE(Hub().IsStandaloneEditing());
    }
    Open(Write("box.quorvane", peers::MakeBox()));
}

TEST_F(ModelFileTest, AFileWithoutTheModelsEndShowsWhatIsThere)
{
    peers::Model box = peers::MakeBox();
    std::erase_if(box.frames,
                  [](const peers::Frame& frame) { return frame.record["cmd"] == "modelcomplete"; });
    Open(Write("box.quorvane", box));
    EXPECT_FALSE(Root().geometry->topggeom->gdef->cdef->FacesEdges().empty());
    ASSERT_TRUE(FramesUntil([&] { return !boxes.shown.empty(); }));
    EXPECT_THAT(boxes.shown[0], testing::EndsWith("You see what is there."));
}

TEST_F(ModelFileTest, NoCutGoesUnnoticed)
{
    const Path path = Write("box.quorvane", peers::MakeBox());
    auto read = [&] {
        ModelFileReader file(path);
        while (file.Next()) {
        }
    };
    EXPECT_NO_THROW(read());
    for (size_t size = std::filesystem::file_size(path); size-- > 0;) {
        std::filesystem::resize_file(path, size);
        EXPECT_THROW(read(), engine::BadRecord) << size;
    }
}

TEST_F(ModelFileTest, WhatIsNoModelLeavesTheShownOne)
{
    Open(Write("box.quorvane", peers::MakeBox()));
    const auto shown = Root().geometry;
    peers::Model headless = peers::MakeSquare(), unbounded = headless;
    headless.frames.erase(headless.frames.begin());
    unbounded.frames[0].record.erase("transform");
    for (const peers::Model& model : {headless, unbounded}) {
        boxes.shown.clear();
        std::make_shared<StandaloneHandler>()->LoadStandaloneModel(
            Write("square.quorvane", model).string());
        ASSERT_TRUE(FramesUntil([&] { return !boxes.shown.empty(); }));
        EXPECT_THAT(boxes.shown[0], testing::EndsWith("Invalid file format"));
        EXPECT_EQ(Root().geometry, shown);
        EXPECT_EQ(Root().local_filename, (folder / "box.quorvane").string());
    }
}

TEST_F(ModelFileTest, ALengthBeyondTheEndIsRefused)
{
    const Path path = Write("box.quorvane", peers::MakeBox());
    const auto whole = engine::ReadFile(path);
    std::string text(whole.begin(), whole.end());
    const std::string length = "\"rawlength\":";
    text.insert(text.find(length) + length.size(), "1000");
    engine::SaveFile(path, std::vector<uint8_t>(text.begin(), text.end()));
    std::make_shared<StandaloneHandler>()->LoadStandaloneModel(path.string());
    ASSERT_TRUE(FramesUntil([&] { return !boxes.shown.empty(); }));
    EXPECT_THAT(boxes.shown[0], testing::EndsWith("truncated file"));
}

TEST_F(ModelFileTest, AnotherModelThatBeginsWhileAFileIsReadStays)
{
    peers::Model town = peers::MakeTown();
    const auto content = std::ranges::find_if(town.frames, [](const peers::Frame& frame) {
        return frame.record["cmd"] == "modelcomplete";
    });
    town.frames.insert(content, peers::Frame{{{"cmd", "debug"}}, {}});
    const Path path = Write("town.quorvane", town);
    const auto before = engine::ReadFile(path);
    const std::function<void()> others[] = {
        [&] { EXPECT_TRUE(std::make_shared<StandaloneHandler>()->NewStandaloneModel()); },
        [&] { // as a desktop sends it
            ModelFileReader square(Write("square.quorvane", peers::MakeSquare()));
            while (const auto record = square.Next())
                InboundCommands::Dispatch({*record, nullptr, false});
        }};
    for (const auto& begin_another : others) {
        std::shared_ptr<Geometry> other;
        InboundCommands::Fill("debug", [&](const Inbound&) {
            begin_another();
            other = Root().geometry;
        });
        boxes.shown.clear();
        const auto handler = std::make_shared<StandaloneHandler>();
        handler->LoadStandaloneModel(path.string());
        ASSERT_TRUE(FramesUntil([&] { return !boxes.shown.empty(); }));
        EXPECT_THAT(boxes.shown[0], testing::HasSubstr("another model was opened"));
        Hub().IssueAutoSaveAndSync(); // a new file is still being written
        SettledFrames(3);
        EXPECT_EQ(Root().geometry, other);
        EXPECT_EQ(other->Th_EnumAllComponentDefinitions().size(), 1u);
        EXPECT_NE(Hub().StandaloneHandler(), handler);
        EXPECT_EQ(engine::ReadFile(path), before);
    }
}

TEST_F(ModelFileTest, ANewerFileStopsTheOneThatIsStillRead)
{
    const Path town = Write("town.quorvane", peers::MakeTown());
    const auto older = std::make_shared<StandaloneHandler>();
    older->LoadStandaloneModel(town.string());
    Open(Write("box.quorvane", peers::MakeBox()));
    EXPECT_EQ(Root().geometry->Th_EnumAllComponentDefinitions().size(), 1u);
    EXPECT_NE(Hub().StandaloneHandler(), older);
    EXPECT_THAT(boxes.shown, testing::IsEmpty());
}

TEST_F(ModelFileTest, ACopyOfADesktopsModelHasTheShownStrokes)
{
    struct Shown : IShownStrokes {
        std::vector<QNoteLine> Strokes() override
        {
            return {{.key = 5, .n = 6, .pts = {{0, 0, 0}, {1, 1, 1}}}};
        }
    } shown;
    Offer<IShownStrokes>(&shown);
    Load(peers::MakeBox());
    ASSERT_EQ(Save(folder / "copy.quorvane"), "");
    TakeBack<IShownStrokes>(&shown);
    const auto saved = peers::ReadFrames((folder / "copy.quorvane").string());
    EXPECT_EQ(saved.at(1).record.at("notes").at(0).at("key"), 5);
}

TEST_F(ModelFileTest, AMappingSurvivesAPictureThatCannotBeRead)
{
    peers::ModelWriter writer;
    auto& top = writer.AddDefinition("").content;
    const int tiles = writer.AddMaterial(
        "Tiles", 0xffffff, 1,
        {.width = 0.5, .height = 0.25, .pixel_width = 8, .pixel_height = 8, .bytes = {1, 2, 3}});
    top.AddPolygon({peers::Loop{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}},
                   {tiles, peers::Mapping{0, 0, 1, 0.05, 0, 1, 0, 0.1, 1, 0, 0, 1}});
    Open(Write("first.quorvane", writer.Finish()));
    const std::string arrived = Content();
    ASSERT_EQ(Save(folder / "saved.quorvane"), "");
    Open(folder / "saved.quorvane");
    EXPECT_EQ(Content(), arrived);
}

TEST_F(ModelFileTest, APictureForALocalModelIsChosenAmongTheHeadsetsOwn)
{
    Open(Write("box.quorvane", peers::MakeBox()));
    std::filesystem::create_directories(folder / "Holiday");
    for (const char* name : {"b.JPG", "notes.txt", "Holiday/a.png"})
        engine::SaveFile(folder / name, {});
    FileOpenDialog::OpenFileOpenDialog(&Hand(), "Picture", {}, {}, {});
    SettledFrames(3);
    const auto browser = PopupDialogsContainer::GetDialog<FileOpenDialog>();
    EXPECT_FALSE(browser->notConnectedToSketchup->Active());
    EXPECT_FALSE(browser->waitIcon->Active());
    EXPECT_EQ(browser->files->ItemsCount(), 2); // the folder and the picture
    EXPECT_THAT(boxes.shown, testing::IsEmpty());
}

TEST_F(ModelFileTest, StrokesAndPlacesWhereNobodyWalksComeBack)
{
    peers::ModelWriter writer;
    auto& top = writer.AddDefinition("").content;
    const int thorns = writer.AddMaterial("Thorns", 0x00ff00);
    writer.SetExtra(thorns, {1, 0});
    top.AddPolygon({peers::Loop{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}}, {thorns, {}});
    Open(Write("first.quorvane", writer.Finish()));
    QNoteLine stroke{.key = 7, .color = 255, .scale = 0.5f};
    stroke.pts = {{0, 0, 0}, {1, 2, 3}};
    Root().geometry->cgeometry->LoadedNotes({stroke});
    ASSERT_EQ(Save(folder / "saved.quorvane"), "");

    constexpr float K = 39.3700787f;
    const auto saved = peers::ReadFrames((folder / "saved.quorvane").string());
    const auto& [notes, raw] = saved.at(1);
    EXPECT_EQ(notes.at("notes").at(0).at("key"), 7);
    EXPECT_EQ(notes.at("notes").at(0).at("n"), 6);
    std::vector<float> points(raw.size() / 4);
    std::memcpy(points.data(), raw.data(), raw.size());
    EXPECT_THAT(points, testing::Pointwise(testing::FloatNear(1e-4f),
                                           std::vector<float>{0, 0, 0, K, 3 * K, 2 * K}));
    EXPECT_EQ(saved.at(3).record.at("material_def").at("extra"), (peers::Json{1, 0}));
    Open(folder / "saved.quorvane");
    EXPECT_TRUE(Root().materials->GetSourceMaterialByName("Thorns")->NoWalk());
}

TEST_F(ModelFileTest, AnOpenedGroupIsStoredAsIfItWereClosed)
{
    peers::ModelWriter writer;
    auto& top = writer.AddDefinition("").content;
    const int tiles = writer.AddMaterial(
        "Tiles", 0xffffff, 1,
        {.width = 0.5,
         .height = 0.25,
         .pixel_width = 1,
         .pixel_height = 1,
         .bytes = peers::Png(1, 1, [](int, int) { return peers::Pixel{9, 9, 9}; })});
    auto& inner = writer.AddDefinition("inner");
    inner.content.AddPolygon({peers::Loop{{0, 0, 0}, {2, 0, 0}, {2, 1, 0}, {1, 1, 0}, {1, 2, 0}}},
                             {tiles, peers::Mapping{0, 0, 1, 0.05, 0, 1, 0, 0.1, 1, 0, 0, 1}});
    inner.content.AddEdge({0, 0, 1}, {1, 0, 1});
    inner.content.AddText({0, 0, 0}, {0, 0, 1}, U"Hi", peers::Entities::Leader::Dot);
    auto& inmost = writer.AddDefinition("inmost");
    inmost.content.AddPolygon({peers::Loop{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}});
    inner.content.AddGroup(inmost.id, peers::Placement::At({3, 0, 0}, 10));
    peers::Placement mirrored = peers::Placement::At({1, 2, 0.5}, 30);
    for (size_t i = 0; i < 3; ++i)
        mirrored.m[i] = -mirrored.m[i];
    top.AddGroup(inner.id, mirrored);
    Open(Write("first.quorvane", writer.Finish()));

    Geometry& geometry = *Root().geometry;
    geometry.bkgnd_thread->RNativeOpenGroup(geometry.topggeom->children.at(0));
    ASSERT_TRUE(FramesUntil([&] { return geometry.current_ggeom() != geometry.topggeom; }));
    ASSERT_EQ(Save(folder / "open.quorvane"), "");
    geometry.bkgnd_thread->RNativeCloseGroup(1);
    ASSERT_TRUE(FramesUntil([&] { return geometry.current_ggeom() == geometry.topggeom; }));
    ASSERT_EQ(Save(folder / "closed.quorvane"), "");
    auto saved = [&](const char* name) {
        auto frames = peers::ReadFrames((folder / name).string());
        for (auto& frame : frames)
            frame.record.erase("transform"); // bounds are estimates
        return frames;
    };
    const auto open = saved("open.quorvane"), closed = saved("closed.quorvane");
    ASSERT_EQ(open.size(), closed.size());
    for (size_t i = 0; i < open.size(); ++i) {
        EXPECT_EQ(open[i].record, closed[i].record);
        EXPECT_TRUE(open[i].raw == closed[i].raw) << open[i].record;
    }
}

TEST_F(ModelFileTest, APictureTooLargeToBeShownWholeKeepsItsBytesThroughEdits)
{
    constexpr int WIDTH = 6000, HEIGHT = 4000;
    engine::Image image{WIDTH, HEIGHT};
    image.pixels.resize(size_t(WIDTH) * HEIGHT * 4);
    for (size_t i = 0; i < image.pixels.size(); ++i)
        image.pixels[i] = uint8_t(i >> 9);
    const auto picture = engine::EncodeJpeg(image, 60);
    peers::ModelWriter writer;
    auto& top = writer.AddDefinition("").content;
    const int photo = writer.AddMaterial(
        "Photo", 0xffffff, 1,
        {.pixel_width = WIDTH, .pixel_height = HEIGHT, .bytes = {picture.begin(), picture.end()}});
    top.AddPolygon({peers::Loop{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}},
                   {photo, peers::MappingAlong({1, 0, 0}, {0, 1, 0}, 1)});
    const Path path = Write("photo.quorvane", writer.Finish());
    for (const double x : {0.1, 0.2, 0.3}) { // opened, changed and saved
        Open(path);
        auto line = NewRecord<KAddEdge>();
        line->v1 = KApplyGeometry::Vec3a(Vector3d(x, 1, 0));
        line->v2 = KApplyGeometry::Vec3a(Vector3d(x, 2, 0));
        auto rename = NewRecord<KRenameMaterial>();
        rename->name = "Photo";
        rename->new_display_name = "Photo of " + std::to_string(x);
        Hub().ExecuteOperations({line, rename, KApplyGeometry::Named("Line")}, true);
        ASSERT_TRUE(FramesUntil([] { return StandaloneHandler::AnyUnsavedChanges() == true; }));
        Hub().IssueAutoSaveAndSync();
        ASSERT_EQ(StandaloneHandler::AnyUnsavedChanges(), false);
    }
    size_t found = 0;
    for (const auto& frame : peers::ReadFrames(path.string()))
        if (frame.record["cmd"] == "texture" && frame.record["name"] == "Photo")
            found += std::ranges::equal(frame.raw, picture);
    EXPECT_EQ(found, 1u);
    Open(path);
    EXPECT_EQ(Root().materials->GetSourceMaterialByName("Photo")->display_name,
              "Photo of " + std::to_string(0.3));
    int lines = 0;
    for (auto& fedef : Root().geometry->topggeom->gdef->cdef->FacesEdges())
        lines += fedef->IfEdge() != nullptr;
    EXPECT_EQ(lines, 3);
}

TEST_F(ModelFileTest, AnExportHasItsTexturesWhereTheyAreSeen)
{
    constexpr int FACES = 36;
    peers::ModelWriter writer;
    auto& top = writer.AddDefinition("").content;
    const int tiles = writer.AddMaterial(
        "Tiles", 0xffffff, 1,
        {.width = 0.5,
         .height = 0.25,
         .pixel_width = 1,
         .pixel_height = 1,
         .bytes = peers::Png(1, 1, [](int, int) { return peers::Pixel{9, 9, 9}; })});
    // Some are painted below; others were, before their colour got its picture.
    const peers::Side unpainted, unlaid{tiles},
        laid{tiles, peers::MappingAlong({1, 0, 0}, {0, 0, 1}, 0.3)};
    for (int i = 0; i < FACES; ++i) { // each leans in its own way
        const double x = i;
        top.AddPolygon({peers::Loop{{x, 0, 0}, {x + 1, 0.1 * x, 1}, {x, 1, 0.3}}},
                       std::array{unpainted, unlaid, laid}[i % 3], unlaid);
    }
    const Path path = Write("faces.quorvane", writer.Finish());
    Open(path);
    RecordList paint_all;
    for (auto& fedef : Root().geometry->topggeom->gdef->cdef->FacesEdges()) {
        auto pick = NewRecord<KPickFace>();
        pick->id = fedef->entity_id;
        paint_all.push_back(pick);
    }
    auto paint = NewRecord<KPaint>();
    paint->matname = "Tiles";
    paint_all.insert(paint_all.end(), {paint, KApplyGeometry::Named("Paint")});
    Hub().ExecuteOperations(paint_all, true);
    ASSERT_TRUE(FramesUntil([] { return StandaloneHandler::AnyUnsavedChanges() == true; }));
    Hub().IssueAutoSaveAndSync();
    WriteDae(folder / "faces.dae").Convert(path);

    const auto bytes = engine::ReadFile(folder / "faces.dae");
    const std::string document(bytes.begin(), bytes.end());
    size_t at = 0;
    auto next_list = [&] {
        at = document.find("<float_array", at) + 1;
        std::istringstream in(document.substr(document.find('>', at) + 1));
        return std::vector(std::istream_iterator<double>(in), {});
    };
    const auto points = next_list(), normals = next_list(), places = next_list();
    auto is_there = [](const std::vector<double>& list, size_t i, const Vector3d& own) {
        const Vector3d read(list[3 * i], list[3 * i + 2], list[3 * i + 1]);
        return (read - own).magnitude() < 1e-5;
    };
    int compared = 0;
    for (auto& fedef : Root().geometry->topggeom->gdef->cdef->FacesEdges()) {
        const auto face = std::dynamic_pointer_cast<FaceDefinition>(fedef);
        const Vector3d& normal = face->plane.normal;
        for (bool on_front : {true, false}) {
            Materials::SourceUV seen(face, on_front, Root().geometry->topggeom);
            ASSERT_TRUE(seen.Active());
            for (const Vector3d& corner : face->loop)
                for (size_t i = 0; i < points.size() / 3; ++i) {
                    if (!is_there(points, i, corner) ||
                        !is_there(normals, i, on_front ? normal : -normal))
                        continue;
                    const engine::Vector2 place = seen.GetUV(engine::Vector3(corner));
                    EXPECT_NEAR(places[2 * i], place.x, 1e-4);
                    EXPECT_NEAR(places[2 * i + 1], place.y, 1e-4);
                    ++compared;
                }
        }
    }
    EXPECT_EQ(compared, 2 * 3 * FACES);
}
