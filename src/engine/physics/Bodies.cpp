/*
 * Moves falling bodies with one shared Bullet world. On each physics step StepBodies passes every
 * body to BeforeStep, drops the still objects that no body asked for, advances the world and reads
 * the results back in AfterStep. Velocities live in Body and are copied both ways, so they outlast
 * the Bullet object, which Release throws away and Make builds anew. Still colliders join the
 * world only once BringNear finds them close to an active falling body.
 */
#include "engine/physics/Bodies.h"

#include <BulletCollision/CollisionShapes/btScaledBvhTriangleMeshShape.h>
#include <btBulletDynamicsCommon.h>
#include <glm/gtc/quaternion.hpp>

#include "engine/frame/Frame.h"
#include "engine/frame/Steps.h"
#include "engine/scene/Template.h"

namespace engine {
namespace inner {

namespace {

constexpr float MARGIN = 0.001f; // Bullet's own 4 cm would let small things float

constexpr int PARTS_OF_A_STEP = 2; // small things need shorter steps

// Bullet asks this before it keeps a pair of neighbouring boxes. The layer is read from the user
// index, so that must be set before an object joins the world.
struct LayerRules : btOverlapFilterCallback {
    std::array<uint32_t, 32> collide{}; // bit n of entry m: layers m and n
    bool needBroadphaseCollision(btBroadphaseProxy* a, btBroadphaseProxy* b) const override
    {
        auto layer = [](btBroadphaseProxy* proxy) {
            return static_cast<btCollisionObject*>(proxy->m_clientObject)->getUserIndex();
        };
        // For layers 3 and 5 this reads bit 5 of entry 3. Physics::Collide writes both entries, so
        // the order of the two doesn't matter.
        return collide[layer(a)] >> layer(b) & 1;
    }
};

// The world keeps pointers to the members declared above it, so they have to be constructed first.
struct Simulation {
    btDefaultCollisionConfiguration configuration;
    btCollisionDispatcher dispatcher{&configuration};
    btDbvtBroadphase pairs;
    btSequentialImpulseConstraintSolver solver;
    btDiscreteDynamicsWorld world{&dispatcher, &pairs, &solver, &configuration};
    LayerRules rules;
    std::vector<Member*> still; // that have a StillObject
    uint64_t step = 0;

