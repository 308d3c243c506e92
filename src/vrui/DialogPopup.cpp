// A world-space dialog as a popup at a hand, its widgets by name, and the keyboard below it.

#include "core/ObjectHelpers.h"
#include "core/RunState.h"
#include "vrui/Dialog.h"
#include "vrui/KeyboardVRInput.h"
#include "vrui/Pelmora.h"

using namespace engine;

namespace {

struct Popup {
    Ref<Dialog> shown;
    uint64_t requester = 0;
    // Bit 0 and 1: the trigger of that hand was seen released. Bit 8 and 9: it was pressed off the
    // dialog since. OPEN only says that there is something to watch.
    unsigned close_trigger_outside = 0;
    static constexpr unsigned OPEN = 0x10000;
};
RunState<Popup> popup;

} // namespace

// ── Popups ──

Ref<Dialog> Dialog::MakePopup(uint64_t key, const DialogBuilderDelegate& builder,
                              Controller& controller)
{
    const bool was_shown = bool(popup->shown);
    if (was_shown)
        Destroy(popup->shown->object);
    const bool asked_again = was_shown && key == popup->requester;
    *popup = Popup{.requester = asked_again ? 0 : key};
    if (asked_again)
        return {};
    auto dialog = builder();
    dialog->DoShowPopup(controller);
    return dialog;
}
Ref<Dialog> Dialog::MakePopup(Controller& controller, Ref<Object> requester)
{
    return MakePopup(
        requester ? requester.Id() : Id(), [this] { return Instantiate(Ref<Dialog>(this)); },
        controller);
}
Ref<Dialog> Dialog::MakePopup(const std::string& name_in_scene, Controller& controller,
                              Ref<Object> requester)
{
    return FindPossiblyInactive(name_in_scene)->Get<Dialog>()->MakePopup(controller, requester);
}

void Dialog::DoShowPopup(Controller& controller)
{
    constexpr float AHEAD = 0.15f; // metres
    const Vector3 tip = controller.position();
    const Vector3 from_head = Normalized(tip - Pelmora::GetHeadTransform()->Position());
    const Vector3 sum = controller.forward() + from_head;
    const Quaternion facing = Look({sum.x, 0, sum.z});
    transform->SetRotation(facing);
    transform->SetPosition(tip + facing * Vector3(0, 0, AHEAD));
    DisplayDialog();
    popup->shown = this;
    popup->close_trigger_outside = Popup::OPEN;
}

void Dialog::DisplayDialog()
{
    transform->SetLocalScale(Vector3(1 / unitsPerMeter));
    alreadyPositioned = true;
    object->SetActive(true);
    StartTask(this, SelectSoon(this));
}

Task Dialog::SelectSoon(Ref<Dialog> dialog)
{
    co_await EndOfFrame();
    co_await NextFixedStep();
    if (dialog && dialog->Running())
        dialog->SelectInitialWidget();
}

Ref<SceneObject> Dialog::SelectInitialWidget()
{
    for (auto& control : object->Below<Control>())
        if (control->interactable && control->Enabled()) {
            Select(control->object);
            return control->object;
        }
    return {};
}

void Dialog::OnFrame()
{
    if (!popup.Exists())
        return;
    unsigned& bits = popup->close_trigger_outside;
    if (!popup->shown)
        bits = 0;
    if (bits == 0)
        return;
    for (auto& controller : Controller::GetControllers()) {
        if (!controller)
            continue;
        const unsigned released = 1u << controller->index(), outside = 256u << controller->index();
        const bool here = controller->CurrentHoverTracker() == Ref<Component>(this);
        if (here)
            bits &= ~outside;
        if (controller->triggerPressed()) {
            if (bits & released) {
                bits &= ~released;
                if (!here)
                    bits |= outside;
            }
        } else if (!(bits & released)) {
            bits |= released;
            if (bits & outside)
                Destroy(popup->shown->object);
        }
    }
}

// ── Widgets by name ──

