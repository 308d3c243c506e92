#include "link/StatEvent.h"

#include "core/SceneLoader.h"
#include "core/SentrySdk.h"
#include "engine/platform/Numbers.h"
#include "link/NetworkConn.h"

using namespace engine;

void StatEvent::Ping(const std::string& event_name)
{
    auto record = NewRecord<KPingEvent>();
    record->ev = event_name;
    SceneLoader::Get<NetworkConn>()->ExecuteDirectOperation(record);
}

void StatEvent::PingCounter(const std::string& event_name, double counter)
{
    auto record = NewRecord<KTimeEvent>();
    record->ev = event_name;
    record->t = RoundEven(counter * 1e6) / 1e6;
    SceneLoader::Get<NetworkConn>()->ExecuteDirectOperation(record);
}

void StatEvent::Fire(const std::string& event_name)
{
    SentrySdk::AddBreadcrumb((time_start ? "FireOn: " : "FireOff: ") + event_name);
    if (!time_start)
        return;
    const double elapsed = Timed::time() - *time_start;
    time_start.reset();
    PingCounter(event_name, elapsed);
}
