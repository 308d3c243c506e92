#pragma once
// Gives a tag to the groups that a laser passes while the trigger is held; whoever passes one of
// the selected groups takes all of them. The page with the tags starts it. Main thread.

#include <functional>
#include <unordered_set>

#include "model/Model.h"
#include "tools/framework/ToolBase.h"
#include "tools/snapping/Selection.h"

class T_ApplyLayer : public ToolBase {
public:
    // ── Set in the template ──
    engine::Ref<engine::Material> applyMat, cantApplyMat; // of the laser
    engine::Ref<engine::Material> hoverMat, changeMat;    // of the boxes round the groups

    // Before each use. `reenable`: at its end, whichever way it comes.
    void StartTool(std::shared_ptr<const Model::Layer> layer, std::function<void()> reenable);

    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    void HandleAccept() override;
    void HandleCancel() override;
    bool EnableMenuButton() override { return false; }

private:
    using Group = std::shared_ptr<Selection::SelectGroup>;
    struct Sweep {
        std::shared_ptr<const Model::Layer> layer;
        std::function<void()> reenable;
        struct Item {
            Group group;
            std::optional<NotAlignedBounds> box; // none: the model was busy until now
        };
        std::vector<Item> selected_groups; // in the order in which they came
        std::unordered_set<const GroupGeometry*> known;
        bool selected_the_current_selection = false;

        bool Add(const Selection::Pick& pick); // false: no group, or there already
    };
    void TakeSelection();
    void DrawSelection(bool hover);

    PerUse<Sweep> sweep{*this};
};
BOOST_DESCRIBE_STRUCT(T_ApplyLayer, (ToolBase), (applyMat, cantApplyMat, hoverMat, changeMat))
