#pragma once
// A callback for the length of one call: two pointers, nothing allocated, nothing owned. For
// parameters only; whoever keeps a callback takes a std::function.

#include <functional>
#include <memory>
#include <type_traits>
#include <utility>

template <class>
class FunctionRef;

template <class R, class... A>
class FunctionRef<R(A...)> {
public:
    template <class F>
        requires(!std::is_same_v<std::remove_cvref_t<F>, FunctionRef> &&
                 std::is_invocable_r_v<R, F&, A...>)
    FunctionRef(F&& callback)
        : target(const_cast<void*>(static_cast<const void*>(std::addressof(callback)))),
          call([](void* target, A... values) -> R {
              return std::invoke(*static_cast<std::remove_reference_t<F>*>(target),
                                 std::forward<A>(values)...);
          })
    {
    }

    R operator()(A... values) const { return call(target, std::forward<A>(values)...); }

private:
    void* target;
    R (*call)(void*, A...);
};
