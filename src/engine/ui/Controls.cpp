/*
 * Turns pointer events into the look and the values of buttons, toggles, sliders, scrollbars and
 * dropdowns. Control::On counts hands and presses for the tint and passes Press, Drag and Click on
 * only while the control is interactable. The value controls work out a wanted value and give it
 * to Set, which limits it through Allowed, shows it and calls the listeners if it differs.
 * Positions come from Inside, which needs a canvas above with an event camera. A dropdown copies
 * its template when it opens and destroys the copy when it closes.
 */
#include "engine/ui/Controls.h"

#include "engine/frame/Frame.h"
#include "engine/platform/Numbers.h"
#include "engine/platform/Text.h"

namespace engine {

ENGINE_COMPONENT(Control)
ENGINE_COMPONENT(Button)
ENGINE_COMPONENT(Toggle)
ENGINE_COMPONENT(Slider)
ENGINE_COMPONENT(Scrollbar)
ENGINE_COMPONENT(Dropdown)

// What all controls share

bool Control::Handles(PointerEvent kind) const
{
    switch (kind) {
    case PointerEvent::Scroll:
    case PointerEvent::Drop:
    case PointerEvent::UpdateSelected:
        return false;
    case PointerEvent::BeginDrag:
    case PointerEvent::Drag:
    case PointerEvent::EndDrag:
        return TakesDrags();
    // Claimed even while the control is off, because On has to go on counting hands and presses.
    default:
        return true;
    }
}

void Control::On(PointerEvent kind, Pointer& pointer)
{
    switch (kind) {
    case PointerEvent::Enter:
        ++pointers_inside;
        break;
    case PointerEvent::Exit:
        // OnDisabled sets the counts to zero, and an Exit may still follow. At -1, the next Enter
        // would only reach 0 and the control wouldn't light up.
        pointers_inside = std::max(pointers_inside - 1, 0);
        break;
    case PointerEvent::Down:
        ++presses;
        Show(State(), false);
        if (interactable)
            Press(pointer);
        // Nothing of the control is touched after Press, Drag or Click, since a handler may have
        // closed the dialog around it.
        return;
    case PointerEvent::Up:
        presses = std::max(presses - 1, 0);
        break;
    case PointerEvent::Select:
        selected = true;
        break;
    case PointerEvent::Deselect:
        selected = false;
        break;
    case PointerEvent::Drag:
        if (interactable)
            Drag(pointer);
        return;
    case PointerEvent::Click:
        if (interactable)
            Click(pointer);
        return;
    default:
        return;
    }
    Show(State(), false);
}

// The first match wins. A press lasts until Up, so a control stays Pressed when the hand slides
// off it.
ControlState Control::State() const
{
    if (!interactable)
        return ControlState::Disabled;
    if (presses > 0)
        return ControlState::Pressed;
    if (pointers_inside > 0)
        return ControlState::Highlighted;
    return selected ? ControlState::Selected : ControlState::Normal;
}

void Control::Show(ControlState state, bool)
{
    shown = state;
    // The state's number is the index into the five tints. The words go by `interactable` alone,
    // whatever the state.
    if (target)
        target->tint = tints.at(size_t(state));
    if (words)
        words->tint = interactable ? Color{1, 1, 1, 1} : words_off;
}

void Control::OnEnabled()
{
    Show(State(), true);
}
void Control::OnDisabled()
{
    // Forgotten here, so that the control doesn't look pressed or selected when it is enabled
    // again.
    pointers_inside = presses = 0;
    selected = false;
}
void Control::OnLateFrame()
{
    if (shown != State())
        Show(State(), false);
}

// Gives 0 at the left or lower edge and 1 at the opposite one, without a limit: a pointer outside
// gives less than 0 or more than 1. With an area from x -50 and 200 wide, a local x of 0 becomes
// 0.25.
std::optional<Vector2> Control::Inside(const Pointer& pointer, Ref<RectTransform> rectangle) const
{
    auto canvases = object->Above<Canvas>();
    Ref<Camera> camera;
    for (auto& canvas : canvases)
        if (canvas->event_camera && !camera)
            camera = canvas->event_camera;
    if (!camera || !rectangle)
        return std::nullopt;
    auto local = PixelToLocal(pointer.pixel, *camera, *rectangle);
    Rect area = rectangle->Area();
    if (!local || area.width <= 0 || area.height <= 0)
        return std::nullopt;
    return Vector2((local->x - area.x) / area.width, (local->y - area.y) / area.height);
}

void Button::Click(Pointer&)
{
    on_click();
}

void Toggle::Click(Pointer&)
{
    Set(!value);
}
void Toggle::ShowValue()
{
    if (mark && mark->object)
        mark->SetEnabled(value);
}

// Sliders and scrollbars

void Slider::Drag(Pointer& pointer)
{
    // The way is the handle's parent, or the slider's own rectangle when there is no handle. From
    // 0 to 10, a pointer a quarter along it asks for 2.5.
    Ref<RectTransform> way = handle && handle->Parent() ? handle->Parent().As<RectTransform>()
                                                        : transform.As<RectTransform>();
    if (auto inside = Inside(pointer, way))
        Set(min + std::clamp(inside->x, 0.0f, 1.0f) * (max - min));
}
float Slider::Allowed(float wanted) const
{
    // A NaN never equals itself, so once stored it would make each later Set count as a change.
    if (!std::isfinite(wanted))
        return value;
    if (whole)
        wanted = std::nearbyint(wanted);
    // std::clamp needs its bounds in order, and min may be greater than max for a slider that runs
    // backwards.
    return std::clamp(wanted, std::min(min, max), std::max(min, max));
}
void Slider::ShowValue()
{
    // Equal bounds would divide by zero, so the part is 0 then. From 10 to 20, a value of 15 gives
    // 0.5. Only the x anchors move; y stays as it was laid out.
    float part = max != min ? std::clamp((value - min) / (max - min), 0.0f, 1.0f) : 0;
    if (fill)
        fill->SetAnchors({0, fill->AnchorMin().y}, {part, fill->AnchorMax().y});
    if (handle)
        handle->SetAnchors({part, handle->AnchorMin().y}, {part, handle->AnchorMax().y});
}

void Scrollbar::SetHandleSize(float size)
{
    // A size that isn't finite fills the whole way. The lower limit keeps a handle to grab,
    // however long the content is.
    handle_size = std::clamp(std::isfinite(size) ? size : 1, 0.02f, 1.0f);
    if (handle_size != shown_size)
        ShowValue();
}
void Scrollbar::OnLateFrame()
{
    Control::OnLateFrame();
    if (handle_size != shown_size)
        ShowValue();
}
void Scrollbar::Press(Pointer& pointer)
{
    auto inside = handle ? Inside(pointer, handle->Parent().As<RectTransform>()) : std::nullopt;
    if (!inside)
        return;
    // The handle covers `handle_size` of the way, so its lower edge has only the rest to travel.
    // At value 0.5 and size 0.2 that edge is at 0.4.
    float low = value * (1 - handle_size);
    bool on_handle = inside->y >= low && inside->y <= low + handle_size;
    // Taken on the handle, it keeps its distance from the lower edge: a press at 0.45 gives 0.05,
    // and Drag finds (0.45 - 0.05) / 0.8 = 0.5, so nothing jumps. Beside it, the handle centres on
    // the pointer: at 0.8 the value becomes 0.875.
    grip.y = on_handle ? inside->y - low : handle_size / 2;
    Drag(pointer);
}
void Scrollbar::Drag(Pointer& pointer)
{
    auto inside = handle ? Inside(pointer, handle->Parent().As<RectTransform>()) : std::nullopt;
    // A handle of full size has no room to move, and the division would be by zero.
    if (inside && handle_size < 1)
        Set((inside->y - grip.y) / (1 - handle_size));
}
float Scrollbar::Allowed(float wanted) const
{
    return std::isfinite(wanted) ? std::clamp(wanted, 0.0f, 1.0f) : value;
}
void Scrollbar::ShowValue()
{
    shown_size = handle_size;
    if (!handle)
        return;
    float low = value * (1 - handle_size);
    handle->SetAnchors({0, low}, {1, low + handle_size});
    handle->SetOffsets({0, 0}, {0, 0});
}

// Dropdowns

int Dropdown::Allowed(int wanted) const
{
    // Without options the value is 0, which ShowValue answers with an empty caption.
    return std::clamp(wanted, 0, std::max(int(options.size()) - 1, 0));
}
void Dropdown::ShowValue()
{
    if (caption)
        caption->text = size_t(value) < options.size() ? options[size_t(value)] : std::string();
}
void Dropdown::Click(Pointer&)
{
    if (open_list)
        Close();
    else
        Open();
}
void Dropdown::OnDisabled()
{
    Close();
    Control::OnDisabled();
}
void Dropdown::Close()
{
    // The members are emptied before Destroy runs, so a call that comes back to Close or Open
    // finds the list closed already.
    Destroy(std::exchange(open_list, {}));
    Destroy(std::exchange(blocker, {}));
}

void Dropdown::Open()
{
    auto canvases = object->Above<Canvas>();
    if (!list || canvases.empty() || open_list)
        return;
    auto dialog = canvases.back();

    // Behind the list, over the whole dialog: a click beside the list closes it.
    blocker = RectTransform::Create("Blocker", dialog->transform);
    auto cover = blocker->transform.As<RectTransform>();
    cover->SetAnchors({0, 0}, {1, 1});
    cover->SetOffsets({0, 0}, {0, 0});
    auto over = blocker->Add<Canvas>();
    over->sorting_layer = dialog->sorting_layer;
    // One below the list, so the list stays in front and gets its own clicks.
    over->sorting_order = 29999;
    over->event_camera = dialog->event_camera;
    blocker->Add<RectGraphic>();
    blocker->Add<Button>()->on_click.Add([self = Ref(this)] {
        if (self)
            self->Close();
    });

    open_list = Instantiate(list, list->transform->Parent());
    open_list->name = "Dropdown List";
    auto above = open_list->Add<Canvas>();
    above->sorting_layer = dialog->sorting_layer;
    above->sorting_order = 30000;
    above->event_camera = dialog->event_camera;
    auto lines = open_list->Below<Toggle>(true);
    if (lines.empty()) {
        Log::Error("the list of the dropdown \"" + object->name + "\" has no line with a Toggle");
        Close();
        return;
    }
    auto first = lines[0]->object;
    auto holder = first->transform->Parent();
    float height = first->transform.As<RectTransform>()->Area().height;
    for (size_t i = 0; i < options.size(); ++i) {
        auto line = Instantiate(first, holder);
        line->name = "Item " + NumberText(double(i)) + ": " + options[i];
        auto place = line->transform.As<RectTransform>();
        // Lines are stacked from the far side: at a height of 30 the third starts at 60, and five
        // options make the content 150 high.
        place->SetInset(1, true, float(i) * height, height);
        if (auto texts = line->Below<Text>(true); !texts.empty())
            texts[0]->text = options[i];
        auto toggle = line->Get<Toggle>();
        // Set before the listener below is added, so marking the current line doesn't close the
        // list.
        toggle->Set(int(i) == value);
        // Runs on a change either way. Clicking the marked line switches it off, closes the list
        // and sets the same value again, which tells no one.
        toggle->on_changed.Add([self = Ref(this), i](bool) {
            if (!self)
                return;
            self->Close();
            self->Set(int(i));
        });
        line->SetActive(true);
    }
    // The first line is only the pattern, and is hidden once the copies are made.
    first->SetActive(false);
    if (auto content = holder.As<RectTransform>())
        content->SetSize(1, float(options.size()) * height);
    open_list->SetActive(true);
}

} // namespace engine
