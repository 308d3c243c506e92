/*
 * Holds the section plane, passes it to the shaders and to the others in a session, draws its
 * marker, and keeps picks off what is cut away. Display shows a plane that is still moving and
 * leaves fixed_plane empty, so that picks aren't limited by it meanwhile. FixAndSend then fixes
 * and shares it, or Restore brings back the earlier one. SelectSectionPlane is the plane as
 * something picked, and its handle methods call these three.
 */
#include "notes/SectionPlane.h"

#include "core/CheckFinite.h"
#include "core/MessageBox.h"
#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "engine/frame/Frame.h"
#include "engine/platform/Numbers.h"
#include "link/ICloudSide.h"
#include "link/NetworkConn.h"
#include "render/VSM_Quorvane.h"
#include "tools/snapping/Selection.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

namespace {

constexpr const char* SHADOW_PREFERENCE = "unity_section_shadows";
constexpr double ON_THE_PLANE = 1e-5; // metres

} // namespace

SectionPlane& SectionPlane::Current()
{
    static RunState<SectionPlane> plane;
    return *plane;
}

SectionPlane::SectionPlane()
{
    Offer<ISectionPlane>(this);
    model_begins = Model::Begins().Add([this] {
        display_cutplane = {};
        SceneLoader::OneShotEvent([] { Current().UpdateCutPlaneEffect(true); });
    });
}
SectionPlane::~SectionPlane()
{
    Model::Begins().Remove(model_begins);
    TakeBack<ISectionPlane>(this);
}

// ── Placing ──

void SectionPlane::Display(const CutPlaneParameters& changed)
{
    // Marks the frame, so that values arriving from others don't replace the plane under the hand.
    DisplayCutPlaneCurrentlyModified();
    display_cutplane = changed;
    display_cutplane.fixed_plane.reset();
    UpdateCutPlaneEffect(true);
    OverlaySectionPlanePointer(markers.moving);
}

void SectionPlane::FixAndSend()
{
    if (!display_cutplane.cutplane_enabled)
        return;
    // Must come before sending, since a plane that isn't fixed is sent as an empty list, which
    // means there is none.
    display_cutplane.FixPlaneNow();
    SendCutPlaneToOtherPlayers();
}

// Nothing is sent, because Display didn't share the move either.
void SectionPlane::Restore(const CutPlaneParameters& before)
{
    display_cutplane = before;
    display_cutplane.FixPlaneNow();
    UpdateCutPlaneEffect(true);
}

void SectionPlane::EraseSectionPlane()
{
    if (!display_cutplane.cutplane_enabled)
        return;
    display_cutplane = {};
    UpdateCutPlaneEffect(true);
    SendCutPlaneToOtherPlayers();
}

void SectionPlane::DisplayCutPlaneCurrentlyModified()
{
    display_cutplane_lock = Frame::Number();
}

// ── What others of the session see ──

void SectionPlane::SendCutPlaneToOtherPlayers() const
{
    auto cloud = Offered<ICloudSide>();
    if (!cloud || !SceneLoader::Get<NetworkConn>()->IsConnectedMultiplayer())
        return;
    std::vector<double> values; // empty: there is none
    // Six numbers, the centre and then the normal, as SetSharedSectionPlane reads them.
    if (display_cutplane.PlaneFixed())
        values = KApplyGeometry::Vec3a({display_cutplane.center, display_cutplane.normal});
    cloud->UpdateSharedData("section_plane", values);
}

// Returns true if the values were not taken because the plane was moved here just now, and false
// otherwise, also when it refuses them. After a change in frame 100, frames 100 to 102 give true
// and frame 103 takes the values.
bool SectionPlane::SetSharedSectionPlane(const std::vector<double>& values)
{
    constexpr int OWN_CHANGES_WIN = 3; // frames
    if (display_cutplane_lock && Frame::Number() - *display_cutplane_lock < OWN_CHANGES_WIN)
        return true;
    CutPlaneParameters shared;
    // Fewer than six values leave the default, which removes the plane here.
    if (values.size() >= 6) {
        const std::vector<Vector3d> points = QCommand::Vec3dList(std::span(values).first(6));
        const Vector3d center = points[0], normal = points[1].normalized();
        if (!CheckFinite::IsFinite(center) || !CheckFinite::IsFinite(normal))
            return false; // it would cut everything away
        shared = CutPlaneParameters(center, normal, Look(Vector3(normal)));
        shared.FixPlaneNow();
    }
    // Shown but not sent on, as the values came from the session.
    display_cutplane = shared;
    UpdateCutPlaneEffect(true);
    return false;
}

