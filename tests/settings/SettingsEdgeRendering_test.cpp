#include "settings/SettingsEdgeRendering.h"

#include "core/MessageBox.h"
#include "model/DisplayOptions.h"
#include "tools/selecting/SelectTest.h"
#include "vrui/SettingsDialog.h"

using namespace engine;
using Page = SettingsEdgeRendering;

namespace {

class EdgesPage : public SelectTest {
protected:
    void Open(const peers::Model& model)
    {
        Load(model);
        SettingsDialog::Open(Hand(), SettingsPage::Edges);
        Frames(3);
        page = SettingsDialog::GetPage<Page>();
        ASSERT_TRUE(page);
    }
    std::string Stored(const char* key)
    {
        Frames(30); // it is written lazily
        return MessageBox::ReadRegistry(key, "nothing");
    }
    static bool Warns(const Ref<Toggle>& toggle)
    {
        return toggle->transform->Find("Warn")->object->ActiveSelf();
    }
    void Select(std::initializer_list<size_t> children)
    {
        selection().ClearSelection();
        for (size_t i : children)
            selection().AddToSelection(
                Root().geometry->WaitReadAccess()->CurrentGroup()->children.at(i));
        Frames(2);
    }
    Ref<Page> page;
};

} // namespace

TEST(EdgesPageSliders, GoThereAndBack)
{
    for (auto [value, width] : {std::pair(1.0f, 0.05f), {20, 1}, {26, 1.6f}, {40, 3}, {50, 5}}) {
        EXPECT_FLOAT_EQ(Page::WidthFromSlider(value), width);
        EXPECT_FLOAT_EQ(Page::SliderFromWidth(width), value);
    }
    EXPECT_FLOAT_EQ(Page::AlphaFromSlider(5), SBackfaces().alpha);
    EXPECT_FLOAT_EQ(Page::SliderFromAlpha(SBackfaces().alpha), 5);
    for (auto [value, metres] : {std::pair(-2.0f, 0.31622776f), {4, 10}, {11, 0}}) {
        EXPECT_FLOAT_EQ(Page::MaxDistFromSlider(value), metres);
        EXPECT_FLOAT_EQ(Page::SliderFromMaxDist(metres), value);
    }
    EXPECT_EQ(Page::SliderFromMaxDist(NAN), 11);
}

TEST(EdgesPageSliders, NameDistances)
{
    struct {
        float metres;
        bool in_feet;
        const char* label;
    } const cases[] = {{0, false, " ∞ "},        {INFINITY, true, " ∞ "}, {10, false, "10m"},
                       {0.316f, false, "≈0.3m"}, {3.05f, true, "10'"},    {0.9f, true, "≈3'"}};
    for (const auto& one : cases)
        EXPECT_EQ(Page::MaxDistLabel(one.metres, one.in_feet),
                  std::string("max dist.: ") + one.label);
}

TEST_F(EdgesPage, ExactlyOneStyleIsOnAndWarningsFollowIt)
{
    Open(peers::MakeBox());
    auto styles = [&] {
        return std::array{page->edgeStyleOffToggle->Value(),
                          page->edgeStyleStandaloneToggle->Value(),
                          page->edgeStyleOnFaceToggle->Value()};
    };
    page->edgeStyleOnFaceToggle->Set(!page->edgeStyleOnFaceToggle->Value());
    EXPECT_EQ(styles(), (std::array{false, false, true}));
    EXPECT_TRUE(page->edgeWidthSlider->object->ActiveSelf());
    page->edgeStyleOnFaceToggle->Set(false); // a press on the one that is on
    EXPECT_EQ(styles(), (std::array{false, false, true}));
    page->edgeWidthSlider->SetValue(40);
    page->edgeWidthSlider->SetValue(26);
    EXPECT_EQ(Stored("unity_edge_width"), "1.60");
    page->profilesToggle->Set(!page->profilesToggle->Value());
    EXPECT_TRUE(DisplayOptions::Current().options_follows_sketchup);
    page->coloredEdgesToggle->Set(true);
    EXPECT_FALSE(DisplayOptions::Current().options_follows_sketchup);
    page->dashedEdgesToggle->Set(true);
    EXPECT_TRUE(Warns(page->coloredEdgesToggle));
    EXPECT_TRUE(Warns(page->dashedEdgesToggle));

    page->edgeStyleStandaloneToggle->Set(true);
    EXPECT_EQ(styles(), (std::array{false, true, false}));
    EXPECT_FALSE(Warns(page->coloredEdgesToggle));
    EXPECT_FALSE(Warns(page->dashedEdgesToggle));
    EXPECT_FALSE(page->edgeWidthSlider->object->ActiveSelf());
    EXPECT_EQ(Stored("unity_edge_style3"), "standalone");
    EXPECT_EQ(Stored("unity_edge_colors"), "1");
}

TEST_F(EdgesPage, EdgesBehindFacesKeepWhatTheirSlidersSay)
{
    Open(peers::MakeBox());
    EXPECT_FALSE(page->transparencyOpts->ActiveSelf());
    page->backfacesEdgesToggle->Set(true);
    Frames(2);
    EXPECT_TRUE(page->transparencyOpts->ActiveSelf());
    page->transpAlphaSlider->SetValue(7);
    page->transpMaxDistSlider->SetValue(4);
    EXPECT_EQ(page->transpAlphaSlider->labelText->text, "visibility: 70%");
    EXPECT_EQ(GetOptionEdgeBackfaces().maxdist, 10);
    EXPECT_EQ(Stored("unity_edge_back_enabled"), "1");
    EXPECT_EQ(Stored("unity_edge_backfaces"), "0.5651");
    EXPECT_EQ(Stored("unity_edge_back_maxdist"), "10.000");
}

TEST_F(EdgesPage, ShowsTheEdgesOfAllSelectedGroupsIfAnyHidesThem)
{
    Open(
        peers::MakeBlocks({{.at = {0, 0, 0}, .attrs = {"vr:show_edges", "0"}}, {.at = {2, 0, 0}}}));
    auto hint = page->hideLocalEdgesButton->object->Get<HintInPopupDialog>();
    EXPECT_FALSE(page->hideLocalEdgesButton->interactable);
    EXPECT_EQ(hint->override_hint, "select groups or components to use this");
    struct {
        std::initializer_list<size_t> selected;
        const char* value;
    } const cases[] = {{{0, 1}, "1"}, {{1}, "0"}};
    for (const auto& one : cases) {
        Select(one.selected);
        EXPECT_TRUE(page->hideLocalEdgesButton->interactable);
        Told();
        page->hideLocalEdgesButton->on_click();
        size_t groups = 0;
        for (const Json& record : Told())
            if (record["cmd"] == "edit_set_quorvane_attr") {
                ++groups;
                EXPECT_EQ(record["key"], "show_edges");
                EXPECT_EQ(record["value"], one.value);
            }
        EXPECT_EQ(groups, one.selected.size());
    }
}
