/*
 * Turns presses on a dialog's key buttons into edits of one of its input fields. At the start each
 * usable button gets an entry in a map by button id, and SendKeyPressFrom finds the pressed one
 * there, blinks it and passes it to SendKeyPressInto. What a layout key types is kept ready in
 * key_insert, which SetShiftMode rewrites for all of them whenever the shift layer or the waiting
 * accent changes. Desk input skips the map and builds a temporary key. Blinking and the held shift
 * graphic run as tasks that go on over later frames.
 */
#include "vrui/KeyboardManager.h"

#include "core/SceneLoader.h"
#include "engine/frame/Log.h"
#include "engine/platform/Numbers.h"
#include "engine/platform/Text.h"
#include "vrui/DialogInput.h"
#include "vrui/DialogWidgets.h"
#include "vrui/KeyboardVRInput.h"
#include "vrui/PopupDialogCanvas.h"

using namespace engine;

ENGINE_COMPONENT(KeyboardManager)

// ── The keys ──

void KeyboardManager::OnStart()
{
    // Must exist before the buttons are prepared, since PrepareAdvancedKey registers its texts
    // here. The layout is read at this point.
    dead_keys.emplace(layout);
    for (auto& button : object->Below<Button>(true))
        PrepareKey(button);
    for (auto& key : object->Below<GraphicWithClick>(true)) {
        if (key->object->name != "SShift" && key->object->name != "SAltGr")
            continue;
        const ShiftMode mode = key->object->name == "SShift" ? ShiftMode::Shift : ShiftMode::AltGr;
        // After what the template has bound there.
        key->onPointerDown = [own = key->onPointerDown, manager = Ref(this), key, mode] {
            if (own)
                own();
            if (manager)
                manager->ShiftPointerDown(key, mode);
        };
        key->onPointerExit = [own = key->onPointerExit, manager = Ref(this), key] {
            if (own)
                own();
            if (manager)
                manager->ShiftPointerExit(key);
        };
    }
    AdvancedKeysDone();
}

void KeyboardManager::PrepareKey(Ref<Button> button)
{
    const std::string& name = button->object->name;
    if (name.starts_with("K-")) {
        KeyInfo& key = key_infos[button.Id()];
        key.key_insert = name.substr(2);
        key.scan_code = key.key_insert == "back"              ? SCAN_BACKSPACE
                        : key.key_insert == "back-eat-spaces" ? SCAN_BACKSPACE_EAT_SPACES
                        : key.key_insert == "clear"           ? SCAN_CLEAR
                                                              : 0;
        // alt_texts stays unset for these keys, so SetShiftMode passes them over and shift and
        // accents leave their text alone.
        key.image = button->target;
    } else if (name.starts_with("S")) {
        // A name without a number after the S, such as SShift, gets no entry here.
        if (auto scancode = ParseInt(name.substr(1)))
            PrepareAdvancedKey(button, *scancode);
    }
}

void KeyboardManager::PrepareAdvancedKey(Ref<Button> button, int scancode)
{
    auto labels = button->object->Below<Text>(true);
    KeyInfo key;
    key.text = labels.empty() ? Ref<Text>() : labels[0];
    key.scan_code = scancode;
    key.image = button->target;
    const Texts texts = TextsOf(scancode, key.text ? key.text->text : "", layout);
    if (scancode == SCAN_ALTGR)
        key_altgr = button;
    if (!IsSpecial(scancode)) {
        // A key that types nothing unshifted in this layout is removed, and returning here keeps
        // it out of key_infos.
        if (texts[0].empty()) {
            Destroy(button->object);
            return;
        }
        // Space doesn't count, so an AltGr text on it alone won't keep the AltGr key.
        use_altgr |= scancode != SCAN_SPACE && !texts[2].empty();
        dead_keys->Register(scancode, texts[0], texts[1]);
    }
    key.alt_texts = texts;
    key.key_insert = texts[0];
    ShowLabel(key);
    key_infos[button.Id()] = std::move(key);
}

void KeyboardManager::AdvancedKeysDone()
{
    // No remaining key has an AltGr text, so the AltGr key goes too, its entry first so that the
    // map doesn't keep a destroyed button.
    if (key_altgr && !use_altgr) {
        key_infos.erase(key_altgr.Id());
        Destroy(key_altgr->object);
    }
    // Combinations need a second pass over the layers, after every layout key has been through
    // Register.
    for (auto& [button, key] : key_infos)
        if (key.alt_texts)
            for (int layer : {0, 1, 2})
                dead_keys->AddDeadKeyCombination((*key.alt_texts)[size_t(layer)], key.scan_code,
                                                 layer == 1, layer == 2);
}

void KeyboardManager::ShowLabel(KeyInfo& key)
{
    const std::string shown = WithoutMark(key.key_insert);
    if (key.text && key.text->text != shown)
        key.text->text = shown;
}

// ── Typing ──

