#pragma once
// Prototypes of object trees, written as C++ in content/, and the register of classes behind them.

#include <functional>
#include <typeindex>

#include <boost/describe.hpp>

#include "engine/scene/SceneObject.h"

namespace engine {

Ref<SceneObject> Instantiate(Ref<SceneObject> source,
                             Ref<Transform> parent = {}); // keeps the local placement
template <class T>
Ref<T> Instantiate(Ref<T> component,
                   Ref<Transform> parent = {}); // copies its object, returns the copy's T
class DataAsset : public Object {}; // shared values outside any scene; one instance of each class
struct ResourceFolder {
    std::vector<Ref<DataAsset>> assets;
    std::vector<Ref<SceneObject>> templates;
};
const ResourceFolder& GetFolder(std::string_view name); // in the order of its ENGINE_FOLDER list
template <class T>
Ref<T> Resource(std::string_view path); // template, component of one, material, shader, texture;
                                        // none when missing
struct Type {
    std::string name;
    std::type_index id;
    const Type* base;
    bool native;
};                                        // native: the engine's own component
const Type& TypeOf(const Object& object); // the registered class name, never the compiler's
void ForEachReference(
    Object& owner,
    const std::function<void(Ref<Object>)>& see); // every Ref in its fields, lists and records

} // namespace engine
