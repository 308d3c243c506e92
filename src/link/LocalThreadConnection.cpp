#include "link/LocalThreadConnection.h"

#include "core/CheckFinite.h"
#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "link/ICloudSide.h"
#include "link/IUserSide.h"
#include "model/INavigationSide.h"
#include "model/Model.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

namespace {

enum BlockCode { HEAD = 0, UPRIGHT_HEAD = 1, TELEPORT = 2, CONTROLLER = 3, TOUCH_CONTROLLER = 4 };

constexpr double SECONDS_BETWEEN = 0.1;
constexpr float SMALLEST_UPRIGHT_SCALE = 0.3183f;

// False, and nothing is added, when a value isn't finite.
bool AddBlock(std::vector<float>& m, BlockCode code, const Matrix4x4& matrix)
{
    const std::vector<float> values = KApplyGeometry::Matrix16a(matrix);
    if (!CheckFinite::IsFinite(values))
        return false;
    m.push_back(code);
    m.insert(m.end(), values.begin(), values.end());
    return true;
}

Matrix4x4 Placed(Vector3 position, Quaternion rotation, float scale)
{
    return glm::translate(Matrix4x4(1), position) * glm::mat4_cast(rotation) *
           glm::scale(Matrix4x4(1), Vector3(scale));
}

// Adds what shows the head, and returns its pivot in the model.
Vector3 AddUprightHead(std::vector<float>& m, const Transform& head, const Transform& root,
                       const Matrix4x4& head_in_model)
{
    constexpr Vector3 NECK{0, -0.13f, -0.221f}; // in the head's own frame
    constexpr float PIVOT_ABOVE = 0.38f;        // metres of the world
    const float scale = root.LocalScale().y;
    const Vector3 neck = root.PointToLocal(head.PointToWorld(NECK));
    const Vector3 up = root.VectorToLocal({0, 1, 0}); // tilted models lie on a side
    if (up.y * up.y > up.x * up.x + up.z * up.z && scale > SMALLEST_UPRIGHT_SCALE) {
        Vector3 forward(head_in_model * Vector4(0, 0, 1, 0));
        forward.y = 0;
        if (glm::dot(forward, forward) < 1e-10f)
            forward = {0, 0, 1};
        AddBlock(m, UPRIGHT_HEAD, Placed(neck, Look(forward), 1 / scale));
    }
    return neck + Vector3(0, PIVOT_ABOVE / scale, 0);
}

void AddHand(std::vector<float>& m, const UserHand& hand, const Matrix4x4& world_to_model)
{
    if (!hand.tracked || !hand.transform)
        return;
    constexpr int OCULUS_TOUCH = 2, PICO_NEO3 = 8, OTHER = 99;
    const bool touch = hand.model == OCULUS_TOUCH || hand.model == PICO_NEO3 || hand.model == OTHER;
    Matrix4x4 matrix = world_to_model * hand.transform->LocalToWorld();
    if (touch && hand.index == 1) // the desktop has the left one only
        matrix = glm::scale(matrix, Vector3(-1, 1, 1));
    AddBlock(m, touch ? TOUCH_CONTROLLER : CONTROLLER, matrix);
}

} // namespace

std::shared_ptr<LocalThreadConnection>
LocalThreadConnection::Create(std::shared_ptr<IBinaryConnection> binary_conn,
                              bool early_message_mode)
{
    auto made = std::make_shared<LocalThreadConnection>();
    made->session = std::dynamic_pointer_cast<ISession>(binary_conn);
    made->Start(std::move(binary_conn), early_message_mode);
    return made;
}

void LocalThreadConnection::LogOutboundPacket(const std::string& json)
{
    Log::Info(json);
}

bool LocalThreadConnection::KeepOption(const QCommand& option)
{
    constexpr size_t MOST = 8;          // there are three
    constexpr int64_t LARGEST = 10'000; // bytes
    if (option.SizeEstimate() > LARGEST)
        return false;
    std::erase_if(options, [&](const QCommand& old) { return old.name == option.name; });
    if (options.size() == MOST)
        return false;
    options.push_back(option);
    return true;
}

void LocalThreadConnection::ReceiveRemotePlayerPosition(const RawBytes& rawdata)
{
    if (session)
        session->ReceiveRemotePlayerPosition(rawdata);
}

void LocalThreadConnection::SendPositionUpdate()
{
    if (session) {
        session->SendPositionUpdate();
        return;
    }
    if (Timed::time() < next_sending_position)
        return;
    next_sending_position = Timed::time() + SECONDS_BETWEEN;
    SendObj(BuildPosition());
}

std::shared_ptr<KPositionMsg> LocalThreadConnection::BuildPosition()
{
    auto message = NewRecord<KPositionMsg>();
    auto user = Offered<IUserSide>();
    const Transform& root = *SceneLoader::Get<Model>()->transform;
    const Ref<Transform> head = UserHead();
    const Matrix4x4 head_in_model = root.WorldToLocal() * head->LocalToWorld();
    if (AddBlock(message->m, HEAD, head_in_model)) {
        const Vector3 pivot = AddUprightHead(message->m, *head, root, head_in_model);
        if (CheckFinite::IsFinite(pivot))
            message->v = KApplyGeometry::Vec3a(pivot);
        for (const UserHand& hand : user ? user->Hands() : std::vector<UserHand>{})
            AddHand(message->m, hand, root.WorldToLocal());
    }
    if (auto navigation = Offered<INavigationSide>())
        if (auto destination = navigation->TeleportDestination())
            AddBlock(message->m, TELEPORT, Placed(destination->first, destination->second, 1));
    return message;
}
