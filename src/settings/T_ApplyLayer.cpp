#include "settings/T_ApplyLayer.h"

#include "engine/scene/Template.h"
#include "link/EditRecords.h"
#include "link/ExecuteOp.h"
#include "settings/SettingsLayers.h"
#include "tools/snapping/LaserFinder.h"
#include "tools/snapping/SelectionQueries.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(T_ApplyLayer)

void T_ApplyLayer::StartTool(std::shared_ptr<const Model::Layer> layer,
                             std::function<void()> reenable)
{
    LaserFinder::ClearCache();
    sweep.Begin({.layer = std::move(layer), .reenable = std::move(reenable)});
}

void T_ApplyLayer::HandleDrag(Controller& follow_ctrl, Ref<Controller>)
{
    const bool pressed = StillPressingDown(follow_ctrl);
    const LaserFinder::Hit hit = LaserFinder::RayTrace(follow_ctrl);
    const Selection::Pick& pick = hit.closest;
    Mat line = cantApplyMat;
    std::string hint = "pick a group to tag";
    if (pick && pick->IsLocked()) {
        hint = *pick->LockedHint();
    } else if (pick && pick->IsSubgroup(false)) {
        if (sweep->Add(pick) && pressed && !sweep->selected_the_current_selection &&
            Selection::Current().IsTogetherWithSelection(*pick))
            TakeSelection();
        line = applyMat;
        hint = "apply tag '" + SettingsLayers::DisplayName(sweep->layer->name) + "'";
    }
    DrawSelection(!pressed);
    if (!pressed) { // only what is under the laser shows
        sweep->selected_groups.clear();
        sweep->known.clear();
    }
    CustomHint(follow_ctrl, hint);
    OverlayRay(hit.ray, hit.time, line);
}

bool T_ApplyLayer::Sweep::Add(const Selection::Pick& pick)
{
    auto group = std::dynamic_pointer_cast<Selection::SelectGroup>(pick);
    if (!group || !group->IsSubgroup(false) || !known.insert(&*group->topggeom).second)
        return false;
    selected_groups.push_back({std::move(group), {}});
    return true;
}

void T_ApplyLayer::TakeSelection()
{
    sweep->selected_the_current_selection = true;
    for (const auto& one : SelectionQueries::GetUnlockedSelection())
        sweep->Add(one);
}

void T_ApplyLayer::DrawSelection(bool hover)
{
    if (sweep->selected_groups.empty())
        return;
    auto faces = ManyFaces(hover ? hoverMat : changeMat);
    for (auto& [group, box] : sweep->selected_groups) {
        if (!box)
            box = group->TryGetNABounds(0);
        if (box)
            OverlayBox(*faces, *box);
    }
}

void T_ApplyLayer::HandleAccept()
{
    DrawSelection(false); // blinks with the edit
    HandleCancel();
    if (sweep->selected_groups.empty())
        return;
    RecordList edit;
    for (const auto& [group, box] : sweep->selected_groups) {
        auto record = NewRecord<KPickGroup>();
        record->id = group->topggeom->gdef->group_id;
        edit.push_back(record);
    }
    auto change = NewRecord<SettingsLayers::KChangeLayer>();
    change->name = sweep->layer->name;
    change->op = "apply";
    edit.push_back(change);
    const auto apply = KApplyGeometry::Named("Apply tag");
    edit.push_back(sweep->selected_the_current_selection ? apply->KeepSelected() : apply);
    ExecuteOp::ExecuteOperations(ExecuteOp::GetNativeGroupTransform(), std::move(edit));
}

void T_ApplyLayer::HandleCancel()
{
    if (!sweep)
        return;
    if (const auto hide_mask = std::exchange(sweep->reenable, {}))
        hide_mask();
}
