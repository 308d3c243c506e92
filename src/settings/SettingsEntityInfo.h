#pragma once
// The settings page about what is selected, or about the opened group when nothing is. Of a
// component it shows what the desktop has written about it. Main thread.

#include "core/BkgndThread.h"
#include "settings/EntityTexts.h"
#include "vrui/ListLine.h"
#include "vrui/MaskVerticalLazyList.h"
#include "vrui/PageDlg.h"

// A row of a box: a sample for lines.
class AttributeRow : public engine::Component {
public:
    engine::Ref<engine::Text> key, value;
    engine::Ref<engine::SceneObject> frame; // holds the value; headings have none
};

class SettingsEntityInfo : public PageDlg {
public:
    // ── Set in the template ──
    engine::Ref<engine::Text> titleText;
    engine::Ref<engine::ScrollView> view;
    engine::Ref<MaskVerticalLazyList> list;
    engine::Ref<engine::Text> entityInfoText; // a sample, like the next two
    engine::Ref<ListLine> boxTitle;
    engine::Ref<AttributeRow> boxRow;
    engine::Ref<engine::Button> viewCDefButton; // with a hint

    void PreparePanel() override;
    bool MustRefreshPageAfterModelUpdate() const override { return true; }
    void OnCreated() override;
    void OnLateFrame() override;
    void OnDestroyed() override;

private:
    using Counted = std::unordered_map<ContentCounts::Definition, ContentCounts::CDefInfo>;

    void Display(Counted counted);
    void CountLater(std::vector<ContentCounts::Definition> definitions);
    void Show(const EntityTexts& texts);
    void AddBoxes(const GroupDefinition& gdef);
    void PrepareButton(const std::shared_ptr<GroupDefinition>& group);
    void LetGo();

    IdentityToken displayed_selection_version;
    bool is_busy = false; // the geometry: tried again in the next frame
    std::optional<BkgndThread::Compute<Counted>> counting;
    int prev_group_id = 0; // of the one group that showed last; 0: it was something else
    uint64_t on_new_model = 0;
};
BOOST_DESCRIBE_STRUCT(AttributeRow, (engine::Component), (key, value, frame))
BOOST_DESCRIBE_STRUCT(SettingsEntityInfo, (PageDlg),
                      (titleText, view, list, entityInfoText, boxTitle, boxRow, viewCDefButton))
