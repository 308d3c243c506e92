/*
 * Finds the place-bound tool at a hand. Physics gives the colliders within REACH of a point; those
 * whose object carries a LocalTool compete by priority, and FromController returns the winner or
 * none. FetchLocalToolBase then leads from that winner to the ToolBase that does the work, and
 * keeps it for later calls.
 */
#include "tools/framework/LocalTool.h"

#include <limits>

#include "vrui/PopupDialogCanvas.h"

using namespace engine;

ENGINE_COMPONENT(LocalTool)

Ref<ToolBase> LocalTool::FetchLocalToolBase(Controller&)
{
    if (!local_tool)
        if (auto above = object->Above<ToolBase>(); !above.empty())
            local_tool = above.front();
    return local_tool;
}

std::vector<Ref<Collider>> LocalTool::FindColliders(const Controller& ctrl)
{
    return FindColliders(ctrl.position());
}
std::vector<Ref<Collider>> LocalTool::FindColliders(Vector3 position)
{
    return Physics::OverlapSphere(position, REACH, default_layer_mask);
}

bool LocalTool::CtrlIsOver(const Controller& ctrl, const PopupDialogCanvas& pdc)
{
    const auto touched = FindColliders(ctrl);
    return std::any_of(touched.begin(), touched.end(), [&](const Ref<Collider>& collider) {
        return collider->transform->IsUnder(pdc.transform);
    });
}

// Colliders reach beyond the edges of dialogs: of two that stand side by side, the hand is at the
// one that it is over.
static float BesideEdge(const Transform& place, Vector3 point) // metres
{
    const auto* rectangle = dynamic_cast<const RectTransform*>(&place);
    if (!rectangle)
        return 0;
    const Rect area = rectangle->Area();
    const Vector3 at = place.PointToLocal(point);
    // Only x and y are clamped, so the distance in front of the plane doesn't count here. With an
    // area from -50 to 50, a hand at x = 60 is 10 units outside, which VectorToWorld turns into
    // metres; inside the area the result is 0.
    const Vector3 inside{std::clamp(at.x, area.x, area.x + area.width),
                         std::clamp(at.y, area.y, area.y + area.height), at.z};
    return glm::length(place.VectorToWorld(at - inside));
}

float LocalTool::GetLocalToolPriority(Vector3 ctrl_pos) const
{
    return localToolPriority + glm::dot(ctrl_pos - transform->Position(), transform->Forward()) -
           BesideEdge(*transform, ctrl_pos);
}

Ref<LocalTool> LocalTool::FromController(Controller& ctrl)
{
    Ref<LocalTool> best;
    float highest = -std::numeric_limits<float>::infinity();
    for (auto& collider : FindColliders(ctrl))
        if (auto tool = collider->object->Get<LocalTool>()) {
            const float priority = tool->GetLocalToolPriority(ctrl.position());
            // A tie leaves the earlier find in place, and a tool that refuses the hand doesn't
            // displace the best one so far.
            if (priority > highest && tool->AcceptController(ctrl)) {
                best = tool;
                highest = priority;
            }
        }
    return best;
}
