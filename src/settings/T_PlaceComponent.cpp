#include "settings/T_PlaceComponent.h"

#include "link/ExecuteOp.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(T_PlaceComponent)

void T_PlaceComponent::HandleDrag(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    const Pick pick = FindPlace(follow_ctrl, other_ctrl);
    CustomHintAndInputPoint(follow_ctrl, pick, "place component" + pick->GetText(" on "));
    target_position = pick->GetPoint() - comp.insertion_point;
    const Color color = copyMat->Get<Color>("_Color").value_or(Color{1, 1, 1, 1});
    OverlayBox(GetNABounds(), Selection::SelectGroup::GetMaterialForGroupSelection(color));
}

NotAlignedBounds T_PlaceComponent::GetNABounds() const
{
    return {comp.bounds, glm::translate(Matrix4x4(1), Vector3(target_position))};
}

void T_PlaceComponent::HandleAccept()
{
    HandleCancel();
    OverlayBoxEdges(GetNABounds(), Selection::Current().looks.defaultMaterial);
    const auto nat = ExecuteOp::GetNativeGroupTransform();
    auto add = NewRecord<KAddComponent1>();
    add->cdef_id = comp.id;
    add->center = nat.Point3a(target_position);
    ExecuteOp::ExecuteOperations(nat,
                                 {add, KApplyGeometry::Named("Place component")->KeepSelected()});
}
