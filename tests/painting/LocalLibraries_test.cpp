#include <zip.h>

#include "core/RunTest.h"
#include "engine/frame/Frame.h"
#include "engine/frame/Log.h"
#include "painting/LocalFilesSkmReader.h"

using namespace engine;
namespace fs = std::filesystem;

namespace {

class LocalLibraries : public RunTest {
protected:
    const Path root = DocumentsFolder() / "libraries";
    LocalFilesSkmReader reader;

    ~LocalLibraries() override
    {
        DestroyNow(object);
        Frame::Step(0);
    }
    // An archive with one entry.
    void Put(const Path& file, const char* entry = "doc_thumbnail.png", std::string content = "png")
    {
        fs::create_directories((root / file).parent_path());
        zip_t* archive = zip_open((root / file).c_str(), ZIP_CREATE, nullptr);
        zip_source_t* source = zip_source_buffer(archive, content.data(), content.size(), 0);
        ASSERT_GE(zip_file_add(archive, entry, source, 0), 0);
        ASSERT_EQ(zip_close(archive), 0);
    }
    std::vector<std::string> Search()
    {
        LocalFilesSkmReader::Initialize({root, root / "missing"});
        const TaskHandle search =
            StartTask(object->Add<Component>(), reader.LoadAndWaitDirectoryNames());
        while (search.Running())
            Frame::Step(0.01);
        return reader.GetSkmDirNames();
    }
    std::string Picture(const Path& file)
    {
        auto pending = std::make_shared<PendingLoading>(root / file);
        reader.TriggerLoadThumbnails({pending});
        for (;;)
            if (const auto bytes = pending->Take())
                return {bytes->begin(), bytes->end()};
    }
    const Ref<SceneObject> object = SceneObject::Create("Panel");
};

} // namespace

TEST_F(LocalLibraries, AreFoundBelowTheirRootsEachOnce)
{
    Put("woods/oak.skm");
    Put("woods/Ash.SKM");
    Put("woods/dark/ebony.skm");
    Put("stones/all/granite.skm");
    SaveFile(root / "stones/read me.txt", {});
    fs::create_directory_symlink(root, root / "woods/dark/back to the top");
    EXPECT_EQ(Search(), (std::vector<std::string>{"all", "woods", "dark"}));
    EXPECT_EQ(reader.GetSkmFiles(1),
              (std::vector<std::string>{root / "woods/Ash.SKM", root / "woods/oak.skm"}));
    EXPECT_TRUE(reader.GetSkmFiles(3).empty());
}

TEST_F(LocalLibraries, GiveTheSmallPictureOfEachFile)
{
    Put("oak.skm", "DOC_Thumbnail.png", std::string(40000, 'x'));
    Put("ash.skm", "document.xml");
    SaveFile(root / "broken.skm", std::vector<uint8_t>(100, 7));
    EXPECT_EQ(Picture("oak.skm"), std::string(40000, 'x'));
    for (const char* file : {"ash.skm", "broken.skm", "missing.skm"})
        EXPECT_EQ(Picture(file), "") << file;
}
