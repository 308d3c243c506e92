#pragma once
// Everything that can be destroyed, the weak references to it, and the base of all components.
//
// A `Ref` may be carried by any thread, and tells there whether its object still lives. Everything
// else here belongs to the main thread; elsewhere it throws `WrongThread`.

#include <array>
#include <atomic>
#include <compare>
#include <concepts>
#include <cstdint>
#include <functional>
#include <stdexcept>
#include <string>
#include <type_traits>
#include <utility>

#include "engine/scene/Value.h"

namespace engine {

class Object;
class DeadReference : public std::runtime_error { // something destroyed, or none, was used
public:
    explicit DeadReference(uint64_t id);
};
class WrongThread : public std::logic_error { // the main thread's things were used elsewhere
public:
    explicit WrongThread(const std::string& what);
};

namespace inner { // for the engine's own folders

struct Slot { // says whether an object lives; taken again after its end, but its memory never goes
    std::atomic<uint64_t> id{0};
    Object* object = nullptr;
};
struct Class; // what is known about a registered class, see Registry.h
struct Life;  // the functions behind objects and components, see Life.h
struct ComponentState {
    const Class* type = nullptr;
    bool enabled = true;  // its own flag
    bool created = false; // OnCreated ran
    bool running = false; // OnEnabled ran, and OnDisabled not since
    bool started = false; // OnStart ran
    bool waiting = false; // stands in the list of those to start
    bool ending = false;  // DestroyNow works on it
    bool hosts_tasks = false;
    std::array<uint32_t, 4> seats{}; // its places in the lists of callbacks, counted from 1
};
bool OnMainThread();
void RequireMainThread(const char* what);                  // throws WrongThread
void ForEachLive(const std::function<void(Object&)>& see); // everything that nobody has destroyed
void Drop(Slot* slot, uint64_t id); // any thread: marks for the next step 6 or 8

} // namespace inner

class Object { // all that can be destroyed: scene objects, components, assets, GPU things
public:
    std::string name;
    uint64_t Id() const { return id; } // rises, never reused: the key for tables and sets
    Object(const Object&) = delete;
    Object& operator=(const Object&) = delete;
    virtual ~Object(); // the engine deletes: call Destroy

protected:
    Object();

private:
    template <class T>
    friend class Ref;
    friend struct inner::Life;
    inner::Slot* slot;
    uint64_t id;
};

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wnonnull-compare" // Ref(this) is fine
template <class T>
class Ref { // T may be an interface that a component implements; trivially copyable, on any thread
public:
    Ref(std::nullptr_t = nullptr) {}
    Ref(T* object) : pointer(object)
    {
        if (!object)
            return;
        const Object* base;
        if constexpr (std::is_base_of_v<Object, T>)
            base = object;
        else
            base = &dynamic_cast<const Object&>(*object);
        slot = base->slot;
        id = base->id;
    }
    template <class U>
        requires std::convertible_to<U*, T*>
    Ref(const Ref<U>& other) : pointer(other.pointer), slot(other.slot), id(other.id)
    {
    }
    // false for none and for destroyed
    explicit operator bool() const { return slot && slot->id == id; }
    T* operator->() const { return &**this; }
    T& operator*() const // DeadReference when false
    {
        if (!*this)
            throw DeadReference(id);
        return *pointer;
    }
    template <class U>
    Ref<U> As() const // none when it is no U
    {
        return *this ? Ref<U>(dynamic_cast<U*>(slot->object)) : Ref<U>();
    }
    uint64_t Id() const { return id; } // stays readable after the end; 0 for none
    auto operator<=>(const Ref& other) const { return Id() <=> other.Id(); }
    bool operator==(const Ref& other) const { return Id() == other.Id(); }
    bool operator==(std::nullptr_t) const { return !*this; }

private:
    template <class U>
    friend class Ref;
    template <class U>
    friend class Owned;
    T* pointer = nullptr;
    inner::Slot* slot = nullptr;
    uint64_t id = 0;
};
#pragma GCC diagnostic pop

template <class T>
class Owned { // move-only; destroys its thing when dropped, on any thread
public:
    Owned() = default;
    explicit Owned(Ref<T> owned) : thing(owned) {}
    Owned(Owned&& other) noexcept : thing(other.Release()) {}
    Owned& operator=(Owned&& other) noexcept
    {
        if (this != &other) {
            Drop();
            thing = other.Release();
        }
        return *this;
    }
    ~Owned() { Drop(); }
    Ref<T> Get() const { return thing; }
    T* operator->() const { return thing.operator->(); }
    explicit operator bool() const { return bool(thing); }
    Ref<T> Release() { return std::exchange(thing, {}); }

private:
    void Drop()
    {
        if (thing)
            inner::Drop(thing.slot, thing.id);
    }
    Ref<T> thing;
};

template <class T>
int LiveCount() // things of that class that nobody has destroyed yet: how tests find leaks
{
    int count = 0;
    inner::ForEachLive([&](Object& object) {
        count += std::is_same_v<T, Object> || Ref<Object>(&object).As<T>();
    });
    return count;
}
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
    bool Enabled() const { return state.enabled; }
    void SetEnabled(bool on);
    bool Running() const;       // enabled and active in the hierarchy
    virtual void OnCreated() {} // once, when first active; its template fields are set
    virtual void OnEnabled() {} // after OnCreated, and at every return
    virtual void OnStart() {}   // once, in step 1
    virtual void OnFixedStep() {}
    virtual void OnFrame() {}
    virtual void OnLateFrame() {}
    virtual void OnPreCull(Camera&) {} // for the camera on this very object, after before_cull
    virtual void OnPostRender(Camera&) {}
    virtual void OnResized() {}       // the UI rectangle of this object has a new size
    virtual void OnGui(ScreenGui&) {} // flat controls in the window, see ui
    virtual void OnDisabled() {}
    virtual void OnDestroyed() {} // only if OnCreated ran; OnStart may never have run

private:
    friend struct inner::Life;
    inner::ComponentState state;
};

} // namespace engine
