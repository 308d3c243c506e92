#include "settings/SettingsLayers.h"

#include <gtest/gtest.h>

using Layer = SettingsLayers::Layer;

namespace {

Layer Tag(std::string name, Layer folder = {})
{
    auto tag = std::make_shared<Model::Layer>();
    tag->name = std::move(name);
    tag->folder = std::move(folder);
    return tag;
}
Layer Folder(std::string name, bool expanded, Layer folder = {})
{
    auto made = Tag(std::move(name), std::move(folder));
    made->is_folder = true;
    made->expanded = expanded;
    return made;
}

// Each line indented by its level, with a "/" for each folder that ends after it.
std::string Page(const std::vector<Layer>& layers)
{
    std::string page;
    for (const auto& [item, level, folders_end] : SettingsLayers::LinesOf(layers))
        page += std::string(size_t(level), ' ') + SettingsLayers::DisplayName(item->name) +
                std::string(size_t(folders_end), '/') + "\n";
    return page;
}

} // namespace

TEST(TagsPage, SortsFoldersBeforeTagsAndTheDefaultTagFirst)
{
    auto closed = Folder("Zfolder", false), open = Folder("attic", true);
    EXPECT_EQ(
        Page({Tag("Layer0"), Tag("walls"), Tag("Doors"), Tag("roof", closed), Tag("beams", open)}),
        "Untagged\nattic\n beams/\nZfolder/\nDoors\nwalls\n");
    EXPECT_EQ(Page({}), "");
}

TEST(TagsPage, ShowsAFolderThatHoldsOnlyAFolder)
{
    auto outer = Folder("outer", true), inner = Folder("inner", true, outer);
    EXPECT_EQ(Page({Tag("Layer0"), Tag("b", inner), Tag("a", inner)}),
              "Untagged\nouter\n inner\n  a\n  b//\n");
}
