#include "vrui/DialogWidgets.h"

#include "core/SceneLoader.h"
#include "core/Timed.h"
#include "engine/physics/Physics.h"
#include "vrui/HtmlToRichText.h"
#include "vrui/PopupDialogCanvas.h"
#include "vrui/PopupDialogsContainer.h"

using namespace engine;

ENGINE_COMPONENT(ButtonWithTransition)
ENGINE_COMPONENT(GraphicWithClick)
ENGINE_COMPONENT(Knob)
ENGINE_COMPONENT(GraphicWithDrag)
ENGINE_COMPONENT(InputFieldWithClick)
ENGINE_COMPONENT(ScrollbarWithClick)
ENGINE_COMPONENT(HintInPopupDialog)
ENGINE_COMPONENT(SliderWithText)
ENGINE_COMPONENT(UpdateColliderSize)
ENGINE_COMPONENT(UpdateCubeSize)
ENGINE_COMPONENT(UpdateParentSize)
ENGINE_COMPONENT(WaitIconRotation)
ENGINE_COMPONENT(TextScaleDialog)

namespace {
template <class... A>
void Call(const std::function<void(A...)>& handler, const std::type_identity_t<A>&... values)
{
    if (handler)
        handler(values...);
}
} // namespace

// ── Controls that tell more ──

void ButtonWithTransition::Show(ControlState state, bool at_once)
{
    Button::Show(state, at_once);
    Call(onStateTransition, TransitionState(state));
}

bool GraphicWithClick::Handles(PointerEvent kind) const
{
    return kind == PointerEvent::Down || kind == PointerEvent::Enter || kind == PointerEvent::Exit;
}
void GraphicWithClick::On(PointerEvent kind, Pointer&)
{
    Call(kind == PointerEvent::Down    ? onPointerDown
         : kind == PointerEvent::Enter ? onPointerEnter
                                       : onPointerExit);
}

void Knob::Light(bool on)
{
    color.a = on ? 1 : 0;
    if (icon)
        icon->tint = on ? lit : resting;
}
void Knob::On(PointerEvent kind, Pointer& pointer)
{
    if (kind != PointerEvent::Down)
        Light(kind == PointerEvent::Enter);
    GraphicWithClick::On(kind, pointer);
}
void Knob::OnEnabled() // the hand may have left while it was hidden
{
    GraphicWithClick::OnEnabled();
    Light(false);
}

bool GraphicWithDrag::Handles(PointerEvent kind) const
{
    return kind == PointerEvent::Down || kind == PointerEvent::Enter ||
           kind == PointerEvent::Exit || kind == PointerEvent::BeginDrag ||
           kind == PointerEvent::Drag || kind == PointerEvent::EndDrag;
}
void GraphicWithDrag::On(PointerEvent kind, Pointer& pointer)
{
    switch (kind) {
    case PointerEvent::Enter:
        return Call(onPointerEnter);
    case PointerEvent::Exit:
        return Call(onPointerExit);
    case PointerEvent::EndDrag:
        return Call(onEndDrag);
    case PointerEvent::Down:
        return Call(onPointerDown, pointer.hit.world_point);
    case PointerEvent::Drag:
        return Call(onDrag, pointer.hit.world_point);
    default:
        return;
    }
}

void InputFieldWithClick::On(PointerEvent kind, Pointer& pointer)
{
    InputField::On(kind, pointer);
    if (kind == PointerEvent::Select)
        Focus(true); // shows the caret, and what the first key would replace
    if (kind == PointerEvent::Click)
        Call(onClick);
}
void InputFieldWithClick::OnLateFrame()
{
    InputField::OnLateFrame();
    if (placeholder && placeholder->Enabled() != Value().empty())
        placeholder->SetEnabled(Value().empty());
}
void ScrollbarWithClick::On(PointerEvent kind, Pointer& pointer)
{
    Scrollbar::On(kind, pointer);
    if (kind == PointerEvent::Up)
        Call(onPointerUp);
}

// ── The hint of an element ──

Ref<SceneObject> HintInPopupDialog::CreateHint(Controller&)
{
    auto element = transform.As<RectTransform>();
    Ref<Transform> around = element;
    for (auto& mask : object->Above<Mask>()) // a list would cut off what stands beside its lines
        around = mask->transform->Parent();
    auto bubble = Instantiate(SceneLoader::Get<PopupDialogsContainer>()->bullePrefab, around);
    const auto corners = element->Corners(); // lower left, upper left, …
    bubble->transform->SetPosition(element->PointToWorld(0.55f * corners[0] + 0.45f * corners[1]));
    auto canvases = object->Above<PopupDialogCanvas>();
    if (!canvases.empty() && canvases.front()->get_custom_rotation_for_hints)
        bubble->transform->SetRotation(canvases.front()->get_custom_rotation_for_hints());
    else
        bubble->transform->SetRotation(element->Rotation());
    bubble->transform->SetLocalScale(Vector3(SCALE / around->WorldScale().y));
    auto texts = bubble->Below<Text>(true);
    if (!texts.empty())
        texts.front()->text = Words();
    for (auto& listener : object->Above<IHintInPopupDialogShowing>())
        listener->HintInPopupDialogShowing();
    return bubble;
}

