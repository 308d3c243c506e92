/*
 * Keeps the enabled colliders as members of one world, each with a solid in world space and a leaf
 * in a tree of boxes, and answers ray, sweep and overlap questions about them. Changes only put a
 * member on a waiting list; the solids, leaves and carrying bodies are made anew together at the
 * next update. Each question runs that update first, lets the tree pick candidates by their boxes,
 * and then asks the exact solids. The colliders' own Fill methods turn their fields and transform
 * into such a solid.
 */
#include "engine/physics/World.h"

#include "engine/frame/Steps.h"
#include "engine/physics/Bodies.h"
#include "engine/scene/Life.h"

namespace engine {

namespace inner {

namespace {

// Also in frames in which nobody asks, so that the list of what moved stays short.
const bool HOOKED = AddHook(Hook::End, [] { TheWorld().NoteMoved(); });

} // namespace

World& TheWorld()
{
    static auto* world = new World; // colliders may end after everything else
    return *world;
}

Member::Member(Collider& collider) : collider(collider) {}
Member::~Member()
{
    // Riding nothing takes this pointer out of the body's carried list, which would otherwise keep
    // it after the member is gone.
    Ride({});
    ForgetStill(*this);
}

Solid Member::SolidOf(const Collider& collider)
{
    // A Fill that throws may have set some fields already, so the whole solid is reset. It then
    // has the kind Nothing, and Update keeps it out of the tree.
    Solid solid;
    // What is wrong with one mesh must not stop the question about all others.
    if (!Guarded([&] { collider.Fill(solid); }))
        solid = {};
    return solid;
}

void Member::Update()
{
    auto transform = collider.transform;
    version = transform->WorldVersion();
    solid = SolidOf(collider);
    ++changes;
    Point low, high;
    solid.Bounds(low, high);
    // The dot product stands in for six checks: one infinite or NaN coordinate makes the sum
    // infinite or NaN, even against a zero. Such a box must not get into the tree.
    bool somewhere = std::isfinite(glm::dot(low, high)) && solid.kind != Solid::Kind::Nothing;
    auto& tree = TheWorld();
    tree.Place(*this, low, high, somewhere);
    Ride(BodyAbove(*collider.object));
}

void Member::Ride(Ref<RigidBody> on)
{
    // Equality alone does not settle it: the two must also agree on whether they refer to a body
    // at all. Otherwise the lists are brought in line below.
    if (on == body && bool(on) == bool(body))
        return;
    if (body)
        std::erase(Body::Of(*body).carried, this);
    body = on;
    if (body)
        Body::Of(*body).carried.push_back(this);
}

// A member owns at most one leaf, and a null leaf means it is not in the tree. Thus a solid that
// becomes empty or infinite is taken out, and one that recovers is inserted again.
void World::Place(Member& member, Point low, Point high, bool somewhere)
{
    if (!somewhere) {
        if (member.leaf)
            tree.remove(std::exchange(member.leaf, nullptr));
        return;
    }
    // Single precision may cut off a little.
    Point hair = (glm::abs(low) + glm::abs(high)) * 1e-6 + 1e-6;
    auto volume = btDbvtVolume::FromMM(ToBullet(low - hair), ToBullet(high + hair));
    if (member.leaf)
        tree.update(member.leaf, volume);
    else
        member.leaf = tree.insert(volume, &member);
}

void World::Add(Member& member)
{
    // The index is kept in the member so that Remove finds its slot without a search. The member
    // has no leaf yet; noting it here gets it a solid and a leaf at the next update.
    member.place = members.size();
    members.push_back(&member);
    by_object.emplace(member.collider.object.Id(), &member);
    Note(member);
}

void World::Remove(Member& member)
{
    // The last member fills the gap, so its stored place has to follow. This also holds when the
    // member is itself the last one.
    members[member.place] = members.back();
    members[member.place]->place = member.place;
    members.pop_back();
    // The slot is emptied rather than erased, because the other waiting members remember their own
    // index in this list.
    if (member.waits_at)
        waiting[*member.waits_at] = nullptr;
    // One object may have several colliders under the same id, so the entry is picked by its
    // pointer.
    auto [first, last] = by_object.equal_range(member.collider.object.Id());
    for (; first != last; ++first)
        if (first->second == &member) {
            by_object.erase(first);
            break;
        }
    if (member.leaf)
        tree.remove(std::exchange(member.leaf, nullptr));
}

void World::Note(Member& member)
{
    // A member waits at most once, however many changes are reported before the next update.
    if (member.waits_at)
        return;
    member.waits_at = waiting.size();
    waiting.push_back(&member);
}

void World::NoteBelow(SceneObject& object)
{
    // Colliders that are not enabled have no member and are passed over. For the others, the
    // update looks up the body above them again.
    for (auto collider : object.Below<Collider>())
        if (auto* member = Member::Of(*collider))
            Note(*member);
}

void World::NoteMoved()
{
    // Below what moved there may be more objects than there are colliders. Then ask the colliders.
    size_t visits = 0;
    std::vector<Transform*> open;
    for (auto moved : TakeMoved())
        if (moved)
            open.push_back(&*moved);
    // Walks down from the moved transforms, but visits at most one more than there are members:
    // with 10 members, 11 transforms. If some are still open then, comparing versions below costs
    // less than walking on.
    while (!open.empty() && visits++ <= members.size()) {
        auto* transform = open.back();
        open.pop_back();
        auto [first, last] = by_object.equal_range(transform->object.Id());
        for (; first != last; ++first)
            Note(*first->second);
        for (auto* child : Life::Children(*transform->object))
            open.push_back(child);
    }
    // A stored version that differs from the transform's shows that the solid was made for another
    // pose. Members noted in the walk are not added twice.
    if (!open.empty())
        for (auto* member : members)
            if (member->collider.transform->WorldVersion() != member->version)
                Note(*member);
}

void World::Update()
{
    NoteMoved();
    if (waiting.empty())
        return;
    size_t count = waiting.size();
    // The list is swapped for an empty one and each mark cleared before its member updates, so a
    // member noted meanwhile lands in the new list with a valid index.
    for (auto* member : std::exchange(waiting, {}))
        if (member) {
            member->waits_at.reset();
            member->Update();
        }
    // Many at once, in whatever order, leave a tree that is slow to search.
    if (count > 1000 && count > members.size() / 2)
        tree.optimizeTopDown();
}

} // namespace inner

// ── Colliders ──

using namespace inner;

Collider::Collider() = default;
Collider::~Collider()
{
    if (member)
        TheWorld().Remove(*member);
}

void Collider::OnEnabled()
{
    member = std::make_unique<Member>(*this);
    TheWorld().Add(*member);
}

void Collider::OnDisabled()
{
    // The world must let go of the member before it is destroyed, since Remove reads its place,
    // leaf and waiting index.
    if (member)
        TheWorld().Remove(*member);
    member = nullptr;
}

void Collider::ShapeChanged()
{
    if (!member)
        return;
    ++member->shape_changes;
    TheWorld().Note(*member);
}

Bounds Collider::WorldBounds() const
{
    Point low, high;
    // Made afresh from the current fields and transform, so the answer needs no update and also
    // works while the collider is disabled.
    Member::SolidOf(*this).Bounds(low, high);
    return Bounds::FromMinMax(low, high);
}

Vector3 Collider::ClosestPoint(Vector3 world) const
{
    return Member::SolidOf(*this).Closest(world);
}

void BoxCollider::Fill(Solid& solid) const
{
    solid.kind = Solid::Kind::Box;
    solid.center = transform->PointToWorld(center);
    solid.axes = glm::mat3_cast(glm::dquat(transform->Rotation()));
    // Mirrored scales and negative sizes give the same box: a size of 2 at a scale of -3 yields a
    // half of 3.
    solid.half = glm::abs(glm::dvec3(size.Get()) * glm::dvec3(transform->WorldScale())) / 2.0;
}

void SphereCollider::Fill(Solid& solid) const
{
    Vector3 scale = glm::abs(transform->WorldScale());
    Point middle = transform->PointToWorld(center);
    solid.kind = Solid::Kind::Rod;
    // A sphere stays a sphere under uneven scale by taking the largest factor: radius 0.5 at scale
    // (1, 2, 3) becomes 1.5.
    solid.rod = {middle, middle, std::abs(radius) * std::max({scale.x, scale.y, scale.z})};
}

void CapsuleCollider::Fill(Solid& solid) const
{
    if (axis < 0 || axis > 2)
        throw std::invalid_argument("a capsule's axis is 0, 1 or 2");
    Vector3 scale = glm::abs(transform->WorldScale());
    double thick = std::abs(radius) * std::max(scale[(axis + 1) % 3], scale[(axis + 2) % 3]);
    // The height includes the round ends, so the radius is taken off each half. Height 2 and
    // radius 0.5 put the ends 0.5 from the middle; height 0.5 would give -0.25, is held at 0 and
    // leaves a sphere.
    double reach = std::max(0.0, std::abs(height) * scale[axis] / 2.0 - thick);
    Point middle = transform->PointToWorld(center);
    Point way = Point(glm::mat3_cast(transform->Rotation())[axis]) * reach;
    solid.kind = Solid::Kind::Rod;
    solid.rod = {middle - way, middle + way, thick};
}

namespace {

std::shared_ptr<const CollisionTree> BuildMesh(const Mesh& mesh)
{
    auto triangles = std::make_shared<std::vector<uint32_t>>();
    for (const auto& part : mesh.sub_meshes) {
        const auto& from = part.indices;
        // Indices left over at the end that make no full triangle are dropped: of 8, the first 6
        // are used. Quads 0 1 2 3 become 0 1 2 and 0 2 3, and other topologies add nothing.
        if (part.topology == Topology::Triangles)
            triangles->insert(triangles->end(), from.begin(), from.end() - from.size() % 3);
        else if (part.topology == Topology::Quads)
            for (size_t i = 0; i + 3 < from.size(); i += 4)
                for (int corner : {0, 1, 2, 0, 2, 3})
                    triangles->push_back(from[i + corner]);
    }
    return CollisionTree::Build(std::make_shared<std::vector<Vector3>>(mesh.vertices), triangles);
}

} // namespace

void MeshCollider::Fill(Solid& solid) const
{
    // The tree is in local space and kept between calls, so a moved object only needs new
    // matrices. A given tree goes before the mesh; with neither, the solid stays Nothing.
    if (!built) {
        if (tree.Get())
            built = convex ? BuildHull(*tree->Get().points) : tree.Get();
        else if (mesh.Get())
            built = convex ? BuildHull(mesh->vertices) : BuildMesh(*mesh.Get());
        else
            return;
    }
    solid.kind = convex ? Solid::Kind::Hull : Solid::Kind::Mesh;
    solid.tree = built;
    solid.to_world = transform->LocalToWorld();
    solid.to_local = transform->WorldToLocal();
}

void MeshCollider::ShapeChanged()
{
    // Dropped before the base is called, which returns early without a member; the next Fill then
    // builds from the current fields even if the collider was disabled meanwhile.
    built = nullptr;
    Collider::ShapeChanged();
}

// ── Questions ──

namespace {

void Ask()
{
    RequireMainThread("Physics");
    TheWorld().Update();
}

// The nearest hit of whatever `hit` says about a solid.
template <class F>
std::optional<RayHit> Nearest(const Rod& rod, Vector3 towards, double length, uint32_t mask,
                              bool triggers, F&& hit)
{
    Ask();
    Point direction = towards;
    double size = glm::length(direction);
    // Written as negations so that NaN is refused too, as every comparison with it is false.
    if (!(size > 0) || !(length >= 0) || !std::isfinite(glm::dot(rod.a + rod.b, direction)))
        return {};
    direction /= size;
    length = std::min(length, 1e6);
    Point middle = (rod.a + rod.b) / 2.0;
    // The rod is swept as the box around it. From (0, 0, 0) to (0, 2, 0) with radius 0.5, the
    // middle is (0, 1, 0) and the reach (0.5, 1.5, 0.5).
    Point reach = glm::abs(rod.b - rod.a) / 2.0 + rod.radius;
    std::optional<RayHit> best;
    double way = length;
    TheWorld().EachAlong(middle, middle + direction * length, reach, mask, [&](Member& member) {
        if (member.collider.trigger && !triggers)
            return;
        auto touch = hit(member.solid, direction, way);
        // Of two at the same distance, the older one.
        if (!touch || (best && touch->way == way && best->collider.Id() < member.collider.Id()))
            return;
        // Each hit shortens the way passed to the solids that follow, so a later one only has to
        // be searched up to the best distance so far.
        way = touch->way;
        best = RayHit{&member.collider, static_cast<float>(way), touch->point, touch->normal};
    });
    return best;
}

std::vector<Ref<Collider>> Overlapping(const Rod& rod, uint32_t mask, bool triggers,
                                       const Within& within = {})
{
    Ask();
    std::vector<Ref<Collider>> found;
    // One product catches infinite or NaN ends as well as such a radius; the answer is then empty.
    if (!std::isfinite(glm::dot(rod.a + rod.b, Point(rod.radius))))
        return found;
    TheWorld().Each(glm::min(rod.a, rod.b) - rod.radius, glm::max(rod.a, rod.b) + rod.radius, mask,
                    [&](Member& member) {
                        if ((triggers || !member.collider.trigger) &&
                            member.solid.Overlaps(rod, within))
                            found.push_back(&member.collider);
                    });
    std::ranges::sort(found); // the oldest first
    return found;
}

} // namespace

std::optional<RayHit> Physics::Raycast(const Ray& ray, float length, uint32_t mask, bool triggers)
{
    // A rod without length or radius makes the search box a mere line, and the solid is asked with
    // its overload for points.
    Rod point{ray.origin, ray.origin, 0};
    return Nearest(point, ray.direction, length, mask, triggers,
                   [&](const Solid& solid, Point direction, double way) {
                       return solid.Hit(point.a, direction, way);
                   });
}

std::optional<RayHit> Physics::SphereCast(Vector3 center, float radius, Vector3 direction,
                                          float length, uint32_t mask)
{
    return CapsuleCast(center, center, radius, direction, length, mask);
}

std::optional<RayHit> Physics::CapsuleCast(Vector3 a, Vector3 b, float radius, Vector3 direction,
                                           float length, uint32_t mask, const Within& within)
{
    // A negative radius counts as 0. Triggers are never hit by this cast, nor by SphereCast, which
    // passes the same point for both ends.
    Rod rod{a, b, std::max(radius, 0.0f)};
    return Nearest(rod, direction, length, mask, false,
                   [&](const Solid& solid, Point towards, double way) {
                       return solid.Hit(rod, towards, way, within);
                   });
}

std::vector<Ref<Collider>> Physics::OverlapSphere(Vector3 center, float radius, uint32_t mask,
                                                  bool triggers)
{
    return Overlapping({center, center, radius}, mask, triggers);
}

std::vector<Ref<Collider>> Physics::OverlapCapsule(Vector3 a, Vector3 b, float radius,
                                                   uint32_t mask, const Within& within)
{
    return Overlapping({a, b, radius}, mask, false, within);
}

} // namespace engine
