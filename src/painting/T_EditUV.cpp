#include "painting/T_EditUV.h"

#include "link/EditRecords.h"
#include "link/ExecuteOp.h"
#include "painting/MaterialPicture.h"
#include "tools/framework/CustomizeController.h"
#include "tools/snapping/LaserFinder.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(T_EditUV)

namespace {

constexpr double PIN_REACH = 0.05, PLANE_REACH = 0.09; // metres in the room
constexpr float BORDER = 0.005f;                       // metres in the room, too
constexpr int PULSE = 300;                             // microseconds

Vector3d OntoPlane(const Vector3d& point, const AffineSpace::Plane& plane)
{
    return plane.ProjectPointInside(point);
}

} // namespace

bool T_EditUV::Tile::HasArea() const
{
    const double sides = p01.magnitude() * p02.magnitude();
    return sides > 1e-10 && Vector3d::Cross(p01, p02).magnitude() > 1e-3 * sides;
}
Vector3d T_EditUV::Tile::Corner(Handle pin) const
{
    return pin == Handle::Rotate ? p0 + p01 : pin == Handle::Shear ? p0 + p02 : p0;
}

bool T_EditUV::StartPickingUVs(Controller& ctrl, const Ray& ray,
                               const std::shared_ptr<FaceDefinition>& face, bool on_front)
{
    const auto geometry = Selection::geometry();
    const auto access = geometry->WaitReadAccess();
    const auto picture = CurrentPicture(*face->GetSourceMaterial(on_front));
    Positioning at;
    at.source = std::make_shared<Materials::SourceUV>(face, on_front, access->CurrentGroup());
    if (!picture || !at.source->Active())
        return false;
    at.face = face;
    at.face_id = face->entity_id;
    at.on_front = on_front;
    at.hand = &ctrl;
    if (!FollowLaser(at, ray))
        return false;
    for (auto [own, from] : {std::pair{&at.opaque, templateOpaqueMat},
                             std::pair{&at.transparent, templateTransparentMat}}) {
        *own = Owned(from->Copy());
        (*own)->Set("_MainTex", picture);
    }
    use.Begin(std::move(at));
    return true;
}

// The tile at which the laser points, in the texture's present place.
bool T_EditUV::FollowLaser(Positioning& at, const Ray& ray) const
{
    const auto hit = LaserFinder::CtrlRayToPlane(ray, at.face->plane);
    at.laser_hits = hit.has_value();
    if (!hit)
        return false;
    const Vector3 point(*hit), ox = at.face->ortho_x, oy = at.face->ortho_y;
    const Vector2 uv = at.source->GetUV(point);
    const Vector2 d1 = at.source->ChangeAlong(ox), d2 = at.source->ChangeAlong(oy);
    const double det = double(d1.x) * d2.y - double(d1.y) * d2.x;
    if (!std::isfinite(det) || std::abs(det) < 1e-12)
        return at.laser_hits = false;
    auto way = [&](double u, double v) { // on which the texture runs on by so many repeats
        return Vector3d(ox) * ((u * d2.y - v * d2.x) / det) +
               Vector3d(oy) * ((v * d1.x - u * d1.y) / det);
    };
    const Vector2 beyond = uv - glm::floor(uv);
    at.tile = at.laid = {Vector3d(point) - way(beyond.x, beyond.y), way(1, 0), way(0, 1)};
    return true;
}

void T_EditUV::HandleDrag(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    OtherHandIsBusy();
    Positioning& at = *use;
    std::vector<Ref<Controller>> hands{&follow_ctrl};
    if (other_ctrl)
        hands.push_back(other_ctrl);
    if (at.hand && !at.hand->isReady())
        at.hand = nullptr;
    if (!at.hand) { // a press is meant, however near the other hand is to a pin
        auto asked = hands;
        if (std::ranges::any_of(hands, [](auto& hand) { return PressDown(*hand); }))
            std::erase_if(asked, [](auto& hand) { return !PressDown(*hand); });
        FindPin(at, asked);
    }
    if (!at.hand) {
        for (auto& hand : hands)
            if (!at.hand && PressDown(*hand))
                at.hand = hand;
    } else if (!StillPressingDown(*at.hand)) {
        at.hand = nullptr;
    }
    if (at.hand && at.handle == Handle::Initial) {
        const Ray ray = LaserFinder::CtrlRay(*at.hand);
        if (FollowLaser(at, ray))
            OverlayEdge(GetPos(*at.hand), *LaserFinder::CtrlRayToPlane(ray, at.face->plane),
                        applyMat);
    } else if (at.hand) {
        MovePin(at);
    }
    Draw(at);
    for (auto& hand : hands)
        CustomHint(*hand, Hints{.all_hints_disabled = true});
    if (at.handle == Handle::Initial || at.handle == Handle::NotActive)
        OverlayPointer(GetPos(follow_ctrl), GetRot(follow_ctrl), nullPtrPrefab);
}

