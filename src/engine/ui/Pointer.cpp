/*
 * Finds the handlers of an object, delivers pointer events to them and keeps the program's one
 * selected object. Send addresses a single object, SendUp the nearest one at or above it that
 * handles the event. Select uses Send to tell the old and the new object of a change.
 */
#include "engine/ui/Pointer.h"

#include <tuple>

#include "engine/frame/Log.h"

namespace engine {
namespace {

std::vector<Ref<PointerHandler>> Handlers(Ref<SceneObject> object, PointerEvent kind)
{
    std::vector<Ref<PointerHandler>> found;
    if (!object || !object->Active())
        return found;
    for (auto handler : object->GetAll<PointerHandler>()) {
        auto component = dynamic_cast<const Component*>(&*handler);
        if (component && component->Enabled() && handler->Handles(kind))
            found.push_back(handler);
    }
    return found;
}

Ref<SceneObject> selected;
bool selecting = false; // a handler that selects something else while it is told has no effect

} // namespace

// The higher layer, order and depth win, in that sequence; then the smaller distance and the
// smaller index, hence the minus signs. Equal hits are better in neither direction, as sorting
// requires.
bool IsBetterHit(const Hit& a, const Hit& b)
{
    auto rank = [](const Hit& hit) {
        return std::tuple(hit.sorting_layer, hit.sorting_order, hit.depth, -hit.distance,
                          -hit.index);
    };
    return rank(a) > rank(b);
}

bool Send(Ref<SceneObject> to, PointerEvent kind, Pointer& pointer)
{
    auto handlers = Handlers(to, kind);
    for (auto handler : handlers)
        if (handler) // one before it may have closed the dialog
            Guarded([&] { handler->On(kind, pointer); });
    return !handlers.empty();
}

Ref<SceneObject> HandlerAbove(Ref<SceneObject> from, PointerEvent kind)
{
    for (; from;
         from = from->transform->Parent() ? from->transform->Parent()->object : Ref<SceneObject>())
        if (!Handlers(from, kind).empty())
            return from;
    return {};
}

Ref<SceneObject> SendUp(Ref<SceneObject> from, PointerEvent kind, Pointer& pointer)
{
    auto handler = HandlerAbove(from, kind);
    if (handler)
        Send(handler, kind, pointer);
    return handler;
}

Ref<SceneObject> Selected()
{
    return selected ? selected : Ref<SceneObject>();
}

void Select(Ref<SceneObject> object)
{
    if (selecting || object == selected)
        return;
    selecting = true;
    Pointer nothing;
    Ref<SceneObject> before = selected;
    // Set before anyone is told, so that handlers of Deselect already get the new object from
    // Selected.
    selected = object;
    Send(before, PointerEvent::Deselect, nothing);
    Send(selected, PointerEvent::Select, nothing);
    selecting = false;
}

} // namespace engine
