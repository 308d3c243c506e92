/*
 * Lets a hand carry an object by its trigger and throws it on release, with a colour that shows
 * the state. OnStart connects the tracker's events to the virtual handlers. OnTriggerDown stores
 * the object's pose relative to the hand, OnTriggerDrag rebuilds the pose from it, and OnTriggerUp
 * gives the body back to physics. ChangeColor shows the colour as an outline or a tint, and
 * RestoreLook undoes both.
 */
#include "vrui/GrabbableObject.h"

#include "engine/scene/Template.h"
#include "vrui/Controller.h"

using namespace engine;

ENGINE_COMPONENT(GrabbableObject)

void GrabbableObject::OnStart()
{
    IControllerTracker& tracker = Controller::HoverTracker(this);
    tracker.onEnter.Add([this](Controller& hand) { OnEnter(hand); });
    tracker.onLeave.Add([this](Controller& hand) { OnLeave(hand); });
    tracker.onTriggerDown.Add([this](Controller& hand) { OnTriggerDown(hand); });
    tracker.onTriggerDrag.Add([this](Controller& hand) { OnTriggerDrag(hand); });
    tracker.onTriggerUp.Add([this](Controller& hand) { OnTriggerUp(hand); });
}

void GrabbableObject::OnEnter(Controller&)
{
    ChangeColor(highlightColor);
}
void GrabbableObject::OnLeave(Controller&)
{
    ChangeColor({0, 0, 0, 0});
}

void GrabbableObject::OnTriggerDown(Controller& controller)
{
    const Quaternion rotation = transform->Rotation();
    // The rotation is kept relative to the hand and the offset in the object's own axes.
    // OnTriggerDrag applies the reverse, so with an unmoved hand the object stays exactly where it
    // was.
    origin_rotation = glm::inverse(controller.rotation()) * rotation;
    origin_position = glm::inverse(rotation) * (transform->Position() - controller.position());
    ChangeColor(dragColor);
    original_nonkinematic = nullptr;
    if (auto body = object->Get<RigidBody>(); body && !body->kinematic) {
        body->kinematic = true;
        // Remembered only if this drag made it kinematic; a body that was kinematic before stays
        // so after release and is not thrown.
        original_nonkinematic = body;
    }
}

void GrabbableObject::OnTriggerDrag(Controller& controller)
{
    const Quaternion rotation = controller.rotation() * origin_rotation;
    transform->SetRotation(rotation);
    transform->SetPosition(controller.position() + rotation * origin_position);
}

void GrabbableObject::OnTriggerUp(Controller& controller)
{
    ChangeColor(highlightColor);
    // The exchange empties the field, so a second release without a new grab throws nothing.
    if (auto body = std::exchange(original_nonkinematic, {})) {
        body->kinematic = false;
        body->SetVelocity(controller.velocity());
        body->SetAngularVelocity(controller.angularVelocity());
    }
}

Color GrabbableObject::ColorCombine(Color base, Color mask)
{
    // The mask's alpha is the share of its colour, and the base keeps its own alpha. White under
    // {1, 0, 0, 0.667} becomes about {1, 0.333, 0.333}.
    const float part = std::clamp(mask.a, 0.0f, 1.0f);
    return {base.r + (mask.r - base.r) * part, base.g + (mask.g - base.g) * part,
            base.b + (mask.b - base.b) * part, base.a};
}

void GrabbableObject::ChangeColor(Color color)
{
    if (color.r * color.r + color.g * color.g + color.b * color.b + color.a * color.a < 1e-10f)
        RestoreLook();
    else if (showOutline)
        Outline(color);
    else
        Tint(color);
}

void GrabbableObject::RestoreLook()
{
    // A renderer may have been destroyed since it was tinted, so it is checked before it gets its
    // own materials back.
    for (auto& [renderer, tinted] : original_materials)
        if (renderer)
            renderer->materials = tinted.own;
    original_materials.clear();
    for (auto& [renderer, outline] : extra_renderers)
        if (outline)
            Destroy(outline->object);
    extra_renderers.clear();
}

void GrabbableObject::Outline(Color color)
{
    constexpr float MASKED = 0.2f; // where something hides it, the outline is darker
    silhouette = Owned(Resource<Material>("PelmoraUI/Silhouette Material")->Copy());
    silhouette->Set("g_vOutlineColor", color);
    silhouette->Set("g_vMaskedOutlineColor",
                    Color{color.r * (1 - MASKED), color.g * (1 - MASKED), color.b * (1 - MASKED),
                          color.a + (1 - color.a) * MASKED});
    for (auto& renderer : object->Below<MeshRenderer>()) {
        if (!extra_renderers.contains(renderer)) {
            auto holder = renderer->object->Get<MeshHolder>();
            if (!holder || !holder->mesh)
                continue;
            auto made = SceneObject::Create("Outline", renderer->transform);
            made->Add<MeshHolder>()->mesh = holder->mesh;
            auto outline = made->Add<MeshRenderer>();
            outline->receive_shadows = false;
            extra_renderers[renderer] = outline;
            // Later calls also find the outlines among the renderers below the object. The null
            // entry marks them as known, so that no outline gets an outline of its own.
            extra_renderers[outline] = nullptr; // an outline has none
        }
        if (auto outline = extra_renderers[renderer])
            outline->materials.assign(renderer->materials.size(), silhouette.Get());
    }
}

void GrabbableObject::Tint(Color color)
{
    for (auto& renderer : object->Below<Renderer>()) {
        Tinted& tinted = original_materials[renderer];
        // Copies are made once, on the first tint, and later colours are mixed from the untouched
        // originals, so tints do not add up. An empty material keeps its slot, so both lists share
        // their indices.
        if (tinted.copies.empty()) {
            tinted.own = renderer->materials;
            for (auto& material : tinted.own)
                tinted.copies.emplace_back(material ? material->Copy() : Ref<Material>());
        }
        renderer->materials.clear();
        for (size_t i = 0; i < tinted.own.size(); ++i) {
            const Ref<Material> copy = tinted.copies[i].Get();
            renderer->materials.push_back(copy);
            if (copy && tinted.own[i])
                copy->Set("_Color", ColorCombine(tinted.own[i]->Get<Color>("_Color").value_or(
                                                     Color{1, 1, 1, 1}),
                                                 color));
        }
    }
}
