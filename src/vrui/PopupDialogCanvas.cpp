#include "vrui/PopupDialogCanvas.h"

#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "link/NetworkConn.h"
#include "model/Model.h"
#include "vrui/Controller.h"
#include "vrui/DialogHandles.h"
#include "vrui/DialogInput.h"
#include "vrui/DialogRenderer.h"
#include "vrui/DialogWidgets.h"
#include "vrui/KeyboardManager.h"
#include "vrui/Pelmora.h"
#include "vrui/PopupDialog.h"
#include "vrui/ToolFrame.h"

using namespace engine;

ENGINE_COMPONENT(PopupDialogCanvas)

namespace {

RunState<Ref<Controller>> most_recent;

constexpr float DIALOG_PRIORITY = 101;  // among what a hand touches
constexpr int HOVER_PULSE = 150;        // microseconds
constexpr float SCROLL_UNITS = 300;     // of a scroll view, for one unit of the touchpad
constexpr float CURSOR_SCALE = 2.2e-4f; // metres a unit
constexpr const char* CURSOR_TAG = "PopupCursor";

void ClearHints(Controller& ctrl)
{
    ctrl.SetControllerHints("", "", "", "", "");
}

bool TellsByPulse(const SceneObject& entered)
{
    if (auto control = entered.Get<Control>())
        return control->interactable;
    if (entered.Get<PopupDialogTitle>())
        return false;
    for (auto& handler : entered.GetAll<PointerHandler>())
        if (handler->Handles(PointerEvent::Down))
            return true;
    return false;
}

} // namespace

Ref<Controller> PopupDialogCanvas::most_recent_ctrl()
{
    return *most_recent ? *most_recent : Ref<Controller>();
}

PopupDialogCanvas::Track& PopupDialogCanvas::TrackOf(const Controller& ctrl) const
{
    return ctrl.GetAdditionalData(tracks);
}

bool PopupDialogCanvas::Alive() const
{
    return bool(Ref<const PopupDialogCanvas>(this));
}

// ── Life ──

void PopupDialogCanvas::OnStart()
{
    StartTask(Ref<Component>(this), Live());
}

Task PopupDialogCanvas::Live()
{
    const auto dialogs = object->Above<PopupDialog>();
    const Ref<PopupDialog> pdlg = dialogs.empty() ? nullptr : dialogs.front();
    const Ref<Model> model = SceneLoader::Get<Model>();
    const bool closes_with_model = !model->geometry;
    auto tools = Offered<ToolFrame>();
    const bool has_tracker = closes_with_model || !tools || (pdlg && pdlg->isModal);
    if (has_tracker)
        AttachHoverTracker();
    DialogRenderer::UpdateDialogRenderers(*this, true);
    if (!noAutomaticCollider)
        UpdateColliderSize::AddOrUpdateCollider(transform.As<RectTransform>(), false);
    if (!has_tracker)
        tools->AddDialogTool(*this);

    std::function<bool()> has_input = [] { return bool(DialogInputModule::Current()); };
    while (true) {
        const bool found = has_input();
        co_await NextFrame();
        if (found)
            break;
    }
    if (!object->Below<InputField>(true).empty())
        keyboard_manager = object->Add<KeyboardManager>();
    SetInitialSelection();

    if (!closes_with_model)
        co_return;
    std::function<bool()> model_came = [model] { return !model || model->geometry; };
    co_await Until(model_came);
    if (pdlg && !pdlg->isMessage)
        pdlg->DoCloseDialog();
}

void PopupDialogCanvas::AttachHoverTracker()
{
    auto& tracker = Controller::HoverTracker(Ref<Component>(this));
    tracker.SetPriority(DIALOG_PRIORITY);
    tracker.SetConcurrent(true);
    auto forward = [self = Ref(this)](ControllerEvent& event,
                                      void (PopupDialogCanvas::*does)(Controller&)) {
        event.Add([self, does](Controller& ctrl) { ((*self).*does)(ctrl); });
    };
    forward(tracker.onEnter, &PopupDialogCanvas::Enter);
    forward(tracker.onMoveOver, &PopupDialogCanvas::MouseMoveWithHint);
    forward(tracker.onLeave, &PopupDialogCanvas::Leave);
    forward(tracker.onTriggerDown, &PopupDialogCanvas::MouseDown);
    tracker.onTriggerDrag.Add([self = Ref(this)](Controller& ctrl) { self->MouseMove(ctrl); });
    forward(tracker.onTriggerUp, &PopupDialogCanvas::MouseUp);
    forward(tracker.onGripDown, &PopupDialogCanvas::GripDown);
    forward(tracker.onGripDrag, &PopupDialogCanvas::GripDrag);
    tracker.onMenuClick.Add([](Controller&) {}); // taken, so that no toolbox opens over the dialog
    SceneLoader::OneShotEvent([] {
        if (auto tools = Offered<ToolFrame>())
            tools->StartCustomizing();
    });
}

