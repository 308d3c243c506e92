// Copies of object trees, from templates or from live objects.

#include <unordered_map>

#include "engine/scene/Life.h"
#include "engine/scene/Template.h"

namespace engine {

namespace {

using inner::Life;

struct Copier {
    std::unordered_map<uint64_t, Ref<Object>> copies; // by the number of the original

    void Refuse(const SceneObject& source) // before anything is made
    {
        // Copy asks this of the whole tree first, so a class without a copy function deep down
        // leaves no half-made copy behind.
        for (Component* component : Life::Components(source))
            if (!Life::Of(*component).type->copy)
                throw std::logic_error(
                    "\"" + source.name + "\" has a component whose class isn't " +
                    "registered, so it can't be copied: " + typeid(*component).name());
    }
    SceneObject* MakeShape(const SceneObject& source) // the object and its components, still empty
    {
        // The first component is the transform, which Life::Make creates with the object, so the
        // loop starts at 1. Making the rest in the same order lets index i mean the same component
        // in original and copy.
        auto& originals = Life::Components(source);
        SceneObject* copy = Life::Make(source.name, *Life::Of(*originals.front()).type);
        for (size_t i = 1; i < originals.size(); i++)
            Life::MakeComponent(*copy, *Life::Of(*originals[i]).type);
        copies[source.Id()] = copy;
        for (size_t i = 0; i < originals.size(); i++)
            copies[originals[i]->Id()] = Life::Components(*copy)[i];
        return copy;
    }
    void Fill(const SceneObject& source, SceneObject& copy)
    {
        copy.tag = source.tag;
        copy.layer = source.layer;
        Life::CopyPlace(*source.transform, *copy.transform);
        // References into the copied tree are turned to the copies, others stay: a door's
        // reference to its own handle leads to the new handle, one to a lamp elsewhere to the same
        // lamp. This needs the shapes of all objects to exist already.
        const inner::Target target = [this](Ref<Object> original) {
            auto found = copies.find(original.Id());
            return found == copies.end() ? original : found->second;
        };
        auto& originals = Life::Components(source);
        for (size_t i = 0; i < originals.size(); i++) {
            Component& to = *Life::Components(copy)[i];
            to.name = originals[i]->name;
            // Set directly, not through SetEnabled, so that no callback runs on a half-filled
            // copy.
            Life::Of(to).enabled = Life::Of(*originals[i]).enabled;
            Life::Of(to).type->copy(*originals[i], to, target);
        }
    }
    Ref<SceneObject> Copy(SceneObject& source, Transform* parent)
    {
        // Parents come before their children, so a child finds its parent's copy in the map, and
        // CopyFlags finds that parent's flags done.
        auto originals = inner::Subtree(source, true);
        for (SceneObject* original : originals)
            Refuse(*original);
        std::vector<SceneObject*> made;
        made.reserve(originals.size());
        for (SceneObject* original : originals) {
            SceneObject* copy = MakeShape(*original);
            made.push_back(copy);
            if (original != &source)
                Life::Append(
                    *copy, copies[original->transform->Parent().Id()].As<Transform>().operator->());
            Life::CopyFlags(*original, *copy);
        }
        try {
            for (size_t i = 0; i < made.size(); i++)
                Fill(*originals[i], *made[i]);
        } catch (...) {
            // The copies haven't been placed, so none has had a callback yet and they can go
            // without any.
            Life::Discard(*made.front());
            throw;
        }
        Ref<SceneObject> root = made.front();
        // Comes last, since it runs OnCreated and OnEnabled, which should meet a tree with its
        // fields filled and references turned.
        Life::Place(*root, parent, parent ? nullptr : &inner::SceneForNewRoots());
        return root;
    }
};

Transform* Checked(const Ref<Transform>& parent)
{
    return parent.Id() ? parent.operator->() : nullptr; // a destroyed one throws
}

} // namespace

Ref<SceneObject> Instantiate(Ref<SceneObject> source, Ref<Transform> parent)
{
    inner::RequireMainThread("Instantiate");
    return Copier().Copy(*source, Checked(parent));
}

namespace inner {

Ref<Component> InstantiateComponent(Ref<Component> source, Ref<Transform> parent)
{
    RequireMainThread("Instantiate");
    Copier copier;
    copier.Copy(*source->object, Checked(parent));
    // The whole object was copied, with its children. The map still knows which copy belongs to
    // the given component.
    return copier.copies.at(source.Id()).As<Component>();
}

} // namespace inner
} // namespace engine
