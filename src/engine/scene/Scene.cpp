// Scenes and their builders.

#include <set>

#include "engine/scene/Life.h"

namespace engine {

namespace {

// The scene tables of the whole process. `scenes` and `unloaded` own their scenes; `active` and
// `building` only point, and `building` may also point to a scene that stands in neither list.
struct State {
    std::map<std::string, std::function<void(Scene&)>, std::less<>> builders;
    std::set<std::string> arrived; // those of them that came as data
    std::vector<std::unique_ptr<Scene>> scenes;
    Scene lasting;                                // outside the list
    std::vector<std::unique_ptr<Scene>> unloaded; // objects that are ending may still stand there
    Scene* active = nullptr;
    std::vector<Scene*> building; // the innermost builder that runs comes last
    std::string pending;          // what Load asked for
};
State& TheState()
{
    // Made at the first call, so static initializers in other source files may register builders
    // in any order. It is never deleted and so outlives every static destructor.
    static auto* state = new State;
    return *state;
}

Scene& AddEmpty(std::string name)
{
    auto& scenes = TheState().scenes;
    scenes.push_back(std::make_unique<Scene>());
    scenes.back()->name = std::move(name);
    // The reference stays good when the list grows, because the vector moves its pointers and not
    // the scenes.
    return *scenes.back();
}
const std::function<void(Scene&)>& BuilderOf(const std::string& name)
{
    auto found = TheState().builders.find(name);
    if (found == TheState().builders.end())
        throw std::runtime_error("there is no scene \"" + name + "\"");
    return found->second;
}

} // namespace

namespace inner {

// The innermost running builder wins, then the active scene, then the oldest listed one, and with
// no scene at all a nameless one is made. Whatever the last two steps pick becomes active, so
// later roots join it.
Scene& SceneForNewRoots()
{
    auto& state = TheState();
    if (!state.building.empty())
        return *state.building.back();
    if (!state.active)
        state.active = state.scenes.empty() ? &AddEmpty("") : state.scenes.front().get();
    return *state.active;
}
void FreeUnloadedScenes()
{
    // References to unloaded scenes dangle from here on, so no ending object may still need its
    // scene.
    TheState().unloaded.clear();
}
Building::Building(Scene& scene)
{
    // The destructor drops the last entry without looking, so these objects must end in reverse
    // order, as locals do.
    TheState().building.push_back(&scene);
}
Building::~Building()
{
    TheState().building.pop_back();
}
bool AddSceneBuilder(std::string name, std::function<void(Scene&)> build)
{
    if (!TheState().builders.emplace(name, std::move(build)).second)
        throw std::logic_error("the scene \"" + name + "\" is registered twice");
    return true;
}
void ReplaceSceneBuilder(std::string name, std::function<void(Scene&)> build)
{
    auto& state = TheState();
    // Checked before anything changes: a name may be new or have come as data, but a scene of the
    // program itself can't be replaced.
    if (state.builders.contains(name) && !state.arrived.contains(name))
        throw std::runtime_error("the program has a scene \"" + name + "\" of its own");
    state.arrived.insert(name);
    state.builders.insert_or_assign(std::move(name), std::move(build));
}
void ForgetSceneBuilder(const std::string& name)
{
    if (TheState().arrived.erase(name))
        TheState().builders.erase(name);
}
void LoadPending()
{
    auto& state = TheState();
    if (state.pending.empty())
        return;
    // Emptied before any scene ends, so a Load called during the ends or the build is kept for the
    // next call.
    std::string name = std::exchange(state.pending, {});
    for (int pass = 0; pass < 2; pass++) // the second for what the ends of the first have made
        for (size_t count = state.scenes.size(); count > 0; count--)
            Scenes::Unload(*state.scenes.front());
    Scenes::SetActive(Scenes::LoadAdditive(name));
}
std::vector<SceneObject*> AllObjects(bool inactive)
{
    RequireMainThread("a search for objects");
    auto& state = TheState();
    std::vector<SceneObject*> all;
    // Scenes come in list order and lasting objects last, each tree depth first. SceneObject::Find
    // takes the first match in this order.
    auto add = [&](const Scene& scene) {
        for (auto& root : scene.Roots()) {
            auto tree = Subtree(*root, inactive);
            all.insert(all.end(), tree.begin(), tree.end());
        }
    };
    for (auto& scene : state.scenes)
        add(*scene);
    add(state.lasting);
    return all;
}
std::vector<Ref<SceneObject>> LastingRoots()
{
    return TheState().lasting.Roots();
}

} // namespace inner

std::vector<Ref<SceneObject>> Scene::Roots() const
{
    return inner::Life::Roots(*this);
}

void Scenes::Load(std::string name)
{
    inner::RequireMainThread("Scenes::Load");
    // Looked up only so that an unknown name throws at the caller. The load waits for LoadPending,
    // and a later Load before that replaces this one.
    BuilderOf(name);
    TheState().pending = std::move(name);
}
Scene& Scenes::LoadAdditive(std::string name)
{
    inner::RequireMainThread("Scenes::LoadAdditive");
    auto build = BuilderOf(name); // a copy: the builder may be replaced while it runs
    Scene& scene = AddEmpty(std::move(name));
    inner::Life::SetLive(scene, false);
    try {
        // Ends with the try block, so when the builder throws, the scene is off the `building`
        // stack before Unload runs and gets no more roots.
        inner::Building here(scene);
        build(scene);
    } catch (...) {
        Unload(scene);
        throw;
    }
    inner::Life::SetLive(scene, true);
    // Roots() returns a copy, so a refresh may add or destroy roots during the loop; one that is
    // gone by its turn is skipped.
    for (auto& root : scene.Roots())
        if (root)
            inner::Life::Refresh(*root);
    return scene;
}
Scene* Scenes::Find(std::string_view name)
{
    for (auto& scene : TheState().scenes)
        if (scene->name == name)
            return scene.get();
    return nullptr;
}
int Scenes::Count()
{
    return int(TheState().scenes.size());
}
Scene& Scenes::At(int i)
{
    // Out of range throws std::out_of_range, also for a negative index, which turns into a huge
    // one.
    return *TheState().scenes.at(size_t(i));
}
void Scenes::SetActive(Scene& scene)
{
    TheState().active = &scene;
}
void Scenes::Merge(Scene& from, Scene& into)
{
    for (auto& root : from.Roots())
        inner::Life::Place(*root, nullptr, &into);
    // Must come before Unload, which would set the active scene to none.
    if (TheState().active == &from)
        TheState().active = &into;
    Unload(from);
}
void Scenes::Unload(Scene& scene)
{
    inner::RequireMainThread("Scenes::Unload");
    auto& state = TheState();
    // Compared by address, since several scenes may share a name. Unloading a scene twice, or one
    // outside the list, does nothing.
    auto found = std::find_if(state.scenes.begin(), state.scenes.end(),
                              [&](auto& one) { return one.get() == &scene; });
    if (found == state.scenes.end())
        return;
    auto ending =
        std::move(*found); // out of the list first: what its objects still make goes elsewhere
    state.scenes.erase(found);
    if (state.active == &scene)
        state.active = nullptr;
    // Stored before EndRoots, which still uses `scene`; otherwise the scene would be freed when
    // this function returns.
    state.unloaded.push_back(std::move(ending));
    inner::Life::EndRoots(scene);
}
void Scenes::MakeLasting(Ref<SceneObject> root)
{
    if (root->transform->Parent())
        throw std::logic_error(root->name + " isn't a root, so it can't last by itself");
    inner::Life::Place(*root, nullptr, &TheState().lasting);
}

} // namespace engine
