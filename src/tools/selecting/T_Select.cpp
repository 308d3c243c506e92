#include "tools/selecting/T_Select.h"

using namespace engine;

ENGINE_COMPONENT(T_Select)

namespace {

void NotYet(const char* what)
{
    Log::Warning(std::string("Not built yet: ") + what);
}

} // namespace

void T_Select::InitializeTool()
{
    apply_place_component = KApplyGeometry::Prebuild("Place component");
    apply_place_warehouse_model = KApplyGeometry::Prebuild("Place warehouse model");
    apply_rename_component = KApplyGeometry::Prebuild("Rename component");
    apply_delete_component = KApplyGeometry::Prebuild("Delete component");
    apply_replace_component = KApplyGeometry::Prebuild("Replace selected components");
    apply_rename_scene = KApplyGeometry::Prebuild("Rename scene");
    apply_delete_scene = KApplyGeometry::Prebuild("Delete scene");
    apply_show_layer = KApplyGeometry::Prebuild("Show tag");
    apply_hide_layer = KApplyGeometry::Prebuild("Hide tag");
    apply_layer = KApplyGeometry::Prebuild("Apply tag");
    apply_add_layer = KApplyGeometry::Prebuild("Add tag");
    apply_rename_layer = KApplyGeometry::Prebuild("Rename tag");
    apply_delete_layer = KApplyGeometry::Prebuild("Delete tag");
    apply_layer_transfer_notes = KApplyGeometry::Prebuild("Change tag of notes");
    apply_hierarchy_move = KApplyGeometry::Prebuild("Move in hierarchy");
    apply_set_grp_edges_hidden = KApplyGeometry::Prebuild("Hide edges in group");
}

bool T_Select::HandleHover(Controller&)
{
    return false;
}

void T_Select::ActionOpenCloseGroup(std::shared_ptr<GroupGeometry>, int, bool, bool)
{
    NotYet("opening and closing groups");
}

std::vector<PopupMenuItem> T_Select::GetSelectedEdgeOptions(bool)
{
    NotYet("smooth edges");
    return {};
}

std::vector<PopupMenuItem> T_Select::SelectionToolMenuCommands(Controller&, bool)
{
    NotYet("the menu of the selection");
    return {};
}

void T_Select::ExecuteSave(const std::string&)
{
    NotYet("saving on the desktop");
}
