#include "tools/snapping/SnappingTool.h"

#include "core/Offered.h"
#include "core/Options.h"
#include "engine/platform/Numbers.h"
#include "render/SkyboxPicker.h"
#include "render/ZozeRevezu.h"
#include "tools/framework/GrayTool.h"
#include "tools/snapping/ClosestFinder.h"
#include "tools/snapping/ISectionPlane.h"
#include "tools/snapping/NearbyVertices.h"
#include "tools/snapping/SnapFrame.h"

using namespace engine;
using IPS = LockableInputPointSetting;

namespace {

struct SnappingState {
    double current_centimeter_scale = 0.02;
    InputPointRef explicit_guide_point;
    std::shared_ptr<const IgnoreVertexTable> ignored_vertices; // they move with the hand
};
RunState<SnappingState> snapping;

float DisplayScale()
{
    return Selection::GetModel()->transform->LocalScale().y;
}

bool IsLocked(const Picks::Select& pick)
{
    return dynamic_cast<const IPS::SelectLocked*>(&pick);
}

bool PointsAtNothing(const Picks::Select& pick)
{
    const auto* locked = dynamic_cast<const IPS::SelectLocked*>(&pick);
    return locked ? locked->original->IsVoid() : pick.IsVoid();
}

// How near the point must come to a plane, a line or a point.
double RadiusFor(const AffineSubspace& subspace)
{
    const Selection& selection = Selection::Current();
    switch (subspace.Dimension()) {
    case 0:
        return selection.DistanceVertexMin();
    case 1:
        return selection.DistanceEdgeMin();
    default:
        return selection.DistanceFaceMin();
    }
}

} // namespace

double SnappingTool::current_centimeter_scale()
{
    return snapping->current_centimeter_scale;
}

std::vector<InputPointRef>& SnappingTool::GetInputPoints()
{
    return Selection::Current().input_points;
}

InputPointRef& SnappingTool::explicit_guide_point()
{
    return snapping->explicit_guide_point;
}

void SnappingTool::IgnoreVertices(std::shared_ptr<const IgnoreVertexTable> moving)
{
    snapping->ignored_vertices = std::move(moving);
}

void SnappingTool::SerializeSelectionOverlays(ISerialization& ser)
{
    if (OverlayList* overlays = GetSelectionOverlays())
        overlays->SerializeOverlays(ser);
}

Ref<O_Pointer> SnappingTool::GetToolPrefab() const
{
    return object->Get<GrayTool>()->toolPrefab;
}

// ── What a hand is at ──

SnappingTool::Pick SnappingTool::FindClosest(Controller& ctrl, int ignore)
{
    const bool no_vertices = ignore & (SnapCodes::IGN_VERTEX | SnapCodes::IGN_VERTEX_ALONE);
    Pick closest;
    if (no_vertices && ignore & SnapCodes::IGN_EDGE) {
        OverlayCrossForCtrl(ctrl);
        closest = FindClosest(ctrl, ignore, GetPos(ctrl));
    } else if (!NearbyVertices::FindClosest(ctrl, ignore, closest)) {
        OverlayCrossForCtrl(ctrl);
    }
    return closest;
}

SnappingTool::Pick SnappingTool::FindClosest(Controller& ctrl, int ignore, const Vector3d& pos)
{
    SnapFrame& frame = SnapFrame::Now();
    frame.may_meet_section_plane |= bool(ignore & SnapCodes::ACCEPT_SECTIONPLANE);
    frame.found = NewClosestFinder::FindClosest(ctrl, pos, ignore, snapping->ignored_vertices);
    return frame.found;
}

void SnappingTool::OverlayCrossForCtrl(const Controller& ctrl)
{
    constexpr double ARM = 0.0065; // metres, as the person sees it
    const auto model = Selection::GetModel();
    const Vector3d center = GetPos(ctrl);
    const auto black = Selection::GetMaterial({0, 0, 0, 1});
    for (int axis = 0; axis < 3; ++axis) {
        const Vector3d arm =
            model->ReferentialToVector(Vector3d::FromAxis(axis) * (ARM / DisplayScale()));
        OverlayEdge(center - arm, center + arm, black);
    }
}

// ── Lining up ──

