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

} // namespace

TEST_F(WriteDaeTest, OthersCanReadIt)
{
    for (const auto& model : {peers::MakeBox(), peers::MakeTown()}) {
        Export(model);
        int status;
        const std::string found = Ask("opencolladavalidator", folder / "out.dae", status);
        EXPECT_EQ(status, 0) << found.substr(0, 2000);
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
