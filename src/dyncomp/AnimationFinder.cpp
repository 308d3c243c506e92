#include "dyncomp/AnimationFinder.h"

#include "dyncomp/AnimationContext.h"
#include "geometry/SourceMaterial.h"
#include "tools/selecting/SelectionCommands.h"
#include "tools/snapping/LaserFinder.h"
#include "tools/snapping/Selection.h"
#include "tools/snapping/SnapFrame.h"

using namespace engine;

namespace {

constexpr float INFINITE = std::numeric_limits<float>::infinity();
constexpr float EPSILON = 1e-5f; // metres

GroupBox PlacedBox(const Geometry::ReadAccess& access, const AnimationFinder::Group& ggeom)
{
    return {access.ComputeBounds(*ggeom->gdef->cdef),
            PositionTweaks::TweakMatrix(PositionTweaks::FetchPositionTweaks(), ggeom)};
}

// Whether a face stands in the way. One sees through glass, and groups that have moved aren't where
// the model has them.
bool IsHidden(const Geometry::BVHAccess& access, const Ray& ray, float range)
{
    LaserFinder::IgnoredFaces passed;
    while (const auto face = LaserFinder::Th_RayTrace(access, ray, range, false, passed)) {
        const bool front = glm::dot(Vector3(face->GetLocalPlane().normal), ray.direction) < 0;
        const auto material = face->ShownMaterial(front);
        if (face->group_geom->hs_anim <= 1 && (!material || material->IsFullyOpaque()))
            return true;
        passed.insert(face.get());
    }
    return false;
}

} // namespace

// ── One box ──

GroupBox::GroupBox(const Bounds& bounds, const Matrix4x4d& place)
{
    const NotAlignedBounds box(bounds, place);
    center = box.center;
    axes = box.ComputeOrthonormalBasis();
    for (int i = 0; i < 3; ++i)
        extents[size_t(i)] = std::abs(glm::dot(box.GetAxis(i), axes[size_t(i)]));
}

float GroupBox::Distance(Vector3 point) const
{
    float distance = -INFINITE;
    for (size_t i = 0; i < 3; ++i)
        distance = std::max(distance, std::abs(glm::dot(point - center, axes[i])) - extents[i]);
    return distance;
}

std::optional<float> GroupBox::Enter(Vector3 from, Vector3 direction) const
{
    float enter = 0;
    for (size_t i = 0; i < 3; ++i) {
        const float side = glm::dot(from - center, axes[i]), outside = std::abs(side) - extents[i];
        const float along = glm::dot(direction, axes[i]), approach = side < 0 ? along : -along;
        if (outside > EPSILON && approach > EPSILON)
            enter = std::max(enter, outside / approach);
    }
    if (Distance(from + direction * enter) < EPSILON)
        return enter;
    return std::nullopt;
}

Vector3 GroupBox::MoveInside(Vector3 point) const
{
    Vector3 inside = point;
    for (size_t i = 0; i < 3; ++i) {
        const float side = glm::dot(point - center, axes[i]), outside = std::abs(side) - extents[i];
        if (outside > 0)
            inside -= axes[i] * (side > 0 ? outside : -outside);
    }
    return inside;
}

// ── Searching ──

struct AnimationFinder::Search {
    Vector3 position, forward;
    float touch_distance;
    bool only_touch; // then it also says how far the hand may move without touching anything
    struct {         // what the section plane leaves of the ray
        Ray ray;
        float begin, length;
    } kept = {};
};

AnimationFinder::Request& AnimationFinder::RequestOf(const Controller& ctrl)
{
    auto& request = animation_requests.at(size_t(ctrl.index()));
    if (!request)
        request = std::make_shared<Request>();
    return *request;
}

Ray AnimationFinder::GetRay(const Controller& ctrl)
{
    return LaserFinder::CtrlRay(ctrl);
}

AnimationFinder::Found AnimationFinder::TryFind(const Controller& ctrl, float touch_distance)
{
    SnapFrame::Now().uses_laser = true;
    const Ray ray = GetRay(ctrl);
    Search search{ray.origin, ray.direction, touch_distance, false};
    LaserFinder::IntersectRayWithSectionPlane(ray, search.kept.ray, search.kept.begin,
                                              search.kept.length);
    Schedule(ctrl, search);

    Found found = LastAnswer(ctrl);
    const auto selected = SelectionCommands::SingleSelectedGroup();
    if (found.IsTouched() || !selected || selected.locked || !CanBeFound(*selected.group))
        return found;
    if (auto access = Selection::geometry()->TryReadAccess())
        if (const auto enter =
                PlacedBox(*access, selected.group).Enter(ray.origin, ray.direction)) {
            found.ggeom = selected.group;
            found.distance = *enter;
        }
    return found;
}

AnimationFinder::Group AnimationFinder::TryFindHover(const Controller& ctrl)
{
    constexpr float REACH = 1.9f; // of a hand that holds another tool
    const Vector3 position = GetRay(ctrl).origin;
    Request& request = RequestOf(ctrl);
    Group touched;
    {
        std::lock_guard hold(request.lock);
        touched = request.ggeom;
        request.inside_avoidance_sphere =
            !touched && glm::distance(position, request.center_avoidance_sphere) <
                            request.radius_avoidance_sphere;
        if (request.inside_avoidance_sphere)
            return nullptr;
    }
    Schedule(ctrl,
             {position, Vector3(0), REACH * float(Selection::Current().DistanceFaceMin()), true});
    return touched;
}

