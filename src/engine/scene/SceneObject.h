#pragma once
// Objects, their transforms and the scenes that own them.

#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "engine/scene/Calls.h"

namespace engine {

struct Scene;

template <class T>
std::vector<Ref<T>> FindAll(bool inactive = false); // all scenes and lasting objects

enum class Keep { World, Local }; // what stays when a parent changes
class Transform : public Component {
public:
    Vector3 LocalPosition() const;
    Quaternion LocalRotation() const;
    Vector3 LocalScale() const;
    void SetLocalPosition(Vector3 p);
    void SetLocalRotation(Quaternion q);
    void SetLocalScale(Vector3 s);
    Vector3 Position() const;
    Quaternion Rotation() const;
    Vector3 WorldScale() const;
    void SetPosition(Vector3 p);
    void SetRotation(Quaternion q);
    Vector3 Right() const;
    Vector3 Up() const;
    Vector3 Forward() const; // world axes, unit length
    const Matrix4x4& LocalToWorld() const;
    const Matrix4x4& WorldToLocal() const;
    Vector3 PointToWorld(Vector3 p) const;
    Vector3 PointToLocal(Vector3 p) const; // with translation
    Vector3 VectorToWorld(Vector3 v) const;
    Vector3 VectorToLocal(Vector3 v) const; // rotation and scale
    Vector3 DirectionToWorld(Vector3 d) const;
    Vector3 DirectionToLocal(Vector3 d) const; // rotation alone
    Ref<Transform> Parent() const;
    void SetParent(Ref<Transform> parent, Keep keep = Keep::World); // comes last there
    int ChildCount() const;
    Ref<Transform> Child(int i) const;
    std::vector<Ref<Transform>> Children() const;
    // "A/B" below this one, active or not; none when missing
    Ref<Transform> Find(std::string_view path) const;
    int SiblingIndex() const;
    void SetSiblingIndex(int i);                 // -1: last
    bool IsUnder(Ref<Transform> ancestor) const; // true for itself

    // Differs after every change of the world matrix: how others notice that something moved.
    uint64_t WorldVersion() const;

protected:
    // For rectangles, whose place follows from their parent's. Called before this transform's
    // placement is read, with the parent already arranged, whenever any transform has changed since
    // the last time. It writes `place` when the result differs and then returns true.
    virtual bool Arrange() { return false; }
    void Touch(); // something that Arrange looks at has changed
    struct Placement {
        Vector3 position{0};
        Quaternion rotation{1, 0, 0, 0};
        Vector3 scale{1};
    } place;
    bool arranges = false; // set by a class that overrides it
    Transform* ParentOrNull() const { return parent; }

private:
    friend struct inner::Life;
    friend std::vector<Ref<Transform>> inner::TakeMoved();
    void Settle() const;
    Transform* parent = nullptr;
    std::vector<Transform*> children;
    mutable Matrix4x4 to_world{1}, to_local{1};
    mutable Quaternion world_rotation{1, 0, 0, 0};
    mutable uint64_t settled = 0;        // the count of all changes when this was last up to date
    mutable uint64_t version = 0;        // of the world matrix
    mutable uint64_t parent_version = 0; // that the world matrix was made from
    mutable bool moved = true, inverted = false;
    bool noted = false; // for TakeMoved
    uint64_t structure = 0;
};
class SceneObject : public Object {
public:
    // active, identity, layer 0
    static Ref<SceneObject> Create(std::string name, Ref<Transform> parent = {});
    // by name or path in all scenes, active objects only
    static Ref<SceneObject> Find(std::string_view path);
    Ref<Transform> transform;
    std::string tag;
    int layer = 0; // 0 to 31; children have their own
    bool ActiveSelf() const { return active_self; }
    bool Active() const { return active; } // own flag; own and all ancestors'
    void SetActive(bool on);               // acts on the whole subtree before it returns
    template <class T>
    Ref<T> Add()
    {
        static_assert(std::is_default_constructible_v<T>);
        return static_cast<T*>(inner::AddComponent(*this, inner::ClassOf<T>()));
    }
    template <class T>
    Ref<T> Get() const // by class, base class or interface
    {
        for (Component* component : components)
            if (T* found = dynamic_cast<T*>(component))
                return found;
        return {};
    }
    template <class T>
    std::vector<Ref<T>> GetAll() const // in order of adding
    {
        std::vector<Ref<T>> all;
        Collect(all);
        return all;
    }
    template <class T>
    std::vector<Ref<T>> Below(bool inactive = false) const // itself first, depth first
    {
        std::vector<Ref<T>> all;
        for (SceneObject* object : inner::Subtree(*this, inactive))
            object->Collect(all);
        return all;
    }
    template <class T>
    std::vector<Ref<T>> Above() const // itself first, then its ancestors
    {
        std::vector<Ref<T>> all;
        for (const SceneObject* object = this; object; object = object->ParentOrNull())
            object->Collect(all);
        return all;
    }

private:
    friend struct inner::Life;
    template <class T>
    friend std::vector<Ref<T>> FindAll(bool inactive);
    SceneObject() = default;
    SceneObject* ParentOrNull() const;
    template <class T>
    void Collect(std::vector<Ref<T>>& into) const
    {
        if constexpr (std::same_as<T, SceneObject>)
            into.push_back(const_cast<SceneObject*>(this));
        else
            for (Component* component : components)
                if (T* found = dynamic_cast<T*>(component))
                    into.push_back(found);
    }
    std::vector<Component*> components; // in order of adding, the transform first
    Scene* scene = nullptr;             // of a root; none for others
    bool active_self = true, active = true;
    bool live = false;   // false in templates and while a builder runs: no callbacks
    uint64_t ending = 0; // the number of the DestroyNow that works on it
};
template <class T>
std::vector<Ref<T>> FindAll(bool inactive)
{
    std::vector<Ref<T>> all;
    for (SceneObject* object : inner::AllObjects(inactive))
        object->Collect(all);
    return all;
}

struct Scene {
    std::string name;
    std::vector<Ref<SceneObject>> Roots() const;

private:
    friend struct inner::Life;
    std::vector<Transform*> roots;
    bool live = true;     // false while its builder runs
    bool leaving = false; // Unload works on it, or is done; its roots stay listed
};
struct Scenes { // scenes are builder functions in content/, under their names
    static void Load(std::string name);           // replaces all others at the next step 1
    static Scene& LoadAdditive(std::string name); // at once
    static Scene* Find(std::string_view name);
    static int Count();
    static Scene& At(int i);
    static void SetActive(Scene& scene); // new root objects go there
    static void Merge(Scene& from, Scene& into);
    static void Unload(Scene& scene);
    static void MakeLasting(Ref<SceneObject> root); // survives Load; stands in no scene's Roots()
    // false: not a bundle of ours
    static bool ReadBundle(std::span<const uint8_t> bytes, std::string& scene_name);
};

} // namespace engine