SnappingTool::AdjustToken SnappingTool::AutoAdjustStart(Pick& closest, const AdjustOpt& opt,
                                                        const InputPointRef& ip,
                                                        const Subspace& restrict_subspace)
{
    const Vector3d first_point = closest->GetPoint();
    // Lets go of what it has snapped to; a lock holds as long as that helps.
    auto give_up = [&] {
        const bool keeps_lock = IsLocked(*closest) && !PointsAtNothing(*closest);
        closest = Select::GiveUpSelection(opt.follow_ctrl ? GetPos(*opt.follow_ctrl) : first_point);
        if (keeps_lock)
            closest = std::make_shared<IPS::SelectLocked>(closest);
    };
    if (RemoveAlignments(*closest, ip, opt))
        give_up();

    AdjustToken token;
    for (;;) {
        token = {closest->GetSubspace(), {}, false};
        if (restrict_subspace)
            ImposeInitialSubspaceRestriction(*closest, token.subspace, restrict_subspace);
        if (FindAlignment(closest, token, ip, opt, restrict_subspace))
            break;
        // The typed length counts, wherever it leads.
        const bool fits = PointsAtNothing(*closest) && opt.fixed_distance_origin &&
                          closest->AdjustAtDistance(*opt.fixed_distance_origin, opt.fixed_distance);
        if (fits || closest->IsVoid())
            break;
        give_up();
    }
    if (opt.allow_lock_current_line && ip)
        token.aov.push_back([ip](const Vector3d& final_position, const AdjustToken&) {
            if (Vector3d::Distance(ip->GetPosition(), final_position) > Selection::EPSILON)
                IPS::TryAdd(ip, AffineSubspace::UnionOfPoints(ip->GetPosition(), final_position));
        });
    return token;
}

void SnappingTool::AutoAdjustDone(const Pick& closest, const AdjustToken& token)
{
    IPS::SetFinalPosition(*closest);
    const Vector3d point = closest->GetPoint();
    for (const auto& draw : token.aov)
        draw(point, token);
}

void SnappingTool::AutoAdjust(Pick& closest, const AdjustOpt& opt, const InputPointRef& ip,
                              const Subspace& restrict_subspace)
{
    const AdjustToken token = AutoAdjustStart(closest, opt, ip, restrict_subspace);
    AutoAdjustDone(closest, token);
}

int SnappingTool::NumInputPoints(const AdjustOpt& opt)
{
    const int most = opt.max_inputpoints != 0 ? opt.max_inputpoints
                     : opt.hovering           ? 2
                                              : Selection::MAX_INPUTPOINTS;
    return std::min(int(GetInputPoints().size()), most);
}

bool SnappingTool::RemoveAlignments(const Select& closest, const InputPointRef& ip,
                                    const AdjustOpt& opt)
{
    if (ip && ip->RemoveAlignment(closest, opt.ignore_snaps))
        return true;
    const auto& points = GetInputPoints();
    return std::any_of(points.begin(), points.begin() + NumInputPoints(opt),
                       [&](const InputPointRef& point) {
                           return point->RemoveAlignment(closest, opt.ignore_snaps);
                       });
}

void SnappingTool::ImposeInitialSubspaceRestriction(Select& closest, Subspace& subspace,
                                                    const Subspace& restrict_subspace)
{
    const int before = subspace->Dimension();
    subspace = subspace->Intersect(*restrict_subspace);
    if (subspace->Dimension() < before)
        closest.Adjust(subspace->ProjectPointInside(closest.GetPoint()));
}

bool SnappingTool::FindAlignment(Pick& closest, AdjustToken& token, const InputPointRef& ip,
                                 const AdjustOpt& opt, const Subspace& restrict_subspace)
{
    IPS::Start(ip, opt.follow_ctrl);
    const Vector3d initial_point = opt.follow_ctrl ? GetPos(*opt.follow_ctrl) : closest->GetPoint();
    if (ip)
        AddAlignment(initial_point, *closest, ip, token, opt, true);
    if (explicit_guide_point())
        AddAlignment(initial_point, *closest, explicit_guide_point(), token, opt, false);
    const auto points = GetInputPoints();
    for (int i = 0; i < NumInputPoints(opt); ++i)
        AddAlignment(initial_point, *closest, points[size_t(i)], token, opt, false);
    if (!AdjustAtDistance(closest, token, opt, restrict_subspace))
        return false;
    if (opt.follow_ctrl)
        token.aov.push_back(
            [ctrl = opt.follow_ctrl, hovering = opt.hovering, ip,
             ignore = opt.ignore_snaps](const Vector3d& final_position, const AdjustToken& final) {
                if (!IgnoreSnaps::Snap(ignore, final_position))
                    AlignmentHapticFeedback(final.subspace, *ctrl, hovering, 0, ip);
            });
    return true;
}

