#include "engine/platform/Device.h"

#include <gtest/gtest.h>

#include "engine/TestFolder.h"
#include "engine/gpu/Texture.h"
#include "engine/platform/ByteReader.h"

using namespace engine;

TEST(Device, KnowsItself)
{
    const auto& facts = Facts();
    EXPECT_EQ(facts.id.size(), 32u);
    EXPECT_NE(facts.system, "");
    EXPECT_NE(facts.processor, "");
    EXPECT_GT(facts.memory, 1 << 28);
    EXPECT_GE(facts.locale.size(), 2u);
    EXPECT_EQ(facts.locale.find_first_of("_.@"), std::string::npos);
}

TEST(Device, TheGalleryKeepsEveryPicture)
{
    TestFolder folder;
    auto first = EncodePng({1, 1, Format::RGB24, {1, 2, 3}});
    auto second = EncodeJpeg({1, 1, Format::RGB24, {1, 2, 3}}, 90);
    auto one = AddToGallery(first, "../Über/den Wolken", "two\nlines");
    auto two = AddToGallery(second, "../Über/den Wolken", "");
    ASSERT_TRUE(one && two);
    EXPECT_EQ(Path(*one).parent_path(), DocumentsFolder() / "Gallery");
    EXPECT_EQ(Path(*one).filename(), "___Über_den Wolken.png");
    EXPECT_EQ(Path(*two).filename(), "___Über_den Wolken 2.jpg");
    EXPECT_EQ(ReadFile(*one), first);
    EXPECT_EQ(ReadFile(*two), second);
    auto text = ReadFile(Path(*one).replace_extension("txt"));
    EXPECT_EQ(std::string(text.begin(), text.end()), "../Über/den Wolken\ntwo\nlines\n");
    EXPECT_EQ(ListFiles(DocumentsFolder() / "Gallery").size(), 4u);
    EXPECT_THROW(AddToGallery(std::vector<uint8_t>(10), "x", ""), BadRecord);

    UseFolders(folder.path / "data", *one); // no folder can be made there
    EXPECT_THROW(DocumentsFolder(), std::filesystem::filesystem_error);
    EXPECT_EQ(AddToGallery(first, "x", ""), std::nullopt);
}
