// The register of classes, templates and assets.

#include "engine/scene/Template.h"

#include <unordered_map>

#include "engine/scene/Life.h"

namespace engine {

namespace {

// `root` stays empty until a build has succeeded; `building` is set only while one runs and
// reveals templates that need themselves.
struct Template {
    std::function<void(SceneObject&)> build;
    Ref<SceneObject> root;
    bool building = false;
};
struct Asset {
    std::type_index type;
    std::function<Object*()> make;
    std::function<void(Object&)> fill;
    Ref<Object> made;
};
// `classes`, `templates` and `assets` are maps because references to their entries are kept while
// others are added, for instance when one template's builder asks for another.
struct State {
    std::map<std::type_index, inner::Class> classes;
    std::map<std::string, Template, std::less<>> templates;
    std::map<std::string, Asset, std::less<>> assets;
    std::map<std::string, std::vector<std::string>, std::less<>> folder_lists;
    std::map<std::string, ResourceFolder, std::less<>> folders;
    std::map<std::type_index, std::function<Ref<Object>(std::string_view)>> loaders;
    std::map<std::type_index, std::map<std::string, Ref<Object>, std::less<>>> loaded;
    std::vector<std::function<void()>> after;
    std::vector<std::string> building; // the names of the templates that are being built
    Scene home;                        // of all templates; it never lives
    State() { inner::Life::SetLive(home, false); }
};
State& TheState()
{
    static auto* state = new State;
    return *state;
}

// Gives the tables that use it one rule: a second entry under the same name throws and leaves the
// first as it was. The name is copied into the table because the message still needs it.
template <class Table, class Value>
bool AddOnce(Table& table, std::string name, Value value, const char* kind)
{
    if (!table.emplace(name, std::move(value)).second)
        throw std::logic_error(std::string(kind) + " \"" + name + "\" is registered twice");
    return true;
}

// Builds the prototype in a scene of its own, checks that it is a single tree and then moves it to
// `home`. A builder may request other templates, which nests these calls.
Ref<SceneObject> BuildTemplate(const std::string& path, Template& entry)
{
    auto& state = TheState();
    // If A needs B and B needs A, the list holds A and B when A is asked for again, and the
    // message ends in "A > B > A".
    if (entry.building) {
        std::string chain;
        for (auto& name : state.building)
            chain += name + " > ";
        throw std::logic_error("a template needs itself: " + chain + path);
    }
    // Undoes the marks on every way out, so a template whose builder threw can be tried again at
    // the next request.
    struct Mark {
        State& state;
        Template& entry;
        ~Mark()
        {
            entry.building = false;
            state.building.pop_back();
        }
    } mark{state, entry};
    entry.building = true;
    state.building.push_back(path);

    Scene here; // so that objects left without a parent are noticed
    inner::Life::SetLive(here, false);
    // From here on, objects created without a parent land in `here`. Declared after it, so it
    // leaves the stack before the scene goes.
    inner::Building building(here);
    // "Pointers/Cursor" has its slash at 8, so the name starts at 9. Without a slash, npos + 1
    // wraps to 0 and the whole path is the name.
    auto root = SceneObject::Create(path.substr(path.rfind('/') + 1)); // from 0 when there is none
    try {
        entry.build(*root);
        for (auto& other : here.Roots())
            if (other != root)
                throw std::logic_error("\"" + other->name + "\" in the template \"" + path +
                                       "\" has no parent");
    } catch (...) {
        // Destroys the template's own root and any strays while `here` still exists, because they
        // stand in that local scene.
        for (auto& made : here.Roots())
            DestroyNow(made);
        throw;
    }
    // Must happen before `here` goes out of scope, or the root would belong to a scene that is
    // gone.
    inner::Life::Place(*root, nullptr, &state.home);
    return entry.root = root;
}
Ref<Object> Outside(const Ref<Object>& found)
{
    // The rings are closed before anybody outside sees the first template.
    auto& state = TheState();
    // Only the outermost request gets in, as BuildTemplate has taken its own name off the list by
    // now. The list of runs is emptied first, so a run that asks for a template doesn't start them
    // all over.
    if (state.building.empty())
        for (auto& run : std::exchange(state.after, {}))
            Guarded(run);
    return found;
}
Ref<Object> MadeAsset(Asset& asset)
{
    if (!asset.made) {
        // Stored before it is filled, so a `fill` that leads back to the same asset gets this
        // object, perhaps half filled, instead of recursing forever.
        asset.made = asset.make();
        asset.fill(*asset.made);
    }
    return asset.made;
}

} // namespace

namespace inner {

const Class& ClassFor(const std::type_info& type, unsigned calls, Object* (*make)())
{
    // The entry starts with an empty name, which TypeOf takes as not registered. Only the first
    // call for a type sets `calls` and `make`; later arguments are ignored.
    auto [entry, added] = TheState().classes.try_emplace(type, Class{{"", type, nullptr, false}});
    if (added) {
        entry->second.calls = calls;
        entry->second.make = make;
    }
    return entry->second;
}
Class& MutableClass(const Class& found)
{
    // Casting const away is allowed because the entries that ClassFor hands out live in a map that
    // isn't const.
    return const_cast<Class&>(found);
}
std::string PlainName(std::string_view name)
{
    // "engine::Transform" gives "Transform"; a name without colons stays whole.
    size_t colons = name.rfind("::");
    return std::string(colons == name.npos ? name : name.substr(colons + 2));
}

bool AddTemplate(std::string path, std::function<void(SceneObject&)> build)
{
    return AddOnce(TheState().templates, std::move(path), Template{std::move(build), {}},
                   "the template");
}
bool AddFolder(std::string name, std::vector<std::string> contents)
{
    return AddOnce(TheState().folder_lists, std::move(name), std::move(contents), "the folder");
}
bool AddAfterTemplates(std::function<void()> run)
{
    // These run once, in order of registration, when Outside first gives a template out. One added
    // later waits for the next such request.
    TheState().after.push_back(std::move(run));
    return true;
}
bool AddAssetBuilder(std::string path, const std::type_info& type, std::function<Object*()> make,
                     std::function<void(Object&)> fill)
{
    return AddOnce(TheState().assets, std::move(path),
                   Asset{type, std::move(make), std::move(fill), {}}, "the asset");
}

// Tries the loader for the wanted type, then templates, then assets, so a template hides an asset
// of the same path. An unknown path gives an empty reference and doesn't throw.
Ref<Object> FindResource(std::string_view path, const std::type_info& wanted)
{
    RequireMainThread("Resource");
    auto& state = TheState();
    // A type with a loader never gets to the templates and assets, even when the loader finds
    // nothing.
    if (auto loader = state.loaders.find(wanted); loader != state.loaders.end()) {
        auto& loaded = state.loaded[wanted];
        auto known = loaded.find(path);
        // An entry that is empty, or whose object is gone, doesn't count as known and is loaded
        // again.
        if (known != loaded.end() && known->second)
            return known->second;
        return loaded[std::string(path)] = loader->second(path);
    }
    if (auto found = state.templates.find(path); found != state.templates.end())
        return Outside(found->second.root ? found->second.root
                                          : BuildTemplate(found->first, found->second));
    if (auto found = state.assets.find(path); found != state.assets.end())
        return MadeAsset(found->second);
    return {};
}
std::vector<std::string> TemplateNames()
{
    std::vector<std::string> names;
    for (auto& [name, entry] : TheState().templates)
        names.push_back(name);
    return names;
}

} // namespace inner

bool AddResourceLoader(const std::type_info& type,
                       std::function<Ref<Object>(std::string_view)> load)
{
    // Unlike templates and assets, a second loader for a type replaces the first without an error.
    // Objects already in `loaded` stay there.
    TheState().loaders[type] = std::move(load);
    return true;
}

const ResourceFolder& GetFolder(std::string_view name)
{
    // An unknown folder gives this shared empty one. It isn't stored under the name, so a folder
    // registered later is still found.
    static const ResourceFolder NONE;
    auto& state = TheState();
    if (auto known = state.folders.find(name); known != state.folders.end())
        return known->second;
    auto list = state.folder_lists.find(name);
    if (list == state.folder_lists.end())
        return NONE;
    // Filled on the side and stored only when complete, so a path that throws leaves no partial
    // folder behind and the next call starts afresh.
    ResourceFolder folder;
    for (auto& path : list->second) {
        auto found = inner::FindResource(path, typeid(Object));
        if (auto asset = found.As<DataAsset>())
            folder.assets.push_back(asset);
        else if (auto object = found.As<SceneObject>())
            folder.templates.push_back(object);
        else
            throw std::logic_error("the folder \"" + list->first + "\" lists \"" + path +
                                   "\", which nobody has registered");
    }
    return state.folders[list->first] = std::move(folder);
}
const Type& TypeOf(const Object& object)
{
    static const Type SCENE_OBJECT{"SceneObject", typeid(SceneObject), nullptr, true};
    auto& classes = TheState().classes;
    // typeid looks at the object's real class, not the declared one, and an entry counts only once
    // it has a name.
    if (auto found = classes.find(typeid(object));
        found != classes.end() && !found->second.type.name.empty())
        return found->second.type;
    if (dynamic_cast<const SceneObject*>(&object))
        return SCENE_OBJECT;
    throw std::logic_error("an object's class isn't registered: " +
                           std::string(typeid(object).name()));
}
void ForEachReference(Object& owner, const std::function<void(Ref<Object>)>& see)
{
    auto& classes = TheState().classes;
    auto found = classes.find(typeid(owner));
    // A class that only ClassFor has seen can be listed without a `walk`, so being found isn't
    // enough.
    if (found == classes.end() || !found->second.walk)
        throw std::logic_error("an object's class isn't registered: " +
                               std::string(typeid(owner).name()));
    found->second.walk(owner, see);
}

} // namespace engine
