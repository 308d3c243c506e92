#pragma once
// Objects, their transforms and the scenes that own them.

#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "engine/scene/Object.h"

namespace engine {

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
    Ref<Transform>
    Find(std::string_view path) const; // "A/B" below this one, active or not; none when missing
    int SiblingIndex() const;
    void SetSiblingIndex(int i);                 // -1: last
    bool IsUnder(Ref<Transform> ancestor) const; // true for itself
};
class SceneObject : public Object {
public:
    static Ref<SceneObject> Create(std::string name,
                                   Ref<Transform> parent = {}); // active, identity, layer 0
    static Ref<SceneObject>
    Find(std::string_view path); // by name or path in all scenes, active objects only
    Ref<Transform> transform;
    std::string tag;
    int layer = 0; // 0 to 31; children have their own
    bool ActiveSelf() const;
    bool Active() const;     // own flag; own and all ancestors'
    void SetActive(bool on); // acts on the whole subtree before it returns
    template <class T>
    Ref<T> Add();
    template <class T>
    Ref<T> Get() const; // by class, base class or interface
    template <class T>
    std::vector<Ref<T>> GetAll() const; // in order of adding
    template <class T>
    std::vector<Ref<T>> Below(bool inactive = false) const; // itself first, depth first
    template <class T>
    std::vector<Ref<T>> Above() const; // itself first, then its ancestors
};
template <class T>
std::vector<Ref<T>> FindAll(bool inactive = false); // all scenes and lasting objects

struct Scene {
    std::string name;
    std::vector<Ref<SceneObject>> Roots() const;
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
    static bool ReadBundle(std::span<const uint8_t> bytes,
                           std::string& scene_name); // false: not a bundle of ours
};

} // namespace engine
