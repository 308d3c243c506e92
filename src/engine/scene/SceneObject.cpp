/*
 * Creates scene objects, switches them on and off and finds them by path across all scenes. Find
 * takes its candidates from AllObjects, which walks each root with the Subtree defined here, so
 * both follow the same depth-first order. Parents and children are linked through transforms, not
 * through the objects themselves.
 */
#include "engine/scene/Life.h"
#include "engine/scene/Template.h"

namespace engine {

ENGINE_COMPONENT(Transform)

Ref<SceneObject> SceneObject::Create(std::string name, Ref<Transform> parent)
{
    Transform* above = parent.Id() ? parent.operator->() : nullptr; // a destroyed one throws
    return inner::Life::Create(std::move(name), inner::ClassOf<Transform>(), above);
}
void SceneObject::SetActive(bool on)
{
    inner::RequireMainThread("SetActive");
    active_self = on;
    inner::Life::Refresh(*this);
}
SceneObject* SceneObject::ParentOrNull() const
{
    auto parent = transform ? transform->Parent() : nullptr;
    return parent ? parent->object.operator->() : nullptr;
}

Ref<SceneObject> SceneObject::Find(std::string_view path)
{
    bool from_root = path.starts_with('/');
    if (from_root)
        path.remove_prefix(1);
    std::string_view first = path.substr(0, path.find('/'));
    // "A/B/C" splits into "A" and "B/C". For "A" alone the start would be 2, past the end, where
    // substr throws; the minimum makes it 1 and the rest empty.
    std::string_view rest = path.substr(std::min(path.size(), first.size() + 1));
    for (SceneObject* object : inner::AllObjects(false)) {
        if (object->name != first || (from_root && object->ParentOrNull()))
            continue;
        auto found = object->transform->Find(rest);
        // Transform::Find returns inactive objects too. A miss here goes on to the next object of
        // the same name.
        if (found && found->object->Active())
            return found->object;
    }
    return {};
}

namespace inner {

std::vector<SceneObject*> Subtree(const SceneObject& root, bool inactive)
{
    std::vector<SceneObject*> all;
    std::vector<const SceneObject*> open{&root};
    while (!open.empty()) {
        const SceneObject* object = open.back();
        open.pop_back();
        // Skips the whole subtree, since nothing below an inactive object is active.
        if (!inactive && !object->Active())
            continue;
        all.push_back(const_cast<SceneObject*>(object));
        auto& children = Life::Children(*object);
        // Pushed backwards so that the first child is popped first: children A and B give the
        // root, A, all below A, then B.
        for (auto child = children.rbegin(); child != children.rend(); ++child)
            open.push_back((*child)->object.operator->());
    }
    return all;
}

} // namespace inner
} // namespace engine
