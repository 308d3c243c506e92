#include "cloud/DSoundNetwork.h"

#include <cmath>

#include "cloud/DSoundClient.h"
#include "cloud/MultiPlayer.h"
#include "core/RunState.h"
#include "engine/frame/Frame.h"

using namespace engine;

ENGINE_COMPONENT(DSoundNetwork)

namespace {
RunState<Ref<DSoundNetwork>> active;
}

Ref<Voice> DSoundNetwork::Voice() const
{
    return object->Get<engine::Voice>();
}

bool& DSoundNetwork::sending()
{
    return Voice()->sending;
}

void DSoundNetwork::InitializeAsClient(const ClientConnectionDetails& details)
{
    auto transport = std::make_unique<DSoundClient>(Voice(), details);
    client = transport.get();
    *active = Ref(this);
    Voice()->Join(std::move(transport), MultiPlayer::MyUserName());
}

void DSoundNetwork::OnFrame()
{
    if (client)
        client->KeepAlive(Frame::Delta());
}

void DSoundNetwork::OnDisabled()
{
    client = nullptr; // the voice leaves as well
    if (*active == Ref(this))
        *active = nullptr;
}

bool DSoundNetwork::IsActive()
{
    return bool(*active);
}

float DSoundNetwork::GetEmittedSoundAmplitude()
{
    constexpr float LIFT = 0.175f; // quiet speech shows, too
    if (!IsActive() || !(*active)->Voice()->Speaking())
        return 0;
    return std::clamp(std::pow((*active)->Voice()->Amplitude(), LIFT), 0.0f, 1.0f);
}

bool DSoundNetwork::IsBadConnection(int client_id)
{
    std::lock_guard hold(DSoundClient::Bad().lock);
    return DSoundClient::Bad().ids.contains(client_id);
}
