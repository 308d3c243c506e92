/*
 * Runs posted actions frame by frame, keeps one shared object for each class, and brings up the
 * scenes. Without resource paths, OnStart places the dodecahedron before the user and loads "Scene
 * 1". With them, OnCreated loads the folders and registers what they hold, and OnStart then calls
 * Start on the registered resources. The action queue and the registry each have their own lock,
 * which is released before foreign code runs.
 */
#include "core/SceneLoader.h"

#include <condition_variable>
#include <mutex>
#include <typeinfo>

#include "core/ConsoleScreen.h"
#include "core/Offered.h"
#include "core/OrderedMap.h"
#include "core/StartupSteps.h"
#include "engine/audio/Audio.h"
#include "engine/frame/Frame.h"
#include "engine/frame/Log.h"
#include "engine/platform/Device.h"
#include "engine/platform/Numbers.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Template.h"
#include "engine/xr/Xr.h"

using namespace engine;

ENGINE_COMPONENT(SceneLoader, -1)

// ── Posted actions ──

namespace {

using Actions = std::vector<std::function<void()>>;

struct PostedActions {
    std::mutex lock; // held to add an action and to take them all, never while they run
    std::condition_variable_any arrived;
    Actions actions;

    // Leaves an empty queue behind. What an action posts while the batch runs therefore lands in a
    // later batch, and posting can't deadlock, since the lock is free by then.
    Actions TakeAll()
    {
        std::lock_guard hold(lock);
        return std::exchange(actions, {});
    }
};
RunState<PostedActions> posted;

void RunOneShotEvents(Actions actions)
{
    for (auto& action : actions) {
        Guarded(action);
        // Clearing the function destroys what it captured, and those destructors run under Guarded
        // as well.
        Guarded([&] { action = nullptr; }); // what it owned goes before the next one runs
    }
}

} // namespace

void SceneLoader::OneShotEvent(std::function<void()> action)
{
    {
        std::lock_guard hold(posted->lock);
        posted->actions.push_back(std::move(action));
    }
    // Notified after the lock is released, so that the woken thread doesn't run straight into it.
    posted->arrived.notify_one();
}

bool SceneLoader::WaitForAndRunOneShotEvents(double at_most)
{
    {
        std::unique_lock hold(posted->lock);
        auto any = [] { return !posted->actions.empty(); };
        // The block ends before TakeAll, which takes the same mutex; that one isn't recursive.
        // False means that nothing had come when the wait ended.
        if (!Clock::Wait(posted->arrived, hold, at_most, any))
            return false;
    }
    RunOneShotEvents(posted->TakeAll());
    return true;
}

void SceneLoader::OnFrame()
{
    // Takes one batch only, so an action that posts itself again runs once a frame and can't hold
    // the frame up.
    RunOneShotEvents(posted->TakeAll());
}

// ── Shared components ──

namespace {

struct Components {
    std::mutex lock; // a thread may look something up while a folder is being loaded
    OrderedMap<std::type_index, Ref<Object>> by_class;
};
RunState<Components> loaded_components;

// Returns a copy, so that callers can run code on the objects without the lock. A Start that looks
// something up through Find would otherwise block on it.
std::vector<Ref<Object>> RegisteredObjects() // in the order in which their classes came first
{
    std::vector<Ref<Object>> objects;
    std::lock_guard hold(loaded_components->lock);
    for (const auto& [exact_class, object] : loaded_components->by_class)
        objects.push_back(object);
    return objects;
}

} // namespace

void SceneLoader::Register(Ref<Object> object)
{
    std::lock_guard hold(loaded_components->lock);
    // The key is the object's dynamic class, not that of the Ref. A second object of the same
    // class replaces the first: of two such assets only the later one is found, and only that one
    // gets its Start.
    loaded_components->by_class.insert_or_assign(typeid(*object), object);
}

Ref<Object> SceneLoader::Find(std::type_index exact_class)
{
    std::lock_guard hold(loaded_components->lock);
    // No base classes are tried: an object registered as a derived class isn't found under its
    // base. A miss gives null here, not an exception.
    auto found = loaded_components->by_class.find(exact_class);
    return found == loaded_components->by_class.end() ? nullptr : found->second;
}

void SceneLoader::ThrowNotRegistered(std::type_index exact_class)
{
    throw std::out_of_range(
        std::string("SceneLoader: nothing was registered at the first look-up of ") +
        exact_class.name());
}

Ref<SceneObject> SceneLoader::FindObjectByName(std::string_view name)
{
    // Throws instead of returning null, so callers use the result unchecked.
    auto found = SceneObject::Find(name);
    if (!found)
        throw std::runtime_error("FindObjectByName: not found: " + std::string(name));
    return found;
}

TaskHandle SceneLoader::StartCustomCoroutine(Task task)
{
    return StartTask(Get<SceneLoader>(), std::move(task));
}

void SceneLoader::StopCustomCoroutine(TaskHandle task)
{
    StopTask(task);
}

// ── The loader scene ──

