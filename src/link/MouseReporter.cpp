#include "link/MouseReporter.h"

#include "core/CheckFinite.h"
#include "engine/platform/ByteReader.h"
#include "engine/scene/Template.h"
#include "link/IUserSide.h"

using namespace engine;

ENGINE_COMPONENT(MouseReporter)

void MouseReporter::MouseActive(const std::vector<Vector3d>& v)
{
    constexpr double TIMEOUT = 5;
    if (v.size() < 2 || !CheckFinite::IsFinite(v[0]) || !CheckFinite::IsFinite(v[1]))
        throw BadRecord("the mouse needs two points");
    const Vector3 from(v[0]), to(v[1]);
    const Ref<Transform> parent = transform->Parent();
    const Vector3 head = parent->PointToLocal(UserHead()->Position());
    transform->SetLocalPosition(to);
    transform->SetLocalRotation(Look(to - from, to - head));
    transform->SetLocalScale(Vector3(1 / parent->LocalScale().y));
    timeout = Timed::time() + TIMEOUT;
    object->SetActive(true);
}

void MouseReporter::MouseInactive()
{
    object->SetActive(false);
}

void MouseReporter::OnFixedStep()
{
    if (Timed::time() >= timeout)
        MouseInactive();
}
