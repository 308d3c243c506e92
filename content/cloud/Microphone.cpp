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
    auto graph = place->object->Add<LevelGraph>();
    graph->soundGraphRenderTexture = RenderTexture::Create(PICTURE);
    graph->spare = RenderTexture::Create(PICTURE);
    graph->matGraph = Resource<Material>("Cloud/Level Graph");
    auto picture = AddRect(place, "Picture")->object->Add<RawPicture>();
    picture->texture = graph->soundGraphRenderTexture;
    picture->raycast_target = false;
    return graph;
}

} // namespace

static const bool MICROPHONE_PAGE =
    AddSettingsPage(SettingsPage::Microphone, "Microphone", [](Ref<RectTransform> place) {
        constexpr float GRAPH = 560;
        constexpr int LETTERS = 46;
        auto page = place->object->Add<SettingsMicrophone>();
        Rows rows(place);
        page->helpText = AddText(rows.Next(150), "Help", "", LETTERS, Align::MiddleCenter);
        page->graph = AddLevelGraph(rows.Next(GRAPH));
        AddText(rows.Next(), "Directions", "now  →  earlier", SMALL_SIZE, Align::UpperLeft,
                QUIET_TEXT);
        page->loopBack = place->object->Add<AudioSource>();
        page->loopBack->loop = true;

        page->androidPermissionBtn =
            AddButton(rows.Next(BUTTON_HEIGHT), "Allow", "Allow the microphone", ButtonLook::Main);
        page->androidPermissionBtn->on_click.Bind(
            page, [](SettingsMicrophone&) { Microphone::AskPermission(); });
        page->androidPermissionBtn->object->SetActive(false);
    });
