#include "settings/SettingsEdgeRendering.h"

#include "core/MessageBox.h"
#include "engine/platform/Numbers.h"
#include "link/ExecuteOp.h"
#include "link/NetworkConn.h"
#include "model/DisplayOptions.h"
#include "tools/snapping/Selection.h"
#include "vrui/SettingsDialog.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(SettingsEdgeRendering)

namespace {

constexpr float BF_POW = 1.6f; // between the slider for edges behind faces and their opacity
constexpr float FARTHEST = 10, NO_LIMIT = 11; // on the slider for their distance

void UpdateEdgeStyle() // for sliders: the page stays as it is
{
    if (auto geometry = Selection::geometry())
        geometry->UpdateEdgeStyle();
}

void Write(const char* key, bool on)
{
    MessageBox::WriteRegistryLazy(key, on ? "1" : "0");
}

enum class Follows { StaysAsItIs, Ends }; // the desktop's choices
auto Changes(Option<bool>& option, const char* key, Follows follows)
{
    return [&option, key, follows](bool on) {
        if (follows == Follows::Ends)
            DisplayOptions::_UnsetFollowsSketchup();
        option.Set(on);
        Write(key, on);
        DisplayOptions::UpdateOptions();
    };
}

void ChooseStyle(EEdgeStyle style, const char* name)
{
    Options& options = Options::Current();
    const EEdgeStyle before = options.edge_style();
    if ((style == EEdgeStyle::Off) != (before == EEdgeStyle::Off))
        DisplayOptions::_UnsetFollowsSketchup();
    if (style != before) {
        options.edge_style.Set(style);
        if (style != EEdgeStyle::Off)
            options.default_on_face.Set(style == EEdgeStyle::OnFace);
        MessageBox::WriteRegistryLazy("unity_edge_style3", name);
    }
    DisplayOptions::UpdateOptions();
}

void Warn(const Ref<Toggle>& toggle, const std::string& warning) // empty: there is none
{
    toggle->object->Get<HintInPopupDialog>()->override_hint = warning;
    toggle->transform->Find("Warn")->object->SetActive(!warning.empty());
}

std::string WarningOfColors()
{
    if (!GetOptionEdgeColors())
        return "";
    if (GetOptionEdgeStyle() == EEdgeStyle::OnFace)
        return "Not compatible with\n'Draw Edges: on face' above.\nAll edges of faces will "
               "appear\nblack instead of colored.";
    const auto geometry = Selection::geometry();
    if (geometry && geometry->overflow_edge_colors)
        return "Model uses more than 240 edge\nmaterials! Some edges will\nappear black instead of "
               "colored.";
    return "";
}

std::vector<std::shared_ptr<GroupGeometry>> SelectedGroups()
{
    std::vector<std::shared_ptr<GroupGeometry>> groups;
    for (const auto& pick : Selection::Current().currently_selected)
        if (pick->IsSubgroup(true))
            groups.push_back(std::static_pointer_cast<Selection::SelectGroup>(pick)->topggeom);
    return groups;
}

} // namespace

// ── Sliders ──

float SettingsEdgeRendering::SliderFromWidth(float width)
{
    return width <= 1 ? 20 * width : width <= 3 ? 20 + 10 * (width - 1) : 40 + 5 * (width - 3);
}
float SettingsEdgeRendering::WidthFromSlider(float value)
{
    return value <= 20 ? value / 20 : value <= 40 ? 1 + (value - 20) / 10 : 3 + (value - 40) / 5;
}
float SettingsEdgeRendering::SliderFromAlpha(float alpha)
{
    return std::pow(alpha, 1 / BF_POW) * 10;
}
float SettingsEdgeRendering::AlphaFromSlider(float value)
{
    return std::pow(std::clamp(value / 10, 0.0f, 1.0f), BF_POW);
}
float SettingsEdgeRendering::SliderFromMaxDist(float metres)
{
    constexpr float LONGEST = 421.69f, SHORTEST = 0.01f;
    if (!(metres >= SHORTEST && metres <= LONGEST))
        return NO_LIMIT;
    return std::clamp(4 * std::log10(metres), -2.0f, FARTHEST);
}
float SettingsEdgeRendering::MaxDistFromSlider(float value)
{
    return value >= (FARTHEST + NO_LIMIT) / 2 ? 0 : std::pow(10.0f, value / 4);
}