void SnappingTool::AddAlignment(const Vector3d& initial_point, Select& closest,
                                const InputPointRef& ip, AdjustToken& token, const AdjustOpt& opt,
                                bool base_ip)
{
    const auto remote_origin =
        opt.fixed_distance_origin_not_for_remotes ? std::nullopt : opt.fixed_distance_origin;
    Subspace narrowed = token.subspace;
    int guides = ip->AddAlignment(closest.GetPoint(), narrowed, opt.ignore_snaps, remote_origin);
    bool accepted = false;
    if (guides && narrowed->Dimension() < token.subspace->Dimension()) {
        const double radius = RadiusFor(*narrowed);
        const Vector3d aligned = narrowed->ProjectPointInside(closest.GetPoint());
        if (!IgnoreSnaps::Snap(opt.ignore_snaps, aligned) &&
            Vector3d::Distance2(initial_point, aligned) / (radius * radius) < 0.99f) {
            token.subspace = narrowed;
            closest.Adjust(aligned);
            accepted = true;
        }
    }
    if (!accepted)
        guides = InputPoint::None;
    if (base_ip && opt.force_ip_overlay)
        guides |= InputPoint::Regular;

    if (guides & InputPoint::Regular) {
        const float thickness = base_ip && opt.thick_ip_overlay ? THICK_LINE : THIN_LINE;
        token.aov.push_back(
            [ip, thickness](const Vector3d& final_position, const AdjustToken& final) {
                OverlayEdgeForAlignment(final_position, ip->GetPosition(), thickness);
                if (ip != explicit_guide_point())
                    OverlayPointer(ip->GetPosition(), {1, 0, 0, 0},
                                   Selection::Current().inputPointPrefab);
                IPS::Add(ip, *final.subspace);
            });
        token.ip_overlay_drawn |= base_ip;
    }
    if (guides & InputPoint::Remote)
        token.aov.push_back([ip, origin = *opt.fixed_distance_origin](
                                const Vector3d& final_position, const AdjustToken& final) {
            ip->OverlayRemoteSingleSelection(origin, final_position);
            IPS::Add(ip, *final.subspace);
        });
}

bool SnappingTool::AdjustAtDistance(Pick& closest, AdjustToken& token, const AdjustOpt& opt,
                                    const Subspace& restrict_subspace)
{
    if (!opt.fixed_distance_origin)
        return true;
    const Vector3d origin = *opt.fixed_distance_origin;
    if (opt.fixed_distance > 1e-5) {
        const auto exact =
            token.subspace->AdjustAtDistance(origin, closest->GetPoint(), opt.fixed_distance);
        if (!exact)
            return false;
        closest->Adjust(*exact);
        // An edge ends somewhere: what can't follow gives way.
        return Vector3d::Distance(*exact, closest->GetPoint()) < Selection::EPSILON;
    }

    if (token.subspace->Dimension() != 1 || !closest->CanRoundToCmScale())
        return true;
    if ((opt.force_ip_overlay || opt.align_isocele) &&
        AlignForIsoceleTriangle(*closest, origin, token))
        return true;
    if (!opt.follow_ctrl || !token.subspace->Contains(origin))
        return true;
    const Vector3d hand = GetPos(*opt.follow_ctrl);
    double distance = Vector3d::Distance(origin, hand);
    if (!TryRoundDistanceToCmScale(distance) || distance <= 1e-5)
        return true;

    const Vector3d before = closest->GetPoint();
    if (closest->AdjustAtDistance(origin, distance)) {
        const Vector3d moved = closest->GetPoint();
        if (token.subspace->Contains(moved) &&
            Vector3d::Distance(moved, before) < Selection::Current().DistanceVertexMin())
            return true;
    }
    const Vector3d along = closest->GetPoint() - origin;
    if (along.magnitude() > 1e-5) {
        const Vector3d direction = along.normalized();
        const Vector3d rounded = origin + direction * distance;
        if (Vector3d::Distance2(hand, rounded) < 0.95 * Vector3d::Distance2(hand, before)) {
            const Subspace line = Line(origin, direction).Shared();
            if (restrict_subspace && !restrict_subspace->Contains(*line))
                throw EmptyIntersection();
            closest = Select::GiveUpSelection(rounded);
            token.subspace = line;
            return true;
        }
    }
    closest->Adjust(before);
    return true;
}

