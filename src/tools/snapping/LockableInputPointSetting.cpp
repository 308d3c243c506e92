/*
 * Holds a dragged point to a line or a plane and works out where a pick lands on it. Each frame
 * gathers one guide for each input point; a click through HoverOverAlignmentGuide or the menu
 * copies one of them into locked_subspace, which outlives the guides until it is released or
 * reset. SelectLocked reads this shared state when it is built. For a pick of nothing it first
 * tries a virtual ray from the hand, then falls back to crossing the lock with a picked plane, or
 * to projecting the pick onto the lock.
 */
#include "tools/snapping/LockableInputPointSetting.h"

#include "core/CheckFinite.h"
#include "tools/snapping/SnappingTool.h"

using namespace engine;

// The fields down to follow_ctrl are for one frame, and Clear resets them, except the final
// position, which counts only while active is set. The locked ones last across frames, and the
// origin and the fraction mean something only while locked_subspace is set.
struct LockableInputPointSetting::State {
    bool active = false; // this frame's guides are complete
    Vector3d final_controller_position;
    OrderedMap<InputPointRef, Subspace> guide_subspaces; // a line or a plane for each point
    InputPointRef cache_initial_ip;                      // the tool's own point
    Ref<Controller> follow_ctrl;
    Subspace locked_subspace; // none: unlocked
    Vector3d locked_origin;
    // Where the icon sits between the origin and the final position; none: locked by the menu.
    std::optional<double> locked_segment_fraction;
};

LockableInputPointSetting::State& LockableInputPointSetting::Now()
{
    static RunState<State> state;
    return *state;
}

namespace {

bool CanBeLocked(const AffineSubspace& subspace)
{
    // A point would leave nothing to drag, and all of space would hold nothing back.
    return subspace.Dimension() == 1 || subspace.Dimension() == 2;
}

} // namespace

// ── The frame ──

void LockableInputPointSetting::Reset()
{
    // Clear leaves the lock alone, so it is dropped here first.
    Now().locked_subspace = nullptr;
    Clear();
}

void LockableInputPointSetting::Clear()
{
    State& now = Now();
    now.active = false;
    now.guide_subspaces.clear();
    now.cache_initial_ip = nullptr;
    now.follow_ctrl = {};
}

void LockableInputPointSetting::Start(InputPointRef default_input_point,
                                      Ref<Controller> follow_ctrl)
{
    // Also turns active off, so CurrentlyLocked answers no until SetFinalPosition. The
    // SelectLocked constructor reads locked_subspace directly and can still use the lock in
    // between.
    Clear();
    Now().cache_initial_ip = std::move(default_input_point);
    Now().follow_ctrl = follow_ctrl;
}

void LockableInputPointSetting::Add(const InputPointRef& ip, const AffineSubspace& subspace)
{
    // The guide has to pass through its point, so it is widened if needed: a line beside the point
    // becomes the plane through both, while a plane beside it becomes all of space and is dropped.
    // Unlike TryAdd, this replaces a guide that the point already has.
    const Subspace guide = subspace.UnionPoint(ip->GetPosition());
    if (CanBeLocked(*guide))
        Now().guide_subspaces[ip] = guide;
}

bool LockableInputPointSetting::TryAdd(const InputPointRef& ip, const Subspace& subspace)
{
    auto& guides = Now().guide_subspaces;
    // Takes the guide only as it is: one that misses the point is refused instead of widened, and
    // the first guide of a point stays.
    if (!CanBeLocked(*subspace) || !subspace->Contains(ip->GetPosition()) || guides.contains(ip))
        return false;
    guides[ip] = subspace;
    return true;
}

void LockableInputPointSetting::SetFinalPosition(const Picks::Select& closest)
{
    Now().final_controller_position = closest.GetPoint();
    // From here on the guides can be hovered over and locked, and the lock reads as active. Add
    // the guides before this.
    Now().active = true;
    if (auto locked = dynamic_cast<const SelectLocked*>(&closest))
        locked->FlashFinalPosition();
}

// ── The lock ──

bool LockableInputPointSetting::CurrentlyLocked()
{
    return Now().active && Now().locked_subspace;
}

