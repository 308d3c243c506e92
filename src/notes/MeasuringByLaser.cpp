// The two ways of the tape measure that point at things from afar.

#include "notes/T_TapeMeasure.h"

using namespace engine;

namespace {

using Pick = SnappingTool::Pick;

// How narrow the laser's cone is, by squares: of the way from the ray, against that from the hand.
constexpr double CORNER = 0.0013, EDGE = 0.001, ATTRACTED = 0.0017;

// Whether that face, edge or corner itself holds the point, not only its plane or line.
bool Holds(const Pick& pick, const FaceGeometry& face, const Vector3d& point)
{
    if (pick->IfFace())
        return face.AbsoluteDistanceToFaceIfInside(point) < Selection::EPSILON;
    return pick->ContainsPoint(point);
}

// The corner or edge of the face that the laser passes nearest to; none: neither is near.
Pick BorderNear(const Ray& ray, const FaceGeometry& face, const Vector3d& hand)
{
    const Line laser(Vector3d(ray.origin), Vector3d(ray.direction).normalized());
    auto apart = [&](const Vector3d& point) {
        return (point - laser.ProjectPointInside(point)).sqrMagnitude() /
               (point - hand).sqrMagnitude();
    };
    double best_corner = CORNER, best_edge = EDGE;
    std::optional<Vector3d> corner;
    Pick on_edge;
    for (const SymEdge& edge : face.EnumEdges()) {
        if (const double q = apart(edge.v1); q < best_corner) {
            best_corner = q;
            corner = edge.v1;
        }
        const Vector3d along = edge.v2 - edge.v1;
        const double length = along.magnitude();
        if (length < 1e-5)
            continue;
        const double way = Line(edge.v1, along / length).PointAlongLineClosestTo(laser);
        if (!(way > 0 && way < length))
            continue;
        if (const double q = apart(edge.v1 + along * (way / length)); q < best_edge) {
            best_edge = q;
            on_edge = Selection::TurnToSelection(edge.v1, edge.v2, way / length);
        }
    }
    return corner ? Selection::SelectArtificialVertex(*corner) : on_edge;
}

} // namespace

std::optional<LaserFinder::ResultDetails> T_TapeMeasure::ProjectLaser(Controller& ctrl) const
{
    const auto hit = LaserFinder::RayTraceAnywhere(ctrl);
    if (hit) {
        OverlayRay(hit->ray, hit->arcHitTime, laserHitMat);
        return hit;
    }
    const Vector3 in_room = LaserFinder::RayDirection(ctrl) * LaserFinder::MISS_RAY_DISTANCE;
    OverlayRay(LaserFinder::CtrlRay(ctrl), glm::length(model().transform->VectorToLocal(in_room)),
               laserMissMat);
    return std::nullopt;
}

T_TapeMeasure::LaserPick
T_TapeMeasure::ProjectLaserOnBorders(Controller& ctrl, std::optional<Vector3d> attractor) const
{
    const auto hit = ProjectLaser(ctrl);
    const auto geometry = Selection::geometry();
    if (!hit || !geometry)
        return {};
    const auto access = geometry->TryReadAccess();
    if (!access)
        return {};
    const FaceGeometry& face = *hit->face_geom;
    const Vector3d hand = GetPos(ctrl);
    LaserPick found{BorderNear(hit->ray, face, hand), {}};
    if (!found.pick) {
        auto on_face = std::make_shared<Selection::SelectOnFace>(); // in the model, not its group
        on_face->plane = face.GetLocalPlane();
        on_face->position = hit->GetHitPoint();
        found.pick = on_face;
    }
    found.hint = found.pick->GetText("to ");
    if (!attractor)
        return found;

    const Subspace subspace = found.pick->GetSubspace();
    const Vector3d seen = found.pick->GetPoint();
    auto apart = [&](const Vector3d& point) {
        return (point - seen).sqrMagnitude() / (seen - hand).sqrMagnitude();
    };
    const Vector3d nearest = subspace->ProjectPointInside(*attractor);
    if (apart(nearest) < ATTRACTED && Holds(found.pick, face, nearest))
        return {std::make_shared<Selection::SelectSubspace>(nearest, subspace, "closest point"),
                "closest point"};
    double best = ATTRACTED;
    for (int axis = 0; axis < 3; ++axis) {
        Subspace meets = Line(*attractor, model().axes[size_t(axis)].normalized()).Shared();
        if (!AffineSubspace::TryIntersect(meets, *subspace) || meets->Dimension() != 0)
            continue;
        const Vector3d point = meets->ProjectPointInside(seen);
        if (apart(point) >= best || !Holds(found.pick, face, point))
            continue;
        best = apart(point) - 1e-10;
        found.pick->Adjust(point);
        found.hint = "along axis";
    }
    return found;
}

