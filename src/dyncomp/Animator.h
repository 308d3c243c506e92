#pragma once
// Moves one placed group, without a change to the model. Its object stands below the model's root,
// in a tree that mirrors that of the groups, so what lies inside moves along. The renderer draws
// the group's faces and edges through a numbered matrix, its slot. There are 126 of them; of what
// moves beyond that, the longest unmoved goes back to its place in the picture.
//
// Main thread.

#include <optional>

#include "dyncomp/PositionTweaks.h"
#include "engine/scene/Template.h"

class Animator : public engine::Component {
public:
    std::shared_ptr<GroupGeometry> anim_ggeom;
    int action_number = 0;               // plays of its formulas so far
    size_t sequence_index = 0;           // to which a simple animation has gone last
    engine::Vector3 complex_rotation{0}; // degrees about the engine's axes, as last set

    // Made at the first call, with what it takes to move along groups below it.
    static engine::Ref<Animator> FindAnimator(const std::shared_ptr<GroupGeometry>& anim_ggeom);

    // ── One play ──
    void StartAnimate(); // remembers where it is
    void Cancel();       // and goes back there
    // These stay, and searches find them there; with all that lies inside.
    static void Accept(std::span<const engine::Ref<Animator>> animators);

    // ── Its place, in the coordinates of the group around it ──
    engine::Vector3 GetCurrentPosition() const { return transform->LocalPosition(); }
    void UpdatePosition(int axis, float metres);
    engine::Vector3 GetCurrentRotation() const; // degrees
    void UpdateRotation(engine::Vector3 degrees);
    bool IsMirrored() const { return neg_sign > 0; } // then it turns the other way

    // From the group's place in the model to where it is. None for one that is squashed flat.
    std::optional<engine::Matrix4x4> GetPositionTweak() const;
    // How a group stands in the one around it, in whose own coordinates animations are. While a
    // group is open here, its content counts from the model's origin instead.
    static Matrix4x4d OwnPlacement(const GroupGeometry& ggeom);

    // ── All of them ──
    static void FlushAnimatedPositions(); // before each picture: tells the renderer
    static bool DeactivateAll();          // everything goes back; false: there was nothing

private:
    struct All;
    static All& all();
    static engine::Ref<engine::SceneObject>
    FindAnimatorObjectRec(const std::shared_ptr<GroupGeometry>& ggeom);
    void Setup(const std::shared_ptr<GroupGeometry>& ggeom);
    void Moved();
    int SlotAround() const;
    bool TakeSlot();
    void ReleaseSlot();
    static std::vector<engine::Ref<Animator>> Resting();
    static int FindFreeSlot();
    static void ReserveAnimNumbersAhead();
    static void UploadBelow(const engine::Ref<Animator>& from);

    Matrix4x4d to_group = Matrix4x4d::identity; // from the model, at rest
    engine::Vector3 saved_position{0};
    engine::Quaternion saved_rotation{1, 0, 0, 0};
    engine::Vector3 saved_angles{0};
    float neg_sign = -1;                    // of the angles; +1 for a mirrored group
    int hs_anim = 0;                        // its slot; 0: none
    uint64_t moved_in = 0, uploaded_in = 0; // numbers of flushes
    bool waiting = false;                   // for the next flush
};
BOOST_DESCRIBE_STRUCT(Animator, (engine::Component), ())
