#include "vrui/KeyboardClicker.h"

#include "core/RunState.h"
#include "engine/platform/Numbers.h"
#include "engine/platform/Text.h"
#include "vrui/DialogPicture.h"

using namespace engine;

ENGINE_COMPONENT(KeyboardClicker)

namespace {

// Looks at one point of a keyboard; it never draws.
struct ControllerCamera {
    static constexpr int SIDE = 10; // pixels
    Ref<Camera> camera;
    ControllerCamera()
    {
        auto object = SceneObject::Create("Controller Camera");
        Scenes::MakeLasting(object);
        camera = object->Add<Camera>();
        camera->SetEnabled(false);
        camera->clear = Clear::Nothing;
        camera->culling_mask = 0;
        camera->near_plane = 0.001f;
        camera->target = RenderTexture::Create({.width = SIDE, .height = SIDE});
    }
    ~ControllerCamera()
    {
        if (!camera)
            return;
        Destroy(camera->target);
        Destroy(camera->object);
    }
};
RunState<ControllerCamera> controller_camera;

bool IsLetter(int scan_code)
{
    return !KeyLayout::IsSpecial(scan_code);
}

} // namespace

// ── The keys ──

void KeyboardClicker::OnStart()
{
    PrepareKeys();
    for (auto& canvas : object->Below<Canvas>(true))
        canvas->event_camera = controller_camera->camera;

    IControllerTracker& tracker = Controller::HoverTracker(this);
    tracker.SetPriorityFromDistance(controllerPriority);
    tracker.SetConcurrent(true);
    tracker.onEnter.Add([this](Controller& hand) { OnEnter(hand); });
    tracker.onControllersUpdate.Add(
        [this](const Controllers& hands) { OnControllersUpdate(hands); });
    tracker.onLeave.Add([this](Controller& hand) { OnLeave(hand); });
    // These buttons belong to the keyboard while a hand is on it; it reads them itself.
    auto take = [](Controller&) {};
    tracker.onTouchDown.Add(take);
    tracker.onTouchPressDown.Add(take);
    for (auto& hand : Controller::GetControllers())
        if (hand && hand->controllerModel() == ControllerModel::OculusTouch) {
            tracker.onMenuClick.Add(take);
            break;
        }
    if (reactToTriggerToo)
        tracker.onTriggerDown.Add(take);
}

void KeyboardClicker::PrepareKeys()
{
    dead_keys = DeadKeys(layout);
    Key altgr;
    bool use_altgr = false;
    for (auto& button : object->Below<Button>(true)) {
        Key key = PrepareKey(button);
        if (!key)
            continue;
        key_infos.push_back(key);
        if (key->scan_code == SCAN_ALTGR)
            altgr = key;
        else if (IsLetter(key->scan_code) && key->scan_code != SCAN_SPACE)
            use_altgr |= !key->texts[2].empty();
        key->Update(true);
    }
    if (altgr && !use_altgr) {
        std::erase(key_infos, altgr);
        Destroy(altgr->button->object);
    }
    for (const Key& key : key_infos)
        if (key->scan_code != SCAN_UNKNOWN)
            for (int layer : {0, 1, 2})
                dead_keys.AddDeadKeyCombination(key->texts[size_t(layer)], key->scan_code,
                                                layer == 1, layer == 2);
}