bool KeyboardManager::SendKeyPressFrom(Ref<SceneObject> target)
{
    auto buttons = target ? target->Above<Button>() : std::vector<Ref<Button>>();
    auto found = buttons.empty() ? key_infos.end() : key_infos.find(buttons[0].Id());
    // Not a key, so the caller can treat the press as an ordinary one.
    if (found == key_infos.end())
        return false;
    KeyInfo& key = found->second;
    // What people type may be a code that lets others into their session.
    const bool edits = key.scan_code != 0 && IsSpecial(key.scan_code);
    Log::Info("Send key press: " + (edits ? key.key_insert : "*"));
    if (Ref<InputField> field = Receiver()) {
        Blink(found->first);
        SendKeyPressInto(field, key);
    } else {
        Log::Warning("Pressed key has nowhere to go");
    }
    return true;
}

Ref<InputField> KeyboardManager::Receiver() const
{
    const Ref<PopupDialogCanvas> canvas = object->Get<PopupDialogCanvas>();
    // A selected field counts only if its nearest canvas is this dialog's; otherwise keys would
    // type into another dialog. After it come the canvas's initial selection and then the first
    // field below, and the result is null if there is none.
    if (auto selected = Selected()) {
        auto above = selected->Above<PopupDialogCanvas>();
        if (!above.empty() && above[0] == canvas)
            if (auto field = selected->Get<InputField>())
                return field;
    }
    if (canvas)
        if (auto field = canvas->initialSelection.As<InputField>())
            return field;
    auto fields = object->Below<InputField>();
    return fields.empty() ? Ref<InputField>() : fields[0];
}

void KeyboardManager::SendKeyPressInto(Ref<InputField> input_field, KeyInfo& info)
{
    const std::string text = info.key_insert; // the labels change below
    // An accent alone changes nothing in the field; it waits for the next key.
    if (IsDead(text)) {
        TypeDeadKey(text);
        return;
    }
    // Any other key uses up the accent, including backspace, which still deletes. This resets the
    // labels and key_insert, which is why the text was copied first.
    ConsumedDeadKey();
    InputField& field = *input_field;
    auto range = KeyboardVRInput::GetBounds(field);
    const bool selection = range.start < range.stop;
    std::string inserted;
    switch (info.scan_code) {
    case SCAN_BACKSPACE:
        // With no selection and the caret at the start there is nothing to delete, and on_changed
        // isn't raised either.
        if (!selection && range.start == 0)
            return;
        if (!selection)
            range.start = KeyboardVRInput::Before(field, range.start);
        break;
    case SCAN_BACKSPACE_EAT_SPACES: {
        if (!selection && range.start == 0)
            return;
        const std::u16string all = ToUtf16(field.Value());
        // Steps back at least once, then on while the character just taken in is a space. With "ab
        // " and the caret at 4, start goes 3, 2, 1 and stops at the b, which leaves "a".
        if (!selection)
            do
                range.start = KeyboardVRInput::Before(field, range.start);
            while (range.start > 0 && all[size_t(range.start)] == u' ');
        break;
    }
    case SCAN_CLEAR:
        range = {0, int(ToUtf16(field.Value()).size())};
        break;
    case SCAN_ENTER:
        // The text is empty when a waiting accent has no combination with Enter; the press then
        // only drops the accent.
        if (!text.empty())
            SendKeyEnter(input_field);
        return;
    default:
        inserted = text;
    }
    KeyboardVRInput::Replace(field, range, inserted);
    field.on_changed(field.Value()); // listeners hear every key, also one that changed nothing
}

void KeyboardManager::SendKeyEnter(Ref<InputField> input_field)
{
    for (auto& receiver : input_field->object->Above<IPressedEnter>())
        if (receiver)
            receiver->OnPressedEnter(input_field);
}

bool KeyboardManager::HasKey(int scan_code) const
{
    return std::ranges::any_of(
        key_infos, [&](const auto& entry) { return entry.second.scan_code == scan_code; });
}

void KeyboardManager::TypeOnDesk(const WindowInput& input)
{
    const Ref<InputField> field = Receiver();
    KeyInfo key;
    if (input.kind == WindowInput::Typed)
        key.key_insert = input.text;
    else if (input.kind == WindowInput::KeyDown && input.key == "backspace")
        key.scan_code = HasKey(SCAN_BACKSPACE) ? SCAN_BACKSPACE : SCAN_BACKSPACE_EAT_SPACES;
    else if (input.kind == WindowInput::KeyDown &&
             (input.key == "return" || input.key == "keypad enter"))
        return SendKeyEnter(field);
    else
        return;
    // Desk text doesn't go through MapDeadKey, so a letter typed while an accent waits goes in as
    // it is and the accent is dropped.
    SendKeyPressInto(field, key);
}

// ── Shift, AltGr and accents ──

