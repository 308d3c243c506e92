#include "core/NotYet.h"

#include <mutex>
#include <set>

#include "core/RunState.h"
#include "engine/frame/Log.h"

namespace {

struct Said {
    std::mutex lock;
    std::set<std::string> texts;

    bool First(const std::string& what)
    {
        std::lock_guard guard(lock);
        return texts.insert(what).second;
    }
};
RunState<Said> said;

} // namespace

void NotYet(const std::string& what)
{
    if (said->First(what))
        engine::Log::Info("Not built yet: " + what);
}