KeyboardClicker::Key KeyboardClicker::PrepareKey(const Ref<Button>& button)
{
    std::string name = button->object->name;
    auto key = std::make_shared<KeyInfo>();
    key->button = button;
    key->image = button->target;
    auto texts = button->object->Below<Text>(true);
    key->text = texts.empty() ? Ref<Text>() : texts[0];
    if (name.starts_with("K-")) {
        const std::u16string both = ToUtf16(name.substr(2));
        if (both.size() != 2)
            return nullptr;
        key->texts = {ToUtf8(both.substr(0, 1)), ToUtf8(both.substr(1)), ""};
        key->current_text = key->texts[0];
        return key;
    }
    std::optional<std::string> extra;
    if (const std::u16string all = ToUtf16(name); all.size() > 2 && all[0] == u'X') {
        extra = ToUtf8(all.substr(1, 1));
        name = "S" + ToUtf8(all.substr(2));
    }
    const auto scan_code = name.starts_with("S") ? ParseInt(name.substr(1)) : std::nullopt;
    if (!scan_code)
        return nullptr;
    key->scan_code = *scan_code;
    key->texts = TextsOf(*scan_code, key->text ? key->text->text : "", layout);
    const bool disabled = (*scan_code == SCAN_ESC && !enableEscKey) ||
                          (*scan_code == SCAN_TAB && !enableTabKey) ||
                          (*scan_code == SCAN_ENTER && !enableEnterKey);
    if (disabled || (IsLetter(*scan_code) && key->texts[0].empty())) {
        Destroy(button->object);
        return nullptr;
    }
    if (IsLetter(*scan_code))
        dead_keys.Register(*scan_code, key->texts[0], key->texts[1]);
    key->scan_code_extra = extra.value_or(*scan_code == SCAN_TAB     ? "\t"
                                          : *scan_code == SCAN_ENTER ? "\n"
                                                                     : "");
    key->current_text = key->texts[0];
    return key;
}

void KeyboardClicker::KeyInfo::SetBlink(double white_fraction)
{
    blink_end = Timed::Time::Max(blink_end, Timed::time() + (1 - white_fraction) * TOTAL_KEY_TIME);
}

bool KeyboardClicker::KeyInfo::Update(bool fallback)
{
    const std::string shown = WithoutMark(current_text);
    const bool relabelled = text && text->text != shown;
    if (relabelled)
        text->text = shown;
    if (!relabelled && blink_end == Timed::Time::Zero)
        return false;
    const float left = (blink_end - Timed::time()) / float(TOTAL_KEY_TIME);
    const float k = std::clamp(1 - left, 0.0f, 1.0f);
    if (image)
        image->color =
            current_text.empty() ? Color{1 - 0.1f * k, 0.9f * k, 0.9f * k, 1} : Color{1, k, k, 1};
    if (k >= 1) {
        blink_end = Timed::Time::Zero;
        if (fallback && current_text == texts[1])
            current_text = texts[0];
    }
    return true;
}

void KeyboardClicker::OnFrame()
{
    if (is_active == 0)
        return;
    is_active &= ~1;
    for (const Key& key : std::vector(key_infos))
        if (key->button && key->Update(keys_displayed == 0))
            is_active |= 1;
}

KeyboardClicker::Key KeyboardClicker::FindKey(Vector3 position, float dx, float dy)
{
    constexpr float BEFORE = -20; // keyboard units
    Vector3 at = transform->PointToLocal(position);
    Camera& camera = *controller_camera->camera;
    camera.transform->SetPosition(transform->PointToWorld({at.x + dx, at.y + dy, BEFORE}));
    camera.transform->SetRotation(transform->Rotation());
    const Vector2 middle(ControllerCamera::SIDE / 2.0f);
    std::optional<Hit> best;
    int index = 0;
    for (auto& canvas : object->Below<Canvas>())
        for (const Ref<Graphic>& graphic : canvas->Graphics()) {
            if (!graphic || graphic->Culled() || graphic->Depth() < 0 || !graphic->raycast_target ||
                !graphic->Contains(middle, camera) || !graphic->Accepts(middle, camera))
                continue;
            Hit hit;
            hit.object = graphic->object;
            hit.index = index++;
            hit.depth = graphic->Depth();
            hit.sorting_layer = canvas->sorting_layer;
            hit.sorting_order = canvas->sorting_order;
            if (!best || IsBetterHit(hit, *best))
                best = hit;
        }
    if (!best)
        return nullptr;
    auto buttons = best->object->Above<Button>();
    for (const Key& key : key_infos)
        if (!buttons.empty() && key->button == buttons[0])
            return key;
    return nullptr;
}

// ── The thumbs ──

