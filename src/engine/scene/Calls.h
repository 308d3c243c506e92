#pragma once
// Inside the engine: which callbacks a component's class overrides, and how objects are walked.
// What the templates of SceneObject.h stand on.

#include <typeinfo>
#include <vector>

#include "engine/scene/Object.h"

namespace engine {

namespace inner {

enum Call : unsigned {
    START = 1,
    FIXED = 2,
    FRAME = 4,
    LATE = 8,
    PRE_CULL = 16,
    POST_RENDER = 32,
    RESIZED = 64,
    GUI = 128
};

// The callbacks that T overrides. One that T hides or overloads counts as overridden.
template <class T>
constexpr unsigned CallsOf()
{
    unsigned calls = 0;
#define ENGINE_CALL(bit, method)                                                                   \
    if constexpr (!requires {                                                                      \
                      requires std::same_as<decltype(&T::method), decltype(&Component::method)>;   \
                  })                                                                               \
        calls |= bit;
    ENGINE_CALL(START, OnStart)
    ENGINE_CALL(FIXED, OnFixedStep)
    ENGINE_CALL(FRAME, OnFrame)
    ENGINE_CALL(LATE, OnLateFrame)
    ENGINE_CALL(PRE_CULL, OnPreCull)
    ENGINE_CALL(POST_RENDER, OnPostRender)
    ENGINE_CALL(RESIZED, OnResized)
    ENGINE_CALL(GUI, OnGui)
#undef ENGINE_CALL
    return calls;
}
const Class& ClassFor(const std::type_info& type, unsigned calls, Object* (*make)());
template <class T>
const Class& ClassOf()
{
    static const Class& found = ClassFor(typeid(T), CallsOf<T>(), []() -> Object* {
        if constexpr (std::is_default_constructible_v<T>)
            return new T;
        else
            return nullptr;
    });
    return found;
}
Component* AddComponent(SceneObject& object, const Class& type);
// itself first, depth first
std::vector<SceneObject*> Subtree(const SceneObject& root, bool inactive);
std::vector<SceneObject*> AllObjects(bool inactive);
// Those placed anew since the last call, each once. What hangs below them has moved, too.
std::vector<Ref<Transform>> TakeMoved();

} // namespace inner

} // namespace engine
