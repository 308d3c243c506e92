#pragma once
// Everything that can be destroyed, the weak references to it, and the base of all components.

#include <compare>
#include <concepts>
#include <cstdint>
#include <string>
#include <type_traits>

#include "engine/scene/Value.h"

namespace engine {

class Object { // all that can be destroyed: scene objects, components, assets, GPU things
public:
    std::string name;
    uint64_t Id() const; // rises, never reused: the key for tables and sets
    virtual ~Object();
};
template <class T>
class Ref { // T may be an interface that a component implements; trivially copyable, on any thread
public:
    Ref(std::nullptr_t = nullptr);
    Ref(T* object);
    template <class U>
    requires std::convertible_to<U*, T*> Ref(const Ref<U>& other);
    explicit operator bool() const; // false for none and for destroyed
    T* operator->() const;
    T& operator*() const; // DeadReference when false
    template <class U>
    Ref<U> As() const;   // none when it is no U
    uint64_t Id() const; // stays readable after the end; 0 for none
    auto operator<=>(const Ref& other) const { return Id() <=> other.Id(); }
    bool operator==(const Ref& other) const { return Id() == other.Id(); }
    bool operator==(std::nullptr_t) const { return !*this; }
};
template <class T>
class Owned { // move-only; destroys its thing when dropped, on any thread
public:
    Owned() = default;
    explicit Owned(Ref<T> thing);
    Owned(Owned&&);
    Owned& operator=(Owned&&);
    ~Owned();
    Ref<T> Get() const;
    T* operator->() const;
    Ref<T> Release();
};
template <class T>
int LiveCount(); // things of that class that nobody has destroyed yet: how tests find leaks
void Destroy(Ref<Object> what, float after_seconds = 0); // none: nothing happens
void DestroyNow(Ref<Object> what);

class SceneObject;
class Transform;
class Camera;
class ScreenGui;
class Component : public Object { // override what you need; only overridden callbacks cost anything
public:
    Ref<SceneObject> object;
    Ref<Transform> transform;
    bool Enabled() const;
    void SetEnabled(bool on);
    bool Running() const;       // enabled and active in the hierarchy
    virtual void OnCreated() {} // once, when first active; its template fields are set
    virtual void OnEnabled() {} // after OnCreated, and at every return
    virtual void OnStart() {}   // once, in step 1
    virtual void OnFixedStep() {}
    virtual void OnFrame() {}
    virtual void OnLateFrame() {}
    virtual void OnPreCull(Camera&) {
    } // for the camera on this very object, after Camera::before_cull
    virtual void OnPostRender(Camera&) {}
    virtual void OnResized() {}       // the UI rectangle of this object has a new size
    virtual void OnGui(ScreenGui&) {} // flat controls in the window, see ui
    virtual void OnDisabled() {}
    virtual void OnDestroyed() {} // only if OnCreated ran; OnStart may never have run
};

} // namespace engine