bool KeyboardClicker::TouchpadTouched(const Controller& controller) const
{
    if (reactToTriggerToo && controller.triggerPressed())
        return true;
    if (controller.controllerModel() == ControllerModel::OculusTouch) // has no touchpad
        return controller.touchpadPressed() || controller.menuPressed();
    return controller.touchpadTouched();
}

bool KeyboardClicker::TouchpadPressed(const Controller& controller) const
{
    if (controller.controllerModel() != ControllerModel::OculusTouch)
        return controller.touchpadPressed();
    return controller.menuPressed() ||
           (reactToTriggerToo && controller.triggerPressed() && controller.touchpadPressed());
}

void KeyboardClicker::OnEnter(Controller& controller)
{
    const bool known = std::any_of(locals.begin(), locals.end(), [&](const auto& local) {
        return local->ctrl == Ref<Controller>(&controller);
    });
    if (!known) {
        auto local = std::make_shared<Local>();
        local->ctrl = &controller;
        // A thumb that is already down types nothing until it is lifted.
        local->touchpad_down = TouchpadPressed(controller)   ? 2
                               : TouchpadTouched(controller) ? 1
                                                             : 0;
        locals.push_back(std::move(local));
    }
    controller.SetPointer("Red Ball");
    is_active = 3;
}

void KeyboardClicker::OnLeave(Controller& controller)
{
    std::erase_if(locals,
                  [&](const auto& local) { return local->ctrl == Ref<Controller>(&controller); });
    UpdateAltGr();
    controller.SetPointer("");
    if (locals.empty())
        is_active = 1;
}

void KeyboardClicker::OnDisabled()
{
    locals.clear();
}

void KeyboardClicker::OnControllersUpdate(const Controllers&)
{
    for (const auto& local : std::vector(locals))
        if (local->ctrl)
            UpdateLocal(*local);
    UpdateAltGr();
}

void KeyboardClicker::UpdateLocal(Local& local)
{
    Controller& hand = *local.ctrl;
    const Key key = FindKey(hand.position(), 0, 0);
    if (key)
        key->SetBlink(0.91);
    if (!TouchpadTouched(hand)) {
        ConfirmKeyLocal(local);
        local.touchpad_down = 0;
        local.shift_outside = local.dead_key_touchpad_not_released = false;
        if (std::exchange(local.altgr_touched, nullptr))
            hand.GrabHover(false);
        return;
    }
    const bool pressing = TouchpadPressed(hand);
    if (local.touchpad_down == 2) {
        if (pressing)
            return;
        local.just_touched = nullptr;
        local.touchpad_down = 1;
    } else if (local.touchpad_down == 1) {
        if (key != local.just_touched) {
            local.just_touched = nullptr;
            ConfirmKeyLocal(local);
        }
        if (!pressing)
            return;
        if (key) {
            if (key == local.just_touched)
                KeyShiftingPress(local, key);
            else
                KeyTouch(local, key, dead_key_status != 1 || !local.dead_key_touchpad_not_released);
            ConfirmKeyLocal(local);
        }
        local.touchpad_down = 2;
    } else {
        local.just_touched = nullptr;
        if (key) {
            if (key->scan_code == SCAN_ALTGR) {
                local.altgr_touched = key;
                hand.GrabHover(true);
            } else {
                local.just_touched = key;
            }
            KeyTouch(local, key, keys_displayed == 1);
        } else {
            constexpr float NEAR = 9; // keyboard units: a slip between two keys is no shift
            local.shift_outside = true;
            for (float dx : {NEAR, -NEAR})
                for (float dy : {NEAR, -NEAR})
                    if (FindKey(hand.position(), dx, dy))
                        local.shift_outside = false;
        }
        local.touchpad_down = 1;
    }
}

