/*
 * Turns the Boost descriptions of classes into functions that copy an object's fields or visit its
 * references without knowing its type. RegisterClass stores them as copy and walk in the Class
 * entry of T. Both go through the described bases, then the members, and descend into lists,
 * tables and described structs until they reach plain values, references or events. While copying,
 * a Target decides what each reference becomes, so that a copied tree can point into itself. The
 * Add functions return a bool, so that a static initialiser can call them.
 */
#pragma once
// How classes, templates, scenes and assets make themselves known, and how fields are copied and
// walked by their description. Template.h says how to use it.

#include <array>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <typeindex>
#include <vector>

#include <boost/describe.hpp>
#include <boost/mp11/algorithm.hpp>

#include "engine/frame/Event.h"
#include "engine/scene/SceneObject.h"

namespace engine {

struct Type {
    std::string name;
    std::type_index id;
    // Null when the description names no base that is an Object.
    const Type* base;
    bool native; // the engine's own component
};

// Both have empty member lists, so a copy keeps its own object and transform. Component names no
// base either, which ends the chain of base classes.
BOOST_DESCRIBE_STRUCT(Component, (), ())
BOOST_DESCRIBE_STRUCT(Transform, (Component), ())

namespace inner {

using Target = std::function<Ref<Object>(Ref<Object>)>; // from the source's tree into the copy's
using See = std::function<void(Ref<Object>)>;

struct Class {
    Type type;          // without a name until it is registered
    unsigned calls = 0; // the callbacks that it overrides
    int order = 0;      // in step 3
    // This and the callbacks come from ClassFor; copy and walk stay null until RegisterClass has
    // run.
    Object* (*make)() = nullptr;
    void (*copy)(const Object& from, Object& to, const Target& target) = nullptr;
    void (*walk)(Object& owner, const See& see) = nullptr;
};

// Sorts field types by how they are copied and walked. A type without a specialisation has no flag
// set; it is then either a described struct or a plain value. A container that isn't listed here
// counts as plain, and references in it are copied as they stand.
template <class V>
struct Kind {
    static constexpr bool ref = false, event = false, list = false, table = false;
};
template <class T>
struct Kind<Ref<T>> : Kind<void> {
    static constexpr bool ref = true;
    using Of = T;
};
template <class... A>
struct Kind<Event<A...>> : Kind<void> {
    static constexpr bool event = true;
};
template <class E>
struct Kind<std::vector<E>> : Kind<void> {
    static constexpr bool list = true;
    using Of = E;
};
// Treated as a list, but its size is fixed, which CopyField has to allow for.
template <class E, size_t N>
struct Kind<std::array<E, N>> : Kind<std::vector<E>> {};
template <class E>
struct Kind<std::optional<E>> : Kind<void> {
    static constexpr bool table = true; // copied whole, then its value is visited
    using Of = E;
};
// Only the value type becomes Of, so keys are never searched for references.
template <class K, class V>
struct Kind<std::map<K, V>> : Kind<std::optional<V>> {};

// Whether a reference or an event can stand somewhere in a V.
template <class V>
constexpr bool Refers()
{
    // A map from int to a vector of Ref is a table, its Of a list, and the Of of that a reference:
    // true. A vector of float ends at false. A described struct counts as true without a look at
    // its members, which only means that it is copied member by member.
    if constexpr (Kind<V>::ref || Kind<V>::event)
        return true;
    else if constexpr (Kind<V>::list || Kind<V>::table)
        return Refers<typename Kind<V>::Of>();
    else if constexpr (boost::describe::has_describe_members<V>::value)
        return true;
    else
        return false;
}

// Declared ahead because CopyField and CopyFields call each other for nested structs.
template <class T>
void CopyFields(const T& from, T& to, const Target& target);
template <class T>
void WalkFields(T& owner, const See& see);

template <class V>
void CopyField(const V& from, V& to, const Target& target)
{
    if constexpr (!Refers<V>()) {
        static_assert(std::is_copy_assignable_v<V>, "a template field must be copyable");
        to = from;
    } else if constexpr (Kind<V>::ref) {
        // A destroyed reference turns into none here. If target hands none back, the two are equal
        // and the field is copied from the source itself, so it keeps its old id. A replacement
        // that isn't of the field's type becomes none.
        auto old = from.template As<Object>();
        auto now = target(old);
        to = now == old ? from : now.template As<typename Kind<V>::Of>();
    } else if constexpr (Kind<V>::event) {
        to.CopyBound(from, target);
    } else if constexpr (Kind<V>::list) {
        // Vectors take the length of the source, so surplus elements go; arrays have no resize.
        if constexpr (requires { to.resize(from.size()); })
            to.resize(from.size());
        for (size_t i = 0; i < from.size(); i++)
            CopyField(from[i], to[i], target);
    } else if constexpr (Kind<V>::table) {
        // The whole copy comes first, so that an empty optional empties the target and a map gets
        // exactly the source's keys. The values are then written again with their references
        // translated.
        to = from;
        if constexpr (requires { to.has_value(); }) {
            if (from)
                CopyField(*from, *to, target);
        } else {
            for (auto& [key, value] : from)
                CopyField(value, to[key], target);
        }
    } else {
        CopyFields(from, to, target);
    }
}
template <class V>
void WalkField(V& field, const See& see)
{
    if constexpr (!Refers<V>()) {
    } else if constexpr (Kind<V>::ref) {
        // see gets living references only: none and destroyed ones are both false.
        if (field)
            see(field.template As<Object>());
    } else if constexpr (Kind<V>::event) {
        field.ForEachTarget(see);
    } else if constexpr (Kind<V>::list) {
        for (auto& element : field)
            WalkField(element, see);
    } else if constexpr (requires { field.has_value(); }) {
        // An optional is a table as well, but can't be looped over as pairs, so it is asked for
        // first.
        if (field)
            WalkField(*field, see);
    } else if constexpr (Kind<V>::table) {
        for (auto& [key, value] : field)
            WalkField(value, see);
    } else {
        WalkFields(field, see);
    }
}

template <class T>
using BasesOf = boost::describe::describe_bases<T, boost::describe::mod_any_access>;
// Private and protected members count too. Inherited ones aren't listed, which is why the
// functions below visit the bases themselves.
template <class T>
using MembersOf = boost::describe::describe_members<T, boost::describe::mod_any_access>;

template <class T>
void CopyFields(const T& from, T& to, const Target& target)
{
    boost::mp11::mp_for_each<BasesOf<T>>([&](auto base) {
        using B = typename decltype(base)::type;
        // B must be named: deduced from the arguments, T would be the same class again and the
        // recursion would not end.
        CopyFields<B>(from, to, target);
    });
    boost::mp11::mp_for_each<MembersOf<T>>(
        [&](auto member) { CopyField(from.*member.pointer, to.*member.pointer, target); });
}
template <class T>
void WalkFields(T& owner, const See& see)
{
    boost::mp11::mp_for_each<BasesOf<T>>([&](auto base) {
        using B = typename decltype(base)::type;
        WalkFields<B>(owner, see);
    });
    boost::mp11::mp_for_each<MembersOf<T>>(
        [&](auto member) { WalkField(owner.*member.pointer, see); });
}

Class& MutableClass(const Class& found);
// Whatever follows the last "::".
std::string PlainName(std::string_view name);

template <class T>
const Class* BaseClassOf() // the described base that is an Object itself
{
    const Class* found = nullptr;
    boost::mp11::mp_for_each<BasesOf<T>>([&](auto base) {
        using B = typename decltype(base)::type;
        // Interfaces that aren't Objects are passed over.
        if constexpr (std::is_base_of_v<Object, B>)
            found = &ClassOf<B>();
    });
    return found;
}

template <class T>
bool RegisterClass(std::string_view name, std::string_view file, int order = 0)
{
    static_assert(boost::describe::has_describe_members<T>::value,
                  "list the template fields first: BOOST_DESCRIBE_STRUCT(Class, (Base), (fields))");
    auto& type = MutableClass(ClassOf<T>());
    type.type.name = PlainName(name);
    // A path with src/engine/ in it marks the engine's own classes; AddAsset passes an empty path,
    // so its classes aren't native.
    type.type.native = file.find("src/engine/") != file.npos;
    type.order = order;
    const Class* base = BaseClassOf<T>();
    // Points into the base's entry instead of copying it, so a base that is registered later still
    // shows its name here.
    type.type.base = base ? &base->type : nullptr;
    // Without a named base, copy and walk would silently leave out the inherited fields.
    if constexpr (std::is_base_of_v<Component, T> && !std::is_same_v<Component, T>)
        if (!base)
            throw std::logic_error(type.type.name +
                                   " doesn't name its base class in its description");
    // Captures nothing, so it fits a plain function pointer. The casts throw std::bad_cast when an
    // object isn't a T.
    type.copy = [](const Object& from, Object& to, const Target& target) {
        CopyFields(dynamic_cast<const T&>(from), dynamic_cast<T&>(to), target);
    };
    type.walk = [](Object& owner, const See& see) { WalkFields(dynamic_cast<T&>(owner), see); };
    return true;
}

bool AddTemplate(std::string path, std::function<void(SceneObject&)> build);
bool AddFolder(std::string name, std::vector<std::string> contents);
bool AddSceneBuilder(std::string name, std::function<void(Scene&)> build);
bool AddAfterTemplates(std::function<void()> run);
bool AddAssetBuilder(std::string path, const std::type_info& type, std::function<Object*()> make,
                     std::function<void(Object&)> fill);

template <class F>
bool AddScene(std::string name, F build)
{
    // A builder without parameters is wrapped, so that only one form has to be stored.
    if constexpr (std::is_invocable_v<F, Scene&>)
        return AddSceneBuilder(std::move(name), build);
    else
        return AddSceneBuilder(std::move(name), [build](Scene&) { build(); });
}
template <class T>
bool AddAsset(std::string path, void (*fill)(T&))
{
    // The path serves as the class name. A type without a description is still added, but gets no
    // copy or walk from here.
    if constexpr (boost::describe::has_describe_members<T>::value)
        RegisterClass<T>(path, "");
    return AddAssetBuilder(
        std::move(path), typeid(T), []() -> Object* { return new T; },
        [fill](Object& asset) { fill(dynamic_cast<T&>(asset)); });
}
// The template, asset or loaded thing of that name; none when missing. Components: their template.
Ref<Object> FindResource(std::string_view path, const std::type_info& wanted);
Ref<Component> InstantiateComponent(Ref<Component> source, Ref<Transform> parent);

} // namespace inner

// Another engine folder's kind of resource: the loader is asked once for each path, and its answer
// kept. It gives none when there is nothing of that name.
//     static const bool LOADED = AddResourceLoader(typeid(Mesh), LoadMesh);
bool AddResourceLoader(const std::type_info& type,
                       std::function<Ref<Object>(std::string_view path)> load);

} // namespace engine
