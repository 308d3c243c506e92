// Exports of model files, judged by their XML.

#include <gmock/gmock.h>

#include "core/RunTest.h"
#include "engine/platform/ByteReader.h"
#include "files/WriteDae.h"
#include "peers/Models.h"

namespace {

struct WriteDaeTest : RunTest {
    engine::Path folder = engine::DocumentsFolder();

    std::string Export(const peers::Model& model)
    {
        peers::WriteFrames((folder / "in.quorvane").string(), model.frames);
        WriteDae(folder / "out.dae").Convert(folder / "in.quorvane");
        const auto bytes = engine::ReadFile(folder / "out.dae");
        return std::string(bytes.begin(), bytes.end());
    }
    void ExpectValid() const;
};

// What a program says about the file, line by line; its exit status goes into `status`.
std::string Ask(const std::string& program, const engine::Path& file, int& status)
{
    const std::string command = program + " '" + file.string() + "' 2>&1";
    std::FILE* answer = popen(command.c_str(), "r");
    std::string text;
    for (int c; (c = std::fgetc(answer)) != EOF;)
        text += char(c);
    status = pclose(answer);
    return text;
}

void WriteDaeTest::ExpectValid() const
{
    constexpr int NO_SUCH_PROGRAM = 127;
    int status;
    const std::string found = Ask("opencolladavalidator", folder / "out.dae", status);
    if (WEXITSTATUS(status) == NO_SUCH_PROGRAM)
        GTEST_SKIP() << "there is no opencolladavalidator to judge the document";
    EXPECT_EQ(status, 0) << found.substr(0, 2000);
}

int Count(const std::string& text, const std::string& words)
{
    int count = 0;
    for (size_t at = 0; (at = text.find(words, at)) != text.npos; at += words.size())
        ++count;
    return count;
}
std::vector<double> Numbers(const std::string& document, int list) // counted from the beginning
{
    size_t at = document.find("<float_array");
    while (list-- > 0)
        at = document.find("<float_array", at + 1);
    std::istringstream in(document.substr(document.find('>', at) + 1));
    return {std::istream_iterator<double>(in), {}};
}

} // namespace

TEST_F(WriteDaeTest, OthersCanReadIt)
{
    for (const auto& model : {peers::MakeBox(), peers::MakeTown()}) {
        Export(model);
        ExpectValid();
    }
    Export(peers::MakeBox());
    int status;
    const std::string known = Ask("assimp info", folder / "out.dae", status);
    EXPECT_EQ(status, 0);
    EXPECT_THAT(known, testing::ContainsRegex("Vertices: +26"));
    EXPECT_THAT(known, testing::ContainsRegex("Faces: +13"));
}

TEST_F(WriteDaeTest, ABoxHasItsSidesAndItsLooseEdge)
{
    const std::string document = Export(peers::MakeBox());
    EXPECT_THAT(document, testing::HasSubstr("<geometry id=\"Faces0\">"));
    EXPECT_THAT(document, testing::HasSubstr("<lines count=\"1\" material=\"MaterialEdge\">"));
    EXPECT_TRUE(document.ends_with("</COLLADA>"));
}

TEST_F(WriteDaeTest, AComponentIsWrittenOnceWhereverItStands)
{
    const std::string document = Export(peers::MakeSamples()); // it stands in three places
    const size_t library = document.find("<library_nodes>"),
                 end = document.find("</library_nodes>");
    EXPECT_EQ(Count(document.substr(library, end - library), "<node"), 1);
    EXPECT_EQ(Count(document, "<instance_node"), 3);
}

TEST_F(WriteDaeTest, StrokesPicturesAndPaintedGroupsComeAlong)
{
    peers::ModelWriter writer;
    auto& top = writer.AddDefinition("").content;
    const int red = writer.AddMaterial("Red", 0xff0000, 0.5);
    const int photo = writer.AddMaterial(
        "Photo", 0xffffff, 1, {.width = 2.54, .height = 1.27, .bytes = {0x89, 'P', 'N', 'G'}});
    auto& inner = writer.AddDefinition("inner");
    inner.content.AddPolygon({peers::Loop{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}}); // isn't painted
    top.AddGroup(inner.id, peers::Placement::At({1, 0, 0}), {.material = red});
    top.AddImage(photo, peers::Placement::At({2, 0, 0}));
    peers::Model model = writer.Finish();
    const peers::Json strokes{{{"color", 0xFF}, {"n", 3}}, // one point: nothing to draw
                              {{"color", 0xFF}, {"n", 6}},
                              {{"color", 0xFF00}, {"n", 6}},
                              {{"color", 0xFF}, {"n", 9}}};
    model.frames.insert(
        model.frames.begin() + 1,
        peers::Frame{{{"cmd", "notes"}, {"notes", strokes}}, peers::Bytes(8 * 3 * sizeof(float))});

    const std::string document = Export(model);
    for (const char* part :
         {"<lines count=\"3\" material=\"MaterialNote0000FF\">", "<p>1 2 5 6 6 7</p>",
          "<lines count=\"1\" material=\"MaterialNote00FF00\">", "<p>3 4</p>",
          // The picture's corners
          ">0.000000 0.000000 0.000000 0.000000 1.270000 0.000000 2.540000 1.270000 0.000000 ",
          "symbol=\"MaterialDefault\" target=\"#Mat0\"", "<init_from>out/texture1.png</init_from>",
          "<color>0.500000 0.500000 0.500000 0.500000</color>"})
        EXPECT_THAT(document, testing::HasSubstr(part));
    ExpectValid();
}

