/*
 * Turns one packed right-hand shape into a skinned mesh for either side and bends its bones as
 * packets tell. Enabling a hand fetches the shape of its side, which is built once and shared,
 * makes bones of its own and fills the three rotation lists with the rest pose.
 * UpdateHandFromCloud sets new finger targets before it passes the hand's place to the base class,
 * whose position update calls UpdateHandPoses with the fraction of the way gone. Rotations are
 * kept relative to the hand, not to the parent bone.
 */
#include "cloud/O_Hand.h"

#include "core/CheckFinite.h"
#include "core/RunState.h"

using namespace engine;

ENGINE_COMPONENT(O_Hand)
ENGINE_COMPONENT(HandShapeAsset)

namespace {

struct HandShapes {
    std::optional<O_Hand::HandShape> left, right;
};
RunState<HandShapes> _hand_shapes;

// The count itself, if that many elements can still follow.
int Counted(const BinaryUnbuilder& in, int count, size_t bytes_each)
{
    // Widened to 64 bits so the product can't wrap. With 100 bytes left, 2 vertices of 42 bytes
    // pass (84) and 3 don't (126).
    if (count < 0 || uint64_t(count) * bytes_each > in.Left())
        throw BadRecord("a hand's shape ends too soon");
    return count;
}

int IndexBelow(int index, int count)
{
    if (index < 0 || index >= count)
        throw BadRecord("a hand's shape names what it doesn't have");
    return index;
}

} // namespace

// ── The shape ──

// The shape has its axes otherwise, and the left hand is the mirrored right one.
O_Hand::HandShape O_Hand::BuildMeshForHandShape(std::span<const uint8_t> shape_bytes,
                                                bool is_right_hand)
{
    constexpr size_t POSITION = 12, UNUSED = 8, NORMAL = 6, WEIGHTS = 16, BONE = 28;
    // A stored 32768 is a full weight and doesn't fit a signed short, so weights are read
    // unsigned.
    constexpr float NORMAL_UNIT = 16384, WEIGHT_UNIT = 32768;
    const float side = is_right_hand ? 1.0f : -1.0f;
    // (1, 2, 3) becomes (3, 2, -1) for the right hand and (-3, 2, -1) for the left.
    auto turned = [side](Vector3 p) { return Vector3(p.z * side, p.y, -p.x); };
    BinaryUnbuilder in(shape_bytes);
    HandShape shape;
    shape.mesh = Owned(Mesh::Create(is_right_hand ? "Right hand" : "Left hand"));
    Mesh& mesh = *shape.mesh.Get();
    const int vertex_count = in.NextInt(), index_count = in.NextInt();

    Counted(in, vertex_count, POSITION + UNUSED + NORMAL + WEIGHTS);
    for (int i = 0; i < vertex_count; ++i)
        mesh.vertices.push_back(turned(in.NextVector3()));
    in.SetPosition(in.Position() + size_t(vertex_count) * UNUSED);

    std::vector<uint32_t> indices;
    for (int i = Counted(in, index_count, sizeof(uint16_t)); i > 0; --i)
        indices.push_back(uint32_t(IndexBelow(in.NextUShort(), vertex_count)));
    // Mirroring turns the triangles inside out; swapping two corners, 0 1 2 to 0 2 1, turns them
    // back.
    if (!is_right_hand)
        for (size_t i = 0; i + 2 < indices.size(); i += 3)
            std::swap(indices[i + 1], indices[i + 2]);
    mesh.sub_meshes = {{Topology::Triangles, std::move(indices)}};

    for (int i = 0; i < vertex_count; ++i) {
        const float a = in.NextShort(), b = in.NextShort(), c = in.NextShort();
        mesh.normals.push_back(turned({a, b, c}) / NORMAL_UNIT);
    }
    for (int i = 0; i < vertex_count; ++i) {
        BoneWeights weights;
        for (int k = 0; k < 4; ++k) {
            weights.bones[size_t(k)] = in.NextShort();
            weights.weights[k] = float(in.NextUShort()) / WEIGHT_UNIT;
        }
        mesh.bones.push_back(weights);
    }

    const int bone_count = in.NextInt();
    for (int i = Counted(in, bone_count, BONE); i > 0; --i) {
        HandShape::Bone bone;
        bone.bone_id = in.NextShort();
        bone.parent_id = in.NextShort();
        bone.position = turned(in.NextVector3());
        const Quaternion q = Euler(in.NextVector3());
        // Same change of axes as in turned. For the left hand, w and z change sign instead of y
        // and x: that is the mirrored rotation with all four signs flipped, which is the same
        // rotation.
        bone.rotation = Quaternion(side * q.w, side * q.z, q.y, -q.x);
        shape.bones.push_back(bone);
    }
    // Not possible earlier, as the bones come after the weights that name them.
    for (const auto& weights : mesh.bones)
        for (const int bone : weights.bones)
            IndexBelow(bone, bone_count);
    mesh.ComputeBounds();
    mesh.Changed();
    return shape;
}

