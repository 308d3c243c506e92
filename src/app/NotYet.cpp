#include "app/NotYet.h"

#include <set>

#include "core/RunState.h"
#include "engine/frame/Log.h"

void NotYet(const std::string& what)
{
    static RunState<std::set<std::string>> said;
    if (said->insert(what).second)
        engine::Log::Info("Not built yet: " + what);
}