std::string SettingsEdgeRendering::MaxDistLabel(float metres, bool in_feet)
{
    constexpr double FOOT = 0.3048;
    const std::string label = "max dist.: ";
    if (!std::isfinite(metres) || metres < 1e-8f)
        return label + " ∞ ";
    if (in_feet) {
        const std::string feet = NumberText(RoundEven(metres / FOOT)) + "'";
        return label + (feet.size() <= 2 ? "≈" : "") + feet;
    }
    if (metres < 9.95f)
        return label + "≈" + NumberText(metres, 1) + "m";
    return label + NumberText(RoundEven(metres)) + "m";
}

// ── The page ──

void SettingsEdgeRendering::OnCreated()
{
    backButton->on_click.Add([this] { BackToRendering(); });
    on_reapplied = DisplayOptions::Reapplied().Add(
        [] { SettingsDialog::RefreshPage<SettingsEdgeRendering>(); });
}
void SettingsEdgeRendering::OnDestroyed()
{
    DisplayOptions::Reapplied().Remove(on_reapplied);
}

void SettingsEdgeRendering::BackToRendering()
{
    if (auto dialog = PopupDialogsContainer::GetDialog<SettingsDialog>())
        dialog->ActivatePage(SettingsPage::Rendering);
}

void SettingsEdgeRendering::PreparePanel()
{
    PrepareStyle();
    PrepareLook();
    PrepareBackfaces();
    UpdateLocalEdgesHidden();
}

void SettingsEdgeRendering::PrepareStyle()
{
    struct Choice {
        Ref<Toggle> toggle;
        EEdgeStyle style;
        const char* name;
    };
    for (const auto& [toggle, style, name] :
         {Choice{edgeStyleOffToggle, EEdgeStyle::Off, "off"},
          Choice{edgeStyleStandaloneToggle, EEdgeStyle::Standalone, "standalone"},
          Choice{edgeStyleOnFaceToggle, EEdgeStyle::OnFace, "on_face"}})
        toggle->Connect(GetOptionEdgeStyle() == style,
                        [style, name](bool) { ChooseStyle(style, name); });

    auto show_width = [label = edgeWidthSlider->labelText] {
        label->text = "(width: " + NumberText(GetOptionEdgeWidth(), 2) + ")";
    };
    edgeWidthSlider->object->SetActive(GetOptionEdgeStyle() == EEdgeStyle::OnFace);
    edgeWidthSlider->Connect(SliderFromWidth(GetOptionEdgeWidth()), [show_width](float value) {
        const float width = WidthFromSlider(value);
        Options::Current().edge_width.Set(width);
        MessageBox::WriteRegistryLazy("unity_edge_width", NumberText(width, 2));
        show_width();
        UpdateEdgeStyle();
    });
    show_width();
}

void SettingsEdgeRendering::PrepareLook()
{
    Options& options = Options::Current();
    profilesToggle->Connect(
        GetOptionEdgeProfiles(),
        Changes(options.edge_profiles, "unity_edge_profiles", Follows::StaysAsItIs));
    coloredEdgesToggle->Connect(GetOptionEdgeColors(),
                                Changes(options.edge_colors, "unity_edge_colors", Follows::Ends));
    Warn(coloredEdgesToggle, WarningOfColors());
    dashedEdgesToggle->Connect(GetOptionDashedEdges(),
                               Changes(options.dashed_edges, "unity_edge_dashed", Follows::Ends));
    const bool thin = GetOptionEdgeStyle() == EEdgeStyle::Standalone;
    Warn(dashedEdgesToggle,
         GetOptionDashedEdges() && !thin ? "This option requires\n'Draw Edges: thin' above" : "");
}

// ── Edges behind faces ──

void SettingsEdgeRendering::ChangeBackfaces(const BackfacesChange& change, bool full_update)
{
    SBackfaces backfaces = GetOptionEdgeBackfaces();
    if (change.enabled) {
        backfaces.enabled = *change.enabled;
        Write("unity_edge_back_enabled", *change.enabled);
    }
    if (change.profilesonly) {
        backfaces.profilesonly = *change.profilesonly;
        Write("unity_edge_back_profilesonly", *change.profilesonly);
    }
    if (change.alpha) {
        backfaces.alpha = *change.alpha;
        MessageBox::WriteRegistryLazy("unity_edge_backfaces", NumberText(*change.alpha, 4));
    }
    if (change.maxdist) {
        backfaces.maxdist = *change.maxdist;
        MessageBox::WriteRegistryLazy("unity_edge_back_maxdist", NumberText(*change.maxdist, 3));
    }
    Options::Current().edge_backfaces.Set(backfaces);
    if (full_update)
        DisplayOptions::UpdateOptions();
    else
        UpdateEdgeStyle();
}

