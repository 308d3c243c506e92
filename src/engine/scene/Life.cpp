/*
 * Takes objects and components from their making to their end. A new object is linked by Place,
 * whose Refresh works out its flags and lets Sync run OnCreated and OnEnabled; StartWaiting later
 * runs OnStart and seats the component in the lists that RunFixed, RunFrame, RunLate and RunGui
 * walk. Ending has two steps: callbacks run and Kill clears the slot's id, which cuts off
 * references, but memory is freed only in DestroyMarked. That one must run outside component
 * callbacks. The lists are shared by all scenes and belong to the main thread, except for
 * `dropped`, which has a lock.
 */
#include "engine/scene/Life.h"

#include <mutex>

#include "engine/frame/Frame.h"

namespace engine {

namespace inner {

namespace {

// Index into a component's `seats`: it can sit in several lists at once and has a separate place
// in each.
enum Seat { FIXED_SEAT, FRAME_SEAT, LATE_SEAT, GUI_SEAT };

struct Marked {
    Ref<Object> what;
    double due;
};
struct Lists {
    std::vector<Ref<Component>> waiting; // for their OnStart
    CallList fixed{FIXED_SEAT}, late{LATE_SEAT}, gui{GUI_SEAT};
    // Being a map, it is walked from the lowest order up: -5 runs before 0.
    std::map<int, CallList> frame; // by the order that the class asked for
    std::vector<Ref<Object>> marked;
    std::vector<Marked> later;
    std::vector<Object*> dead; // ended, still in memory, since handlers of theirs may be running
    int created = 0;

