#include "cloud/Rally.h"

#include "cloud/IMultiPlayerNetworking.h"
#include "cloud/MultiPlayer.h"
#include "core/SceneLoader.h"
#include "link/NetworkConn.h"
#include "model/Model.h"
#include "vrui/Pelmora.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

RallyMessage::RallyMessage(Vector3 center, Vector3 forward, Vector3 right, float scale)
    : center(KApplyGeometry::Vec3a(center)), forward(KApplyGeometry::Vec3a(forward)),
      right(KApplyGeometry::Vec3a(right)), scale(scale)
{
}

void Rally::RallyToMeIfEnabled()
{
    if (auto_rally)
        RallyToMe();
}

void Rally::RallyToMe()
{
    const Transform& root = *SceneLoader::Get<Model>()->transform;
    const Vector3 head = Pelmora::GetHeadTransform()->Position();
    RallyToMe(root.PointToLocal({head.x, 0, head.z}), root.LocalScale().y);
}

void Rally::RallyToMe(Vector3 target_position, float target_scale)
{
    constexpr float STEEP = 0.8f; // looking up or down: the top of the head says where it is ahead
    auto* session = CurrentSession();
    if (!session)
        return;
    const auto head = Pelmora::GetHeadTransform();
    Vector3 ahead = head->Forward();
    if (std::abs(ahead.y) > STEEP)
        ahead = head->Up();
    const Transform& root = *SceneLoader::Get<Model>()->transform;
    auto in_model = [&](Vector3 direction) {
        return Normalized(root.DirectionToLocal(direction)) * target_scale;
    };
    session->Rally(target_position, in_model({ahead.x, 0, ahead.z}),
                   in_model({-ahead.z, 0, ahead.x}), target_scale);
}

std::optional<double> Rally::TurnAmongPlayers() const
{
    auto* session = CurrentSession();
    const int me = SceneLoader::Get<NetworkConn>()->NativeGroupClientId();
    return session ? session->GetMultiPlayer()->TurnAmongPlayers(me) : std::nullopt;
}
