#pragma once
// Places another instance of a component: its box follows the hand, with the component's insertion
// point where the hand snaps. The page of components starts it. Main thread.

#include <functional>

#include "core/NotAlignedBounds.h"
#include "tools/snapping/SnappingTool.h"
#include "wire/KBase.h"

class T_PlaceComponent : public SnappingTool {
public:
    struct KAddComponent1 : KBase {
        std::string cmd = "edit_add_component";
        int cdef_id = 0;
        std::vector<double> center; // of its own coordinates, in those of the opened group
    };

    engine::Ref<engine::Material> copyMat; // set in the template: its colour is the box's
    Model::ExternalComponent comp;
    std::function<void()> reenable; // at the end of each use

    bool HandleHover(Controller& ctrl) override; // never asked
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    void HandleAccept() override;
    void HandleCancel() override;
    bool EnableMenuButton() override { return false; }

private:
    NotAlignedBounds GetNABounds() const;
    Vector3d target_position; // of the component's origin
};
BOOST_DESCRIBE_STRUCT(T_PlaceComponent::KAddComponent1, (KBase), (cmd, cdef_id, center))
BOOST_DESCRIBE_STRUCT(T_PlaceComponent, (ToolBase), (copyMat))
