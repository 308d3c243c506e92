#pragma once
// Makes a carried copy of a group fall, straight down or as the hand throws it, until it rests on
// the model:
//
//     if (auto falls = FreeFaller::Drop(*copy, thrown)) …  // none: its mesh hasn't arrived yet
//     if (falls->IsAtRest()) matrix = falls->Stop();
//
// Who owns the copy ends the fall with it. Main thread.

#include <functional>
#include <optional>

#include "engine/physics/Physics.h"
#include "tools/transform/StandFlat.h"

class FreeFaller : public engine::Component {
public:
    struct Throw { // of the hand that lets go, in the world
        engine::Vector3 position{0}, velocity{0}, angular_velocity{0};
    };
    static engine::Ref<FreeFaller> Drop(engine::SceneObject& copy, const Throw& thrown);

    bool IsAtRest() const { return steps_asleep >= 2 || steps_in_place >= MOST_STEPS_IN_PLACE; }
    bool IsTooFarDown() const; // it has missed the model
    engine::Matrix4x4 Stop();  // its place in the model; the copy is a copy again, and this ends

    void OnFixedStep() override;

private:
    // A copy that falls inside its original trembles there without end.
    static constexpr int MOST_STEPS_IN_PLACE = 72; // a second

    void BeginFalling();
    void SettleWhereItTouches();
    void NoteWhereItIs();
    bool IsNear(const LetGo& place) const;

    engine::Owned<engine::Mesh> hull;
    engine::Ref<engine::MeshCollider> collider;
    engine::Ref<engine::RigidBody> body; // none: there is nothing that could fall
    Throw thrown;
    std::function<bool()> colliders_are_ready; // none: it falls already
    float lowest = 0;                          // height in the world
    LetGo let_go;
    engine::Vector3 last_velocity{0};
    int steps_asleep = 0;
    LetGo lingers; // there, or almost, for so many steps
    int steps_in_place = 0;
};
BOOST_DESCRIBE_STRUCT(FreeFaller, (engine::Component), ())
