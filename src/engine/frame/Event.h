#pragma once
// Lists of handlers that may come and go while they run.

#include <cstdint>
#include <functional>
#include <vector>

#include "engine/frame/Log.h"
#include "engine/scene/Object.h"

namespace engine {

template <class... A>
class Event {
public:
    using Token = uint64_t;
    Token Add(std::function<void(A...)> handler);
    void Remove(Token token); // both also from inside a handler
    template <class T, class F>
    void Bind(Ref<T> target, F call); // in templates: call(T&, A...), captures nothing
    void RemoveAdded();               // spares what templates bound
    void operator()(A... values);
};

} // namespace engine