bool LockableInputPointSetting::CurrentlyLocked(Subspace& locked_subspace)
{
    // Filled in either way, so a caller can project onto it without asking whether there is a
    // lock.
    locked_subspace = CurrentlyLocked() ? Now().locked_subspace : WholeSpace::singleton();
    return CurrentlyLocked();
}

bool LockableInputPointSetting::CurrentlyLockedAndShowingIcon()
{
    return CurrentlyLocked() && Now().locked_segment_fraction;
}

LockableInputPointSetting::LockResult LockableInputPointSetting::MakeLockResult()
{
    // Asked after HoverOverAG, so it already tells of a lock that the same click has made.
    return Now().locked_subspace ? LockResult::Locked : LockResult::Unlocked;
}

LockableInputPointSetting::LockResult LockableInputPointSetting::HoverOverAlignmentGuide(
    const std::optional<Vector3d>& other_ctrl_position, const Selection& selection,
    const InputPointRef& initial_ip, Vector3d& lock_position, bool click)
{
    State& now = Now();
    lock_position = {};
    if (!now.active)
        return LockResult::None;
    if (now.locked_subspace) {
        // Made by the menu: there is no icon to click on, so a click here doesn't release it.
        if (!now.locked_segment_fraction)
            return LockResult::LockedWithoutIcon;
        if (!click) {
            // The icon keeps its share of the way while the drag goes on. At 0.3 it sits at 3 when
            // the final position is 10 away, and at 6 when it is 20 away.
            lock_position = Vector3d::LerpUnclamped(
                now.locked_origin, now.final_controller_position, *now.locked_segment_fraction);
            return LockResult::Locked;
        }
        // Released, but the hover goes on below, so the result is Unlocked if the hand is still
        // over a guide and None if not.
        now.locked_subspace = nullptr;
        click = false; // the same click doesn't lock again
    }
    if (!other_ctrl_position)
        return LockResult::None;
    // The tool's own point is tried before the selected ones, so it wins where guides overlap.
    if (initial_ip &&
        HoverOverAG(*other_ctrl_position, selection, initial_ip, lock_position, click))
        return MakeLockResult();
    for (const InputPointRef& ip : selection.input_points)
        if (HoverOverAG(*other_ctrl_position, selection, ip, lock_position, click))
            return MakeLockResult();
    return LockResult::None;
}

bool LockableInputPointSetting::HoverOverAG(const Vector3d& position, const Selection& selection,
                                            const InputPointRef& ip, Vector3d& lock_position,
                                            bool click)
{
    State& now = Now();
    const auto guide = now.guide_subspaces.find(ip);
    const Vector3d from = ip->GetPosition(), along = now.final_controller_position - from;
    const double length2 = along.sqrMagnitude();
    // The length is tested before the division below, which would blow up while the final position
    // still sits on the point.
    if (guide == now.guide_subspaces.end() || length2 < Selection::EPSILON * Selection::EPSILON ||
        !position.IsBetweenPoints(from, now.final_controller_position,
                                  selection.DistanceVertexMin()))
        return false;
    // The hand's share of the way, measured along the guide. From 0 to (10, 0, 0), a hand at (4,
    // 1, 0) gives 40 / 100 = 0.4 and the position (4, 0, 0).
    const double fraction = Vector3d::Dot(position - from, along) / length2;
    lock_position = from + along * fraction;
    if (click) {
        now.locked_subspace = guide->second;
        now.locked_origin = from;
        // At an end the icon would cover the point or the final position. A fraction of 1.02 is
        // stored as 0.999, while lock_position keeps the unclamped one for this call.
        now.locked_segment_fraction = std::clamp(fraction, 0.001, 0.999); // on neither end
    }
    return true;
}

std::string LockableInputPointSetting::GetDefaultLockMenuText(PopupMenuItem::ECheckbox& checkbox)
{
    const State& now = Now();
    const std::string text = "lock direction to ";
    if (CurrentlyLocked()) {
        checkbox = PopupMenuItem::ECheckbox::Checked;
        return text + std::string(now.locked_subspace->AxisOrPlaneName());
    }
    const auto guide = now.guide_subspaces.find(now.cache_initial_ip);
    // The same conditions as in LockMenuSelected, so the menu offers a lock only where choosing it
    // has an effect. Keep the two in step.
    if (now.active && now.cache_initial_ip && guide != now.guide_subspaces.end()) {
        checkbox = PopupMenuItem::ECheckbox::NotChecked;
        return text + std::string(guide->second->AxisOrPlaneName());
    }
    checkbox = PopupMenuItem::ECheckbox::None;
    return {};
}