TEST_F(WriteDaeTest, CornersHaveTheirPlaceInTheTexture)
{
    // Its wall towards the viewer has tiles of 0.5 × 0.25 m, which begin at the origin.
    const std::string document = Export(peers::MakeSamples());
    const auto points = Numbers(document, 0), normals = Numbers(document, 1),
               places = Numbers(document, 2);
    ASSERT_EQ(points.size() / 3, places.size() / 2);
    int corners = 0;
    for (size_t i = 0; i < points.size() / 3; ++i) {
        if (normals[3 * i + 1] != -1 || points[3 * i + 1] != 0)
            continue;
        ++corners;
        EXPECT_NEAR(places[2 * i], points[3 * i] / 0.5, 1e-4);
        EXPECT_NEAR(places[2 * i + 1], points[3 * i + 2] / 0.25, 1e-4);
    }
    EXPECT_EQ(corners, 4);
}

TEST_F(WriteDaeTest, AFileThatBreaksOffLeavesTheLastExport)
{
    const std::string before = Export(peers::MakeBox());
    peers::Model broken = peers::MakeTown();
    broken.frames.pop_back();
    EXPECT_THROW(Export(broken), engine::BadRecord);
    const auto after = engine::ReadFile(folder / "out.dae");
    EXPECT_EQ(std::string(after.begin(), after.end()), before);
    EXPECT_FALSE(std::filesystem::exists(folder / "out.dae.new"));
}

TEST_F(WriteDaeTest, DamagedFilesAreRefusedWithASentence)
{
    peers::ModelWriter writer;
    auto& top = writer.AddDefinition("").content;
    auto& inner = writer.AddDefinition("inner");
    inner.content.AddPolygon({peers::Loop{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}});
    top.AddGroup(inner.id, peers::Placement::At({1, 0, 0}));
    auto& component = writer.AddDefinition("component");
    component.content.AddGroup(inner.id, peers::Placement::At({1, 0, 0}));
    top.AddGroup(component.id, peers::Placement::At({2, 0, 0}), {.component = true});
    const peers::Model whole = writer.Finish();
    const std::string before = Export(whole);
    auto content = [](peers::Model& model, int id) -> peers::Bytes& {
        return std::ranges::find_if(model.frames,
                                    [&](const peers::Frame& frame) {
                                        return frame.record["cmd"] == "setentities" &&
                                               frame.record["id"] == id;
                                    })
            ->raw;
    };
    auto expect_refusal = [&](const peers::Model& model, const char* words) {
        try {
            Export(model);
            ADD_FAILURE() << words;
        } catch (const engine::BadRecord& refused) {
            EXPECT_THAT(refused.what(), testing::HasSubstr(words));
        }
        const auto after = engine::ReadFile(folder / "out.dae");
        EXPECT_EQ(std::string(after.begin(), after.end()), before);
    };
    peers::Model endless = whole;
    content(endless, inner.id) = content(endless, 0);
    expect_refusal(endless, "lies inside itself");
    endless = whole;
    content(endless, component.id) = content(endless, 0);
    expect_refusal(endless, "\"component\" lies inside itself");

    peers::Model gap = whole;
    const double missing = 77;
    constexpr size_t FIRST_EDGE = 3 * 8 + 7; // behind the edges themselves, in the face
    std::memcpy(content(gap, inner.id).data() + FIRST_EDGE * sizeof missing, &missing,
                sizeof missing);
    expect_refusal(gap, "77");

    peers::Model stray = whole;
    const peers::Json picture{{"cmd", "texture"}, {"name", "nobody's"}};
    stray.frames.insert(stray.frames.end() - 1, peers::Frame{picture, {1}});
    expect_refusal(stray, "nobody's");
}

TEST_F(WriteDaeTest, PicturesAreFoundWhateverTheExportIsCalled)
{
    peers::WriteFrames((folder / "in.quorvane").string(), peers::MakeSamples().frames);
    const engine::Path out = folder / "50% of #3?.dae";
    WriteDae(out).Convert(folder / "in.quorvane");
    const auto bytes = engine::ReadFile(out);
    EXPECT_THAT(std::string(bytes.begin(), bytes.end()), testing::HasSubstr("50%25 of %233%3F/"));
    EXPECT_FALSE(engine::ListFiles(folder / "50% of #3?").empty());
}