void SettingsEdgeRendering::PrepareBackfaces()
{
    const SBackfaces backfaces = GetOptionEdgeBackfaces();
    backfacesEdgesToggle->Connect(backfaces.enabled,
                                  [](bool on) { ChangeBackfaces({.enabled = on}, true); });
    transparencyOpts->SetActive(backfaces.enabled);
    if (!backfaces.enabled)
        return;
    transpAlphaSlider->Connect(SliderFromAlpha(backfaces.alpha), [this](float value) {
        ChangeBackfaces({.alpha = AlphaFromSlider(value)}, false);
        ShowBackfacesLabels();
    });
    transpMaxDistSlider->Connect(SliderFromMaxDist(backfaces.maxdist), [this](float value) {
        ChangeBackfaces({.maxdist = MaxDistFromSlider(value)}, false);
        ShowBackfacesLabels();
    });
    ShowBackfacesLabels();
    transpProfilesOnlyToggle->Connect(backfaces.profilesonly,
                                      [](bool on) { ChangeBackfaces({.profilesonly = on}, true); });
    Warn(transpProfilesOnlyToggle,
         backfaces.profilesonly || GetOptionEdgeStyle() == EEdgeStyle::Standalone
             ? ""
             : "you need to either pick 'Draw edges: thin'\nor enable profiles mode, otherwise "
               "regular\nedges will not show through other faces");
}

void SettingsEdgeRendering::ShowBackfacesLabels()
{
    const SBackfaces backfaces = GetOptionEdgeBackfaces();
    transpAlphaSlider->labelText->text =
        "visibility: " + NumberText(RoundEven(SliderFromAlpha(backfaces.alpha) * 10)) + "%";
    const bool in_feet = SceneLoader::Get<Model>()->length_format != Model::LengthFormat::Decimal;
    transpMaxDistSlider->labelText->text = MaxDistLabel(backfaces.maxdist, in_feet);
}

// ── The edges of selected groups ──

void SettingsEdgeRendering::OnLateFrame()
{
    if (pageActive &&
        Selection::Current().currently_selected.Version() != displayed_selection_version)
        UpdateLocalEdgesHidden();
}

void SettingsEdgeRendering::UpdateLocalEdgesHidden()
{
    displayed_selection_version = Selection::Current().currently_selected.Version();
    const auto groups = SelectedGroups();
    const bool any_hidden = std::any_of(groups.begin(), groups.end(),
                                        [](const auto& group) { return group->edges_hidden(); });
    std::string reason; // why it can't be used
    if (!ExecuteOp::CanExecuteOperations())
        reason = "changing this is only possible\nwhen we can edit the model";
    else if (groups.empty())
        reason = "select groups or components to use this";

    hideLocalEdgesButton->interactable = reason.empty();
    auto label = hideLocalEdgesButton->words.As<Text>();
    label->text = hideLocalEdgesButtonText.at(any_hidden);
    hideLocalEdgesButton->object->Get<HintInPopupDialog>()->override_hint = reason;
    hideLocalEdgesButton->on_click.RemoveAdded();
    if (reason.empty())
        hideLocalEdgesButton->on_click.Add([hide = !any_hidden] { SetLocalEdgesHidden(hide); });
}

void SettingsEdgeRendering::SetLocalEdgesHidden(bool hide)
{
    constexpr int64_t FIRST_THAT_HIDES = 270100;
    const auto geometry = Selection::geometry();
    if (!geometry || !SceneLoader::Get<NetworkConn>()->CheckRubyVersion(FIRST_THAT_HIDES, "27.1"))
        return;
    RecordList edit;
    NativeTransform nat;
    {
        auto access = geometry->WaitReadAccess();
        nat = ExecuteOp::GetNativeGroupTransform(*access);
        for (const auto& group : SelectedGroups()) {
            auto attribute = NewRecord<KSetQuorvaneAttr>();
            attribute->id = group->gdef->group_id;
            attribute->key = "show_edges";
            attribute->value = hide ? "0" : "1";
            if (attribute->id != 0) // an update has just replaced it
                edit.push_back(attribute);
        }
    }
    if (edit.empty())
        return;
    edit.push_back(KApplyGeometry::Named("Hide edges in group")->KeepSelected());
    ExecuteOp::ExecuteOperations(nat, std::move(edit));
}