void PopupDialogCanvas::OnDisabled()
{
    if (tracks.empty())
        return;
    for (auto& ctrl : Controllers(Pelmora::GetControllers()))
        if (ctrl && TrackOf(*ctrl).pevent)
            Leave(*ctrl);
}

void PopupDialogCanvas::CloseDialog()
{
    for (auto& dialog : object->Above<PopupDialog>())
        return dialog->DoCloseDialog();
}

// ── Where a hand is ──

Vector3 PopupDialogCanvas::GetGlobalPos(Controller& ctrl) const
{
    constexpr Vector3 NEAR_MENU_BUTTON{0, 0.0082f, -0.01968f};
    if (cursorFollowsMenuButton && ctrl.controllerModel() == Controller::Model::HTCVive)
        return ctrl.transform->PointToWorld(NEAR_MENU_BUTTON);
    return ctrl.position();
}

Hit PopupDialogCanvas::BestHit(Controller& ctrl) const
{
    std::vector<Hit> hits;
    const Vector3 tip = GetGlobalPos(ctrl);
    for (auto& renderer : object->Below<DialogRenderer>())
        renderer->CustomRaycast(tip, hits);
    Hit best;
    for (const Hit& hit : hits)
        if (!best.object || IsBetterHit(hit, best))
            best = hit;
    return best;
}

bool PopupDialogCanvas::IsInBounds(Controller& ctrl, Ref<SceneObject>& hovering) const
{
    hovering = BestHit(ctrl).object;
    return bool(hovering);
}
bool PopupDialogCanvas::IsInBounds(Controller& ctrl) const
{
    Ref<SceneObject> hovering;
    return IsInBounds(ctrl, hovering);
}
bool PopupDialogCanvas::IsInBoundsAndCloseEnough(Controller& ctrl, float& zdistance) const
{
    zdistance = 0;
    const Hit hit = BestHit(ctrl);
    if (!hit.object)
        return false;
    const auto& plane = *hit.canvas->transform;
    zdistance = glm::dot(ctrl.position() - plane.Position(), plane.Forward());
    return std::abs(zdistance) <= ZDISTANCE_MIN;
}
bool PopupDialogCanvas::IsInBoundsAndCloseEnough(Controller& ctrl) const
{
    float zdistance;
    return IsInBoundsAndCloseEnough(ctrl, zdistance);
}

Ref<SceneObject> PopupDialogCanvas::CurrentlyPressing(Controller& ctrl) const
{
    return TrackOf(ctrl).current_pressed;
}
bool PopupDialogCanvas::AnyCtrlPressed() const
{
    return std::any_of(tracks.begin(), tracks.end(),
                       [](const Track& track) { return bool(track.current_pressed); });
}

bool PopupDialogCanvas::UpdateCurrentPoint(Controller& ctrl, bool allow_out_of_bounds)
{
    Pointer& pointer = *TrackOf(ctrl).pevent;
    pointer.scroll = Vector2(0);
    Hit best = BestHit(ctrl);
    if (!best.object && !allow_out_of_bounds)
        return false;
    // A slider goes on in the pixels in which it was taken, whatever the hand passes meanwhile.
    Ref<SceneObject> measured = pointer.dragged ? pointer.dragged : best.object;
    auto renderers =
        measured ? measured->Above<DialogRenderer>() : object->GetAll<DialogRenderer>();
    if (!renderers.empty())
        pointer.pixel = renderers.front()->ScreenPoint(GetGlobalPos(ctrl));
    if (!best.object)
        best.pixel = pointer.pixel;
    best.world_point = GetGlobalPos(ctrl);
    best.world_normal = transform->Forward();
    pointer.hit = best;
    return bool(best.object);
}

// ── Entering, moving, leaving ──

