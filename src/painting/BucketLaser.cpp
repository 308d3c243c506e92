// What the laser of the paint bucket would paint, and how it says so.

#include "core/Options.h"
#include "painting/MaterialBaseContent.h"
#include "painting/T_Bucket.h"
#include "vrui/Pelmora.h"

using namespace engine;

namespace {

using Edge = Selection::SelectAlongEdge;

std::shared_ptr<Selection::SelectGroup> AsGroup(const Picks::Pick& pick)
{
    return std::dynamic_pointer_cast<Selection::SelectGroup>(pick);
}

// Of a group as a whole, or of the side of a face.
std::shared_ptr<SourceMaterial> PresentMaterial(const Picks::Pick& pick, bool on_front,
                                                bool inside_groups)
{
    // A group counts as a whole only if painting does not go inside it; otherwise the face within
    // it decides, as for a loose face. Null if there is neither.
    const auto group = AsGroup(pick);
    if (group && !inside_groups)
        return group->topggeom ? group->topggeom->gdef->material : nullptr;
    const auto on_face = T_Bucket::FaceIn(pick);
    return on_face && on_face->face ? on_face->face->GetSourceMaterial(on_front) : nullptr;
}

} // namespace

std::shared_ptr<Selection::SelectOnFace> T_Bucket::FaceIn(const Pick& pick)
{
    const auto group = AsGroup(pick);
    // The pick of a group carries what was hit inside it, so callers can treat faces in and
    // outside groups alike. Null for anything else.
    return std::dynamic_pointer_cast<Selection::SelectOnFace>(group ? group->item_select : pick);
}

Vector3 T_Bucket::FrontNormal(const Pick& pick)
{
    const auto on_face = FaceIn(pick);
    const auto group = AsGroup(pick);
    if (!on_face)
        return Vector3(0);
    return PaintedPlaces::FrontNormal(on_face->plane,
                                      group ? group->Matrix() : Matrix4x4d::identity);
}

bool T_Bucket::OnFront(const Controller& ctrl, const Pick& pick)
{
    // The front is seen when its normal points against the ray. Without a face the normal is zero,
    // which counts as the front.
    return glm::dot(FrontNormal(pick), LaserFinder::CtrlRay(ctrl).direction) <= 0;
}

T_Bucket::Pick T_Bucket::PresetTarget()
{
    // One unlocked face or group wins over any number of edges. Edges alone give the last of them;
    // two things, or anything of another kind, give none.
    int things = 0;
    Pick thing, edge;
    for (const Pick& one : Selection::Current().currently_selected) {
        if (std::dynamic_pointer_cast<Edge>(one)) {
            edge = one;
        } else if (std::dynamic_pointer_cast<Selection::SelectOnFace>(one) || AsGroup(one)) {
            thing = one;
            ++things;
        } else {
            return nullptr;
        }
    }
    if (things == 0)
        return edge;
    return things == 1 && !thing->IsLocked() ? thing : nullptr;
}

T_Bucket::Aim T_Bucket::AimLaser(Controller& ctrl, const Pick& preset, bool in_stroke) const
{
    Aim aim;
    Pick hit = preset;
    if (preset) {
        // With a preset nothing is traced: the ray is bent from the controller to the selection's
        // own point, and the panel is not looked for.
        aim.ray = LaserFinder::CtrlRay(ctrl);
        const Vector3 way = Vector3(preset->GetPoint()) - aim.ray.origin;
        aim.ray.direction = Normalized(way);
        aim.length = glm::length(way);
    } else {
        const LaserFinder::Hit found = LaserFinder::RayTrace(ctrl);
        aim.ray = found.ray;
        aim.length = found.time;
        hit = found.closest;
        // A stroke under way passes over the panel, so that painting does not turn into choosing a
        // material.
        if (!in_stroke && AimAtPanel(aim, ctrl))
            return aim;
    }
    if (!hit) {
        Miss(aim);
    } else if (const auto access = Access(ctrl)) {
        aim.on_front = OnFront(ctrl, hit);
        AimAt(aim, hit, bool(preset), in_stroke);
    } else {
        // The geometry is busy. The line looks as usual, but without a target there is nothing to
        // paint in this frame.
        aim.line = applyMat;
    }
    return aim;
}

// A trigger that is held takes each sphere that the laser passes.
bool T_Bucket::AimAtPanel(Aim& aim, Controller& ctrl) const
{
    const auto hit = MaterialBaseContent::TryPickMaterialFromRay(ctrl, aim.ray);
    if (!hit)
        return false;
    aim.length = hit->distance;
    // A negative index is a gap between the spheres. It still counts as a hit, so the laser does
    // not reach through the panel to the model.
    aim.line = hit->index >= 0 ? takeSphereMat : betweenSpheresMat;
    aim.hint = "select material";
    if (hit->index >= 0) {
        MaterialBaseContent::EnterTemporarilyFromAfar(hit->index);
        if (ctrl.triggerPressed())
            MaterialBaseContent::ClickOnTemporaryMaterial();
    }
    return true;
}

