#pragma once
// Starts both scenes, and serves the rest of the program twice: it finds every shared component by
// its class, and it runs what other threads post to the main thread.

#include <functional>
#include <string>
#include <string_view>
#include <typeindex>
#include <vector>

#include <boost/describe/class.hpp>

#include "core/RunState.h"
#include "engine/frame/Task.h"
#include "engine/scene/SceneObject.h"

// A second step of starting, for registered components and assets: runs once all folders are
// loaded, in the order of first registration.
class IResourceWithStart {
public:
    virtual ~IResourceWithStart() = default;
    virtual void Start() = 0;
};

class SceneLoader : public engine::Component {
public:
    // The resource folders to load, in order. Empty in the loader scene.
    std::vector<std::string> resourcePaths;

    // ── Posted actions ──

    // Any thread. The action runs on the main thread, once a frame and in the order of posting;
    // what it posts itself runs in the next frame. It owns what it uses, and tests its Refs.
    static void OneShotEvent(std::function<void()> action);
    // Main thread, where it must wait for another one: sleeps until something is posted, runs all
    // that is there, and returns. False: nothing came within so many seconds of real time. What
    // already stood behind an action that waits here runs after it.
    static bool WaitForAndRunOneShotEvents(double at_most = 1e9);

    // ── Shared components ──

    // Any thread, once the resource folders are loaded. The one object of exactly this class, never
    // of a class derived from it. Keeps its first answer for the whole run, so a lookup made too
    // early throws for good.
    template <class T>
    static engine::Ref<T> Get();
    // Makes an object the one of its class; the latest counts. The loader does this for all that
    // stands in the resource folders, tests do it for what they need.
    static void Register(engine::Ref<engine::Object> object);

    // ── Main thread ──

    // By name or path, active objects only; throws when there is none.
    static engine::Ref<engine::SceneObject> FindObjectByName(std::string_view name);
    // Tasks of code that has no component of its own.
    static engine::TaskHandle StartCustomCoroutine(engine::Task task);
    static void StopCustomCoroutine(engine::TaskHandle task);

    void OnCreated() override;
    void OnStart() override;
    void OnFrame() override; // runs the posted actions

private:
    template <class T>
    struct Link;
    static engine::Ref<engine::Object> Find(std::type_index exact_class); // none when missing
    [[noreturn]] static void ThrowNotRegistered(std::type_index exact_class);

    void LoadGameObjectsFromResources(const std::string& path,
                                      engine::Ref<engine::SceneObject> static_geometry);
    void StartMainScene();
};
BOOST_DESCRIBE_STRUCT(SceneLoader, (engine::Component), (resourcePaths))

template <class T>
struct SceneLoader::Link {
    engine::Ref<T> object;
    Link() : object(Find(typeid(T)).template As<T>()) {}
    inline static RunState<Link> current;
};

template <class T>
engine::Ref<T> SceneLoader::Get()
{
    engine::Ref<T> found = Link<T>::current->object;
    if (found.Id() == 0)
        ThrowNotRegistered(typeid(T));
    return found;
}
