#include "cloud/T_PlaceWarehouseModel.h"

#include "engine/platform/Numbers.h"
#include "link/ExecuteOp.h"
#include "model/Model.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(T_PlaceWarehouseModel)

std::string T_PlaceWarehouseModel::GetModelSizeHint(int64_t model_size)
{
    constexpr std::array UNITS{" B", " KB", " MB", " GB", " TB"};
    constexpr double STEP = 1024;
    auto size = double(model_size);
    size_t unit = 0;
    for (; size >= STEP && unit + 1 < UNITS.size(); ++unit)
        size /= STEP;
    std::string text = NumberText(size, 1);
    if (text.ends_with(".0"))
        text.resize(text.size() - 2);
    return text + UNITS[unit];
}

void T_PlaceWarehouseModel::HandleDrag(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    const Pick pick = FindPlace(follow_ctrl, other_ctrl);
    const std::string size =
        mdl->model_size > 0 ? " (" + GetModelSizeHint(mdl->model_size) + ")" : "";
    CustomHintAndInputPoint(follow_ctrl, pick, "download" + size);
    target_position = pick->GetPoint();
    OverlayPointer(target_position, Quaternion(1, 0, 0, 0), warehouseBoxPrefab);
}

void T_PlaceWarehouseModel::HandleAccept()
{
    HandleCancel();
    // Blinks until the desktop has the model.
    BlinkingWhileWaitingOverlayPointer(
        *OverlayPointer(target_position, Quaternion(1, 0, 0, 0), warehouseBoxPrefab));
    const auto nat = ExecuteOp::GetNativeGroupTransform();
    auto download = NewRecord<KDownloadModel>();
    download->model_url = mdl->model_url;
    download->center = nat.Point3a(target_position);
    ExecuteOp::ExecuteOperations(
        nat, {download, KApplyGeometry::Named("Place warehouse model")->KeepSelected()});
}

void T_PlaceWarehouseModel::BlinkingWhileWaitingOverlayPointer(const O_Pointer& ptr)
{
    const auto material = Selection::GetMaterial(Selection::ADD_COLOR);
    const Transform& root = *model().transform;
    for (const auto& renderer : ptr.object->Below<MeshRenderer>()) {
        renderer->receive_shadows = true;
        const Mesh& mesh = *renderer->object->Get<MeshHolder>()->mesh;
        auto corner = [&](uint32_t index) {
            const Vector3 world = renderer->transform->PointToWorld(mesh.vertices.at(index));
            return Vector3d(root.PointToLocal(world));
        };
        for (const SubMesh& part : mesh.sub_meshes)
            for (size_t i = 0; i + 2 < part.indices.size(); i += 3)
                OverlayLoop(std::array{corner(part.indices[i]), corner(part.indices[i + 1]),
                                       corner(part.indices[i + 2])},
                            material);
    }
}