namespace {

class LaserPointer : public T_TapeMeasure::IHandler {
public:
    bool Hover(T_TapeMeasure& tm, Controller& ctrl) override
    {
        tm.DrawPointer(ctrl);
        const auto hit = tm.ProjectLaser(ctrl);
        ToolBase::CustomHint(ctrl, hit ? "distance: " + ToolBase::Distance2Text(hit->arcHitTime)
                                       : "context menu to change modes");
        return ToolBase::PressDown(ctrl);
    }
    void Drag(T_TapeMeasure& tm, Controller& follow_ctrl, Ref<Controller>) override
    {
        tm.DrawPointer(follow_ctrl);
        if (const auto hit = tm.ProjectLaser(follow_ctrl))
            tm.SetTextOnControllersNoWheel(ToolBase::Distance2Text(hit->arcHitTime, false));
        else
            ToolBase::RemoveTextOnControllers();
    }
    bool AlwaysStopAfterTriggerRelease() override { return true; }
};

class LaserDistances : public T_TapeMeasure::IHandler {
public:
    bool Hover(T_TapeMeasure& tm, Controller& ctrl) override
    {
        tm.DrawPointer(ctrl);
        if (drawn_with == ctrl.index())
            Show(false);
        const Pick pick = tm.ProjectLaserOnBorders(ctrl, {}).pick;
        DrawIcon(pick, ctrl);
        ToolBase::CustomHint(ctrl, pick ? "measure" + pick->GetText(" from ") : "measure");
        if (!ToolBase::PressDown(ctrl))
            return false;
        drawn_with = -1;
        initial = pick;
        return initial != nullptr;
    }
    void Drag(T_TapeMeasure& tm, Controller& follow_ctrl, Ref<Controller>) override
    {
        tm.DrawPointer(follow_ctrl);
        DrawIcon(initial, follow_ctrl);
        start = initial->GetPoint();
        const auto [pick, hint] = tm.ProjectLaserOnBorders(follow_ctrl, start);
        DrawIcon(pick, follow_ctrl);
        end.reset();
        if (pick)
            end = pick->GetPoint();
        drawn_with = follow_ctrl.index();
        Show(true);
        ToolBase::CustomHint(follow_ctrl, hint);
    }
    void Accept(T_TapeMeasure&) override { initial = nullptr; } // the points stay

private:
    void Show(bool highlighted) const
    {
        if (!end)
            return;
        constexpr float LARGER = 1.6f; // than at a hand: one reads it from afar
        const auto label = ToolBase::OverlayTextHint(
            start, *end, ToolBase::Distance2Text(Vector3d::Distance(start, *end), true, true),
            {.highlighted = highlighted});
        label->transform->SetLocalScale(label->transform->LocalScale() * LARGER);
        ToolBase::OverlayEdgeForAlignment(*end, start, 0, true);
    }
    // Far ones look as large as near ones.
    static void DrawIcon(const Pick& pick, const Controller& ctrl)
    {
        const auto icon = pick ? pick->FlashSnatchIcon(false) : Ref<O_Pointer>();
        if (!icon)
            return;
        const float away = glm::distance(icon->transform->Position(), ctrl.position());
        if (away > 1)
            icon->transform->SetLocalScale(icon->transform->LocalScale() * away);
    }

    Pick initial; // while it is in use
    Vector3d start;
    std::optional<Vector3d> end;
    int drawn_with = -1; // the hand's index
};

} // namespace

std::unique_ptr<T_TapeMeasure::IHandler> NewLaserPointer()
{
    return std::make_unique<LaserPointer>();
}
std::unique_ptr<T_TapeMeasure::IHandler> NewLaserDistances()
{
    return std::make_unique<LaserDistances>();
}