void T_EditUV::FindPin(Positioning& at, const std::vector<Ref<Controller>>& hands) const
{
    const Selection& selection = Selection::Current();
    double nearest = selection.ScaleDistance(PIN_REACH);
    Handle found = Handle::NotActive;
    for (auto& hand : hands) {
        const Vector3d tip = GetPos(*hand);
        if (std::abs(at.face->plane.SignedDistanceToPoint(tip)) >
            selection.ScaleDistance(PLANE_REACH))
            continue;
        for (Handle pin : {Handle::Origin, Handle::Rotate, Handle::Shear}) {
            const double away =
                Vector3d::Distance(OntoPlane(tip, at.face->plane), at.tile.Corner(pin));
            if (away >= nearest)
                continue;
            nearest = away;
            found = pin;
            at.hand = hand;
        }
    }
    if (std::exchange(at.handle, found) != found && at.hand)
        at.hand->HapticPulse(PULSE);
    if (!at.hand)
        return;
    at.pin_from_hand = at.tile.Corner(found) - GetPos(*at.hand);
    at.grabbed = at.tile;
}

void T_EditUV::MovePin(Positioning& at) const
{
    if (at.handle == Handle::NotActive)
        return;
    const AffineSpace::Plane& plane = at.face->plane;
    Vector3d target = OntoPlane(GetPos(*at.hand) + at.pin_from_hand, plane);
    Pick closest =
        FindClosest(*at.hand, SnapCodes::ACCEPT_REFERENTIAL | SnapCodes::ACCEPT_ANYGROUP, target);
    try {
        AutoAdjust(closest, {.follow_ctrl = at.hand}, {}, plane.Shared());
        closest->FlashSnatchIcon(false);
        target = OntoPlane(closest->GetPoint(), plane);
    } catch (const EmptyIntersection&) { // nothing near lies in the face's plane
    }
    Tile moved = at.tile;
    if (at.handle == Handle::Origin) {
        moved.p0 = target;
    } else if (at.handle == Handle::Shear) {
        moved.p02 = target - moved.p0;
    } else {
        moved.p01 = target - moved.p0;
        const double before = at.grabbed.p01.magnitude();
        if (before > 1e-5)
            moved.p02 =
                Quaterniond::FromToRotationAlongAxis(at.grabbed.p01, moved.p01, plane.normal) *
                at.grabbed.p02 * (moved.p01.magnitude() / before);
    }
    if (moved.HasArea())
        at.tile = moved;
}

void T_EditUV::Draw(const Positioning& at) const
{
    const Tile& tile = at.tile;
    const Vector3 normal(at.face->plane.normal);
    const Vector3 inwards = at.on_front ? -normal : normal;
    const Quaternion turn = Look(inwards, glm::cross(inwards, Vector3(tile.p01)));
    const Quaternion skewed = Look(inwards, Vector3(tile.p02));
    for (auto [pin, looks, rotation] :
         {std::tuple{Handle::Origin, pinOrigin, turn}, std::tuple{Handle::Rotate, pinRotate, turn},
          std::tuple{Handle::Shear, pinShear, skewed}}) {
        auto shown = OverlayPointer(tile.Corner(pin), rotation, looks);
        ColorizePointer::SetGrayedOutMaterials(shown->object, at.handle != pin);
    }
    auto draw_tiles = [&](float from, float to, Mat mat) {
        auto corner = [&](float u, float v) -> UVCorner {
            return {tile.p0 + tile.p01 * double(u) + tile.p02 * double(v), {u, v}};
        };
        OverlayUVRectangle({corner(from, from), corner(to, from), corner(to, to), corner(from, to)},
                           mat);
    };
    draw_tiles(0, 1, editUVMat);
    if (at.handle == Handle::Initial)
        return;
    const Matrix4x4 place{Vector4(Vector3(tile.p01), 0), Vector4(Vector3(tile.p02), 0),
                          Vector4(normal, 0), Vector4(Vector3(tile.p0), 1)};
    OverlayFace(*at.face, at.opaque.Get(), {.tex_uv = glm::inverse(place)});
    OverlayGeneralPolygonBorder(*at.face, blackMaterial, {.thickness = BORDER});
    draw_tiles(-9, 10, at.transparent.Get());
}

bool T_EditUV::ContinueDragAfterAccept(Controller&, Ref<Controller>)
{
    const Positioning& at = *use;
    if (!at.laser_hits)
        return false;
    if (at.handle != Handle::NotActive) {
        Draw(at);
        return true;
    }
    if (at.tile != at.laid && at.face_id != 0)
        Send(at);
    return false;
}

void T_EditUV::Send(const Positioning& at) const
{
    const NativeTransform nat = ExecuteOp::GetNativeGroupTransform();
    auto record = NewRecord<KSetUV>();
    record->id = at.face_id;
    record->front = at.on_front;
    record->v_list =
        nat.Point3a({at.tile.p0, at.tile.Corner(Handle::Rotate), at.tile.Corner(Handle::Shear)});
    const TemporaryHiddenOverlays blinking;
    OverlayFace(*at.face, editingUVMat);
    ExecuteOp::ExecuteOperations(nat, {record, KApplyGeometry::Named("Texture position")});
}
