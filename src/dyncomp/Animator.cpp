#include "dyncomp/Animator.h"

#include <algorithm>
#include <array>
#include <ranges>
#include <unordered_set>

#include "core/CheckFinite.h"
#include "core/RunState.h"
#include "core/SceneLoader.h"
#include "dyncomp/AnimationContext.h"
#include "engine/platform/Numbers.h"
#include "geometry/ComponentDefinition.h"
#include "geometry/GeomBkgndThread.h"
#include "model/Model.h"
#include "render/ZozeRevezu.h"

using namespace engine;

ENGINE_COMPONENT(Animator)

namespace {

constexpr int FIRST_SLOT = 2, SLOTS = 128; // 0 and 1 stand still, with a shadow and without
constexpr int SLOTS_AHEAD = 4; // free ones, so that a play needn't take them from others

Model& TheModel()
{
    return *SceneLoader::Get<Model>();
}

Matrix4x4d LocalMatrix(const Transform& transform)
{
    const Vector3 scale = transform.LocalScale();
    return Matrix4x4d::GetTranslationRotationMatrix(Vector3d(transform.LocalPosition()),
                                                    Quaterniond(transform.LocalRotation())) *
           Matrix4x4d::GetTranslationScalingMatrix({}, Vector3d(scale));
}

} // namespace

struct Animator::All {
    struct Placed {
        Ref<SceneObject> object;
        Matrix4x4d at_rest; // in the model
    };
    // Of each group with an animator, and of those around it.
    OrderedMap<std::shared_ptr<GroupGeometry>, Placed> objects;
    std::array<Ref<Animator>, SLOTS> by_slot;
    std::vector<Ref<Animator>> moved; // since the last flush
    uint64_t flush = 1;               // number of the last one
};
Animator::All& Animator::all()
{
    static RunState<All> state;
    return *state;
}

// ── Making them ──

Ref<SceneObject> Animator::FindAnimatorObjectRec(const std::shared_ptr<GroupGeometry>& ggeom)
{
    auto& objects = all().objects;
    All::Placed around{TheModel().object, Matrix4x4d::identity};
    std::vector<std::shared_ptr<GroupGeometry>> missing;
    for (auto at = ggeom; at; at = at->Parent()) {
        if (auto known = objects.find(at); known != objects.end()) {
            around = known->second;
            break;
        }
        missing.push_back(at);
    }
    for (auto& one : std::views::reverse(missing)) {
        auto made = SceneObject::Create("Animator", around.object->transform);
        const Matrix4x4d place = OwnPlacement(*one);
        made->transform->SetLocalPosition(place.ExtractPosition());
        made->transform->SetLocalRotation(place.ExtractRotation());
        made->transform->SetLocalScale(place.ExtractScale());
        around = {made, around.at_rest * LocalMatrix(*made->transform)};
        objects.emplace(one, around);
    }
    return around.object;
}

Matrix4x4d Animator::OwnPlacement(const GroupGeometry& ggeom)
{
    const auto around = ggeom.Parent();
    const NativeFrame outside = around ? around->gdef->cdef->ContentFrame() : NativeFrame(),
                      inside = ggeom.gdef->cdef->ContentFrame();
    return outside.inverse * ggeom.GetRotatedGDefMatrix() * inside.transform;
}

Ref<Animator> Animator::FindAnimator(const std::shared_ptr<GroupGeometry>& anim_ggeom)
{
    const auto object = FindAnimatorObjectRec(anim_ggeom);
    if (auto known = object->Get<Animator>())
        return known;
    // What moves inside of it needs animators, too: it moves along.
    std::vector<PositionTweaks::Moved> made;
    std::vector<std::shared_ptr<GroupGeometry>> open{anim_ggeom};
    while (!open.empty()) {
        const auto ggeom = std::move(open.back());
        open.pop_back();
        if (ggeom == anim_ggeom || AnimationContext::GroupIsClickable(*ggeom->gdef) ||
            AnimationContext::CanBeAnimated(*ggeom->gdef)) {
            const auto place = FindAnimatorObjectRec(ggeom);
            if (place->Get<Animator>())
                continue; // with all below
            auto animator = place->Add<Animator>();
            animator->Setup(ggeom);
            made.push_back({ggeom, animator->GetPositionTweak()});
        }
        open.insert(open.end(), ggeom->children.rbegin(), ggeom->children.rend());
    }
    PositionTweaks::Publish(made);
    return object->Get<Animator>();
}

