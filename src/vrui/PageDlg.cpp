#include "vrui/PageDlg.h"

#include "vrui/PopupDialogCanvas.h"
#include "vrui/PopupMenu.h"

using namespace engine;

ENGINE_COMPONENT(PopulationDlg)

namespace {
void HideCursorAbove(const Ref<Transform>& anchor, Ref<Controller> ctrl)
{
    auto canvases =
        anchor ? anchor->object->Above<PopupDialogCanvas>() : std::vector<Ref<PopupDialogCanvas>>();
    if (ctrl && !canvases.empty())
        canvases[0]->HideCursor(*ctrl);
}
} // namespace

Ref<Transform> PopulationDlg::InFrontOf()
{
    auto canvases = object->Below<PopupDialogCanvas>(true);
    if (canvases.empty())
        canvases = object->Above<PopupDialogCanvas>();
    return canvases.empty() ? transform : canvases[0]->transform;
}

void PopulationDlg::DestroyContent(Transform& transform)
{
    for (auto& child : transform.Children()) {
        child->SetPosition({0, 15000, 0}); // neither seen nor hit until the frame ends
        Destroy(child->object);
    }
}

Task PopulationDlg::ShowMenuCoroutine(std::vector<PopupMenuItem> cmds, bool position_on_first_item)
{
    const Ref<PopulationDlg> dialog = this;
    const Ref<Controller> ctrl = PopupDialogCanvas::most_recent_ctrl();
    co_await NextFrame();
    if (!dialog)
        co_return;
    const auto anchor = dialog->InFrontOf();
    PopupMenu::ShowPopup(ctrl, cmds, position_on_first_item ? -0.02f : 0, true, anchor,
                         position_on_first_item);
    HideCursorAbove(anchor, ctrl);
}

Task PopulationDlg::ShowTextKeypadCoroutine(Ref<Controller> ctrl, std::string title_text,
                                            std::string initial_text,
                                            TextKeypad::TextEntered on_set_text)
{
    const Ref<PopulationDlg> dialog = this;
    co_await NextFrame();
    if (!dialog)
        co_return;
    const auto anchor = dialog->InFrontOf();
    TextKeypad::OpenKeypad(ctrl, title_text, initial_text, on_set_text, anchor);
    HideCursorAbove(anchor, ctrl);
}

void PageDlg::PreparePanelAfterMouseUp()
{
    if (std::exchange(waits_for_mouse_up, true))
        return;
    object->Above<PopupDialogCanvas>().front()->InvokeAfterMouseUp([page = Ref(this)] {
        if (!page)
            return;
        page->waits_for_mouse_up = false;
        if (page->pageActive)
            page->PreparePanel();
    });
}