std::string HintAtCutText(const Text& text)
{
    const float room = text.transform.As<RectTransform>()->Area().width;
    if (Measure(text.text, text.style).x <= room)
        return "";
    return text.style.rich ? text.text : HtmlToRichText::Escape(text.text);
}

// ── The slider ──

void SliderWithText::OnStart()
{
    if (bulleGameObject)
        bulleGameObject->SetActive(false);
    slider->on_changed.Add([self = Ref(this)](float changed) {
        if (!self)
            return;
        self->onValueChanged(changed);
        if (self && self->bulleGameObject && self->bulleGameObject->ActiveSelf())
            self->UpdateShortText();
    });
    UpdateSubcomponents();
}

void SliderWithText::Connect(float value, std::function<void(float)> listener,
                             std::function<std::string(float)> short_text)
{
    onValueChanged.RemoveAdded();
    slider->ShowUnlessHeld(value);
    onValueChanged.Add(std::move(listener));
    getShortText = nullptr;
    if (short_text)
        getShortText = [slider = slider, text = std::move(short_text)] {
            return text(slider->Value());
        };
    UpdateSubcomponents();
}

void SliderWithText::UpdateSubcomponents()
{
    const float range = slider->max - slider->min;
    const float part = range > 0 ? (defaultValue - slider->min) / range : 0.5f;
    if (defaultRtr)
        defaultRtr->SetAnchors({part, 0}, {part, 1});
    for (auto& text : {labelText, plusText, minusText})
        if (text)
            text->color = slider->interactable ? textColor : disabledColor;
    if (fillImage)
        fillImage->SetEnabled(slider->interactable);
}

void SliderWithText::UpdateShortText()
{
    if (!slider->interactable || !getShortText)
        return ResetShortText();
    if (bulleText)
        bulleText->text = getShortText();
    if (bulleGameObject)
        bulleGameObject->SetActive(true);
}
void SliderWithText::ResetShortText()
{
    if (bulleGameObject)
        bulleGameObject->SetActive(false);
}

bool SliderWithText::Handles(PointerEvent kind) const
{
    return kind == PointerEvent::Enter || kind == PointerEvent::Exit;
}
void SliderWithText::On(PointerEvent kind, Pointer&)
{
    kind == PointerEvent::Enter ? UpdateShortText() : ResetShortText();
}

// ── What follows the size of a rectangle ──

void UpdateColliderSize::AddOrUpdateCollider(Ref<RectTransform> rectangle, bool tight)
{
    constexpr float MARGIN = 0.06f, DEPTH = 0.15f; // metres, both sides together
    const Rect area = rectangle->Area();
    const Vector3 middle(area.x + area.width / 2, area.y + area.height / 2, 0);
    auto box = rectangle->object->Get<BoxCollider>();
    if (!box)
        box = rectangle->object->Add<BoxCollider>();
    if (tight) {
        box->size = {area.width, area.height + 140, 350};
        box->center = middle + Vector3(0, 70, 0);
        return;
    }
    const float margin = glm::length(rectangle->VectorToLocal(rectangle->Up() * MARGIN));
    const float depth = glm::length(rectangle->VectorToLocal(rectangle->Forward() * DEPTH));
    box->size = {area.width + margin, area.height + margin, margin + depth};
    box->center = middle;
}

void UpdateColliderSize::OnResized()
{
    auto rectangle = transform.As<RectTransform>();
    AddOrUpdateCollider(rectangle, tight);
    if (fixVerticalSize)
        fixVerticalSize->SetSize(1, rectangle->Area().height * multiplyFactor + addFactor);
    if (!pdc)
        if (auto above = object->Above<PopupDialogCanvas>(); !above.empty())
            pdc = above.front();
    if (pdc && pdc->onMovedOrResized)
        pdc->onMovedOrResized();
}

void UpdateCubeSize::OnResized()
{
    const Rect area = transform.As<RectTransform>()->Area();
    const Vector3 scale = transform->LocalScale();
    transform->SetLocalScale({area.width, dontChangeY ? scale.y : area.height, scale.z});
}

void UpdateParentSize::OnResized()
{
    constexpr float TOLERANCE = 0.25f; // canvas units
    const Rect own = transform.As<RectTransform>()->Area(), parent = parentRtr->Area();
    const Vector2 wanted(own.width + extraWidth, own.height + extraHeight);
    if (std::abs(wanted.x - parent.width) <= TOLERANCE &&
        std::abs(wanted.y - parent.height) <= TOLERANCE)
        return;
    parentRtr->SetSize(0, wanted.x);
    parentRtr->SetSize(1, wanted.y);
}

void WaitIconRotation::OnFrame()
{
    transform->SetLocalRotation(Euler({0, 0, Timed::time().MultiplyModulo(ROTATION_SPEED, 360)}));
}