// ── The picture ──

void SectionPlane::UpdateCutPlaneEffect(bool update_shadows)
{
    constexpr float APART = 2e-4f; // metres, for what lies in the plane itself
    // The earlier state is needed at the end: shadows must also be computed anew when the plane
    // has just gone.
    const bool was_cutting = std::exchange(is_cutting, display_cutplane.cutplane_enabled);
    Properties& shaders = GlobalProperties();
    shaders.SetKeyword("CUTPLANE_ENABLED", is_cutting);
    if (is_cutting) {
        const Vector3 normal(display_cutplane.normal), center(display_cutplane.center);
        // Points p on the plane satisfy dot(normal, p) + distance = 0. With the centre at (0, 2,
        // 0) and the normal (0, 1, 0), distance is -2, and the two planes below lie at heights
        // 2.0002 and 1.9998.
        const float distance = -glm::dot(normal, center);
        shaders.Set("CutPlane_PlanePos", Vector4(normal, distance - APART));
        shaders.Set("CutPlane_StemPlanePos", Vector4(normal, distance + APART));
        shaders.Set("CutPlane_Shadows", float(GetShadowMode()));
    }
    if (update_shadows && (is_cutting || was_cutting))
        SceneLoader::Get<VSM_Quorvane>()->RecomputeIncremental();
}

SectionPlane::ShadowMode SectionPlane::GetShadowMode()
{
    if (!shadow_mode) {
        // Read once and then kept in shadow_mode. A value that is no number, or anything but 1 or
        // 2, counts as 0.
        const int stored = ParseInt(MessageBox::ReadRegistry(SHADOW_PREFERENCE, "0")).value_or(0);
        shadow_mode = ShadowMode(stored == 1 || stored == 2 ? stored : 0);
    }
    return *shadow_mode;
}

void SectionPlane::SetShadowMode(int value)
{
    shadow_mode = ShadowMode(value);
    SceneLoader::OneShotEvent([] { Current().UpdateCutPlaneEffect(true); });
    MessageBox::WriteRegistry(SHADOW_PREFERENCE, std::to_string(value));
}

void SectionPlane::OverlaySectionPlanePointer(Ref<O_Pointer> marker)
{
    if (!display_cutplane.cutplane_enabled)
        return;
    OverlayDrawing::OverlayPointer(display_cutplane.center, display_cutplane.rotation, marker);
    // Lets OverlaySectionPlane see that a marker has been drawn in this frame. It therefore has to
    // run after those that draw the moving or selected one, or both would appear.
    marker_frame = Frame::Number();
}

void SectionPlane::OverlaySectionPlane()
{
    if (marker_frame != Frame::Number())
        OverlaySectionPlanePointer(markers.fixed);
}

// ── Picking the plane ──

std::optional<AffineSpace::Plane> SectionPlane::TryGetSectionPlane() const
{
    return display_cutplane.fixed_plane;
}

Picks::Pick SectionPlane::FindSectionPlaneIfClose(const Vector3d& position) const
{
    constexpr double REACH = 0.045; // metres in the room, round the marker
    const Selection& selection = Selection::Current();
    const auto& plane = display_cutplane.fixed_plane;
    // The position must be near the plane and also near its centre, where the marker is; elsewhere
    // on the plane nothing is picked.
    if (!plane || plane->AbsoluteDistanceToPoint(position) >= selection.DistanceFaceMin() ||
        Vector3d::Distance(position, display_cutplane.center) > selection.ScaleDistance(REACH))
        return nullptr;
    return std::make_shared<::SelectSectionPlane>(display_cutplane, position);
}

// Needs only a fixed plane and doesn't ask how far away the position is.
Picks::Pick SectionPlane::SelectSectionPlane(const Vector3d& position)
{
    if (!display_cutplane.PlaneFixed())
        return nullptr;
    return std::make_shared<::SelectSectionPlane>(display_cutplane, position);
}

SelectSectionPlane::SelectSectionPlane(const CutPlaneParameters& plane, const Vector3d& position)
    : param(plane)
{
    param.FixPlaneNow();
    Adjust(position);
}

void SelectSectionPlane::Flash(Color)
{
    SectionPlane& plane = SectionPlane::Current();
    plane.OverlaySectionPlanePointer(plane.markers.selected);
}