void LockableInputPointSetting::LockMenuSelected()
{
    State& now = Now();
    if (!now.active)
        return;
    // The menu item works as a switch, and releases a lock that was made by a click too.
    if (now.locked_subspace) {
        now.locked_subspace = nullptr;
        return;
    }
    const auto guide = now.guide_subspaces.find(now.cache_initial_ip);
    if (!now.cache_initial_ip || guide == now.guide_subspaces.end())
        return;
    now.locked_subspace = guide->second;
    now.locked_origin = now.cache_initial_ip->GetPosition();
    // No fraction means no icon, which HoverOverAlignmentGuide reports as LockedWithoutIcon. A
    // fraction left from an earlier click would show one.
    now.locked_segment_fraction.reset();
}

// ── The pick on the lock ──

using SelectLocked = LockableInputPointSetting::SelectLocked;

SelectLocked::SelectLocked(Picks::Pick picked) : original(std::move(picked))
{
    const State& now = Now();
    // Without a lock all of space takes its place, so the steps below need no case of their own.
    const Subspace lock = now.locked_subspace ? now.locked_subspace : WholeSpace::singleton();
    const bool points_at_nothing = original->IsVoid();
    // Only a pick of nothing gets the virtual ray; a real pick decides the position itself. On
    // success, position and subspace are already set.
    if (points_at_nothing && CurrentlyLocked() && now.follow_ctrl && now.follow_ctrl->isReady() &&
        AcceptLaserFinder(*now.follow_ctrl))
        return;
    const Subspace picked_subspace = original->GetSubspace();
    if (picked_subspace->Dimension() == 2) {
        Subspace crossing = lock;
        // TryIntersect narrows crossing in place. A lock along x and a face at x = 2 leave the
        // point where they meet. If the lock lies in the face's plane, the crossing still contains
        // the whole lock, so it doesn't count and the projection below is used.
        intersection_with_plane =
            AffineSubspace::TryIntersect(crossing, *picked_subspace) && !crossing->Contains(*lock);
        if (intersection_with_plane)
            subspace = crossing;
    }
    if (!subspace)
        subspace = lock->ProjectSubspaceInside(*picked_subspace);
    position = subspace->ProjectPointInside(original->GetPoint());
}

