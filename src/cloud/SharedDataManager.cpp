#include "cloud/SharedDataManager.h"

#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "link/ICloudSide.h"
#include "tools/snapping/ISectionPlane.h"

using namespace engine;

SharedDataManager::~SharedDataManager()
{
    for (const auto& [key, task] : pending)
        SceneLoader::StopCustomCoroutine(task);
}

int SharedDataManager::AcquireLock(const std::string& key)
{
    return locks[key] = ++last_id;
}

void SharedDataManager::ReceiveAcknowledgement(const std::string& key, int ack_id)
{
    if (auto lock = locks.find(key); lock != locks.end() && lock->second == ack_id)
        locks.erase(lock);
}

bool SharedDataManager::ReceiveDataFilter(const std::string& key) const
{
    return !locks.contains(key);
}

void SharedDataManager::HandleIncomingMsg(const std::string& key, const std::vector<double>& param)
{
    SceneLoader::StopCustomCoroutine(pending[key]);
    pending[key] = SceneLoader::StartCustomCoroutine(CoHandleMsg(this, key, param));
}

// The destructor stops it, so the manager is there in each frame.
Task SharedDataManager::CoHandleMsg(SharedDataManager* manager, std::string key,
                                    std::vector<double> param)
{
    while (manager->ReceiveDataFilter(key)) {
        bool again = false;
        if (auto plane = Offered<ISectionPlane>(); plane && key == "section_plane")
            again = plane->SetSharedSectionPlane(param);
        if (auto sun = Offered<ISharedSun>(); sun && key == "sun_direction")
            again = sun->SetSharedSunDirection(param);
        if (!again)
            co_return;
        co_await NextFrame();
    }
}
