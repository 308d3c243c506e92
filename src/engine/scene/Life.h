#pragma once
// Inside the engine: how objects come to life, take their place in the tree, run and end.

#include "engine/scene/Registry.h"

namespace engine::inner {

struct Life {
    // An object with a transform of a class of its own, as RectTransform::Create makes them.
    static Ref<SceneObject> Create(std::string name, const Class& transform, Transform* parent);
    // Without callbacks, outside the tree; Place puts it there.
    static SceneObject* Make(std::string name, const Class& transform);
    static Component* MakeComponent(SceneObject& object, const Class& type);
    // As the last child, or among the roots of that scene. Runs what becomes active, stops what
    // ends.
    static void Place(SceneObject& object, Transform* parent, Scene* scene);
    // Brings the flags of the whole subtree up to date, then runs the callbacks that follow.
    static void Refresh(SceneObject& top);
    static void Sync(Component& component); // runs the callbacks that its flags ask for

    static std::vector<Ref<SceneObject>> Roots(const Scene& scene);
    static void EndRoots(Scene& scene); // for good
    static std::vector<Transform*>& Siblings(const Transform& transform);
    static Scene* SceneOf(const SceneObject& object);      // of its root
    static Scene* SceneForRoot(const SceneObject& object); // where it goes without a parent
    // Rises whenever objects or components come, go, move or are switched on or off in the tree
    // below this transform: how lists that are kept beside the tree know that they are old.
    static uint64_t Structure(const Transform& top);
    static void StructureChanged(Transform* at);
    static bool IsLive(const SceneObject& object) { return object.live; }
    static void SetLive(Scene& scene, bool live) { scene.live = live; }

    static void EndObject(SceneObject& top); // DestroyNow
    static void EndComponent(Component& component);
    static void EndAsset(Object& asset);
    static void
    DestroyMarked();          // steps 6 and 8: what is marked ends, and the memory of the dead goes
    static void DestroyAll(); // the end of the program

    static void StartWaiting(); // step 1
    static void RunFixed();
    static void RunFrame();
    static void RunLate();
    static void RunGui(const std::function<void(Component&)>& call);

    static int Created(); // scene objects so far

    // Access for the few functions that build trees without callbacks.
    static ComponentState& Of(Component& component) { return component.state; }
    static const std::vector<Component*>& Components(const SceneObject& object)
    {
        return object.components;
    }
    static const std::vector<Transform*>& Children(const SceneObject& object)
    {
        return object.transform->children;
    }
    static void CopyPlace(const Transform& from, Transform& to) { to.place = from.place; }
    static void CopyFlags(const SceneObject& from, SceneObject& to); // its parent's must be right
    static void Append(SceneObject& child, Transform* parent) { Link(child, parent, nullptr); }
    static void Discard(SceneObject& top); // a tree that never came to life

private:
    static void Link(SceneObject& object, Transform* parent, Scene* scene);
    static void Unlink(SceneObject& object);
    static void Stop(Component& component); // OnDisabled, seats, tasks
    static void Kill(Object& object);
    // A transform added to an object replaces the one it has, with all that hangs below.
    static void TakePlaceOf(SceneObject& object, Transform& transform);
};

Scene& SceneForNewRoots();
void FreeUnloadedScenes(); // when none of their objects is left in memory
std::vector<Ref<SceneObject>> LastingRoots();

// While it lives, objects without a parent go to this scene: of a builder that runs.
class Building {
public:
    explicit Building(Scene& scene);
    ~Building();
    Building(const Building&) = delete;
};
std::vector<std::string> TemplateNames();
// For a scene that arrived as data. Throws when the program has one of that name itself.
void ReplaceSceneBuilder(std::string name, std::function<void(Scene&)> build);
void ForgetSceneBuilder(const std::string& name); // if it arrived as data
void LoadPending();                               // step 1: the scene that Scenes::Load asked for

// Components that override a callback, in the order in which they began to run. They may come and
// go while the list runs; who comes then is called the next time.
class CallList {
public:
    explicit CallList(int seat) : seat(seat) {}
    void Add(Component& component);
    void Remove(Component& component);
    void Run(const std::function<void(Component&)>& call);

private:
    void Compact();
    std::vector<Component*> members; // none: has left
    int seat, running = 0;
    bool left = false;
};

// Sound sets it: called before the callbacks of a component that is disabled or ends, so that no
// other thread is inside it then.
extern void (*about_to_stop)(Component& component);

// frame implements it: ends the tasks that this component hosts.
void StopTasksOf(Component& host);

} // namespace engine::inner
