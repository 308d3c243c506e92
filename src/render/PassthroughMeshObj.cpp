/*
 * Components put themselves into one shared slot, which the draw call reads; the latest to be
 * enabled or to change takes it. An enabled component polls its own mesh and place instead of
 * being told of changes. Each handover raises the event, so that whoever recorded the draw can
 * record it again.
 */
#include "render/PassthroughMeshObj.h"

#include "core/RunState.h"
#include "engine/frame/Frame.h"
#include "engine/scene/Template.h"

using namespace engine;

ENGINE_COMPONENT(PassthroughMeshObj)

namespace {

struct State {
    Ref<PassthroughMeshObj> instance; // none: nothing is drawn
    Event<> changed;
};
RunState<State> passthrough;

constexpr double SECONDS_BETWEEN_LOOKS = 1.5;

} // namespace

Event<>& PassthroughMeshObj::onChangePassthrough()
{
    return passthrough->changed;
}

void PassthroughMeshObj::DrawPassthroughMesh(CommandBuffer& commands)
{
    auto shown = passthrough->instance;
    if (shown && shown->mesh && shown->material)
        commands.Draw(shown->mesh, 0, shown->matrix, shown->material, -1);
}

bool PassthroughMeshObj::Look()
{
    next_look = Clock::Now() + SECONDS_BETWEEN_LOOKS;
    auto holder = object->Get<MeshHolder>();
    const auto now = holder ? holder->mesh : nullptr;
    const Matrix4x4 place = transform->LocalToWorld();
    if (now == mesh && place == matrix)
        return false;
    mesh = now;
    matrix = place;
    return true;
}

void PassthroughMeshObj::Become(Ref<PassthroughMeshObj> instance)
{
    passthrough->instance = instance;
    passthrough->changed();
}

void PassthroughMeshObj::OnEnabled()
{
    // Looks first, so that listeners to the event already find mesh and matrix filled in.
    Look();
    Become(this);
}

void PassthroughMeshObj::OnFrame()
{
    if (Clock::Now() >= next_look && Look())
        Become(this);
}

void PassthroughMeshObj::OnDisabled()
{
    // Another instance may have taken the slot since; then that one stays.
    if (passthrough->instance == Ref(this))
        Become(nullptr);
}
