#pragma once
// Prototypes of object trees, written as C++ in content/, and the register of classes behind them.
//
// A component declares its template fields once, in order, under the class, and registers itself in
// its source file, where the classes that its `Ref` fields point to are complete:
//
//     BOOST_DESCRIBE_STRUCT(T_Pencil, (ToolBase), (pencilActivePrefab))
//     ENGINE_COMPONENT(T_Pencil)  // a second argument sorts step 3
//
// A template is a function in content/, built at its first use:
//
//     ENGINE_TEMPLATE("Pointers/Cursor", [](SceneObject& root) {  // its name is "Cursor"
//         auto ball = SceneObject::Create("Ball", root.transform);
//         ball->Add<MeshHolder>()->mesh = Resource<Mesh>("Sphere");
//     });
//     ENGINE_FOLDER("Tools", {"Selection", "Pointers/Cursor"})     // the order counts
//     ENGINE_SCENE("Scene 1", [] { … })
//     ENGINE_ASSET("Selection", [](Selection& s) { … })            // named like its class
//
// Two templates that refer to each other would never be done. The one reference that closes such a
// ring is set in ENGINE_AFTER_TEMPLATES([] { … }), which runs before the first template is given
// out.

#include "engine/scene/Registry.h"

namespace engine {

// keeps the local placement
Ref<SceneObject> Instantiate(Ref<SceneObject> source, Ref<Transform> parent = {});
template <class T>
Ref<T> Instantiate(Ref<T> component,
                   Ref<Transform> parent = {}) // copies its object, returns the copy's T
{
    return inner::InstantiateComponent(component, parent).template As<T>();
}
class DataAsset : public Object {}; // shared values outside any scene; one instance of each class
struct ResourceFolder {
    std::vector<Ref<DataAsset>> assets;
    std::vector<Ref<SceneObject>> templates;
};
const ResourceFolder& GetFolder(std::string_view name); // in the order of its ENGINE_FOLDER list
template <class T>
Ref<T> Resource(std::string_view path) // template, component of one, material, shader, texture;
{                                      // none when missing
    auto found = inner::FindResource(path, typeid(T));
    if constexpr (std::is_base_of_v<Component, T>)
        if (auto object = found.template As<SceneObject>())
            return object->template Get<T>();
    return found.template As<T>();
}
const Type& TypeOf(const Object& object); // the registered class name, never the compiler's
// every Ref in its fields, lists and records
void ForEachReference(Object& owner, const std::function<void(Ref<Object>)>& see);

} // namespace engine

#define ENGINE_JOIN2(a, b) a##b
#define ENGINE_JOIN(a, b) ENGINE_JOIN2(a, b)
#define ENGINE_AT_START                                                                            \
    [[maybe_unused]] static const bool ENGINE_JOIN(engine_registered_, __COUNTER__)

#define ENGINE_COMPONENT(T, ...)                                                                   \
    ENGINE_AT_START = ::engine::inner::RegisterClass<T>(#T, __FILE__ __VA_OPT__(, ) __VA_ARGS__);
#define ENGINE_TEMPLATE(path, ...)                                                                 \
    ENGINE_AT_START = ::engine::inner::AddTemplate(path, __VA_ARGS__);
#define ENGINE_FOLDER(name, ...) ENGINE_AT_START = ::engine::inner::AddFolder(name, __VA_ARGS__);
#define ENGINE_SCENE(name, ...) ENGINE_AT_START = ::engine::inner::AddScene(name, __VA_ARGS__);
#define ENGINE_ASSET(path, ...) ENGINE_AT_START = ::engine::inner::AddAsset(path, +__VA_ARGS__);
#define ENGINE_AFTER_TEMPLATES(...)                                                                \
    ENGINE_AT_START = ::engine::inner::AddAfterTemplates(__VA_ARGS__);
