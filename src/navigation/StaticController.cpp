/*
 * Lights up the buttons of a controller model as press and release events come in. A press puts
 * two highlight materials on that button's renderers, with an outline of full width. OnFixedStep
 * then narrows the outline, to a floor while the button stays pressed and to nothing after the
 * release, when the original material comes back.
 */
#include "navigation/StaticController.h"

#include "engine/frame/Frame.h"

using namespace engine;

namespace QuorvaneTutorial {

ENGINE_COMPONENT(StaticController)
ENGINE_COMPONENT(CtrlStand)

namespace {
// Widths of outlines, in metres and metres a second.
constexpr float HIGHLIGHT_MAX = 0.0105f, HIGHLIGHT_DOWN = 0.006f, HIGHLIGHT_DOWN_SPEED = 0.013f;
} // namespace

void StaticController::AddParts(const char* name, int button)
{
    for (auto& child : object->Below<Transform>(true))
        if (child->object->name == name)
            for (auto& renderer : child->object->Below<Renderer>(true)) {
                Part& part = _parts.emplace_back();
                part.button = button;
                part.rend = renderer;
            }
}

std::vector<StaticController::Part>& StaticController::GetParts()
{
    using Session = IRecordedSession;
    // OnFixedStep can read _parts directly, since nothing is lit before ButtonAction has collected
    // them here.
    if (!std::exchange(collected, true)) {
        AddParts("button", Session::Menu);
        AddParts("grip", Session::Grip);
        AddParts("trackpad", Session::Touchpad);
        AddParts("trigger", Session::Trigger);
    }
    return _parts;
}

void StaticController::Part::SetCurrentHighlight(float width)
{
    current_highlight = width;
    mat_highlight->Set("g_flOutlineWidth", width);
}

void StaticController::ButtonAction(int button, Action action)
{
    if (action == Action::Held)
        return;
    for (Part& part : GetParts()) {
        if (part.button != button)
            continue;
        part.pressed = action == Action::Press;
        if (!part.pressed)
            continue;
        // Only while the highlight is off do the materials begin with the original one. A press
        // during the fade keeps the copy and just widens its outline again.
        if (!part.mat_highlight.Get()) {
            if (!part.mat_original)
                part.mat_original = part.rend->materials.at(0);
            part.mat_highlight = Owned(highlightMaterial->Copy());
            part.rend->materials = {highlightBodyMaterial, part.mat_highlight.Get()};
        }
        part.SetCurrentHighlight(HIGHLIGHT_MAX);
    }
}

void StaticController::OnFixedStep()
{
    for (Part& part : _parts) {
        if (part.current_highlight <= 0)
            continue;
        // Held down, 0.0105 reaches the floor of 0.006 after about 0.35 s; released there, the
        // outline needs about 0.46 s more to vanish.
        float width = part.current_highlight - Frame::FIXED_STEP * HIGHLIGHT_DOWN_SPEED;
        if (part.pressed)
            width = std::max(width, HIGHLIGHT_DOWN);
        if (width > 0) {
            part.SetCurrentHighlight(width);
        } else {
            part.current_highlight = 0;
            // The renderer gets its own material back before the owned copy is let go.
            part.rend->materials = {part.mat_original};
            part.mat_highlight = {};
        }
    }
}

void CtrlStand::SetHints(bool trigger, bool touchpad, bool grip, bool scroll)
{
    triggerRight->SetActive(trigger);
    touchpadRight->SetActive(touchpad);
    gripLeft->SetActive(grip);
    scrollRight->SetActive(scroll);
    Transform& left = *transform->Child(0);
    Vector3 angles = EulerDegrees(left.LocalRotation());
    angles.z = grip ? tiltToShowGrip : 0;
    left.SetLocalRotation(Euler(angles));
}

Ref<StaticController> CtrlStand::GetStaticController(int index) const
{
    return transform->Child(index)->object->Get<StaticController>();
}

} // namespace QuorvaneTutorial