// Writes its results only at the very end, so after false the constructor can go on as if it
// hadn't been called.
bool SelectLocked::AcceptLaserFinder(const Controller& ctrl)
{
    const Subspace& lock = Now().locked_subspace;
    const auto root = Selection::GetModel()->transform;
    const Vector3d from(root->PointToLocal(ctrl.position()));
    if (!lock || !CheckFinite::IsFinite(from))
        return false;
    // Close to the lock the hand itself is the pointer. From there on the ray turns from the lock
    // to where the hand points.
    const Vector3d nearest = lock->ProjectPointInside(from);
    // Counted in units of DistanceVertexMin, less 4: a hand within 4 units of the lock gets no
    // ray. The test below is written to refuse NaN too.
    const double away =
        Vector3d::Distance(from, nearest) / Selection::Current().DistanceVertexMin() - 4;
    if (!(away > 0))
        return false;
    const Vector3 forward = root->VectorToLocal(ctrl.forward());
    if (glm::length(forward) < 1e-5f)
        return false;
    const double t = std::clamp(away / 16, 0.0, 1.0);
    // A smooth step from 0 to 1 between 4 and 20 units. At 12 units away is 8, t is 0.5 and turned
    // is 0.5, so the ray points halfway between the lock and the hand's direction. Without it the
    // point would jump where the ray takes over.
    const float turned = float(t * t * (3 - 2 * t));
    Vector3 f_ray = forward;
    // Given the length of forward again, since the plane case below compares heights one ray
    // length apart.
    if (turned < 1)
        f_ray = Normalized(Slerp(Vector3(nearest - from), forward, turned)) * glm::length(forward);
    const Vector3d ray(f_ray);

    Vector3d hit;
    if (auto plane = lock->IfPlane()) {
        const double here = plane->SignedDistanceToPoint(from);
        const double there = plane->SignedDistanceToPoint(from + ray);
        // The ray has to lose more than 0.1 percent of its height over one length. From 10 to
        // 9.995 is too flat and refused, as is a ray that leads away. A hand on the plane is
        // refused too, so the division below never meets zero.
        if ((here >= 0 && there >= 0.999 * here) || (here <= 0 && there <= 0.999 * here))
            return false;
        // From height 10 to 8 in one length, the plane is 10 / 2 = 5 lengths away.
        hit = from + ray * (here / (here - there));
    } else if (auto line = lock->IfLine()) {
        // Where the line meets the plane that stands on the ray, at right angles to the plane
        // through the line and the hand.
        const Subspace both = line->UnionPoint(from);
        auto through_hand = both->IfPlane();
        const Vector3d direction = ray.normalized();
        if (!through_hand)
            return false;
        const Vector3d across = Vector3d::Cross(through_hand->normal, direction);
        // For unit vectors this is the sine of the angle between the ray and the normal: the ray
        // must stay within 60 degrees of the plane through line and hand, or the meeting point
        // would be ill defined.
        if (!(across.magnitude() >= 0.5))
            return false;
        Subspace meeting = lock;
        // Narrows meeting in place. Anything but a single point, such as a line that lies in the
        // plane, gives no answer.
        if (!AffineSubspace::TryIntersect(
                meeting, AffineSpace::Plane::FromPointAndNormal(from, across.normalized())) ||
            meeting->Dimension() != 0)
            return false;
        hit = meeting->ProjectPointInside(from);
        // The line is met behind the hand. The plane case needs no such test, because a ray that
        // loses height is already heading for the plane.
        if (!(Vector3d::Dot(direction, hit - from) > 0))
            return false;
    } else {
        return false;
    }
    if (!CheckFinite::IsFinite(hit))
        return false;
    position = hit;
    laser_finder = true;
    laser_origin = from;
    subspace = lock;
    return true;
}

std::string SelectLocked::_GetText(const std::string& prefix) const
{
    const Subspace& lock = Now().locked_subspace;
    const std::string text = original->_GetText(prefix);
    // The pick lies within the lock, so the lock changes nothing and the text needs no addition.
    if (!lock || lock->Contains(*original->GetSubspace()))
        return text;
    if (intersection_with_plane)
        return prefix + "plane of face";
    return text + " constrained on " + std::string(lock->KindName());
}

bool SelectLocked::SameAs(const Select& other) const
{
    auto locked = dynamic_cast<const SelectLocked*>(&other);
    // Compares what was picked and not where: the position may slide along the lock while the pick
    // counts as the same.
    return locked && original->SameAs(*locked->original);
}

bool SelectLocked::CanRoundToCmScale() const
{
    return original->IsVoid() && !laser_finder;
}

void SelectLocked::FlashFinalPosition() const
{
    const auto& tiny = Selection::Current().tinySpherePrefab;
    if (laser_finder) {
        OverlayDrawing::OverlayPointer(position, {1, 0, 0, 0}, tiny);
        OverlayDrawing::OverlayHiddenEdge(laser_origin, position);
        return;
    }
    const Subspace& lock = Now().locked_subspace;
    Vector3d real = original->GetPoint();
    // The picked point is already on the lock, so there is no gap to draw.
    if (!lock || lock->Contains(real))
        return;
    if (!intersection_with_plane) {
        // Looks for the point of the picked thing that lies straight across from position, so the
        // edge drawn meets the lock at a right angle. If there is none, the picked point itself is
        // used.
        Subspace meeting = lock->Orthogonal(position);
        if (AffineSubspace::TryIntersect(meeting, *original->GetSubspace()))
            real = meeting->ProjectPointInside(real);
    }
    OverlayDrawing::OverlayPointer(real, {1, 0, 0, 0}, tiny);
    OverlayDrawing::OverlayEdge(real, position,
                                Selection::GetMaterial(Selection::COLOR_FOR_ALIGNMENT[0]));
}
