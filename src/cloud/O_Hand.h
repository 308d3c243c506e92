#pragma once
// A hand of somebody who works without controllers: a skinned mesh whose fingers follow the
// packets. Both hands are made from the shape of the right one. Main thread.

#include "cloud/BinaryBuilder.h"
#include "cloud/O_HeadSetAndController.h"

// The shape as a packet of bytes: counts of vertices and indices, then positions, 8 unused bytes a
// vertex, indices, normals, weights, and the bones, parents first.
class HandShapeAsset : public engine::DataAsset {
public:
    std::vector<uint8_t> bytes;
};

class O_Hand : public O_HeadSetAndController {
public:
    struct HandShape {
        struct Bone {
            int bone_id = 0, parent_id = -1; // in the list; another parent: the hand itself
            engine::Vector3 position{0};
            engine::Quaternion rotation{1, 0, 0, 0};
        };
        engine::Owned<engine::Mesh> mesh;
        std::vector<Bone> bones;
    };

    // ── Set in the template ──
    bool isRightHand = false;
    engine::Ref<HandShapeAsset> rightHandShape;

    // `in` stands at the first of so many extra words: the size, then a rotation for each bone but
    // the wrist. Fewer: the fingers stay as they are.
    void UpdateHandFromCloud(engine::Vector3 p, engine::Quaternion q, engine::Vector3 scale,
                             BinaryUnbuilder& in, int num_words);
    static HandShape BuildMeshForHandShape(std::span<const uint8_t> shape_bytes,
                                           bool is_right_hand); // BadRecord

    void OnEnabled() override;
    void OnDisabled() override;

protected:
    void UpdateHandPoses(float fraction_time) override;

private:
    const HandShape& GetHandShape() const;
    void MakeBones(const HandShape& shape);

    std::vector<engine::Ref<engine::Transform>> tr_bones;
    std::vector<engine::Quaternion> q_sources, q_currents, q_targets; // by bone, in the hand
};
BOOST_DESCRIBE_STRUCT(HandShapeAsset, (), ())
BOOST_DESCRIBE_STRUCT(O_Hand, (O_HeadSetAndController), (isRightHand, rightHandShape))