void T_Bucket::Miss(Aim& aim) const
{
    aim.line = cantApplyMat;
    aim.length = float(Selection::Current().ScaleDistance(LaserFinder::MISS_RAY_DISTANCE));
}

void T_Bucket::AimAt(Aim& aim, const Pick& hit, bool is_preset, bool in_stroke) const
{
    const bool selected = Selection::Current().IsTogetherWithSelection(*hit);
    // Outside a stroke, a group that belongs to the selection is taken as a whole. Once a stroke
    // runs, the selection no longer matters, and only the option or a preset keeps it out of
    // groups.
    aim.inside_groups = !is_preset && !GetWholeGroupsOption() && (in_stroke || !selected);
    const bool has_it = PresentMaterial(hit, aim.on_front, aim.inside_groups) ==
                        SceneLoader::Get<Materials>()->GetSelectedMaterial();
    // Only the look changes if the material is already there; the target is set below all the
    // same.
    aim.highlight = has_it ? changeMatNoop : changeMat;
    aim.line = has_it ? noopApplyMat : applyMat;

    // Edges come only from a preset. With the option off there is a hint but no target.
    if (is_preset && std::dynamic_pointer_cast<Edge>(hit)) {
        if (GetOptionEdgeColors()) {
            aim.hint = "paint selected edges";
            aim.target = hit;
        } else {
            aim.hint = "enable 'color edges' in settings";
            aim.line = cantApplyMat;
        }
        return;
    }
    std::string kind;
    const auto on_face = FaceIn(hit);
    const bool has_face = on_face && on_face->face;
    if (const auto group = AsGroup(hit)) {
        // Going inside needs a face to paint, while a group as a whole does without one.
        const bool paintable = group->IsSubgroup(true) && (has_face || !aim.inside_groups);
        // Leaves before the target is set, so a locked group shows its hint and cannot be painted.
        if (paintable && AimIsLocked(aim, *group))
            return;
        if (paintable)
            kind = aim.inside_groups ? "face inside group/component"
                                     : group->topggeom->gdef->cdef->Kind();
        if (aim.inside_groups && !has_it)
            aim.highlight = changeMatDigSubgroup;
    } else if (has_face) {
        kind = "face";
    }
    if (kind.empty()) {
        aim.line = cantApplyMat;
        // A laser that hits something unpaintable is drawn as long as a miss; a preset keeps its
        // length up to the selection.
        if (!is_preset)
            Miss(aim);
        return;
    }
    aim.target = hit;
    aim.hint = "paint " + (selected ? "selection" : kind);
}

bool T_Bucket::AimIsLocked(Aim& aim, const Selection::SelectGroup& group) const
{
    // The group's own hint goes first. The further check matters only when painting goes inside.
    if (const auto hint = group.LockedHint())
        aim.hint = *hint;
    else if (aim.inside_groups && PaintStroke::IsLocked(group))
        aim.hint = "locked group/component";
    else
        return false;
    aim.line = cantApplyMat;
    return true;
}

void T_Bucket::DrawAim(Controller& ctrl, const Aim& aim) const
{
    CustomHint(ctrl, aim.hint);
    OverlayPointer(GetPos(ctrl), GetRot(ctrl));
    OverlayRay(aim.ray, aim.length, aim.line);
}

// The target must be a group or hold a face, for FaceIn is dereferenced below; an edge does not
// qualify. While the geometry is busy nothing is drawn.
void T_Bucket::DrawHighlight(const Aim& aim)
{
    const auto group = AsGroup(aim.target);
    const auto access = Selection::geometry()->TryReadAccess();
    if (!access)
        return;
    if (group && !aim.inside_groups) {
        const auto box = Selection::SelectGroup::GetNABounds(*access, *group->topggeom, 0);
        constexpr float EDGE = 0.02f; // metres in the room
        const Vector3 head =
            model().transform->PointToLocal(Pelmora::GetHeadTransform()->Position());
        if (box.Contains(head)) // whose sides would lie over all that one sees
            OverlayBoxEdges(box, aim.line, {.thickness = EDGE});
        else
            OverlayBox(box, aim.highlight, {.edges = false});
        return;
    }
    PolygonBuilder shape;
    // For a face in a group the group's painted places are passed along; a loose face has an empty
    // list.
    PaintedPlaces::Draw(shape, *FaceIn(aim.target)->face, aim.on_front,
                        group ? PaintedPlaces::Of(group->ggeom)
                              : std::vector<std::shared_ptr<GroupGeometry>>());
    shape.BuildMesh(aim.highlight);
}