void KeyboardClicker::UpdateAltGr()
{
    int layer = 0;
    for (const auto& local : locals) {
        if (local->altgr_touched) {
            local->altgr_touched->SetBlink(0.6);
            layer = 2;
        } else if (local->shift_outside) {
            layer = std::max(layer, 1);
        }
    }
    const std::string accent =
        dead_key_status == 1 && dead_keys.Knows(dead_key_last) ? dead_key_last : "";
    if (layer != keys_displayed || accent != combine_keys_displayed)
        for (const Key& key : key_infos) {
            if (key == shifting_single_key)
                continue;
            key->current_text = key->texts[size_t(layer)];
            const std::string* combined =
                accent.empty() ? nullptr : dead_keys.Combined(accent, key->current_text);
            if (combined && !combined->ends_with(key->current_text))
                key->current_text = *combined;
        }
    keys_displayed = layer;
    combine_keys_displayed = accent;
    shifting_single_key = nullptr;
}

// ── Typing ──

void KeyboardClicker::KeyTouch(Local& local, const Key& key, bool shift)
{
    constexpr int PULSE = 500; // microseconds
    if (keys_displayed < 2)
        key->current_text = key->texts[shift ? 1 : 0];
    if (key->current_text.empty())
        return;
    key->SetBlink(0.2);
    switch (key->scan_code) {
    case SCAN_ESC:
        SpecialKey(EKeyState::Special_Esc, "");
        break;
    case SCAN_BACKSPACE:
        SpecialKey(EKeyState::Special_Backspace, "");
        break;
    case SCAN_TAB:
        SpecialKey(EKeyState::Special_Tab, key->scan_code_extra);
        break;
    case SCAN_ENTER:
        SpecialKey(EKeyState::Special_Enter, key->scan_code_extra);
        break;
    case SCAN_ALTGR:
        return;
    default:
        KeyCombine(local, key->current_text, false);
    }
    if (local.ctrl)
        local.ctrl->HapticPulse(PULSE);
}

// The touch has typed this key already: now it becomes a capital.
void KeyboardClicker::KeyShiftingPress(Local& local, const Key& key)
{
    constexpr int PULSE = 900;
    if (!IsLetter(key->scan_code))
        return;
    if (keys_displayed < 2) {
        key->current_text = key->texts[1];
        shifting_single_key = key;
    }
    if (key->current_text.empty())
        return;
    KeyCombine(local, key->current_text, true);
    key->SetBlink(0.15);
    if (local.ctrl)
        local.ctrl->HapticPulse(PULSE);
}

void KeyboardClicker::KeyCombine(Local& local, const std::string& k, bool replacement)
{
    auto preview = [&](const std::string& text) {
        unconfirmed_key = text;
        unconfirmed_by = local.ctrl.Id();
        SendKey(EKeyState::Preview, text);
    };
    if (IsDead(k)) {
        dead_key_status = !replacement && dead_key_status == 1 ? 0 : 1;
        dead_key_last = WithoutMark(k);
        if (!replacement) {
            local.dead_key_touchpad_not_released |= dead_key_status == 1;
            ConfirmKey();
        }
        preview(dead_key_last);
        return;
    }
    if (dead_key_status > 0) {
        if (replacement != (dead_key_status == 1)) { // the letter, or its capital, for the accent
            const std::string* combined = dead_keys.Combined(dead_key_last, k);
            dead_key_status = 2;
            preview(combined ? *combined : dead_key_last + k);
            return;
        }
        dead_key_status = 0;
    }
    if (!replacement)
        ConfirmKey();
    preview(k);
}

void KeyboardClicker::SpecialKey(EKeyState state, const std::string& key)
{
    dead_key_status = 0;
    if (unconfirmed_key && state == EKeyState::Special_Backspace) { // takes back what is previewed
        unconfirmed_key.reset();
        SendKey(EKeyState::Preview, "");
        SendKey(EKeyState::Confirm, "");
        return;
    }
    ConfirmKey();
    SendKey(state, key);
}

void KeyboardClicker::ConfirmKeyLocal(Local& local)
{
    if (unconfirmed_by == local.ctrl.Id() && dead_key_status != 1)
        ConfirmKey();
}

void KeyboardClicker::ConfirmKey()
{
    if (auto key = std::exchange(unconfirmed_key, {}))
        SendKey(EKeyState::Confirm, *key);
}

void KeyboardClicker::SendKey(EKeyState state, const std::string& key)
{
    onKeyboardTyping(state, key);
}