void Animator::Setup(const std::shared_ptr<GroupGeometry>& ggeom)
{
    anim_ggeom = ggeom;
    to_group = Matrix4x4d::Inverse(all().objects.at(ggeom).at_rest);
    neg_sign = OwnPlacement(*ggeom).NegativeDet() ? 1 : -1;
    auto angle = [&](const char* key) {
        return float(ParseNumber(AnimationContext::GetAttr(*ggeom->gdef, key)).value_or(0));
    };
    complex_rotation = {angle("rotx"), angle("rotz"), angle("roty")}; // the desktop's Z is up
}

// ── One play ──

void Animator::StartAnimate()
{
    saved_position = transform->LocalPosition();
    saved_rotation = transform->LocalRotation();
    saved_angles = complex_rotation;
}

void Animator::Cancel()
{
    transform->SetLocalPosition(saved_position);
    transform->SetLocalRotation(saved_rotation);
    complex_rotation = saved_angles;
    Moved();
}

void Animator::Accept(std::span<const Ref<Animator>> animators)
{
    std::vector<PositionTweaks::Moved> moved;
    std::unordered_set<uint64_t> seen;
    for (auto& outer : animators) {
        if (seen.contains(outer.Id()))
            continue;
        for (auto& one : outer->object->Below<Animator>())
            if (seen.insert(one.Id()).second)
                moved.push_back({one->anim_ggeom, one->GetPositionTweak()});
    }
    PositionTweaks::Publish(moved);
}

// ── Its place ──

void Animator::UpdatePosition(int axis, float metres)
{
    Vector3 position = transform->LocalPosition();
    position[axis] = metres;
    transform->SetLocalPosition(position);
    Moved();
}

// Two sets of angles give the same rotation. The one nearer to what was last set lets a lid that
// has opened beyond a right angle close the way it came.
Vector3 Animator::GetCurrentRotation() const
{
    const Vector3 found = EulerDegrees(transform->LocalRotation()) * neg_sign;
    const Vector3 other(180 - found.x, found.y + 180, found.z + 180);
    auto away = [this](const Vector3& angles) {
        float all = 0;
        for (int axis = 0; axis < 3; ++axis)
            all += std::abs(std::remainder(angles[axis] - complex_rotation[axis], 360.0f));
        return all;
    };
    return away(other) < away(found) ? other : found;
}

void Animator::UpdateRotation(Vector3 degrees)
{
    complex_rotation = degrees;
    transform->SetLocalRotation(Euler(degrees * neg_sign));
    Moved();
}

std::optional<Matrix4x4> Animator::GetPositionTweak() const
{
    Matrix4x4d place = LocalMatrix(*transform);
    const Ref<Transform> root = TheModel().transform;
    for (auto around = transform->Parent(); around != root; around = around->Parent())
        place = LocalMatrix(*around) * place;
    const Matrix4x4 tweak(place * to_group);
    for (int column = 0; column < 4; ++column)
        for (int row = 0; row < 4; ++row)
            if (!std::isfinite(tweak[column][row]))
                return std::nullopt;
    return tweak;
}

void Animator::Moved()
{
    if (!std::exchange(waiting, true))
        all().moved.push_back(this);
}

// ── The renderer ──

void Animator::FlushAnimatedPositions()
{
    if (all().moved.empty())
        return;
    const auto moved = std::exchange(all().moved, {});
    ++all().flush;
    for (auto& one : moved)
        if (one) {
            one->waiting = false;
            one->moved_in = all().flush;
        }
    bool took_slots = false;
    for (auto& one : moved)
        if (one && !one->hs_anim)
            took_slots |= one->TakeSlot();
    for (auto& one : moved)
        if (one)
            UploadBelow(one);
    if (took_slots)
        SceneLoader::OneShotEvent(ReserveAnimNumbersAhead);
}