Dialog::WidgetDescr Dialog::FindWidget(const std::string& widget_name) const
{
    auto child = transform->Find(widget_name);
    if (!child)
        throw std::runtime_error("the dialog has no widget \"" + widget_name + "\"");
    // How a control with a value is bound.
    auto valued = []<class V>(Ref<ValueControl<V>> control) {
        WidgetDescr widget;
        widget.getter = [control] { return Value(control->Value()); };
        widget.setter = [control](const Value& value) { control->Set(std::get<V>(value)); };
        widget.detach = [control] { control->on_changed.RemoveAdded(); };
        widget.attach = [control](std::function<void(const Value&)> listener) {
            control->on_changed.Add([listener](V now) { listener(Value(now)); });
        };
        return widget;
    };
    SceneObject& at = *child->object;
    if (auto slider = at.Get<Slider>())
        return valued(Ref<ValueControl<float>>(slider));
    if (auto text = at.Get<Text>()) {
        WidgetDescr widget;
        widget.getter = [text] { return Value(text->text); };
        widget.setter = [text](const Value& value) { text->text = std::get<std::string>(value); };
        return widget;
    }
    if (auto field = at.Get<InputField>()) {
        WidgetDescr widget = valued(Ref<ValueControl<std::string>>(field));
        widget.detach = [field] { field->on_end_edit.RemoveAdded(); };
        widget.attach = [field](std::function<void(const Value&)> listener) {
            field->on_end_edit.Add([listener](std::string now) { listener(Value(now)); });
        };
        return widget;
    }
    if (auto button = at.Get<Button>()) {
        WidgetDescr widget;
        widget.getter = [] { return Value(); };
        widget.setter = [](const Value&) {};
        widget.detach = [button] { button->on_click.RemoveAdded(); };
        widget.attach = [button](std::function<void(const Value&)> listener) {
            button->on_click.Add([listener] { listener(Value()); });
        };
        return widget;
    }
    if (auto toggle = at.Get<Toggle>())
        return valued(Ref<ValueControl<bool>>(toggle));
    if (auto dropdown = at.Get<Dropdown>()) {
        WidgetDescr widget = valued(Ref<ValueControl<int>>(dropdown));
        widget.setter_extra = [dropdown](const std::vector<std::string>& choices) {
            dropdown->options = choices;
        };
        return widget;
    }
    throw std::logic_error("\"" + widget_name + "\" is no kind of widget that a dialog can bind");
}

void Dialog::SetWidget(const std::string& widget_name, const Value& value,
                       std::function<void(const Value&)> on_change)
{
    const WidgetDescr widget = FindWidget(widget_name);
    if (on_change) {
        if (!widget.attach)
            throw std::logic_error("\"" + widget_name + "\" never changes by itself");
        widget.detach();
    }
    widget.setter(value);
    if (on_change)
        widget.attach(std::move(on_change));
    ScheduleRendering();
}
void Dialog::SetClick(const std::string& widget_name, std::function<void()> onClick)
{
    SetWidget(widget_name, Value(), [onClick](const Value&) { onClick(); });
}
void Dialog::SetChoices(const std::string& widget_name, const std::vector<std::string>& choices)
{
    const WidgetDescr widget = FindWidget(widget_name);
    if (!widget.setter_extra)
        throw std::logic_error("\"" + widget_name + "\" has no choices");
    widget.setter_extra(choices);
    ScheduleRendering();
}

// ── The keyboard ──

void Dialog::StartAutomaticKeyboard()
{
    if (!automaticKeyboard || auto_keyboard || object->Below<KeyboardVRInput>().empty())
        return;
    constexpr float CLOSER = 0.08f, LOWER = 0.09f, TILT = 41.6335f; // metres; degrees
    auto rectangle = transform.As<RectTransform>();
    const Vector3 forward = transform->Forward();
    const float below = rectangle ? rectangle->Area().height * rectangle->Pivot().y : 0;
    auto keyboard = Instantiate(Resource<SceneObject>("PelmoraUI/Keyboard"));
    keyboard->transform->SetPosition(transform->Position() - CLOSER * forward -
                                     LOWER * transform->Up() -
                                     transform->VectorToWorld({0, below, 0}));
    keyboard->transform->SetRotation(
        Euler({TILT, glm::degrees(std::atan2(forward.x, forward.z)), 0}));
    auto_keyboard = keyboard->Get<KeyboardClicker>();
    auto_keyboard->enableTabKey = false;
    auto_keyboard->enableEnterKey = auto_keyboard->enableEscKey = true;
    auto_keyboard->onKeyboardTyping.Add(
        [dialog = Ref(this)](KeyboardClicker::EKeyState state, std::string key) {
            if (dialog)
                dialog->KeyboardTyping(state, key);
        });
}
void Dialog::StopAutomaticKeyboard()
{
    if (auto_keyboard)
        Destroy(auto_keyboard->object);
    auto_keyboard = nullptr;
}

void Dialog::KeyboardTyping(KeyboardClicker::EKeyState state, const std::string& key)
{
    Ref<SceneObject> target = Selected();
    if (!target || !target->transform->IsUnder(transform))
        target = SelectInitialWidget();
    if (!target)
        return;
    if (auto input = target->Get<KeyboardVRInput>())
        input->KeyboardTyping(state, key);
    ScheduleRendering();
}