    std::mutex lock; // for the next one alone
    // The id is kept beside the slot to tell later whether the slot still holds the same object.
    std::vector<std::pair<Slot*, uint64_t>> dropped;
};
Lists& TheLists()
{
    // Not deleted at exit, so the lists can still be reached while other statics are being
    // destroyed.
    static auto* lists = new Lists;
    return *lists;
}

// Of the changes since somebody last asked for them. A transform that bears this number is told
// already, and so is all above it.
uint64_t changes = 1;

void TakeSeats(Component& component, unsigned calls, int order)
{
    auto& lists = TheLists();
    if (calls & FIXED)
        lists.fixed.Add(component);
    if (calls & FRAME)
        lists.frame.try_emplace(order, FRAME_SEAT).first->second.Add(component);
    if (calls & LATE)
        lists.late.Add(component);
    if (calls & GUI)
        lists.gui.Add(component);
}
void LeaveSeats(Component& component, unsigned calls, int order)
{
    auto& lists = TheLists();
    if (calls & FIXED)
        lists.fixed.Remove(component);
    // Also reached for components that were stopped before their OnStart and have no seat. Remove
    // passes over those.
    if (calls & FRAME)
        lists.frame.try_emplace(order, FRAME_SEAT).first->second.Remove(component);
    if (calls & LATE)
        lists.late.Remove(component);
    if (calls & GUI)
        lists.gui.Remove(component);
}

} // namespace

uint64_t Life::Structure(const Transform& top)
{
    // Opens a new number once the current one has been seen, so that the next change can be told
    // apart. With changes at 5 and top at 5, it becomes 6 and 5 is returned; a later change stamps
    // 6. If top is at 3, the next change will write 5 anyway, so nothing needs counting up.
    if (top.structure == changes)
        ++changes;
    return top.structure;
}
void Life::StructureChanged(Transform* at)
{
    // Stops at the first transform that bears the current number, since those above bear it as
    // well. Many changes in one place thus cost one walk up.
    for (; at && at->structure != changes; at = at->parent)
        at->structure = changes;
}

void CallList::Add(Component& component)
{
    members.push_back(&component);
    // The position plus one, as 0 means no seat.
    Life::Of(component).seats[seat] = uint32_t(members.size());
}
void CallList::Remove(Component& component)
{
    uint32_t& place = Life::Of(component).seats[seat];
    if (!place)
        return;
    // Blanked instead of erased, since Run may be in the middle of this list and the other seats
    // must keep their numbers.
    members[place - 1] = nullptr;
    place = 0;
    left = true;
}
void CallList::Run(const std::function<void(Component&)>& call)
{
    running++;
    // The count is fixed beforehand, so those who join during the run wait for the next one. The
    // pointer is read afresh at each turn, because a call may have blanked it or made the vector
    // move.
    size_t count = members.size();
    for (size_t i = 0; i < count; i++)
        if (Component* component = members[i])
            Guarded([&] { call(*component); });
    // Calls may run the list again from inside, so only the outermost run closes the gaps.
    if (--running == 0 && left)
        Compact();
}
void CallList::Compact()
{
    std::erase(members, nullptr);
    // Seats follow their members: in [A, gap, C], C moves from seat 3 to seat 2.
    for (size_t i = 0; i < members.size(); i++)
        Life::Of(*members[i]).seats[seat] = uint32_t(i + 1);
    left = false;
}

SceneObject* Life::Make(std::string name, const Class& transform)
{
    // The object has neither parent nor scene yet, so no callback runs until it is placed. Its
    // transform is made first, and the components after it rely on finding it.
    auto* object = new SceneObject;
    object->name = std::move(name);
    MakeComponent(*object, transform);
    TheLists().created++;
    return object;
}
Component* Life::MakeComponent(SceneObject& object, const Class& type)
{
    Object* made = type.make();
    auto* component = dynamic_cast<Component*>(made);
    auto* transform = dynamic_cast<Transform*>(made);
    component->state.type = &type;
    component->state.ending = object.ending != 0; // too late: it never comes to life
    component->object = &object;
    component->transform = object.transform;
    if (transform)
        TakePlaceOf(object, *transform);
    else
        object.components.push_back(component);
    StructureChanged(component->transform.operator->());
    return component;
}
void Life::TakePlaceOf(SceneObject& object, Transform& transform)
{
    // An object that gets a second transform swaps the old one for it: the new one takes over
    // place, parent and children, and the old one is killed. For a new object there is nothing to
    // take over.
    Transform* old = object.transform ? object.transform.operator->() : nullptr;
    if (old) {
        transform.place = old->place;
        transform.structure = old->structure;
        transform.parent = old->parent;
        transform.children = std::move(old->children);
        for (Transform* child : transform.children)
            child->parent = &transform;
        // Replaced where it stands, which keeps the order among siblings. An object not yet linked
        // has no sibling list to look in.
        if (old->parent || object.scene)
            std::replace(Siblings(*old).begin(), Siblings(*old).end(), old, &transform);
        // The transform stays the first component; EndComponent and the copying of objects
        // recognise it by that.
        object.components.front() = &transform;
        // Stopped before it is killed, since the call lists hold plain pointers and must let go of
        // it.
        if (old->state.running)
            Stop(*old);
        Kill(*old);
        transform.Touch();
    } else {
        object.components.push_back(&transform);
    }
    object.transform = &transform;
    for (Component* component : object.components)
        component->transform = &transform;
}
Ref<SceneObject> Life::Create(std::string name, const Class& transform, Transform* parent)
{
    SceneObject* object = Make(std::move(name), transform);
    // Taken before Place, whose callbacks may already destroy the object. The caller then gets a
    // reference that is empty, not a pointer to something gone.
    Ref<SceneObject> made = object;
    Place(*object, parent, parent ? nullptr : &SceneForNewRoots());
    return made;
}

std::vector<Transform*>& Life::Siblings(const Transform& transform)
{
    // Needs a linked object: without a parent the list is read from the scene, which must not be
    // null.
    return transform.parent ? transform.parent->children : transform.object->scene->roots;
}
Scene* Life::SceneOf(const SceneObject& object)
{
    // Only roots carry a scene, as Place gives an object either a parent or a scene, hence the
    // walk to the top.
    const SceneObject* root = &object;
    while (const SceneObject* above = root->ParentOrNull())
        root = above;
    return root->scene;
}
void Life::EndRoots(Scene& scene)
{
    // From here on Unlink leaves this scene's roots in the list, so the indices below hold, and
    // SceneForRoot sends new roots elsewhere.
    scene.leaving = true;
    // Callbacks may turn children into roots. Who is ending already has called this from there.
    for (size_t i = 0; i < scene.roots.size(); i++) {
        Ref<SceneObject> root = scene.roots[i]->object;
        // Entries of roots that have ended or moved to another scene are still in the list, and
        // are passed over here.
        if (root && root->scene == &scene)
            EndObject(*root);
    }
}
Scene* Life::SceneForRoot(const SceneObject& object)
{
    Scene* scene = SceneOf(object);
    return scene && !scene->leaving ? scene : &SceneForNewRoots();
}
std::vector<Ref<SceneObject>> Life::Roots(const Scene& scene)
{
    std::vector<Ref<SceneObject>> roots;
    for (Transform* root : scene.roots)
        roots.push_back(root->object);
    return roots;
}

void Life::Link(SceneObject& object, Transform* parent, Scene* scene)
{
    Transform& transform = *object.transform;
    transform.parent = parent;
    // Has to be set before Siblings is asked, which finds a root's list through it.
    object.scene = scene;
    Siblings(transform).push_back(&transform);
    transform.Touch();
    transform.moved = true;
    StructureChanged(parent); // first, since the object itself may be told already
    StructureChanged(&transform);
}
void Life::Unlink(SceneObject& object)
{
    Transform& transform = *object.transform;
    // Made but never placed, or unlinked already: it stands in no list.
    if (!transform.parent && !object.scene)
        return;
    StructureChanged(transform.parent);
    if (transform.parent || !object.scene->leaving) {
        // Those that end one after the other stand at either end.
        auto& siblings = Siblings(transform);
        auto first = siblings.begin(), last = siblings.end();
        // Searches from both ends at once. In [A, B, C, D], D is found by `last` on the first step
        // and A by `first` before any step. The transform is known to be in the list, so the loop
        // ends.
        while (*first != &transform && *--last != &transform)
            ++first;
        siblings.erase(*first == &transform ? first : last);
    }
    transform.parent = nullptr;
    object.scene = nullptr;
}
void Life::Place(SceneObject& object, Transform* parent, Scene* scene)
{
    Unlink(object);
    Link(object, parent, scene);
    Refresh(object);
}

void Life::CopyFlags(const SceneObject& from, SceneObject& to)
{
    SceneObject* parent = to.ParentOrNull();
    to.active_self = from.active_self;
    // Relies on the parent's flag being settled already. No callback runs here; Place brings the
    // copy to life afterwards.
    to.active = to.active_self && (!parent || parent->active);
}
void Life::Discard(SceneObject& top)
{
    // Ends a tree without a single callback, unlike EndObject, so it suits only objects that
    // haven't come to life.
    for (SceneObject* object : Subtree(top, true)) {
        for (Component* component : object->components)
            Kill(*component);
        Kill(*object);
    }
}

void Life::Refresh(SceneObject& top)
{
    // First the flags of all, so that callbacks see them as they will be; then the callbacks,
    // parents first. Below an object whose flags stay nothing changes.
    std::vector<Ref<Component>> changed;
    std::vector<Transform*> open{top.transform.operator->()};
    while (!open.empty()) {
        Transform* transform = open.back();
        open.pop_back();
        SceneObject& object = *transform->object;
        SceneObject* parent = object.ParentOrNull();
        bool active = object.active_self && (!parent || parent->active);
        // Passed down from the scene through the root; a root without a scene isn't live.
        bool live = parent ? parent->live : object.scene && object.scene->live;
        if (active == object.active && live == object.live)
            continue;
        object.active = active;
        object.live = live;
        StructureChanged(transform);
        changed.insert(changed.end(), object.components.begin(), object.components.end());
        // Pushed in reverse, as the last one in is taken first: children B, C go in as C, B and
        // come out as B, C.
        open.insert(open.end(), transform->children.rbegin(), transform->children.rend());
    }
    // Held as references, because one component's callback may destroy others further on.
    for (auto& component : changed)
        if (component)
            Sync(*component);
}

void Life::Sync(Component& component)
{
    ComponentState& state = component.state;
    const SceneObject& object = *component.object;
    // Asked anew after callbacks, since OnCreated may deactivate or destroy its own object.
    auto there = [&] { return object.active && object.live && !state.ending; };
    if (there() && !state.created) {
        // The flag is set before the call, so that a Sync from inside OnCreated doesn't run it a
        // second time.
        state.created = true;
        Guarded([&] { component.OnCreated(); });
    }
    bool run = there() && state.enabled;
    if (run && !state.running) {
        state.running = true;
        StructureChanged(component.transform.operator->());
        // One that has had its OnStart goes straight back to its seats. Others queue for
        // StartWaiting, and `waiting` keeps one that is switched off and on meanwhile from
        // queueing twice.
        if (state.started) {
            TakeSeats(component, state.type->calls, state.type->order);
        } else if (!state.waiting && state.type->calls & (START | FIXED | FRAME | LATE | GUI)) {
            state.waiting = true;
            TheLists().waiting.push_back(&component);
        }
        Guarded([&] { component.OnEnabled(); });
    } else if (!run && state.running) {
        Stop(component);
    }
    // Disabling the component alone leaves its tasks running; they stop when its object turns
    // inactive or leaves the live scene, or when it ends.
    if (state.hosts_tasks && !there())
        StopTasksOf(component);
}
// Null until somebody sets it. It is called while the component still has its seats and before its
// OnDisabled.
void (*about_to_stop)(Component& component) = nullptr;
void Life::Stop(Component& component)
{
    // Cleared first, so that disabling or destroying the component from its own OnDisabled doesn't
    // stop it twice.
    component.state.running = false;
    if (about_to_stop)
        about_to_stop(component);
    StructureChanged(component.transform.operator->());
    LeaveSeats(component, component.state.type->calls, component.state.type->order);
    Guarded([&] { component.OnDisabled(); });
}

void Life::EndObject(SceneObject& top)
{
    if (top.ending)
        return;
    // Tells nested endings apart. If run 1 is ending P, and a callback hangs N under P and
    // destroys it as run 2, then P bears 1, not 2, and N is unlinked from it. Otherwise P would
    // keep a child that is dead.
    static uint64_t runs = 0;
    const uint64_t run = ++runs;
    // Callbacks may hang new objects into the tree that ends, so it is walked until nothing is new.
    std::vector<SceneObject*> ended;
    for (;;) {
        std::vector<SceneObject*> fresh;
        std::vector<Component*> components;
        for (SceneObject* object : Subtree(top, true)) {
            if (object->ending)
                continue;
            object->ending = run;
            fresh.push_back(object);
            components.insert(components.end(), object->components.begin(),
                              object->components.end());
        }
        if (fresh.empty())
            break;
        ended.insert(ended.end(), fresh.begin(), fresh.end());
        // A component whose own ending led here is left out; EndComponent, further up the stack,
        // finishes its callbacks.
        std::erase_if(components, [](Component* component) { return component->state.ending; });
        // All are marked before the first callback runs, so that none of them can be enabled again
        // by another's OnDisabled.
        for (Component* component : components)
            component->state.ending = true;
        for (Component* component : components) {
            if (component->state.running)
                Stop(*component);
            if (component->state.hosts_tasks)
                StopTasksOf(*component);
        }
        // Comes after the whole batch has stopped. Those that were never created, such as on
        // objects that were never active, get no OnDestroyed.
        for (Component* component : components)
            if (component->state.created)
                Guarded([&] { component->OnDestroyed(); });
    }
    // Its own parent stays, and so does one that an outer DestroyNow is still ending.
    for (SceneObject* object : ended)
        if (SceneObject* parent = object->ParentOrNull(); !parent || parent->ending != run)
            Unlink(*object);
    // Only after the last callback, so that references within the tree still work in OnDisabled
    // and OnDestroyed.
    for (SceneObject* object : ended) {
        for (Component* component : object->components)
            Kill(*component);
        Kill(*object);
    }
}
void Life::EndComponent(Component& component)
{
    if (component.state.ending)
        return;
    SceneObject& object = *component.object;
    if (&component == object.components.front())
        throw std::logic_error("a transform ends with its object: destroy that");
    component.state.ending = true;
    if (component.state.running)
        Stop(component);
    if (component.state.hosts_tasks)
        StopTasksOf(component);
    if (component.state.created)
        Guarded([&] { component.OnDestroyed(); });
    if (object.transform) // a callback may have ended the object
        StructureChanged(object.transform.operator->());
    // Stays in the list until its callbacks are done. If one of them ended the object, the
    // component is dead already and Kill does nothing more.
    std::erase(object.components, &component);
    Kill(component);
}
void Life::EndAsset(Object& asset)
{
    Kill(asset);
}
void Life::Kill(Object& object)
{
    // An id of 0 means ended. Without this test an object could get into `dead` twice and be
    // deleted twice.
    if (!object.slot->id)
        return;
    object.slot->id = 0;
    TheLists().dead.push_back(&object);
}

void Life::DestroyMarked()
{
    auto& lists = TheLists();
    {
        // Under the lock, entries are only moved over. The destroying happens after it is
        // released, since a callback that leads to Drop would otherwise wait for itself.
        std::lock_guard guard(lists.lock);
        for (auto [slot, id] : lists.dropped)
            if (slot->id == id)
                lists.marked.push_back(slot->object);
        lists.dropped.clear();
    }
    double now = Clock::FrameTime();
    for (auto& one : lists.later)
        if (one.due <= now)
            lists.marked.push_back(one.what);
    // Uses the same `now` as the loop above, so none is marked twice or lost. Destroy(x, 2) at
    // time 10 is due at 12: it stays at 11.9 and goes at 12. Entries whose object has ended
    // otherwise are cleared out, too.
    std::erase_if(lists.later, [now](auto& one) { return one.due <= now || !one.what; });
    // The reference is copied into the lambda, as marking more may move the vector during the
    // call.
    for (size_t i = 0; i < lists.marked.size(); i++) // the callbacks may mark more
        Guarded([what = lists.marked[i]] { DestroyNow(what); });
    lists.marked.clear();
    for (size_t i = 0; i < lists.dead.size(); i++) // destructors may end more
        delete lists.dead[i];
    lists.dead.clear();
    FreeUnloadedScenes();
}
void Life::DestroyAll()
{
    // Trees first, with their callbacks, while the things that they use still live.
    for (bool trees : {true, false}) {
        std::vector<Ref<Object>> all;
        // Gathered first and ended afterwards, since ending one changes the set being walked. In
        // the first pass only roots count, as their children end with them; in the second,
        // whatever is neither object nor component.
        ForEachLive([&](Object& object) {
            auto* tree = dynamic_cast<SceneObject*>(&object);
            if (trees ? tree && !tree->ParentOrNull() : !tree && !dynamic_cast<Component*>(&object))
                all.push_back(&object);
        });
        for (auto& object : all)
            Guarded([&] { DestroyNow(object); });
        DestroyMarked();
    }
}

void Life::StartWaiting()
{
    auto& waiting = TheLists().waiting;
    for (size_t i = 0; i < waiting.size(); i++) { // what an OnStart activates starts too
        Ref<Component> next = waiting[i];
        if (!next)
            continue;
        ComponentState& state = next->state;
        // Cleared even if it doesn't start now, so that one disabled in the meantime can queue
        // again when it is next enabled.
        state.waiting = false;
        if (!state.running || state.started)
            continue;
        // Marked and seated before OnStart, so that an OnStart that disables its component gives
        // the seats up again through Stop.
        state.started = true;
        TakeSeats(*next, state.type->calls, state.type->order);
        if (state.type->calls & START)
            Guarded([&] { next->OnStart(); });
    }
    waiting.clear();
}
void Life::RunFixed()
{
    TheLists().fixed.Run([](Component& component) { component.OnFixedStep(); });
}
void Life::RunFrame()
{
    for (auto& [order, list] : TheLists().frame)
        list.Run([](Component& component) { component.OnFrame(); });
}
void Life::RunLate()
{
    TheLists().late.Run([](Component& component) { component.OnLateFrame(); });
}
void Life::RunGui(const std::function<void(Component&)>& call)
{
    TheLists().gui.Run(call);
}
int Life::Created()
{
    return TheLists().created;
}

Component* AddComponent(SceneObject& object, const Class& type)
{
    RequireMainThread("adding a component");
    Component* component = Life::MakeComponent(object, type);
    // If the object is active and live, OnCreated and OnEnabled have run by the time the caller
    // gets the component; OnStart waits for StartWaiting.
    Life::Sync(*component);
    return component;
}
void Drop(Slot* slot, uint64_t id)
{
    // Only notes the slot and its id, without touching the object, so it can be called off the
    // main thread. DestroyMarked does the rest.
    std::lock_guard guard(TheLists().lock);
    TheLists().dropped.push_back({slot, id});
}

} // namespace inner

using inner::Life;

void Destroy(Ref<Object> what, float after_seconds)
{
    inner::RequireMainThread("Destroy");
    if (!what)
        return;
    // Refused here, where the caller can see it, and not when the marks are worked off.
    if (what.As<Transform>())
        throw std::logic_error("a transform ends with its object: destroy that");
    // A delay of zero or less means the next DestroyMarked.
    if (after_seconds > 0)
        inner::TheLists().later.push_back({what, Clock::FrameTime() + after_seconds});
    else
        inner::TheLists().marked.push_back(what);
}
void DestroyNow(Ref<Object> what)
{
    inner::RequireMainThread("DestroyNow");
    if (!what)
        return;
    if (auto object = what.As<SceneObject>())
        Life::EndObject(*object);
    else if (auto component = what.As<Component>())
        Life::EndComponent(*component);
    else
        Life::EndAsset(*what);
}

void Component::SetEnabled(bool on)
{
    inner::RequireMainThread("SetEnabled");
    state.enabled = on;
    // In a constructor the wish is only noted; the first Sync after MakeComponent reads it.
    if (object) // none in a constructor
        Life::Sync(*this);
}
bool Component::Running() const
{
    return state.running;
}

} // namespace engine
