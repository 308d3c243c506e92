// Placement. Nothing below a transform that moves is touched: a reader looks up its own ancestors
// for what has changed since, and only if anything has changed anywhere.

#include <cmath>

#include "engine/scene/Life.h"

namespace engine {

namespace {

// Raised by Touch for a change to any transform. Settle compares it with a transform's own mark,
// so one integer comparison answers a read when nothing has moved anywhere.
uint64_t changes = 1;  // of all transforms
// Handed out as ++versions, so no two matrices share a number and 0 is left to mean "no parent". A
// child that goes from one parent to another therefore sees a different number even if neither
// parent moved.
uint64_t versions = 0; // of all world matrices
std::vector<Ref<Transform>> placed_anew;

// Builds translation * rotation * scale by columns: scale is applied first, along the transform's
// own axes, and position goes in the last column.
Matrix4x4 Compose(Vector3 position, Quaternion rotation, Vector3 scale)
{
    glm::mat3 turn = glm::mat3_cast(rotation);
    return {Vector4(turn[0] * scale.x, 0), Vector4(turn[1] * scale.y, 0),
            Vector4(turn[2] * scale.z, 0), Vector4(position, 1)};
}
// What a scale of zero has flattened comes back as zero, not as infinity.
Matrix4x4 InverseOf(Vector3 position, Quaternion rotation, Vector3 scale)
{
    // The inverse of T * R * S is S^-1 * R^T * T^-1. Multiplying each column by back scales the
    // rows of R^T, which is S^-1 from the left. With position x = 4, scale x = 2 and no rotation,
    // the offset is -2, so world x = 4 gives 2 - 2 = 0.
    Vector3 back;
    for (int i = 0; i < 3; i++)
        back[i] = scale[i] == 0 ? 0 : 1 / scale[i];
    glm::mat3 turn = glm::transpose(glm::mat3_cast(rotation));
    for (int i = 0; i < 3; i++)
        turn[i] *= back;
    return {Vector4(turn[0], 0), Vector4(turn[1], 0), Vector4(turn[2], 0),
            Vector4(-(turn * position), 1)};
}
bool Finite(const Matrix4x4& m)
{
    float sum = 0;
    for (int i = 0; i < 4; i++)
        for (int j = 0; j < 4; j++)
            sum += m[i][j] * 0; // NaN when one of them isn't finite
    return sum == 0;
}
Quaternion UnitRotation(Quaternion q)
{
    // A length within 1e-6 of 1 returns the same bits, so setting a rotation that was just read
    // doesn't make it drift. Zero, NaN and infinite lengths end as the identity.
    float length = glm::length(q);
    if (std::abs(length - 1) < 1e-6f)
        return q;
    return length > 0 && std::isfinite(length) ? q / length : Quaternion(1, 0, 0, 0);
}
Vector3 ScaleOf(const Matrix4x4& matrix, Quaternion rotation)
{
    // Taking the rotation off leaves the scale on the diagonal, signs included. Skew from a turned
    // child under an unevenly scaled parent sits off the diagonal and is dropped.
    glm::mat3 unturned = glm::mat3_cast(glm::conjugate(rotation)) * glm::mat3(matrix);
    return {unturned[0][0], unturned[1][1], unturned[2][2]};
}

} // namespace

void Transform::Touch()
{
    // Puts every transform's settled mark out of date. It doesn't set moved: a setter does that
    // itself, or Arrange reports it during Settle.
    changes++;
    if (!std::exchange(noted, true))
        placed_anew.push_back(this);
}
std::vector<Ref<Transform>> inner::TakeMoved()
{
    // Clearing noted lets the next Touch list the transform again; until then it is listed once
    // however often it moves.
    for (auto transform : placed_anew)
        if (transform)
            transform->noted = false;
    return std::exchange(placed_anew, {});
}

void Transform::Settle() const
{
    inner::RequireMainThread("a transform");
    if (settled == changes)
        return;
    // Keeps the capacity of the last chain so that most calls needn't allocate. It is moved out
    // while in use, so a nested Settle finds an empty vector and can't overwrite this chain.
    static std::vector<const Transform*> spare;
    std::vector<const Transform*> chain = std::move(spare); // arranging may settle others
    chain.clear();
    // If Arrange touches something, changes runs ahead of now. The marks set below are then
    // already old, and the next reader settles again.
    const uint64_t now = changes;
    // Climbs until an ancestor that is already settled for now; everything above that one is
    // settled too. The chain is then worked off from its far end, so each parent's matrix and size
    // are ready before its child reads them.
    for (const Transform* t = this; t && t->settled != now; t = t->parent)
        chain.push_back(t);
    for (; !chain.empty(); chain.pop_back()) {
        const Transform& t = *chain.back();
        if (t.arranges && const_cast<Transform&>(t).Arrange())
            t.moved = true;
        uint64_t above = t.parent ? t.parent->version : 0;
        // Rebuilt only if its own place changed or the parent's matrix is another than the one
        // last used. A new version here makes the next child in the chain rebuild as well.
        if (t.moved || t.parent_version != above) {
            t.to_world = Compose(t.place.position, t.place.rotation, t.place.scale);
            t.world_rotation = t.place.rotation;
            if (t.parent) {
                t.to_world = t.parent->to_world * t.to_world;
                t.world_rotation = UnitRotation(t.parent->world_rotation * t.world_rotation);
            }
            t.parent_version = above;
            t.version = ++versions;
            t.moved = false;
            t.inverted = false;
        }
        t.settled = now;
    }
    spare = std::move(chain);
}

Vector3 Transform::LocalPosition() const
{
    // Only an arranging transform has a position that depends on its parent; for others the stored
    // one is current without settling.
    if (arranges)
        Settle();
    return place.position;
}
Quaternion Transform::LocalRotation() const
{
    return place.rotation;
}
Vector3 Transform::LocalScale() const
{
    return place.scale;
}
void Transform::SetLocalPosition(Vector3 p)
{
    inner::RequireMainThread("a transform");
    if (arranges)
        Settle(); // else the place that follows from the parent would come over this one
    place.position = p;
    moved = true;
    Touch();
}
void Transform::SetLocalRotation(Quaternion q)
{
    inner::RequireMainThread("a transform");
    place.rotation = UnitRotation(q);
    moved = true;
    Touch();
}
void Transform::SetLocalScale(Vector3 s)
{
    inner::RequireMainThread("a transform");
    place.scale = s;
    moved = true;
    Touch();
}

Vector3 Transform::Position() const
{
    return Vector3(LocalToWorld()[3]);
}
Quaternion Transform::Rotation() const
{
    Settle();
    return world_rotation;
}
Vector3 Transform::WorldScale() const
{
    Settle();
    return ScaleOf(to_world, world_rotation);
}
void Transform::SetPosition(Vector3 p)
{
    // A world position becomes a local one through the parent's inverse, which settles the
    // parent's ancestors first.
    SetLocalPosition(parent ? parent->PointToLocal(p) : p);
}
void Transform::SetRotation(Quaternion q)
{
    // For a unit quaternion the conjugate is the inverse, so this solves parent * local = q.
    SetLocalRotation(parent ? glm::conjugate(parent->Rotation()) * q : q);
}
Vector3 Transform::Right() const
{
    return Rotation() * Vector3(1, 0, 0);
}
Vector3 Transform::Up() const
{
    return Rotation() * Vector3(0, 1, 0);
}
Vector3 Transform::Forward() const
{
    return Rotation() * Vector3(0, 0, 1);
}
const Matrix4x4& Transform::LocalToWorld() const
{
    Settle();
    return to_world;
}
const Matrix4x4& Transform::WorldToLocal() const
{
    Settle();
    if (inverted)
        return to_local;
    // Inverted on demand and kept until Settle rebuilds to_world. Double precision keeps small
    // scales from being lost in the determinant.
    to_local = Matrix4x4(glm::inverse(glm::dmat4(to_world)));
    if (!Finite(to_local)) {
        to_local = Matrix4x4(1);
        // A flattened matrix has no inverse, so one is put together from the single places. The
        // inverse of root * ... * this runs the other way round, hence the start at this and each
        // ancestor multiplied on the right.
        for (const Transform* t = this; t; t = t->parent)
            to_local = to_local * InverseOf(t->place.position, t->place.rotation, t->place.scale);
    }
    inverted = true;
    return to_local;
}
uint64_t Transform::WorldVersion() const
{
    Settle();
    return version;
}
Vector3 Transform::PointToWorld(Vector3 p) const
{
    return Vector3(LocalToWorld() * Vector4(p, 1));
}
Vector3 Transform::PointToLocal(Vector3 p) const
{
    return Vector3(WorldToLocal() * Vector4(p, 1));
}
Vector3 Transform::VectorToWorld(Vector3 v) const
{
    // The 0 as fourth component leaves out the translation, while scale still counts.
    // DirectionToWorld uses the rotation alone and so keeps the length.
    return Vector3(LocalToWorld() * Vector4(v, 0));
}
Vector3 Transform::VectorToLocal(Vector3 v) const
{
    return Vector3(WorldToLocal() * Vector4(v, 0));
}
Vector3 Transform::DirectionToWorld(Vector3 d) const
{
    return Rotation() * d;
}
Vector3 Transform::DirectionToLocal(Vector3 d) const
{
    return glm::conjugate(Rotation()) * d;
}

Ref<Transform> Transform::Parent() const
{
    return parent;
}
void Transform::SetParent(Ref<Transform> new_parent, Keep keep)
{
    inner::RequireMainThread("a transform");
    Transform* above =
        new_parent.Id() ? new_parent.operator->() : nullptr; // a destroyed one throws
    // IsUnder counts the transform itself, so this rejects both itself and anything below it. A
    // loop of parents would keep Settle climbing for ever.
    if (above && above->IsUnder(this))
        throw std::logic_error(object->name + " can't be a child of itself");
    if (inner::Life::Of(*this).ending)
        throw std::logic_error(object->name +
                               " is being destroyed and can't move to another parent");
    // With the parent unchanged the place stays as it is, and the transform only becomes the last
    // sibling.
    if (above == parent)
        return SetSiblingIndex(-1);
    // Has to be worked out while the old parent still holds. World x = 5 under a new parent at x =
    // 3 without turn or scale becomes local x = 2. Skew can't be kept, as a place has only
    // position, rotation and scale.
    if (keep == Keep::World) {
        Matrix4x4 matrix = LocalToWorld();
        Quaternion rotation = world_rotation;
        if (above) {
            matrix = above->WorldToLocal() * matrix;
            rotation = UnitRotation(glm::conjugate(above->Rotation()) * rotation);
        }
        place = {Vector3(matrix[3]), rotation, ScaleOf(matrix, rotation)};
    }
    inner::Life::Place(*object, above, above ? nullptr : inner::Life::SceneForRoot(*object));
}
int Transform::ChildCount() const
{
    return int(children.size());
}
Ref<Transform> Transform::Child(int i) const
{
    // A negative index turns into a huge size_t, so at() throws for it just as for one past the
    // end.
    return children.at(size_t(i));
}
std::vector<Ref<Transform>> Transform::Children() const
{
    return {children.begin(), children.end()};
}
Ref<Transform> Transform::Find(std::string_view path) const
{
    // An empty path gives this transform itself. "a/b" looks for "a", drops two characters, then
    // looks for "b". The first child of a name is taken without going back: if it has no "b", a
    // second "a" isn't tried.
    const Transform* here = this;
    while (here && !path.empty()) {
        std::string_view name = path.substr(0, path.find('/'));
        path.remove_prefix(std::min(path.size(), name.size() + 1));
        auto found = std::find_if(here->children.begin(), here->children.end(),
                                  [name](Transform* child) { return child->object->name == name; });
        here = found == here->children.end() ? nullptr : *found;
    }
    return const_cast<Transform*>(here);
}
int Transform::SiblingIndex() const
{
    auto& siblings = inner::Life::Siblings(*this);
    return int(std::find(siblings.begin(), siblings.end(), this) - siblings.begin());
}
void Transform::SetSiblingIndex(int i)
{
    inner::RequireMainThread("a transform");
    auto& siblings = inner::Life::Siblings(*this);
    // Taken out before the index is applied, so i counts among the others: A moved to 1 in A B C
    // gives B A C. Negative or too large means last.
    std::erase(siblings, this);
    size_t place = i < 0 ? siblings.size() : std::min(size_t(i), siblings.size());
    siblings.insert(siblings.begin() + ptrdiff_t(place), this);
    inner::Life::StructureChanged(parent);
}
bool Transform::IsUnder(Ref<Transform> ancestor) const
{
    if (!ancestor)
        return false;
    for (const Transform* t = this; t; t = t->parent)
        if (t->Id() == ancestor.Id())
            return true;
    return false;
}

} // namespace engine