namespace {

Task MoveDodecahedronInFrontAndLoadScene1()
{
    auto dodecahedron = SceneLoader::FindObjectByName("dodecahedron");
    if (TheDevice().Present()) { // until it knows where the head is
        dodecahedron->SetActive(false);
        co_await NextFrame();
        co_await Seconds(0.05);
    }

    auto head = Offered<IStartupSteps>()->HeadTransform();
    Vector3 forward = head->Forward();
    // Flattened, so that looking up or down changes neither distance nor height. A head at (0,
    // 1.7, 0) facing along z puts the dodecahedron at (0, 1.02, 3).
    forward.y = 0;
    const Vector3 down(0, -1, 0);
    dodecahedron->transform->SetPosition(head->Position() + 3.0f * Normalized(forward) +
                                         0.68f * down);
    dodecahedron->SetActive(true);
    Log::Info("microphones: " + NumberText(Microphone::Count()) +
              ", network: " + (Facts().online ? "online" : "offline"));
    // Leaves the dodecahedron in view for a moment before the load begins.
    co_await Seconds(0.2);
    Scenes::Load("Scene 1");
}

} // namespace

void SceneLoader::OnCreated()
{
    ConsoleScreen::InitializeSentry();
    // A loader without paths is the one of the loader scene: it registers nothing, and OnStart
    // makes the same distinction.
    if (resourcePaths.empty())
        return;

    // Comes before the folders, so the loader can be found while they load, and it is first in the
    // order of registration.
    Register(this);
    auto steps = Offered<IStartupSteps>();
    // Made once and shared by all folders, since their studio objects go under it.
    // ShowOnlyInWarehouse gets it only when the last folder is in.
    auto static_geometry = steps->InitializeWarehouse();
    for (const auto& path : resourcePaths)
        LoadGameObjectsFromResources(path, static_geometry);
    steps->ShowOnlyInWarehouse(static_geometry);
}

void SceneLoader::OnStart()
{
    if (resourcePaths.empty())
        StartTask(this, MoveDodecahedronInFrontAndLoadScene1());
    else
        StartMainScene();
}

// ── The main scene ──

namespace {

// Cuts the prefix off; false: there is none.
bool TakePrefix(std::string& name, std::string_view prefix)
{
    // On success the name is changed in place: "Model_Drill" becomes "Drill". Otherwise it stays
    // as it was, so the next prefix can be tried on it.
    if (!name.starts_with(prefix))
        return false;
    name.erase(0, prefix.size());
    return true;
}

void PutUnder(Ref<Transform> parent, const std::vector<Ref<SceneObject>>& objects)
{
    for (auto object : objects)
        object->transform->SetParent(parent);
}

} // namespace

void SceneLoader::LoadGameObjectsFromResources(const std::string& path,
                                               Ref<SceneObject> static_geometry)
{
    auto steps = Offered<IStartupSteps>();
    const auto& folder = GetFolder(path);
    // Assets go first, so that they are registered by the time the templates of this folder are
    // instantiated.
    for (auto asset : folder.assets) {
        Register(asset);
        steps->RegisterPrefabs(asset, TypeOf(*asset).name);
    }

    std::vector<Ref<SceneObject>> of_model, of_studio;
    for (auto source : folder.templates) {
        // A copy, since the prefix is cut off below. RegisterPrefabs still gets the full name from
        // the source.
        std::string name = source->name;
        if (name.starts_with("EditorOnly_"))
            continue;
        auto made = Instantiate(source);
        // Drops whatever placement the template was saved with. The quaternion takes w first, so
        // this is no rotation.
        made->transform->SetLocalPosition(Vector3(0));
        made->transform->SetLocalRotation(Quaternion(1, 0, 0, 0));
        made->transform->SetLocalScale(Vector3(1));
        // Only collected here and put under their parents after RegisterDone. An object with
        // neither prefix keeps the parent it has.
        if (TakePrefix(name, "Model_"))
            of_model.push_back(made);
        else if (TakePrefix(name, "Studio_"))
            of_studio.push_back(made);
        made->name = name;
        for (auto component : made->GetAll<Component>())
            if (!TypeOf(*component).native)
                Register(component);
        steps->RegisterPrefabs(made, source->name);
    }
    steps->RegisterDone();

    PutUnder(steps->ModelRoot(), of_model);
    if (of_studio.empty())
        return;
    // Looked up only when something needs it, so a folder without studio objects works with
    // geometry that has no "Studio".
    auto studio = static_geometry->transform->Find("Studio");
    if (!studio)
        throw std::runtime_error("SceneLoader: \"" + static_geometry->name +
                                 "\" has no \"Studio\"");
    PutUnder(studio, of_studio);
}

void SceneLoader::StartMainScene()
{
    if (auto* temporary = Scenes::Find("Temporary")) {
        // The roots are destroyed at once, before the scene is unloaded and before any tool or
        // resource starts.
        for (auto root : temporary->Roots())
            DestroyNow(root);
        Scenes::Unload(*temporary);
    }
    auto steps = Offered<IStartupSteps>();
    steps->InitializeTools();
    // Runs over a snapshot: what a Start registers gets no Start from this loop. The tools are set
    // up before it, and the warehouse is entered only when every resource has started.
    for (auto object : RegisteredObjects())
        if (auto* resource = dynamic_cast<IResourceWithStart*>(&*object))
            resource->Start();
    steps->EnterWarehouse();
}
