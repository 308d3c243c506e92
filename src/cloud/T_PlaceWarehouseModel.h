#pragma once
// Places a model from the warehouse: a box stands where the hand snaps, and the desktop downloads
// the model to there. The page of the warehouse starts it. Main thread.

#include "cloud/WarehouseData.h"
#include "tools/snapping/PlacingTool.h"

class T_PlaceWarehouseModel : public PlacingTool {
public:
    struct KDownloadModel : KBase {
        std::string cmd = "edit_download_model";
        std::string model_url;
        std::vector<double> center; // in the coordinates of the opened group
    };
    static std::string GetModelSizeHint(int64_t model_size); // "1.4 MB"

    engine::Ref<O_Pointer> warehouseBoxPrefab; // set in the template
    WarehouseData::Model mdl;

    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    void HandleAccept() override;

private:
    static void BlinkingWhileWaitingOverlayPointer(const O_Pointer& ptr);
    Vector3d target_position;
};
BOOST_DESCRIBE_STRUCT(T_PlaceWarehouseModel::KDownloadModel, (KBase), (cmd, model_url, center))
BOOST_DESCRIBE_STRUCT(T_PlaceWarehouseModel, (ToolBase), (warehouseBoxPrefab))
