#include "notes/T_TapeMeasure.h"

#include "core/MessageBox.h"
#include "engine/scene/Template.h"

using namespace engine;

ENGINE_COMPONENT(T_TapeMeasure)

namespace {

constexpr const char* MODE_PREFERENCE = "unity_tape_measure";
const T_TapeMeasure::HandlerDesc HANDLERS[] = {
    {NewLaserPointer, "plain", "laser pointer",
     "Useful to point to things.\nThis mode only shows the approximate\ndistance to what you point "
     "to."},
    {NewLaserDistances, "remote", "distances by laser",
     "Pick two points with a laser.\nShows the distance between them."},
    {NewTouchMeasuring, "touch", "distances and angles by touch",
     "Measure distances and angles by drawing lines\nin the same way as with the Line tool."},
    {NewGuidePlacing, "guide", "guide point/line",
     "Place the guide point or guide line.\nIn Quorvane you can only have\none guide point or line "
     "at a time."}};

} // namespace

void T_TapeMeasure::InitializeTool()
{
    const std::string mode = MessageBox::ReadRegistry(MODE_PREFERENCE, "");
    const auto chosen =
        std::find_if(std::begin(HANDLERS), std::end(HANDLERS),
                     [&](const HandlerDesc& desc) { return mode == desc.reg_name; });
    current_desc = chosen == std::end(HANDLERS) ? &HANDLERS[0] : chosen;
    ReloadHandler();
    model_begins = Model::Begins().Add([this] { ReloadHandler(); });
}
void T_TapeMeasure::OnDestroyed()
{
    Model::Begins().Remove(model_begins);
}

void T_TapeMeasure::ReloadHandler()
{
    handler = current_desc->new_instance();
    handler_dragging = false;
    LaserFinder::ClearCache();
}

void T_TapeMeasure::ChangeSubTool(const HandlerDesc& desc)
{
    current_desc = &desc;
    ReloadHandler();
    MessageBox::WriteRegistry(MODE_PREFERENCE, desc.reg_name);
}

bool T_TapeMeasure::HandleHover(Controller& ctrl)
{
    return handler_dragging = handler->Hover(*this, ctrl);
}
void T_TapeMeasure::HandleDrag(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    if (handler_dragging)
        handler->Drag(*this, follow_ctrl, other_ctrl);
    else
        Cancel();
}
void T_TapeMeasure::HandleAccept()
{
    if (std::exchange(handler_dragging, false))
        handler->Accept(*this);
}

std::vector<PopupMenuItem> T_TapeMeasure::ToolMenuCommands(Controller&)
{
    std::vector<PopupMenuItem> items;
    for (const HandlerDesc& desc : HANDLERS) {
        auto choose = ForTool(*this, [&desc](T_TapeMeasure& tool) { tool.ChangeSubTool(desc); });
        items.emplace_back(desc.ui_name, PopupMenuItem::CheckedIf(&desc == current_desc), choose,
                           desc.tool_menu_hint);
    }
    items.push_back(PopupMenuItem::separator());
    items.push_back(LockMenuItem(true));
    return items;
}

void T_TapeMeasure::DrawPointer(Controller& ctrl) const
{
    OverlayPointer(GetPos(ctrl), GetRot(ctrl), GetMirror(ctrl));
}