// Counts from param, which a move leaves as it was, so delta is the whole way since the start and
// not the step since the last call.
void SelectSectionPlane::MoveHandleDrag(const Vector3d& delta)
{
    Moving({param.center + delta, param.normal, param.rotation});
}
void SelectSectionPlane::MoveHandleDrag(const Matrix4x4d& transform)
{
    // A direction must not be shifted, hence MultiplyVector; it is normalised in case the
    // transform scales.
    const Vector3d normal = transform.MultiplyVector(param.normal).normalized();
    // Carries the marker's own upward direction along, so that it also follows a turn about the
    // normal, which the normal alone wouldn't show.
    const Vector3d up = transform.MultiplyVector(Vector3d(param.rotation * Vector3(0, 1, 0)));
    Moving({transform.MultiplyPoint(param.center), normal, Look(Vector3(normal), Vector3(up))});
}
void SelectSectionPlane::Moving(const CutPlaneParameters& new_param)
{
    moving = true;
    SectionPlane::Current().Display(new_param);
}
void SelectSectionPlane::MoveHandleAccept()
{
    SectionPlane::Current().FixAndSend();
    moving = false;
}
void SelectSectionPlane::MoveHandleCancel()
{
    // Without a drag before it, a cancel changes nothing.
    if (std::exchange(moving, false))
        SectionPlane::Current().Restore(param);
}

// ── What else can be picked: nothing that is cut away ──

bool SectionPlane::ConfirmPickVertex(const Vector3d& point) const
{
    const auto& plane = display_cutplane.fixed_plane;
    // The side that the normal points to is kept. The margin lets points in the plane itself pass
    // despite rounding: -0.000005 is accepted, -0.001 is not.
    return !plane || plane->SignedDistanceToPoint(point) > -ON_THE_PLANE;
}

// Accepts the picked place if it is kept. Otherwise it moves fraction to where the edge meets the
// plane, and accepts that only if it is close to the place picked. fraction may have changed even
// if the result is false.
bool SectionPlane::ConfirmPickEdge(const Vector3d& p1, const Vector3d& p2, double& fraction,
                                   bool& exact_fraction) const
{
    const auto& plane = display_cutplane.fixed_plane;
    if (!plane)
        return true;
    auto point_at = [&](double part) { return p1 + (p2 - p1) * part; };
    const Vector3d picked = point_at(std::clamp(fraction, 0.0, 1.0));
    if (ConfirmPickVertex(picked))
        return true;
    const double height1 = plane->SignedDistanceToPoint(p1),
                 height2 = plane->SignedDistanceToPoint(p2);
    if (height1 < ON_THE_PLANE && height2 < ON_THE_PLANE)
        return false;
    // The picked place is cut away and one end is not, so the heights differ in sign and the
    // divisor isn't zero. Heights of 3 and -1 give 3 / 4 = 0.75.
    fraction = height1 / (height1 - height2); // where it meets the plane
    exact_fraction = true;
    return Vector3d::Distance(point_at(fraction), picked) <
           Selection::Current().DistanceVertexMin();
}

// Moves the point to the nearest place where both meet, if that isn't far.
bool SectionPlane::MoveOntoCut(Vector3d& point, const AffineSubspace& in) const
{
    // Needs a fixed plane; the callers make sure of it, since ConfirmPickVertex refuses a point
    // only if there is one.
    Subspace cut = display_cutplane.fixed_plane->Shared();
    // Narrows cut to what both have in common, and fails if that is nothing, as with a parallel
    // plane.
    if (!AffineSubspace::TryIntersect(cut, in))
        return false;
    // The point is moved even if it then proves too far and the result is false.
    const Vector3d picked = std::exchange(point, cut->ProjectPointInside(point));
    return Vector3d::Distance(point, picked) < Selection::Current().DistanceVertexMin();
}

bool SectionPlane::ConfirmPickFace(const FaceGeometry& face, Vector3d& point) const
{
    // The line where both planes meet runs on beyond the face, so the moved point must also lie
    // inside its outline.
    return ConfirmPickVertex(point) ||
           (MoveOntoCut(point, face.GetLocalPlane()) && face.PointInsideFace(point));
}

SectionPlane::Confirmed SectionPlane::ConfirmPickSubspace(Vector3d& point,
                                                          const AffineSubspace& in) const
{
    if (ConfirmPickVertex(point))
        return Confirmed::Yes;
    // Moved tells the caller that point is no longer the place it passed in. With No it may have
    // changed as well and shouldn't be used.
    return MoveOntoCut(point, in) ? Confirmed::Moved : Confirmed::No;
}
