#pragma once
// Places another instance of a component: its box follows the hand, with the component's insertion
// point where the hand snaps. The page of components starts it. Main thread.

#include "core/NotAlignedBounds.h"
#include "tools/snapping/PlacingTool.h"
#include "wire/KBase.h"

class T_PlaceComponent : public PlacingTool {
public:
    struct KAddComponent1 : KBase {
        std::string cmd = "edit_add_component";
        int cdef_id = 0;
        std::vector<double> center; // of its own coordinates, in those of the opened group
    };

    engine::Ref<engine::Material> copyMat; // set in the template: its colour is the box's
    Model::ExternalComponent comp;

    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    void HandleAccept() override;

private:
    NotAlignedBounds GetNABounds() const;
    Vector3d target_position; // of the component's origin
};
BOOST_DESCRIBE_STRUCT(T_PlaceComponent::KAddComponent1, (KBase), (cmd, cdef_id, center))
BOOST_DESCRIBE_STRUCT(T_PlaceComponent, (ToolBase), (copyMat))