void PopupDialogCanvas::Enter(Controller& ctrl)
{
    Track& track = TrackOf(ctrl);
    track.pevent = std::make_shared<Pointer>();
    track.current_hint = nullptr;
    *most_recent = Ref(&ctrl);
    ClearHints(ctrl);
    ctrl.GetAdditionalData(_touchpad_scrolls).Reset();
}

void PopupDialogCanvas::Leave(Controller& ctrl)
{
    Track& track = TrackOf(ctrl);
    *most_recent = Ref(&ctrl);
    track.current_pressed = nullptr;
    if (auto pointer = track.pevent) {
        EndDrag(*pointer, false); // a button that nobody presses any more mustn't look pressed
        UpdateHoveringTarget(track, {});
        track.pevent = nullptr;
    }
    HideCursor(ctrl);
    ClearHints(ctrl);
    for (auto& callback : std::exchange(callback_mouse_up, {})) // a lost hand has let go, too
        InvokeAfterMouseUp(std::move(callback));
}

bool PopupDialogCanvas::HoveredByOther(const Track& track, Ref<SceneObject> candidate) const
{
    return std::any_of(tracks.begin(), tracks.end(), [&](const Track& other) {
        return &other != &track && other.pevent &&
               std::ranges::find(other.pevent->hovered, candidate) != other.pevent->hovered.end();
    });
}

// True when the pointer came upon something that can be used.
bool PopupDialogCanvas::UpdateHoveringTarget(Track& track, Ref<SceneObject> new_target)
{
    const auto pointer = track.pevent; // an event may end the track
    if (new_target == pointer->entered)
        return false;
    const auto noticed = MoveHover(*pointer, new_target, object, [&](Ref<SceneObject> other) {
        return HoveredByOther(track, other);
    });
    track.current_hint = nullptr;
    if (new_target)
        if (auto hints = new_target->Above<HintInPopupDialog>(); !hints.empty())
            track.current_hint = hints.front();
    return std::ranges::any_of(
        noticed, [](const Ref<SceneObject>& one) { return one && TellsByPulse(*one); });
}

void PopupDialogCanvas::MouseMoveWithHint(Controller& ctrl)
{
    const Vector2 scroll = ctrl.GetAdditionalData(_touchpad_scrolls).Handle(ctrl);
    MouseMove(ctrl, scroll);
    if (Alive())
        ctrl.SetControllerHints("", "", "", "", "", GetCurrentHintCreator(ctrl));
}

void PopupDialogCanvas::MouseMove(Controller& ctrl, Vector2 scroll_delta)
{
    Track& track = TrackOf(ctrl);
    const auto pointer = track.pevent;
    if (!pointer)
        return;
    *most_recent = Ref(&ctrl);
    Ref<SceneObject> target;
    const bool pressing = bool(track.current_pressed);
    if (!pressing) {
        if (UpdateCurrentPoint(ctrl, false))
            target = pointer->hit.object;
        if (UpdateHoveringTarget(track, target))
            ctrl.HapticPulse(HOVER_PULSE);
    } else {
        UpdateCurrentPoint(ctrl, true);
        if (pointer->dragged)
            Send(pointer->dragged, PointerEvent::Drag, *pointer);
        target = pointer->dragged;
    }
    MouseScroll(ctrl, scroll_delta, target);
    if (!Alive() || !track.pevent)
        return;
    auto own_cursor =
        target ? target->Get<ICustomPointerHoverHandler>() : Ref<ICustomPointerHoverHandler>();
    if (own_cursor) {
        if (!pressing)
            own_cursor->OnHover(*pointer);
        HideCursor(ctrl);
    } else {
        ShowCursor(ctrl, track, target);
    }
}

void PopupDialogCanvas::MouseScroll(Controller& ctrl, Vector2 scroll_delta,
                                    Ref<SceneObject> new_target)
{
    if (glm::dot(scroll_delta, scroll_delta) < 1e-10f || !new_target)
        return;
    const auto list = HandlerAbove(new_target, PointerEvent::Scroll);
    if (!list)
        return;
    auto pointer = TrackOf(ctrl).pevent;
    if (!pointer)
        pointer = std::make_shared<Pointer>();
    pointer->scroll = scroll_delta * SCROLL_UNITS;
    Send(list, PointerEvent::Scroll, *pointer);
}

// ── The cursor ──

