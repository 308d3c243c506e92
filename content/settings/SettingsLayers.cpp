// The model's tags: what shows stands at the left of each, what else one does with it at the right.

#include "settings/SettingsLayers.h"
#include "content/tools/framework/ToolSigns.h"
#include "content/vrui/Parts.h"
#include "content/vrui/SettingsPages.h"

using namespace engine;
using namespace parts;

namespace {

constexpr float INSET = 16, BOX = 56;

Ref<LayerLine> AddLayerLine(const ScrollList& list, std::string name, float words_from)
{
    auto line = AddListLine(list, std::move(name));
    auto rect = line->transform.As<RectTransform>();
    auto parts = line->object->Add<LayerLine>();
    parts->line = line;
    auto words = line->words->transform.As<RectTransform>();
    words->SetOffsets({words_from, 0}, words->OffsetMax());
    auto place = AddRect(rect, "Shown");
    place->SetInset(0, false, INSET, BOX);
    parts->visible = AddToggle(place, "Visible", "");
    AddHint(parts->visible->object, "Show or hide");
    parts->menu = AddLineKnob(line, "Knob");
    return parts;
}

} // namespace

static const bool TAGS = AddSettingsPage(SettingsPage::Tags, "Tags", [](Ref<RectTransform> place) {
    constexpr Color FOLDER{0, 0, 0, 0.1f};
    auto page = place->object->Add<SettingsLayers>();
    const ScrollList list = AddScrollList(place, "Tags");
    page->list = list.lines;

    auto tag = page->layerItemPrefab = AddLayerLine(list, "Tag", INSET + BOX + 4);
    const char* PENCIL = "f 3 3 4.5 8.5 8.5 4.5;f 5.5 9.5 14 18 18 14 9.5 5.5;"
                         "f 15 19 17.5 21.5 21.5 17.5 19 15";
    tag->notes = AddLineKnob(tag->line, "Notes", signs::Drawing(PENCIL));
    tag->notes->resting = MAIN;
    tag->line->onlyTouched.pop_back(); // the chosen tag always shows it
    tag->notes->object->SetActive(true);
    AddHint(tag->notes->object, "Draw notes with this tag");

    const char* LABEL = "f 2 12 12 2 22 12 22 22 12 22;D 17.5 17.5 2.2";
    tag->group = AddLineKnob(tag->line, "Group", signs::Drawing(LABEL));
    AddHint(tag->group->object, "Give this tag to groups");
    AddLineMask(tag->line, "Sweep over the groups that get this tag");

    auto folder = page->folderItemPrefab = AddLayerLine(list, "Folder", INSET + BOX + BOX + 8);
    folder->line->SetColors(FOLDER, TITLE_TEXT);
    folder->expand = AddKnob(folder->transform.As<RectTransform>(), "Expand", "▸");
    auto arrow = folder->expand->transform.As<RectTransform>();
    arrow->SetAnchors({0, 0.5f}, {0, 0.5f});
    arrow->SetOffsets({INSET + BOX, -BOX / 2}, {INSET + BOX + BOX, BOX / 2});

    page->applyTool = page->object->Add<T_ApplyLayer>();
    page->applyTool->applyMat = Resource<Material>("Settings/Laser tags");
    page->applyTool->cantApplyMat = Resource<Material>("Settings/Laser misses");
    page->applyTool->hoverMat = Resource<Material>("Settings/Would be tagged");
    page->applyTool->changeMat = Resource<Material>("Settings/Tagged");

    page->addLayerPrefab = AddButton(list.content, "Add Tag", "Add tag");
    AtTop(page->addLayerPrefab->transform.As<RectTransform>(), 0, ROW);
    page->addLayerPrefab->object->SetActive(false);
    page->helpText = AddListNote(list, "Help", "Tags can't be changed in cloud models");
});

ENGINE_TEMPLATE("LayersWatch", [](SceneObject& root) { root.Add<LayersWatch>(); })