namespace {
int MousePresses()
{
    const auto mouse = DialogInputModule::Current().As<PopupVRInputModule>();
    return mouse ? mouse->Presses() : 0;
}
} // namespace

void KeyboardManager::SetShiftMode(ShiftMode shift_mode)
{
    for (auto& [button, key] : key_infos)
        if (key.alt_texts) {
            // The accent is applied on top of the layer, so shift still works while one waits and
            // shows the shifted combinations.
            key.key_insert = MapDeadKey((*key.alt_texts)[size_t(shift_mode)]);
            ShowLabel(key);
        }
}

void KeyboardManager::TypeDeadKey(const std::string& key)
{
    dead_key = WithoutMark(key);
    SetShiftMode(ShiftMode::No);
}
void KeyboardManager::ConsumedDeadKey()
{
    if (!dead_key)
        return;
    dead_key.reset();
    SetShiftMode(ShiftMode::No);
}
std::string KeyboardManager::MapDeadKey(const std::string& key) const
{
    // Other accents stay as they are, so one can still be chosen in place of the waiting one.
    if (!dead_key || IsDead(key))
        return key;
    const std::string* combined = dead_keys->Combined(*dead_key, key);
    // Keys that don't combine with the accent go blank and type nothing until it is used up.
    return combined ? *combined : "";
}

void KeyboardManager::ShiftPointerDown(Ref<GraphicWithClick> shift_key, ShiftMode shift_mode)
{
    // A task still running for another shift graphic sees this change on its next frame and ends
    // without resetting the layer set here.
    currently_held_shift_key = shift_key;
    unshift_upon_release = false;
    shift_key->color.a = 1;
    SetShiftMode(shift_mode);
    // Hosted elsewhere, since the dialog may close meanwhile.
    SceneLoader::StartCustomCoroutine(HoldShiftKey(this, shift_key));
}
void KeyboardManager::ShiftPointerExit(Ref<GraphicWithClick> shift_key)
{
    // Once the pointer has left the graphic, letting go of the trigger ends the shift. If it
    // stays, the release is ignored and shift waits for the next press.
    if (currently_held_shift_key == shift_key)
        unshift_upon_release = true;
}

// Shift holds until the next press. The key under that press is typed before this goes on.
Task KeyboardManager::HoldShiftKey(Ref<KeyboardManager> manager, Ref<GraphicWithClick> shift_key)
{
    // The trigger that pressed shift is still down, so the starting states are recorded and only
    // changes count below.
    std::array<bool, 2> pressed{};
    for (auto& hand : Controller::GetControllers())
        if (hand)
            pressed[size_t(hand->index())] = hand->triggerPressed();
    const int mouse_presses = MousePresses();
    bool interrupted = false;
    while (!interrupted) {
        co_await NextFrame();
        // The dialog may have closed during the wait, and then there is nothing left to restore.
        if (!manager || !shift_key)
            co_return;
        if (manager->currently_held_shift_key != shift_key)
            break; // another one took its place
        interrupted = !shift_key->object->Active() || MousePresses() != mouse_presses;
        for (auto& hand : Controller::GetControllers()) {
            if (!hand || hand->triggerPressed() == pressed[size_t(hand->index())])
                continue;
            pressed[size_t(hand->index())] = hand->triggerPressed();
            interrupted |= hand->triggerPressed() || manager->unshift_upon_release;
        }
    }
    if (interrupted) {
        manager->currently_held_shift_key = nullptr;
        manager->SetShiftMode(ShiftMode::No);
    }
    // Also reached when another graphic took over, so that only the current one stays visible.
    shift_key->color.a = 0;
}

// ── Blinking ──

void KeyboardManager::Blink(uint64_t button)
{
    KeyInfo& key = key_infos.at(button);
    // A nonzero blink_end means a task already runs for this key. A repeated press then only moves
    // the end, and two tasks never paint the same image.
    const bool runs = key.blink_end != Timed::Time::Zero;
    key.blink_end = Timed::time() + TOTAL_KEY_TIME;
    if (key.image)
        key.image->color = {1, 0, 0, 1};
    if (!runs)
        StartTask(this, CoUpdate(button));
}

Task KeyboardManager::CoUpdate(uint64_t button)
{
    while (true) {
        co_await NextFrame();
        // Looked up anew each frame, and at() throws for a missing id, so entries must not be
        // erased once keys can blink.
        KeyInfo& key = key_infos.at(button);
        const float left = (key.blink_end - Timed::time()) / float(TOTAL_KEY_TIME);
        // Fades from red to white: with half the time left k is 0.5 and the colour {1, 0.5, 0.5,
        // 1}.
        const float k = std::clamp(1 - left, 0.0f, 1.0f);
        if (key.image)
            key.image->color = {1, k, k, 1};
        if (k >= 1) {
            // Marks the key as idle, so that the next press starts a new task.
            key.blink_end = Timed::Time::Zero;
            co_return;
        }
    }
}