void PopupDialogCanvas::HideCursor(Controller& ctrl)
{
    Track& track = TrackOf(ctrl);
    Destroy(track.cursor);
    track.cursor = nullptr;
    track.cursor_front_image = nullptr;
}

void PopupDialogCanvas::ShowCursor(Controller& ctrl, Track& track, Ref<SceneObject> target)
{
    if (!cursorPrefab)
        return;
    const auto canvases = (target ? target : object)->Above<Canvas>();
    const Ref<Transform> canvas = canvases.empty() ? transform : canvases.front()->transform;
    if (track.cursor && track.cursor->transform->Parent() != canvas)
        HideCursor(ctrl);
    if (!track.cursor) {
        track.cursor = Instantiate(cursorPrefab, canvas);
        if (auto front = track.cursor->transform->Find("Front"))
            track.cursor_front_image = front->object->Get<RawPicture>();
        track.cursor_rescale = CURSOR_SCALE / canvas->WorldScale().x;
        track.cursor->transform->SetLocalScale(track.cursor->transform->LocalScale() *
                                               track.cursor_rescale);
    }
    auto& cursor = *track.cursor->transform;
    for (int i = canvas->ChildCount(); i-- > cursor.SiblingIndex() + 1;)
        if (canvas->Child(i)->object->tag != CURSOR_TAG) {
            cursor.SetSiblingIndex(-1);
            break;
        }

    Vector3 place = canvas->PointToLocal(GetGlobalPos(ctrl));
    place.z = track.cursor_rescale * ZCLOSERCURSOR;
    float zdistance;
    const bool close = IsInBoundsAndCloseEnough(ctrl, zdistance);
    if (zdistance < -ZDISTANCE_MIN) { // drawn a little to a hand that hovers far before the panel
        const float t = std::clamp(-1 - zdistance / ZDISTANCE_MIN, 0.0f, 1.0f);
        const float part = (3 - 2 * t) * t * t / 3;
        place += canvas->VectorToLocal(canvas->Forward() * (part * (zdistance + ZDISTANCE_MIN)));
    }
    cursor.SetLocalPosition(place);
    if (track.cursor_front_image)
        track.cursor_front_image->color.a = close ? 1 : 0.25f;
}

// ── Pressing and releasing ──

void PopupDialogCanvas::MouseDown(Controller& ctrl)
{
    for (auto& other : Controllers(Pelmora::GetControllers()))
        if (other && other != Ref(&ctrl) && TrackOf(*other).current_pressed)
            MouseUp(*other); // one press at a time
    if (!Alive())
        return;
    Track& track = TrackOf(ctrl);
    track.on_graphic_with_click = false;
    track.current_hint = nullptr;
    ClearHints(ctrl);
    if (track.current_pressed)
        Leave(ctrl);
    if (!track.pevent)
        Enter(ctrl);
    *most_recent = Ref(&ctrl);
    if (!UpdateCurrentPoint(ctrl, false))
        return;
    NetworkConn::RemoveInitialTouchHint();
    const auto pointer = track.pevent;
    const auto root = pointer->hit.object;
    if (keyboard_manager && keyboard_manager->SendKeyPressFrom(root))
        return;

    pointer->press_pixel = pointer->pixel;
    pointer->press_hit = pointer->hit;
    pointer->pressed = nullptr;
    pointer->dragged = nullptr;
    const auto handling = SendUp(root, PointerEvent::Down, *pointer);
    if (!Alive() || !track.pevent)
        return;
    track.current_pressed = handling ? handling : root;
    if (handling) {
        pointer->pressed = pointer->dragged = handling;
        Send(handling, PointerEvent::BeginDrag, *pointer);
        if (Alive() && handling && handling->Get<Dropdown>()) {
            MouseUp(ctrl); // opens the list now; the release will click in it
            track.mouse_up_as_mouse_click = true;
            return;
        }
    }
    if (root && root->Get<GraphicWithClick>()) {
        track.current_pressed = nullptr;
        track.on_graphic_with_click = true;
    }
}

// Ends what a press began.
void PopupDialogCanvas::EndDrag(Pointer& pointer, bool inside)
{
    const auto dragged = std::exchange(pointer.dragged, nullptr);
    if (!dragged)
        return;
    Send(dragged, PointerEvent::EndDrag, pointer);
    if (inside)
        SendUp(dragged, PointerEvent::Drop, pointer);
    Send(dragged, PointerEvent::Up, pointer);
}

