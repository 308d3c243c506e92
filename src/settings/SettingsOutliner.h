#pragma once
// The settings page with the tree of the model's groups. A click opens, closes or selects one; a
// line that is dragged onto another moves its group there. Main thread.

#include <unordered_set>

#include "core/Timed.h"
#include "settings/OutlinerTree.h"
#include "vrui/DialogWidgets.h"
#include "vrui/MaskVerticalLazyList.h"
#include "vrui/PageDlg.h"
#include "wire/KBase.h"

struct KHierarchyMove : KBase {
    std::string cmd = "edit_hierarchy_move";
    int cdef1_id = 0, cdef2_id = 0; // definitions around the group: now, and then
    int id = 0;                     // of the group
    std::vector<double> center;     // its place in the second one
};
BOOST_DESCRIBE_STRUCT(KHierarchyMove, (KBase), (cmd, cdef1_id, cdef2_id, id, center))

class OutlinerLine : public GraphicWithDrag {
public:
    engine::Ref<RoundedPanel> background;
    engine::Ref<engine::Text> branch, words; // ▷, ▼ or nothing; the name
    engine::Ref<Knob> menu;
};

class SettingsOutliner : public PageDlg {
public:
    // ── Set in the template ──
    engine::Ref<OutlinerLine> genericItemGraphic; // a sample
    engine::Ref<MaskVerticalLazyList> ll;
    engine::Ref<engine::ScrollView> scrollRect;
    engine::Ref<engine::RectTransform> floatingTargetRtr; // marks where a group would go
    engine::Color highlightCurrentColor, hoverColor, grabbedColor;

    void PreparePanel() override { DoUpdate(); }
    bool MustRefreshPageAfterModelUpdate() const override { return true; }
    void OnCreated() override;
    void OnFrame() override;
    void OnDestroyed() override;

private:
    using Group = OutlinerTree::Group;

    struct MovingInfo { // a press, until it ends; lines by their number
        size_t line = 0;
        bool movable = false;
        Timed::Time detect_simple_click; // when it began; long ago: it is no click any more
        std::optional<size_t> target_parent;
        std::unordered_set<std::shared_ptr<ComponentDefinition>> moving_cdefs; // it, and all inside
    };

    // ── Lines ──
    void DoUpdate();
    void Fill(OutlinerLine& line, size_t index);
    enum class ItemBkgndState { Off, Hover, Grab, GrabLocked };
    void SetItemBkgndState(engine::Ref<OutlinerLine> line, size_t index, ItemBkgndState state);

    // ── Hands ──
    void Enter(engine::Ref<OutlinerLine> line, size_t index);
    void Exit(engine::Ref<OutlinerLine> line, size_t index);
    void Press(engine::Ref<OutlinerLine> line, size_t index, engine::Vector3 world);
    void Drag(size_t index, engine::Vector3 world);
    void EndDrag(engine::Ref<OutlinerLine> line, size_t index);
    void StopDragging();
    float ScrollAtEdges(engine::Vector3 world); // how far outside the hand is
    float LineHeight() const;
    std::optional<size_t> LineAt(engine::Vector3 world) const;
    bool CanMove();

    // ── What they do ──
    void AcceptSimpleClick(size_t index);
    void AcceptMove(const MovingInfo& info);
    static bool SelectGroup(const Group& ggeom);
    void ShowGroupMenu(const Group& ggeom);

    // ── The group at the hand, in the model ──
    struct Highlight {
        engine::Ref<Controller> ctrl;
        OutlinerTree::State state;
    };
    void SetHighlightWithMostRecentCtrl(const OutlinerTree::State& state); // none: nothing
    void LetGo();

    OutlinerTree tree;
    Group shown_current; // the opened group, as the lines show it
    bool update_pending = false;
    std::optional<MovingInfo> moving_info;
    engine::Ref<OutlinerLine> marked; // under a hand, or held by it
    size_t marked_index = 0;
    std::vector<Highlight> highlights;
    uint64_t on_new_model = 0;
};
BOOST_DESCRIBE_STRUCT(OutlinerLine, (GraphicWithDrag), (background, branch, words, menu))
BOOST_DESCRIBE_STRUCT(SettingsOutliner, (PageDlg),
                      (genericItemGraphic, ll, scrollRect, floatingTargetRtr, highlightCurrentColor,
                       hoverColor, grabbedColor))