// It, and all inside of it that have slots of their own.
void Animator::UploadBelow(const Ref<Animator>& from)
{
    const Ref<ZozeRevezu> renderer = TheModel().Renderer();
    std::vector<Ref<Transform>> open{from->transform};
    while (!open.empty()) {
        const Ref<Transform> at = open.back();
        open.pop_back();
        if (auto one = at->object->Get<Animator>()) {
            if (std::exchange(one->uploaded_in, all().flush) == all().flush)
                continue; // with all below
            if (one->hs_anim) {
                one->moved_in = all().flush;
                if (auto tweak = one->GetPositionTweak())
                    renderer->SetAnimationMatrix(one->hs_anim, *tweak);
            }
        }
        for (auto& child : at->Children())
            open.push_back(child);
    }
}

int Animator::SlotAround() const
{
    const Ref<Transform> root = TheModel().transform;
    for (auto around = transform->Parent(); around != root; around = around->Parent())
        if (auto outer = around->object->Get<Animator>(); outer && outer->hs_anim)
            return outer->hs_anim;
    return 0;
}

bool Animator::TakeSlot()
{
    const auto geometry = anim_ggeom->geometry.lock();
    const int slot = geometry && GetPositionTweak() ? FindFreeSlot() : 0;
    if (!slot)
        return false; // it is drawn at rest
    geometry->bkgnd_thread->RSetAnimation(anim_ggeom, uint8_t(SlotAround()), uint8_t(slot));
    hs_anim = slot;
    all().by_slot[size_t(slot)] = this;
    return true;
}

// Slots of those that haven't moved for two flushes, the longest unmoved first. Many groups that
// move at once would else take them from each other in every frame.
std::vector<Ref<Animator>> Animator::Resting()
{
    std::vector<Ref<Animator>> resting;
    for (auto& one : all().by_slot)
        if (one && one->moved_in + 1 < all().flush)
            resting.push_back(one);
    std::stable_sort(resting.begin(), resting.end(),
                     [](auto& a, auto& b) { return a->moved_in < b->moved_in; });
    return resting;
}

int Animator::FindFreeSlot() // 0: all are taken
{
    for (int slot = FIRST_SLOT; slot < SLOTS; ++slot)
        if (!all().by_slot[size_t(slot)])
            return slot;
    const auto resting = Resting();
    if (resting.empty())
        return 0;
    const int slot = resting.front()->hs_anim;
    resting.front()->ReleaseSlot();
    return slot;
}

void Animator::ReserveAnimNumbersAhead()
{
    const auto& by_slot = all().by_slot;
    const auto taken =
        std::count_if(by_slot.begin(), by_slot.end(), [](auto& one) -> bool { return bool(one); });
    const size_t missing = size_t(std::max<int64_t>(0, taken + SLOTS_AHEAD - (SLOTS - FIRST_SLOT)));
    auto resting = Resting();
    resting.resize(std::min(missing, resting.size()));
    for (auto& one : resting)
        one->ReleaseSlot();
}

// The group joins what moves around it, or the resting model. Searches still find it where it was.
void Animator::ReleaseSlot()
{
    const int slot = std::exchange(hs_anim, 0);
    all().by_slot[size_t(slot)] = nullptr;
    const auto geometry = anim_ggeom->geometry.lock();
    if (!geometry)
        return;
    if (const int around = SlotAround())
        geometry->bkgnd_thread->RSetAnimation(anim_ggeom, uint8_t(slot), uint8_t(around));
    geometry->bkgnd_thread->RCancelAnimations(slot);
}

bool Animator::DeactivateAll()
{
    PositionTweaks::Forget();
    All& then = all();
    if (then.objects.empty())
        return false;
    for (auto& one : then.by_slot)
        if (one)
            if (auto geometry = one->anim_ggeom->geometry.lock())
                geometry->bkgnd_thread->RCancelAnimations(one->hs_anim);
    const Ref<Transform> root = TheModel().transform;
    for (auto& [ggeom, placed] : then.objects)
        if (placed.object && placed.object->transform->Parent() == root) // the others lie below
            Destroy(placed.object);
    const uint64_t flush = then.flush;
    then = {};
    then.flush = flush;
    return true;
}
