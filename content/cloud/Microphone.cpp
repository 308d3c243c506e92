// The page on which one tries one's microphone.

#include "cloud/SettingsMicrophone.h"
#include "content/vrui/Parts.h"
#include "content/vrui/SettingsPages.h"

using namespace engine;
using namespace parts;

ENGINE_MATERIAL("Cloud/Level Graph", "LevelGraph", [](Material&) {})

namespace {

Ref<LevelGraph> AddLevelGraph(Ref<RectTransform> place)
{
    constexpr TargetInfo PICTURE{.width = 768, .height = 256};
    constexpr float LEGEND = 50;
    auto graph = place->object->Add<LevelGraph>();
    graph->soundGraphRenderTexture = RenderTexture::Create(PICTURE);
    graph->spare = RenderTexture::Create(PICTURE);
    graph->matGraph = Resource<Material>("Cloud/Level Graph");
    auto picture = Fill(AddRect(place, "Picture"), 0, LEGEND)->object->Add<RawPicture>();
    picture->texture = graph->soundGraphRenderTexture;
    picture->raycast_target = false;
    AddText(AtBottom(AddRect(place, "Legend"), 0, LEGEND), "Directions", "now  →  earlier",
            SMALL_SIZE, Align::LowerLeft, QUIET_TEXT);
    return graph;
}

} // namespace

static const bool MICROPHONE_PAGE =
    AddSettingsPage(SettingsPage::Microphone, "Microphone", [](Ref<RectTransform> place) {
        constexpr float GRAPH = 610;
        constexpr int LETTERS = 46;
        auto page = place->object->Add<SettingsMicrophone>();
        Rows rows(place);
        page->helpText = AddText(rows.Next(150), "Help", "", LETTERS, Align::MiddleCenter);
        auto below = rows.Next(GRAPH);
        page->graph = AddLevelGraph(AddRect(below, "Graph"));
        page->loopBack = place->object->Add<AudioSource>();
        page->loopBack->loop = true;

        page->androidPermissionBtn =
            AddButton(AtTop(AddRect(below, "Permission"), 0, BUTTON_HEIGHT), "Allow",
                      "Allow the microphone", ButtonLook::Main);
        page->androidPermissionBtn->on_click.Bind(
            page, [](SettingsMicrophone&) { Microphone::AskPermission(); });
        page->androidPermissionBtn->object->SetActive(false);
    });