const O_Hand::HandShape& O_Hand::GetHandShape() const
{
    auto& shape = isRightHand ? _hand_shapes->right : _hand_shapes->left;
    // If building throws, the slot stays empty and the next call tries again.
    if (!shape)
        shape = BuildMeshForHandShape(rightHandShape->bytes, isRightHand);
    return *shape;
}

// ── The bones ──

void O_Hand::MakeBones(const HandShape& shape)
{
    tr_bones.clear();
    for (size_t i = 0; i < shape.bones.size(); ++i)
        tr_bones.push_back(SceneObject::Create("bone UNSAVED", transform)->transform);
    // Parents are set before the local values, which are relative to them. A bone 5 that names 7
    // as its parent stays directly below the hand.
    for (size_t i = 0; i < shape.bones.size(); ++i) {
        const auto& bone = shape.bones[i];
        if (bone.parent_id >= 0 && size_t(bone.parent_id) < i) // no rings
            tr_bones[i]->SetParent(tr_bones[size_t(bone.parent_id)], Keep::Local);
        tr_bones[i]->SetLocalPosition(bone.position);
        tr_bones[i]->SetLocalRotation(bone.rotation);
        tr_bones[i]->SetLocalScale(Vector3(1));
    }
}

void O_Hand::OnEnabled()
{
    const HandShape& shape = GetHandShape();
    MakeBones(shape);
    q_sources.clear();
    for (auto& bone : tr_bones)
        q_sources.push_back(glm::conjugate(transform->Rotation()) * bone->Rotation());
    q_currents = q_targets = q_sources;
    // Done once for each shared mesh, while the bones still rest. The hand's own place cancels
    // out, so the result fits later hands of that side.
    if (shape.mesh->bind_poses.empty()) {
        for (auto& bone : tr_bones)
            shape.mesh->bind_poses.push_back(bone->WorldToLocal() * transform->LocalToWorld());
        shape.mesh->Changed();
    }
    for (auto& skin : object->Below<SkinnedRenderer>(true)) {
        skin->mesh = shape.mesh.Get();
        skin->bones = tr_bones;
    }
}

void O_Hand::OnDisabled()
{
    O_HeadSetAndController::OnDisabled();
    for (auto& bone : tr_bones)
        if (bone && bone->Parent() == transform)
            Destroy(bone->object); // with those below it
    tr_bones.clear();
}

void O_Hand::UpdateHandFromCloud(Vector3 p, Quaternion q, Vector3 scale, BinaryUnbuilder& in,
                                 int num_words)
{
    const float size = num_words > 0 ? in.NextFloat() : 1;
    if (!(size > 0) || !CheckFinite::IsFinite(size))
        throw BadRecord("a hand without a size");
    // The size takes one word and the wrist sends none, so 20 bones need 20 words.
    if (tr_bones.size() >= 2 && size_t(num_words) >= tr_bones.size()) {
        for (size_t i = 1; i < tr_bones.size(); ++i)
            q_targets[i] = in.NextLowPrecisionQuaternion();
        // The fingers set out from where they show now, so a new packet doesn't make them jump.
        q_sources = q_currents;
    }
    UpdateFromCloud(p, q, scale * size);
}

void O_Hand::UpdateHandPoses(float fraction_time)
{
    static const Prop COLOR = "_Color";
    Properties colors;
    colors.Set(COLOR, player_color);
    for (auto& skin : object->Below<SkinnedRenderer>(true))
        skin->SetBlock(colors);
    // In list order, since turning a parent carries its children along; each child is set after it
    // and so ends at its own rotation.
    for (size_t i = 1; i < tr_bones.size(); ++i) { // the wrist turns with the hand
        q_currents[i] = Nlerp(q_sources[i], q_targets[i], fraction_time);
        tr_bones[i]->SetRotation(transform->Rotation() * q_currents[i]);
    }
}
