#pragma once
// Lists of handlers that may come and go while they run.
//
// A call walks over the handlers that were there when it began, skips those removed meanwhile, and
// guards each. It holds on to them itself, so a handler may end the object that the event is in.

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "engine/frame/Log.h"
#include "engine/scene/Object.h"

namespace engine {

template <class... A>
class Event {
public:
    using Token = uint64_t;
    Event() = default;
    Event(const Event&) = delete;
    Event& operator=(const Event&) = delete;

    Token Add(std::function<void(A...)> handler) // both also from inside a handler
    {
        auto added = std::make_shared<Handler>();
        added->call = std::move(handler);
        return Append(std::move(added));
    }
    void Remove(Token token)
    {
        Keep([token](const Handler& handler) { return handler.token != token; });
    }
    template <class T, class F>
    void Bind(Ref<T> target, F call) // in templates: call(T&, A...), captures nothing
    {
        static_assert(std::is_empty_v<F>, "a bound call captures nothing, so that copies are safe");
        auto added = std::make_shared<Handler>();
        added->target = target.template As<Object>();
        added->bound = [call](Object& object, A... values) {
            call(dynamic_cast<T&>(object), values...);
        };
        Append(std::move(added));
    }
    void RemoveAdded() // spares what templates bound
    {
        Keep([](const Handler& handler) { return bool(handler.bound); });
    }
    void operator()(A... values)
    {
        auto running = Handlers();
        if (!running)
            return;
        for (auto& handler : *running) {
            if (handler->removed)
                continue;
            if (handler->call)
                Guarded([&] { handler->call(values...); });
            else if (handler->target)
                Guarded([&] { handler->bound(*handler->target, values...); });
        }
    }

    // For copies of templates: takes over what `from` has bound, with other targets.
    void CopyBound(const Event& from, const std::function<Ref<Object>(Ref<Object>)>& target)
    {
        Keep([](const Handler& handler) { return !handler.bound; });
        if (auto handlers = from.Handlers())
            for (auto& handler : *handlers)
                if (handler->bound) {
                    auto added = std::make_shared<Handler>();
                    added->target = target(handler->target);
                    added->bound = handler->bound;
                    Append(std::move(added));
                }
    }
    void ForEachTarget(const std::function<void(Ref<Object>)>& see) const
    {
        if (auto handlers = Handlers())
            for (auto& handler : *handlers)
                if (handler->bound)
                    see(handler->target);
    }

private:
    struct Handler {
        Token token = 0;
        std::function<void(A...)> call; // added; else bound to the target
        std::function<void(Object&, A...)> bound;
        Ref<Object> target;
        std::atomic<bool> removed = false;
    };
    using List = std::vector<std::shared_ptr<Handler>>;

    std::shared_ptr<const List> Handlers() const
    {
        std::lock_guard guard(lock);
        return handlers;
    }
    Token Append(std::shared_ptr<Handler> added)
    {
        std::lock_guard guard(lock);
        Token token = added->token = ++last_token;
        auto changed = handlers ? std::make_shared<List>(*handlers) : std::make_shared<List>();
        changed->push_back(std::move(added));
        handlers = std::move(changed);
        return token;
    }
    template <class P>
    void Keep(P stays)
    {
        std::shared_ptr<const List> old; // its closures end after the lock
        std::lock_guard guard(lock);
        if (!handlers)
            return;
        auto changed = std::make_shared<List>();
        for (auto& handler : *handlers)
            if (stays(*handler))
                changed->push_back(handler);
            else
                handler->removed = true;
        old = std::exchange(handlers, changed->empty() ? nullptr : std::move(changed));
    }

    mutable std::mutex lock;
    std::shared_ptr<const List> handlers; // never changed, only replaced
    Token last_token = 0;
};

} // namespace engine
