#pragma once
// The settings page on how edges look: their style, and what of them shows through faces. It also
// hides the edges of selected groups, which the desktop keeps with the model. Main thread.

#include "core/IdentityToken.h"
#include "core/Options.h"
#include "vrui/DialogWidgets.h"
#include "vrui/PageDlg.h"
#include "wire/KBase.h"

struct KSetQuorvaneAttr : KBase {
    std::string cmd = "edit_set_quorvane_attr";
    int id = 0; // of the placed group
    std::string key, value;
};
BOOST_DESCRIBE_STRUCT(KSetQuorvaneAttr, (KBase), (cmd, id, key, value))

class SettingsEdgeRendering : public PageDlg {
public:
    // ── Set in the template ──
    engine::Ref<engine::Button> backButton;
    engine::Ref<engine::Toggle> edgeStyleOffToggle, edgeStyleStandaloneToggle,
        edgeStyleOnFaceToggle; // one of them is on
    engine::Ref<SliderWithText> edgeWidthSlider;
    // Those that may warn have a hint, and a child "Warn".
    engine::Ref<engine::Toggle> profilesToggle, coloredEdgesToggle, dashedEdgesToggle,
        backfacesEdgesToggle, transpProfilesOnlyToggle;
    engine::Ref<engine::SceneObject> transparencyOpts; // the rest about edges behind faces
    engine::Ref<SliderWithText> transpAlphaSlider, transpMaxDistSlider;
    engine::Ref<engine::Button> hideLocalEdgesButton;
    std::vector<std::string> hideLocalEdgesButtonText; // nothing is hidden; something is

    // ── Sliders: even steps to the eye ──
    static float SliderFromWidth(float width);
    static float WidthFromSlider(float value);
    static float SliderFromAlpha(float alpha);
    static float AlphaFromSlider(float value);
    static float SliderFromMaxDist(float metres); // at its end: no limit
    static float MaxDistFromSlider(float value);
    static std::string MaxDistLabel(float metres, bool in_feet);

    // What is given changes, also in the preferences. `full_update`: the page follows as well.
    struct BackfacesChange {
        std::optional<bool> enabled, profilesonly;
        std::optional<float> alpha, maxdist;
    };
    static void ChangeBackfaces(const BackfacesChange& change, bool full_update);

    void PreparePanel() override;
    bool MustRefreshPageAfterModelUpdate() const override { return true; }
    void OnCreated() override;
    void OnLateFrame() override;
    void OnDestroyed() override;

private:
    void BackToRendering();
    void PrepareStyle();
    void PrepareLook();
    void PrepareBackfaces();
    void ShowBackfacesLabels();
    void UpdateLocalEdgesHidden();
    static void SetLocalEdgesHidden(bool hide);

    IdentityToken displayed_selection_version;
    uint64_t on_reapplied = 0;
};
BOOST_DESCRIBE_STRUCT(SettingsEdgeRendering, (PageDlg),
                      (backButton, edgeStyleOffToggle, edgeStyleStandaloneToggle,
                       edgeStyleOnFaceToggle, edgeWidthSlider, profilesToggle, coloredEdgesToggle,
                       dashedEdgesToggle, backfacesEdgesToggle, transpProfilesOnlyToggle,
                       transparencyOpts, transpAlphaSlider, transpMaxDistSlider,
                       hideLocalEdgesButton, hideLocalEdgesButtonText))