    Simulation()
    {
        pairs.getOverlappingPairCache()->setOverlapFilterCallback(&rules);
        // Only active objects get their boxes refreshed, so a sleeping body that is moved from
        // outside must also be activated, as BeforeStep does.
        world.setForceUpdateAllAabbs(false);
        world.getDispatchInfo().m_enableSatConvex = true; // a flat landing stays flat
        gDeactivationTime = 0.5f;
    }
};
Simulation& TheSimulation()
{
    static auto* simulation = new Simulation; // bodies may end after everything else
    return *simulation;
}

btQuaternion ToBulletTurn(Quaternion q)
{
    return {q.x, q.y, q.z, q.w};
}

btTransform Place(Quaternion rotation, Point position)
{
    return btTransform(ToBulletTurn(rotation), ToBullet(position));
}

// Some corners of the hull, spread over all directions: a simulation doesn't need thousands.
std::unique_ptr<btCollisionShape> ReducedHull(const std::vector<Point>& points)
{
    constexpr int DIRECTIONS = 200;
    std::vector<size_t> corners;
    // The heights run from y = 0.995 at i = 0 to -0.995 at i = 199, so the square roots below
    // never get a negative number.
    for (int i = 0; i < DIRECTIONS; ++i) {
        // Even steps around a spiral from pole to pole.
        double y = 1 - (2 * i + 1.0) / DIRECTIONS, around = i * 2.399963229728653;
        Point direction(std::sqrt(1 - y * y) * std::cos(around), y,
                        std::sqrt(1 - y * y) * std::sin(around));
        size_t farthest = 0;
        for (size_t j = 1; j < points.size(); ++j)
            if (glm::dot(points[j] - points[farthest], direction) > 0)
                farthest = j;
        corners.push_back(farthest);
    }
    // Many directions find the same corner, and unique only drops equal neighbours, hence the
    // sort. The 200 finds on a cube shrink to 8 at most.
    std::ranges::sort(corners);
    corners.erase(std::unique(corners.begin(), corners.end()), corners.end());
    auto hull = std::make_unique<btConvexHullShape>();
    // Without any points the search above still yields index 0; the size check then leaves the
    // hull empty.
    for (auto corner : corners)
        if (corner < points.size())
            hull->addPoint(ToBullet(points[corner]), false);
    hull->recalcLocalAabb();
    hull->setMargin(MARGIN);
    // The separating-axis test that Simulation switches on works with faces and edges, which are
    // derived here from the finished set of points.
    hull->initializePolyhedralFeatures();
    return hull;
}

// The shape of a solid, and where it is as the given frame sees it.
std::unique_ptr<btCollisionShape> ShapeOf(const Solid& solid, const glm::dmat4& to_frame,
                                          btTransform& place)
{
    // Meshes and hulls keep this identity, because their points are moved into the frame
    // themselves.
    place.setIdentity();
    auto inside = [&](Point p) { return Point(to_frame * glm::dvec4(p, 1)); };
    switch (solid.kind) {
    case Solid::Kind::Nothing:
        break;
    case Solid::Kind::Box: {
        // The cast to a quaternion needs a pure rotation, so the frame may turn and shift but not
        // scale.
        place = Place(glm::quat_cast(glm::dmat3(to_frame) * solid.axes), inside(solid.center));
        auto box = std::make_unique<btBoxShape>(ToBullet(glm::max(solid.half, Point(MARGIN))));
        box->setMargin(MARGIN);
        box->initializePolyhedralFeatures();
        return box;
    }
    case Solid::Kind::Rod: {
        // The way is half the rod, from its middle to one end, so the two spheres sit at plus and
        // minus that way around the origin. The direction is in these points and the place only
        // shifts.
        Point middle = inside((solid.rod.a + solid.rod.b) / 2.0),
              way = inside(solid.rod.b) - middle;
        float radius = std::max(static_cast<float>(solid.rod.radius), MARGIN);
        place.setOrigin(ToBullet(middle));
        if (glm::length(way) < 1e-6)
            return std::make_unique<btSphereShape>(radius);
        const btVector3 ends[]{ToBullet(way), ToBullet(-way)};
        const float radii[]{radius, radius};
        return std::make_unique<btMultiSphereShape>(ends, radii, 2);
    }
    case Solid::Kind::Mesh:
    case Solid::Kind::Hull:
        // A mesh that falls is thus simulated as its hull, without its hollows. A still one comes
        // here only when its tree has no shape.
        std::vector<Point> points;
        for (auto point : *solid.tree->Get().points)
            points.push_back(inside(Point(solid.to_world * glm::dvec4(point, 1))));
        return ReducedHull(points);
    }
    return std::make_unique<btEmptyShape>();
}

// Two objects that meet get a friction of 0.8 * 0.8 = 0.64 and a restitution of 0.5 * 0.5 = 0.25.
void Bounce(btCollisionObject& object)
{
    object.setFriction(0.8f); // Bullet multiplies the two that meet
    object.setRestitution(0.5f);
}

} // namespace

// These are defined here because the header only declares btCollisionShape, and destroying a
// unique_ptr needs the complete type.
Form::Form() = default;
Form::~Form() = default;
Form::Form(Form&&) = default;
Form& Form::operator=(Form&&) = default;

// ── What stands still ──

StillObject::StillObject(const Member& member)
    : object(std::make_unique<btCollisionObject>()), changes(member.changes),
      layer(member.collider.object->layer)
{
    const auto& solid = member.solid;
    btTransform place;
    // A still mesh shares the triangles of its tree. Only the scale is its own, and it goes into
    // the wrapping shape because a Bullet transform has no room for it.
    if (solid.kind == Solid::Kind::Mesh && solid.tree->Get().shape) {
        auto transform = member.collider.transform;
        place = Place(transform->Rotation(), transform->Position());
        // The scaled shape holds a plain pointer into the tree, so the form has to keep the tree
        // alive.
        form.tree = solid.tree;
        form.parts.push_back(std::make_unique<btScaledBvhTriangleMeshShape>(
            solid.tree->Get().shape.get(), ToBullet(transform->WorldScale())));
        form.parts.back()->setMargin(MARGIN);
    } else
        form.parts.push_back(ShapeOf(solid, glm::dmat4(1), place));
    object->setCollisionShape(form.parts.back().get());
    object->setWorldTransform(place);
    object->setCollisionFlags(btCollisionObject::CF_STATIC_OBJECT);
    // Joining the world can already call LayerRules, so the layer is set first.
    object->setUserIndex(layer);
    Bounce(*object);
    TheSimulation().world.addCollisionObject(object.get());
}

StillObject::~StillObject()
{
    TheSimulation().world.removeCollisionObject(object.get());
}

namespace {

bool Falls(const Ref<RigidBody>& body)
{
    return body && !body->kinematic;
}

void BringNear(const Body& body)
{
    auto& simulation = TheSimulation();
    btVector3 low, high;
    body.moving->getAabb(low, high);
    // At 10 m/s and with a step of 0.02 s this would reach 10 * 0.02 * 2 + 0.1 = 0.5 m beyond the
    // body's box.
    Point reach = glm::abs(body.velocity) * Frame::FIXED_STEP * 2.0f + 0.1f;
    uint32_t mask = simulation.rules.collide[body.layer];
    TheWorld().Each(FromBullet(low) - reach, FromBullet(high) + reach, mask, [&](Member& member) {
        // What a kinematic body carries counts as still here, as Falls is false for it.
        if (member.collider.trigger || Falls(member.body))
            return;
        int layer = member.collider.object->layer;
        auto& still = member.still;
        // An outdated object is only dropped here; control then runs on to the code below, which
        // builds its successor.
        if (still && (still->changes != member.changes || still->layer != layer))
            still = nullptr;
        else if (still) {
            still->seen = simulation.step;
            return;
        }
        // A rebuilt member is already in the list and must not enter it twice. If building fails
        // after this, the sweep in StepBodies removes the entry, since it has no still object.
        if (std::ranges::find(simulation.still, &member) == simulation.still.end())
            simulation.still.push_back(&member);
        still = std::make_unique<StillObject>(member);
        still->seen = simulation.step;
    });
}

// ── What falls ──

bool Same(const Matrix4x4& a, const Matrix4x4& b)
{
    // The tolerance grows with the largest entry: if that is 10, differences up to 0.001 pass.
    // Rounding in a turning hierarchy would otherwise look like a change and have the form
    // rebuilt.
    float difference = 0, size = 0;
    for (int i = 0; i < 4; ++i)
        for (int j = 0; j < 4; ++j) {
            difference = std::max(difference, std::abs(a[i][j] - b[i][j]));
            size = std::max(size, std::abs(a[i][j]));
        }
    return difference <= 1e-4f * size;
}

// What the body carries may have changed its shape or its place on it.
void LookAtParts(const RigidBody& component)
{
    auto& body = Body::Of(component);
    auto transform = component.transform;
    // The scale is compared on its own because it cancels out of the places below: the body's
    // inverse matrix undoes what its parts inherit from it.
    Vector3 scale = transform->WorldScale();
    std::vector<Body::Part> parts;
    for (auto* member : body.carried)
        if (!member->collider.trigger)
            parts.push_back(
                {member, member->shape_changes,
                 transform->WorldToLocal() * member->collider.transform->LocalToWorld()});
    // A fixed order, so that the same parts listed differently in carried don't count as a change.
    std::ranges::sort(parts, {}, [](const Body::Part& part) { return part.member->collider.Id(); });
    bool same = std::ranges::equal(parts, body.parts, [](const auto& a, const auto& b) {
        return a.member == b.member && a.shape_changes == b.shape_changes && Same(a.place, b.place);
    });
    if (same && glm::length(scale - body.scale) <= 1e-4f * glm::length(scale))
        return;
    // BeforeStep compares this count with made_from. A change first noticed by CenterOfMass
    // therefore still leads to a new form in the next step.
    ++body.parts_changes;
    body.parts = std::move(parts);
    body.scale = scale;

    Point weighted(0);
    double volume = 0;
    for (const auto& part : body.parts) {
        Point center;
        // Parts weigh by volume, as if all had one density. The tiny minimum lets a body made only
        // of flat parts still have an average instead of a division by zero.
        double size = std::max(part.member->solid.Volume(center), 1e-12);
        weighted += center * size;
        volume += size;
    }
    Point middle = volume > 0 ? weighted / volume : Point(transform->Position());
    body.middle =
        glm::conjugate(glm::dquat(transform->Rotation())) * (middle - Point(transform->Position()));
}

// Bullet puts a body's origin at its centre of mass, so the object's position is shifted by the
// turned middle. AfterStep does the reverse.
btTransform PlaceOf(const RigidBody& component)
{
    auto rotation = component.transform->Rotation();
    auto& body = Body::Of(component);
    return Place(rotation,
                 Point(component.transform->Position()) + glm::dquat(rotation) * body.middle);
}

bool IsIdentity(const btTransform& place)
{
    return place.getOrigin().length() < 1e-4f && std::abs(place.getRotation().w()) > 1 - 1e-6f;
}

void Make(const RigidBody& component)
{
    auto& body = Body::Of(component);
    body.Release();
    body.made_from = body.parts_changes;
    auto place = PlaceOf(component);
    glm::dmat4 to_frame =
        glm::mat4_cast(glm::conjugate(glm::dquat(component.transform->Rotation())));
    // translate multiplies from the right: a point is first moved relative to the centre of mass
    // and then turned back into the body's axes.
    to_frame = glm::translate(to_frame, -FromBullet(place.getOrigin()));

    std::unique_ptr<btCollisionShape> whole;
    auto several = std::make_unique<btCompoundShape>();
    double thinnest = INFINITY;
    for (const auto& part : body.parts) {
        btTransform where;
        auto shape = ShapeOf(part.member->solid, to_frame, where);
        btVector3 low, high;
        shape->getAabb(btTransform::getIdentity(), low, high);
        for (int i = 0; i < 3; ++i)
            thinnest = std::min<double>(thinnest, high[i] - low[i]);
        // Only a single convex shape is kept from stepping over faces.
        if (body.parts.size() == 1 && IsIdentity(where))
            whole = std::move(shape);
        else {
            // The compound keeps plain pointers to its children, so the form owns them. The whole
            // is appended after them, which keeps it last.
            several->addChildShape(where, shape.get());
            body.form.parts.push_back(std::move(shape));
        }
    }
    if (!whole)
        whole = std::move(several);
    btVector3 inertia(1, 1, 1);
    // Bullet takes a mass of zero for something that never moves, hence the minimum.
    body.mass = std::max(component.mass, 1e-3f);
    if (body.parts.empty())
        inertia *= body.mass;
    else
        whole->calculateLocalInertia(body.mass, inertia);
    // What is flat or thin would spin without end.
    float least = std::max({inertia.x(), inertia.y(), inertia.z()}) / 50;
    // Each axis is raised to at least a fiftieth of the largest: (10, 0.01, 10) becomes (10, 0.2,
    // 10).
    inertia.setMax({least, least, least});

    body.moving = std::make_unique<btRigidBody>(body.mass, nullptr, whole.get(), inertia);
    body.form.parts.push_back(std::move(whole));
    auto& moving = *body.moving;
    moving.setWorldTransform(place);
    moving.setInterpolationWorldTransform(place);
    // Without this flag, adding the body to the world would overwrite its gravity. BeforeStep sets
    // it for each body instead.
    moving.setFlags(BT_DISABLE_WORLD_GRAVITY);
    moving.setSleepingThresholds(0.04f, 0.1f);
    // The model's faces have no thickness, so nothing may step over one.
    if (std::isfinite(thinnest)) {
        // If the thinnest part measures 0.2, moving more than 0.05 in one step makes Bullet sweep
        // a sphere of radius 0.05 along the way.
        moving.setCcdMotionThreshold(static_cast<float>(thinnest / 4));
        moving.setCcdSweptSphereRadius(static_cast<float>(thinnest / 4));
    }
    Bounce(moving);
    body.layer = component.object->layer;
    moving.setUserIndex(body.layer);
    TheSimulation().world.addRigidBody(&moving);
    body.version = component.transform->WorldVersion();
}

void BeforeStep(RigidBody& component)
{
    auto& body = Body::Of(component);
    LookAtParts(component);
    if (component.kinematic) {
        // What it had when it was caught is over; what it is given now it takes up when let go.
        if (body.moving)
            body.velocity = body.angular_velocity = Vector3(0);
        body.Release();
        body.asleep = false;
        return;
    }
    // A new Bullet body starts at rest; the velocities written further down give it back its
    // motion.
    if (!body.moving || body.made_from != body.parts_changes ||
        body.mass != std::max(component.mass, 1e-3f) || body.layer != component.object->layer)
        Make(component);
    auto& moving = *body.moving;
    // AfterStep notes the version that its own writes produced, so a different one means a change
    // from outside.
    if (body.version != component.transform->WorldVersion()) {
        // Someone moved the object, or what it hangs on.
        moving.setWorldTransform(PlaceOf(component));
        // Bullet also spans a body's box over this transform, and a stale one would stretch the
        // box back to the old place.
        moving.setInterpolationWorldTransform(PlaceOf(component));
        moving.activate(true);
    }
    moving.setGravity(component.gravity ? ToBullet(Physics::gravity) : btVector3(0, 0, 0));
    // With a drag of 5 and a step of 0.02 s, 0.9 of the speed is kept. The limit at zero lets a
    // huge drag stop a body but never reverse it.
    auto kept = [](float drag) { return std::max(0.0f, 1 - drag * Frame::FIXED_STEP); };
    moving.setLinearVelocity(ToBullet(body.velocity * kept(component.drag)));
    moving.setAngularVelocity(ToBullet(body.angular_velocity * kept(component.angular_drag)));
    body.center_before = FromBullet(moving.getWorldTransform().getOrigin());
    if (moving.isActive())
        BringNear(body);
}

// Whatever else happens, the centre of mass never changes to the other side of a face.
void StayOnThisSide(const Body& body, Point before)
{
    auto& moving = *body.moving;
    Point after = FromBullet(moving.getWorldTransform().getOrigin()), way = after - before;
    double length = glm::length(way);
    // Without any motion there is no direction, and the division below would fail.
    if (length == 0)
        return;
    std::optional<Touch> first;
    auto look = [&](Member& member) {
        if (!member.still || member.solid.kind != Solid::Kind::Mesh)
            return;
        // Each hit shortens the search for the next member, so the nearest face wins.
        auto touch = member.solid.Hit(before, way / length, first ? first->way : length);
        if (touch)
            first = touch;
    };
    TheWorld().EachAlong(before, after, Point(0), TheSimulation().rules.collide[body.layer], look);
    if (!first)
        return;
    auto place = moving.getWorldTransform();
    place.setOrigin(ToBullet(first->point + first->normal * double{MARGIN}));
    moving.setWorldTransform(place);
    moving.setInterpolationWorldTransform(place);
    Point velocity = FromBullet(moving.getLinearVelocity());
    // Only the part that runs into the face is removed: with the normal (0, 1, 0), a velocity of
    // (3, -4, 0) becomes (3, 0, 0), while one that leads away stays as it is.
    velocity -= first->normal * std::min(0.0, glm::dot(first->normal, velocity));
    moving.setLinearVelocity(ToBullet(velocity));
}

void AfterStep(RigidBody& component)
{
    auto& body = Body::Of(component);
    if (!body.moving)
        return;
    auto& moving = *body.moving;
    // This may change both place and velocity, so it comes before they are read.
    StayOnThisSide(body, body.center_before);
    body.velocity = FromBullet(moving.getLinearVelocity());
    body.angular_velocity = FromBullet(moving.getAngularVelocity());
    // The step in which a body falls asleep still writes its final place; only later ones skip the
    // transform.
    bool slept = std::exchange(body.asleep, !moving.isActive());
    if (slept && body.asleep)
        return;
    auto q = moving.getWorldTransform().getRotation();
    glm::dquat rotation(q.w(), q.x(), q.y(), q.z());
    component.transform->SetRotation(Quaternion(rotation));
    component.transform->SetPosition(FromBullet(moving.getWorldTransform().getOrigin()) -
                                     rotation * body.middle);
    // Taken after both writes, or the next BeforeStep would mistake them for someone else's.
    body.version = component.transform->WorldVersion();
}

void StepBodies()
{
    auto& bodies = TheWorld().bodies;
    if (bodies.empty())
        return;
    TheWorld().Update();
    auto& simulation = TheSimulation();
    ++simulation.step;
    std::vector<Ref<RigidBody>> running;
    for (const auto& [object, body] : bodies)
        running.push_back(body);
    for (auto body : running)
        Guarded([&] { BeforeStep(*body); });
    // This waits until every body has had its BeforeStep, because one body may need what another
    // has left behind. Clearing the pointer takes the object out of the world.
    std::erase_if(simulation.still, [&](Member* member) {
        if (member->still && member->still->seen == simulation.step)
            return false;
        member->still = nullptr;
        return true;
    });
    if (simulation.world.getNumCollisionObjects() == 0)
        return;
    // With zero substeps allowed, Bullet advances by exactly the time given instead of saving it
    // up for steps of its own size.
    for (int i = 0; i < PARTS_OF_A_STEP; ++i)
        simulation.world.stepSimulation(Frame::FIXED_STEP / PARTS_OF_A_STEP, 0);
    for (auto body : running)
        if (body)
            Guarded([&] { AfterStep(*body); });
}

const bool HOOKED = AddHook(Hook::Physics, StepBodies);

// One sum tests all three: a NaN or an infinity in it stays, and opposite infinities add up to a
// NaN.
Vector3 FiniteOrStill(Vector3 v)
{
    return std::isfinite(v.x + v.y + v.z) ? v : Vector3(0); // one bad number would spoil them all
}

} // namespace

Body::~Body()
{
    Release();
    PutDown();
}

// The world lets go of the body first, then the body goes, and last the shapes that it points to.
// Velocities and the list of parts stay. Calling it again does no harm.
void Body::Release()
{
    if (moving)
        TheSimulation().world.removeRigidBody(moving.get());
    moving = nullptr;
    form = {};
}

void Body::PutDown()
{
    for (auto* member : std::exchange(carried, {}))
        member->body = {};
}

// The list holds plain pointers that the next sweep follows, so a member has to leave it before it
// ends.
void ForgetStill(Member& member)
{
    if (member.still)
        std::erase(TheSimulation().still, &member);
}

Ref<RigidBody> BodyAbove(SceneObject& object)
{
    const auto& bodies = TheWorld().bodies;
    if (bodies.empty())
        return {};
    for (Ref<Transform> above = object.transform; above; above = above->Parent())
        if (auto found = bodies.find(above->object.Id()); found != bodies.end())
            return found->second;
    return {};
}

} // namespace inner

using namespace inner;

RigidBody::RigidBody() : body(std::make_unique<Body>()) {}
RigidBody::~RigidBody() = default;

void RigidBody::OnEnabled()
{
    TheWorld().bodies[object.Id()] = this;
    TheWorld().NoteBelow(*object);
}

void RigidBody::OnDisabled()
{
    TheWorld().bodies.erase(object.Id());
    TheWorld().NoteBelow(*object);
    body->Release();
    body->PutDown();
    body->asleep = false;
}

Vector3 RigidBody::Velocity() const
{
    return body->velocity;
}

// The value waits in Body until the next BeforeStep hands it to Bullet, so it can be set while
// there is no Bullet body.
void RigidBody::SetVelocity(Vector3 v)
{
    body->velocity = FiniteOrStill(v);
    Wake();
}

Vector3 RigidBody::AngularVelocity() const
{
    return body->angular_velocity;
}

void RigidBody::SetAngularVelocity(Vector3 radians)
{
    body->angular_velocity = FiniteOrStill(radians);
    Wake();
}

// Turning at 2 radians a second about y, a point 3 m along x from the centre of mass gains (0, 0,
// -6).
Vector3 RigidBody::VelocityAt(Vector3 world_point) const
{
    return body->velocity + glm::cross(body->angular_velocity, world_point - CenterOfMass());
}

Vector3 RigidBody::CenterOfMass() const
{
    RequireMainThread("RigidBody");
    TheWorld().Update();
    LookAtParts(*this);
    return FromBullet(PlaceOf(*this).getOrigin());
}

bool RigidBody::Asleep() const
{
    return body->asleep;
}

void RigidBody::Wake()
{
    body->asleep = false;
    if (body->moving)
        body->moving->activate(true);
}

void Physics::Collide(int layer, int other, bool on)
{
    // For layers 3 and 5, entry 3 changes bit 5 and entry 5 changes bit 3. The bodies released at
    // the end are made anew by their next BeforeStep.
    auto& simulation = TheSimulation();
    auto set = [&](int one, int two) {
        auto& mask = simulation.rules.collide.at(one);
        mask = on ? mask | 1u << two : mask & ~(1u << two);
    };
    set(layer, other);
    set(other, layer);
    // Pairs are only judged when they meet, so all meet again.
    for (const auto& [object, body] : TheWorld().bodies)
        Body::Of(*body).Release();
}

// For ForEachReference, which would take a watched reference for a plain value.
template <class T>
void WalkField(Watched<Ref<T>>& field, const std::function<void(Ref<Object>)>& see)
{
    if (field.Get())
        see(field.Get());
}

// Reflection sees just the fields listed here, so a new one has to be added to its line.
BOOST_DESCRIBE_STRUCT(Collider, (Component), (trigger))
BOOST_DESCRIBE_STRUCT(BoxCollider, (Collider), (center, size))
BOOST_DESCRIBE_STRUCT(SphereCollider, (Collider), (center, radius))
BOOST_DESCRIBE_STRUCT(CapsuleCollider, (Collider), (center, radius, height, axis))
BOOST_DESCRIBE_STRUCT(MeshCollider, (Collider), (mesh, convex, tree))
BOOST_DESCRIBE_STRUCT(RigidBody, (Component), (kinematic, gravity, mass, drag, angular_drag))
ENGINE_COMPONENT(Collider)
ENGINE_COMPONENT(BoxCollider)
ENGINE_COMPONENT(SphereCollider)
ENGINE_COMPONENT(CapsuleCollider)
ENGINE_COMPONENT(MeshCollider)
ENGINE_COMPONENT(RigidBody)

} // namespace engine
