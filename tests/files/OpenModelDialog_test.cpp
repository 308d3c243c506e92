// What new model files are called, and where they lie.

#include "core/RunTest.h"
#include "files/OpenModelDialog.h"

using namespace engine;

namespace {

struct ModelFolder : RunTest {
    static void Put(const Path& file)
    {
        std::filesystem::create_directories(file.parent_path());
        SaveFile(file, std::vector<uint8_t>{1, 2, 3});
    }
};

} // namespace

TEST_F(ModelFolder, NewFilesTakeTheNextNumber)
{
    struct Case {
        std::vector<std::string> there;
        std::string given, next;
    };
    const Case cases[] = {
        {{}, "", "Untitled 1"},
        {{"House 1", "house 7", "Housing 9"}, "House 3", "House 8"},
        {{"Untitled"}, "2024", "Untitled 1"},
        {{"Untitled 2147483647", "Untitled 1"}, "", "Untitled 2"},
    };
    for (const Case& one : cases) {
        const Path folder = OpenModelDialog::GetModelDirectory();
        for (const std::string& name : one.there)
            Put(folder / (name + ".quorvane"));
        EXPECT_EQ(OpenModelDialog::TryGetNextFreeFileName(one.given),
                  folder / (one.next + ".quorvane"));
        std::filesystem::remove_all(folder);
    }
}

TEST_F(ModelFolder, NamesFitIntoAFileSystem)
{
    auto repeated = [](const char* letter, int times) {
        std::string text;
        while (times-- > 0)
            text += letter;
        return text;
    };
    EXPECT_EQ(OpenModelDialog::ValidFileName("a/b\nc"), "a_b_c");
    EXPECT_EQ(OpenModelDialog::ValidFileName(repeated("a", 200)), repeated("a", 128));
    EXPECT_EQ(OpenModelDialog::ValidFileName(repeated("漢", 200)), repeated("漢", 76));
}

TEST_F(ModelFolder, ModelsOfEarlierVersionsComeWhole)
{
    Put(DataFolder() / "old.quorvane");
    Put(DocumentsFolder() / "Quorvane.new" / "half of another.quorvane"); // it was cut short
    const auto files = ListFiles(OpenModelDialog::GetModelDirectory());
    ASSERT_EQ(files.size(), 1u);
    EXPECT_EQ(files[0].name, "old.quorvane");
    EXPECT_EQ(files[0].size, 3u);
}