void PopupDialogCanvas::MouseUp(Controller& ctrl)
{
    Track& track = TrackOf(ctrl);
    const bool clicks_in_list = std::exchange(track.mouse_up_as_mouse_click, false);
    if (const auto pointer = track.pevent) {
        *most_recent = Ref(&ctrl);
        const bool inside = UpdateCurrentPoint(ctrl, false);
        if (clicks_in_list) {
            if (!inside || pointer->hit.object->name == "Blocker")
                return;
            MouseDown(ctrl);
        }
        EndDrag(*pointer, inside);
        if (inside && track.current_pressed)
            Send(track.current_pressed, PointerEvent::Click, *pointer);
        else if (inside && track.on_graphic_with_click && keyboard_manager)
            keyboard_manager->SendKeyPressFrom(pointer->hit.object);
        if (!Alive())
            return; // the click closed the dialog at once
        DialogRenderer::UpdateDialogRenderers(*this, false);
    }
    track.current_pressed = nullptr;
    InvokeCallbackMouseUp();
    if (Alive())
        KeepSelection();
}

// The focus returns to the last input field after every click.
void PopupDialogCanvas::KeepSelection()
{
    const auto selected = Selected();
    auto field = selected ? selected->Get<InputField>() : Ref<InputField>();
    if (field)
        initialSelection = field;
    else
        SetInitialSelection();
}

void PopupDialogCanvas::SetInitialSelection()
{
    if (!initialSelection || !Running())
        return;
    Select(initialSelection->object);
    if (auto field = initialSelection.As<InputField>())
        field->Focus(true); // shows its caret
}
void PopupDialogCanvas::EndTyping()
{
    initialSelection = nullptr;
    Deselect();
}
void PopupDialogCanvas::Deselect()
{
    Select({});
}

void PopupDialogCanvas::InvokeAfterMouseUp(std::function<void()> callback)
{
    SceneLoader::OneShotEvent([self = Ref(this), callback = std::move(callback)] {
        if (!self)
            return;
        if (self->AnyCtrlPressed())
            self->callback_mouse_up.push_back(callback);
        else
            callback();
    });
}

void PopupDialogCanvas::InvokeCallbackMouseUp()
{
    for (auto& callback : std::exchange(callback_mouse_up, {}))
        Guarded(callback);
    if (Alive())
        onMouseUp();
}

// ── Hints ──

PopupDialogCanvas::CreateCustomHint PopupDialogCanvas::GetCurrentHintCreator(Controller& ctrl)
{
    Track& track = TrackOf(ctrl);
    Ref<HintInPopupDialog> hint = track.current_hint;
    if (hint && hint->delegateTo)
        hint = hint->delegateTo;
    if (hint && hint->Words().empty())
        hint = nullptr;
    if (hint != track.previous_hint) {
        track.previous_hint = hint;
        if (hint)
            ctrl.ChangeCustomHint();
        else
            ClearHints(ctrl);
    }
    if (!hint)
        return {};
    return [hint](Controller& shown_on) {
        return hint ? hint->CreateHint(shown_on) : Ref<SceneObject>();
    };
}

// ── Carrying ──

void PopupDialogCanvas::GripDown(Controller& ctrl)
{
    gripping = Ref(&ctrl);
    grip_origin_rotation = glm::inverse(ctrl.rotation()) * transform->Rotation();
    grip_origin_position =
        glm::inverse(transform->Rotation()) * (transform->Position() - ctrl.position());
}

void PopupDialogCanvas::GripDrag(Controller& ctrl)
{
    if (gripping != Ref(&ctrl))
        return;
    GripDragNoCallback(ctrl);
    if (onMovedOrResized)
        onMovedOrResized();
}

void PopupDialogCanvas::GripDragNoCallback(Controller& ctrl)
{
    const Quaternion rotation = ctrl.rotation() * grip_origin_rotation;
    transform->SetRotation(rotation);
    transform->SetPosition(ctrl.position() + rotation * grip_origin_position);
    if (gripHorizontalOnly)
        transform->SetRotation(GetHorizontalOrientation(transform->Forward()));
}

Quaternion PopupDialogCanvas::GetHorizontalOrientation(Vector3 look_forward)
{
    const Quaternion root = SceneLoader::Get<Model>()->transform->Rotation();
    Vector3 in_model = glm::inverse(root) * look_forward;
    in_model.y = 0;
    return root * Look(in_model);
}