// On an edge that leaves from a corner next to the origin: as far from the corner as the origin is.
bool SnappingTool::AlignForIsoceleTriangle(Select& closest, const Vector3d& org, AdjustToken& token)
{
    auto edge = closest.IfEdge();
    const double near = Selection::Current().DistanceEdgeMin();
    if (!edge || token.subspace->AbsoluteDistanceToPoint(org) < 0.5 * near)
        return false;
    const auto geometry = Selection::geometry();
    if (!geometry || !edge->fegeoms)
        return false;
    const auto definitions = edge->GetFaceEdgeDefinitions();
    auto access = geometry->TryReadAccess();
    if (!access)
        return false;
    for (const auto& [v, w] : {std::pair(edge->p2, edge->p1), std::pair(edge->p1, edge->p2)}) {
        if (!token.subspace->Contains(v))
            continue;
        for (const auto& definition : *definitions) {
            const FaceDefinition* face = definition->IfFace();
            if (!face)
                continue;
            for (const auto& [a, b, c] : face->EnumBiDirVertexTriplets()) {
                if (a != w || b != v || !org.IsBetweenPoints(b, c, Selection::EPSILON))
                    continue;
                const double distance = Vector3d::Distance(org, v);
                if (std::abs(Vector3d::Distance(v, closest.GetPoint()) - distance) >= near ||
                    !closest.AdjustAtDistance(v, distance))
                    continue;
                token.aov.push_back(
                    [org, corner = v](const Vector3d& final_position, const AdjustToken&) {
                        const auto mat = Selection::GetMaterial(Selection::ISOCELE_ALIGN_COLOR);
                        OverlayEdge(org, corner, mat, {.thickness = THICKER_LINE});
                        OverlayEdge(corner, final_position, mat, {.thickness = THICKER_LINE});
                    });
                return true;
            }
        }
    }
    return false;
}

// ── Round lengths ──

bool SnappingTool::TryRoundDistanceToCmScale(double& distance)
{
    if (!GetSnapRoundDistanceOption())
        return false;
    const double unit = current_centimeter_scale();
    distance = unit * RoundEven(distance / unit);
    return true;
}

void SnappingTool::ChangedSnapDistance()
{
    constexpr double FOOT = 0.3048;
    using Format = Model::LengthFormat;
    const auto model = Selection::GetModel();
    const Format format = model->length_format;
    // How large the snap distance is in the model, in steps of the thumb; or in feet.
    double a = GetSnapScale() / 0.0175 / DisplayScale();
    if (format != Format::Decimal)
        a /= FOOT;
    if (!(std::isfinite(a) && a > 0))
        a = 1;
    double parts = 1;
    while (a < 0.7 / parts)
        parts *= 10;
    double decade = 1 / parts;
    while (a > 7 * decade)
        decade *= 10;
    double unit = decade * (a / decade > 2.8 ? 0.05 : a / decade > 1.4 ? 0.02 : 0.01);
    if (format == Format::Engineering || (format != Format::Decimal && unit > 0.49)) {
        unit *= FOOT;
    } else if (format != Format::Decimal) { // inches and their parts
        constexpr std::pair<double, double> STEPS[] = {
            {0.45, 0.003175}, {0.9, 0.00635}, {1.8, 0.0127}, {3.6, 0.0254}, {7.5, 0.0508}};
        unit = 0.1524;
        for (const auto& [below, step] : STEPS)
            if (a < below) {
                unit = step;
                break;
            }
    }
    snapping->current_centimeter_scale = unit;
    Selection::Current().ChangedTopLevelScale(DisplayScale());
}

void SnappingTool::ChangedTopLevelScalePositionRotation(bool more_changes_coming)
{
    ChangedSnapDistance();
    if (auto plane = Offered<ISectionPlane>())
        plane->UpdateCutPlaneEffect(false);
    const auto model = Selection::GetModel();
    model->ChangedModelScale();
    model->ChangeHoleInGround();
    SkyboxPicker::FixCustomSkyboxOrientation();
    if (more_changes_coming)
        return;
    ZozeRevezu::FixDashedEdgeScale(DisplayScale());
    NearbyVertices::ClearCache();
}

// ── Turned as the constraint asks ──

Quaternion SnappingTool::GetRotConstrained(const Controller& controller,
                                           const AffineSubspace& subspace)
{
    const Quaternion own = GetRot(controller);
    const Vector3 up = own * Vector3(0, 1, 0);
    Vector3 forward = own * Vector3(0, 0, 1);
    if (auto plane = subspace.IfPlane()) {
        const Vector3 normal(plane->normal);
        return Look(glm::dot(normal, forward) < 0 ? -normal : normal, up);
    }
    if (auto line = subspace.IfLine()) {
        const Vector3 axis(line->axis);
        if (glm::dot(axis, axis) > std::numeric_limits<float>::epsilon())
            forward -= axis * (glm::dot(forward, axis) / glm::dot(axis, axis));
        return Look(forward, up);
    }
    return own;
}

PopupMenuItem SnappingTool::LockMenuItem(bool active)
{
    const std::string hint =
        IPS::CurrentlyLocked()
            ? ""
            : "Lock movements to the current\naxis or plane, even if you\nmove the controller "
              "away\n(like the shift key in SketchUp)";
    PopupMenuItem::ECheckbox checkbox = PopupMenuItem::ECheckbox::None;
    if (active && CurrentlyUsingSomeTool())
        if (const std::string text = IPS::GetDefaultLockMenuText(checkbox); !text.empty())
            return {text, checkbox, IPS::LockMenuSelected, hint};
    return {"lock direction", PopupMenuItem::Action(), hint};
}
