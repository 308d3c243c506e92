#include "link/ExecuteOp.h"

#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "engine/scene/Template.h"
#include "link/ISelectionSide.h"
#include "link/NetworkConn.h"
#include "link/WaitAnimation.h"
#include "wire/KApplyGeometry.h"
#include "wire/KSimpleCommand.h"

using namespace engine;

ENGINE_COMPONENT(ExecuteOp)

namespace {

RunState<int> _last_id; // of the feedback asked for last

} // namespace

bool ExecuteOp::CanExecuteOperations()
{
    return SceneLoader::Get<NetworkConn>()->IsConnectedForEdits();
}

bool ExecuteOp::ReportIfWeCannotExecuteOperations()
{
    if (CanExecuteOperations())
        return false;
    NetworkConn::SetErrorTextOnController("No\nEdits");
    return true;
}

RecordList ExecuteOp::SaveOldSelectionOps(const NativeTransform& nat)
{
    RecordList records;
    if (auto selection = Offered<ISelectionSide>())
        records = selection->PickMessages(nat);
    records.push_back(KSimpleCommand::edit_save_old_selection());
    return records;
}

std::shared_ptr<ExecuteOp::KSetCtx> ExecuteOp::EditingContext(std::shared_ptr<GroupGeometry> group)
{
    auto context = NewRecord<KSetCtx>();
    if (!group || !group->gdef->cdef->cdef_id)
        return nullptr;
    context->cdef_id = *group->gdef->cdef->cdef_id;
    for (auto parent = group->Parent(); parent && !group->gdef->cdef->is_component_instance;
         parent = group->Parent()) {
        const auto around = parent->gdef->cdef->cdef_id;
        if (!around)
            return nullptr;
        context->cgids.push_back(group->gdef->group_id);
        context->cgids.push_back(*around);
        group = parent;
    }
    std::reverse(context->cgids.begin(), context->cgids.end());
    return context;
}

Ref<ExecuteOp> ExecuteOp::ExecuteOperations(const NativeTransform& nat, RecordList descriptions,
                                            BlinkSelected blink_selected,
                                            std::optional<Color> use_color)
{
    if (ReportIfWeCannotExecuteOperations())
        return {};
    auto hub = SceneLoader::Get<NetworkConn>();
    if (!descriptions.empty() &&
        std::dynamic_pointer_cast<const KApplyGeometry>(descriptions.back())) {
        auto selection = Offered<ISelectionSide>();
        if (selection && !selection->IsEmpty()) {
            const RecordList picks = SaveOldSelectionOps(nat);
            descriptions.insert(descriptions.begin(), picks.begin(), picks.end());
        }
        if (hub->CouldOpenGroupsNatively()) {
            auto context = EditingContext(nat.owner.lock());
            if (!context) {
                NetworkConn::SetErrorTextOnController("No\nEdits");
                return {};
            }
            context->client = hub->NativeGroupClientId();
            descriptions.insert(descriptions.begin(), context);
        }
    }

    auto feedback = NewRecord<KFeedback>();
    feedback->id = ++*_last_id;
    descriptions.push_back(feedback);
    const bool sent = hub->ExecuteOperations(descriptions, true);
    if (sent)
        SceneLoader::Get<WaitAnimation>()->StartWaitAnimation(true);

    auto edit = SceneLoader::Get<Model>()->NewGameObjStructure("Wait")->Add<ExecuteOp>();
    edit->use_color = use_color;
    edit->id = feedback->id;
    if (auto tools = Offered<IToolSide>()) {
        std::optional<bool> selection_for_removal;
        if (blink_selected != BlinkSelected::Ignore)
            selection_for_removal = blink_selected == BlinkSelected::ForRemoval;
        edit->ovs_blinks = tools->DuplicateToBlinkAfterAccept(*edit, selection_for_removal);
    }
    edit->UpdateBlink(0);
    return sent ? edit : Ref<ExecuteOp>();
}

NativeTransform ExecuteOp::GetNativeGroupTransform()
{
    auto access = SceneLoader::Get<Model>()->geometry->WaitReadAccess();
    return GetNativeGroupTransform(*access);
}

NativeTransform ExecuteOp::GetNativeGroupTransform(const Geometry::ReadAccess& read_access)
{
    const auto group = read_access.CurrentGroup();
    if (auto native = group->gdef->cdef->native_transform)
        return *native;
    NativeTransform identity;
    identity.owner = group;
    return identity;
}

// ── Blinking ──

void ExecuteOp::RemoveBlinkingGameObjects(int remove_id)
{
    bool any_left = false;
    for (Ref<Transform> child : SceneLoader::Get<Model>()->transform->Children()) {
        auto edit = child ? child->object->Get<ExecuteOp>() : Ref<ExecuteOp>();
        if (!edit) // or it went with another edit, whose overlays it held
            continue;
        if (remove_id != 0 && edit->id > remove_id)
            any_left = true;
        else
            DestroyNow(edit->object);
    }
    if (!any_left)
        SceneLoader::Get<WaitAnimation>()->HideWaitAnimation();
}

void ExecuteOp::OnDestroyed()
{
    ovs_blinks.reset(); // before the materials
    blink_mats = {};
}

Ref<Material> ExecuteOp::GetBlinkMat(Topology topology, bool for_removal)
{
    const bool faces = topology == Topology::Triangles || topology == Topology::Quads;
    const size_t slot = (faces ? 1 : 0) + (for_removal ? 2 : 0);
    if (!blink_mats[slot].Get())
        blink_mats[slot] = Owned<Material>(
            Offered<ISelectionSide>()->BlinkMaterial(static_cast<int>(slot))->Copy());
    return blink_mats[slot].Get();
}

void ExecuteOp::OnFrame()
{
    if (!time_origin)
        time_origin = Timed::time() - 0.012;
    UpdateBlink(Timed::time() - *time_origin);
}

void ExecuteOp::UpdateBlink(float t)
{
    const float a = std::sin(5 * t);
    for (size_t slot = 0; slot < blink_mats.size(); slot++) {
        auto material = blink_mats[slot].Get();
        if (!material)
            continue;
        Color color = material->Get<Color>("_Color").value_or(Color{});
        if (slot == 1 && use_color) {
            color = *use_color;
            color.a = 0.75f + 0.2f * a;
        } else {
            color.a = slot % 2 == 0 ? 0.55f + 0.4f * a : 0.4f + 0.3f * a;
        }
        material->Set("_Color", color);
    }
}
