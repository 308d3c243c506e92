#include "engine/frame/Steps.h"

#include <map>

#include "engine/frame/Log.h"
#include "engine/scene/Life.h"

namespace engine {

namespace {

std::multimap<std::pair<Hook, int>, std::function<void()>>& Hooks() // equal keys stay in order
{
    static auto* hooks = new std::multimap<std::pair<Hook, int>, std::function<void()>>;
    return *hooks;
}

} // namespace

bool AddHook(Hook at, std::function<void()> run, int order)
{
    Hooks().emplace(std::pair(at, order), std::move(run));
    return true;
}
void RunHooks(Hook at)
{
    for (auto& [key, run] : Hooks())
        if (key.first == at)
            Guarded(run);
}

void CallEach(SceneObject& object, inner::Call call, const std::function<void(Component&)>& run)
{
    std::vector<Ref<Component>> called; // first, since the calls may add and remove components
    for (Component* component : inner::Life::Components(object))
        if (inner::Life::Of(*component).type->calls & call && component->Running())
            called.push_back(component);
    for (auto& component : called)
        if (component && component->Running())
            Guarded([&] { run(*component); });
}
void CallGui(const std::function<void(Component&)>& run)
{
    inner::Life::RunGui(run);
}

} // namespace engine