AnimationFinder::Found AnimationFinder::LastAnswer(const Controller& ctrl)
{
    const Ray ray = GetRay(ctrl);
    Found found{.position = ray.origin, .forward = ray.direction};
    Request& request = RequestOf(ctrl);
    std::lock_guard hold(request.lock);
    found.ggeom = request.ggeom;
    found.distance = request.distance;
    request.inside_avoidance_sphere = false;
    return found;
}

AnimationFinder::Group AnimationFinder::TryGetResult(const Controller& ctrl)
{
    const Found found = LastAnswer(ctrl);
    const auto selected = SelectionCommands::SingleSelectedGroup();
    return found.IsTouched() || !selected || selected.locked ? found.ggeom : selected.group;
}

void AnimationFinder::Schedule(const Controller& ctrl, const Search& search)
{
    auto geometry = Selection::geometry();
    if (!geometry)
        return;
    RequestOf(ctrl);
    auto request = animation_requests.at(size_t(ctrl.index()));
    request->jobs.Schedule([finder = shared_from_this(), geometry, request, search] {
        finder->Th_Search(*geometry, *request, search);
    });
}

bool AnimationFinder::CanBeFound(const GroupGeometry& ggeom)
{
    return ggeom.visibility != GroupGeometry::Visibility::Hidden &&
           AnimationContext::GroupIsClickable(*ggeom.gdef);
}

void AnimationFinder::Th_Search(Geometry& geometry, Request& request, const Search& search)
{
    const auto tweaks = PositionTweaks::FetchPositionTweaks();
    Group touched, hit;
    float touch = search.touch_distance, enter = INFINITE, radius = INFINITE;
    {
        auto access = geometry.TryReadAccess();
        if (!access)
            return; // the last answer stands
        for (const auto& cdef : *Th_CDefsWithAnimations(*access)) {
            const Bounds bounds = access->ComputeBounds(*cdef);
            for (const auto& ggeom : cdef->rendered_groups.All()) {
                if (!CanBeFound(*ggeom))
                    continue;
                const GroupBox box(bounds, PositionTweaks::TweakMatrix(tweaks, ggeom));
                const float distance = box.Distance(search.position);
                if (distance < touch) {
                    touched = ggeom; // of several the one in which it is deepest
                    touch = distance;
                } else if (search.only_touch) {
                    radius = std::min(radius, distance - touch);
                } else if (!touched) {
                    const auto found = box.Enter(search.position, search.forward);
                    if (found && *found < enter) {
                        hit = ggeom;
                        enter = *found;
                    }
                }
            }
        }
    }
    if (hit && !touched) {
        auto access = geometry.TryBVHAccess();
        if (!access)
            return;
        const float range =
            std::min(search.kept.length, enter - search.touch_distance - search.kept.begin);
        if (IsHidden(*access, search.kept.ray, range)) {
            hit = nullptr;
            enter = INFINITE;
        }
    }
    std::lock_guard hold(request.lock);
    if (request.inside_avoidance_sphere)
        return;
    request.ggeom = touched ? touched : hit;
    request.distance = touched ? 0 : enter;
    request.center_avoidance_sphere = search.position;
    request.radius_avoidance_sphere = touched ? -1 : radius;
}

Vector3 AnimationFinder::TryMovePointInsideGroupBoundary(Vector3 pt, const Group& ggeom)
{
    auto access = Selection::geometry()->TryReadAccess();
    if (!access)
        return pt;
    return PlacedBox(*access, ggeom).MoveInside(pt);
}

// ── Definitions with places that can be clicked ──

void AnimationFinder::ComputeCDefsWithAnimation()
{
    auto geometry = Selection::geometry();
    if (!geometry || scanning.exchange(true))
        return;
    scans.Schedule([finder = shared_from_this(), geometry] {
        if (auto access = geometry->TryReadAccess())
            finder->Th_CDefsWithAnimations(*access);
        else
            finder->scanning = false; // asked again
    });
}

// Each definition is looked at once, and what lies inside of one that is clicked is part of it.
static std::vector<std::shared_ptr<ComponentDefinition>>
FindClickable(const Geometry::ReadAccess& access)
{
    OrderedSet<std::shared_ptr<ComponentDefinition>> clickable, seen;
    std::vector<std::shared_ptr<ComponentDefinition>> open{access.CurrentCDef()};
    while (!open.empty()) {
        const auto cdef = std::move(open.back());
        open.pop_back();
        for (const auto& [id, gdef] : cdef->subgroups())
            if (AnimationContext::GroupIsClickable(*gdef))
                clickable.insert(gdef->cdef);
            else if (seen.insert(gdef->cdef))
                open.push_back(gdef->cdef);
    }
    return {clickable.begin(), clickable.end()};
}

std::shared_ptr<const AnimationFinder::CDefs>
AnimationFinder::Th_CDefsWithAnimations(const Geometry::ReadAccess& access)
{
    {
        std::lock_guard hold(lock);
        if (cdefs_with_animations)
            return cdefs_with_animations;
    }
    auto found = std::make_shared<const CDefs>(FindClickable(access)); // one thread does this
    std::lock_guard hold(lock);
    cdefs_with_animations = found;
    return found;
}
