#pragma once
// Grips hold the whole model. One hand moves it; two hands move, turn and scale it, and what is
// between them stays between them. It can also be tipped on its side. While no grip holds it, the
// stick glides through it (T_Teleport). Main thread.

#include <deque>
#include <optional>

#include "core/Timed.h"
#include "engine/gpu/Mesh.h"
#include "tools/overlays/O_Shapes.h"
#include "vrui/ControllerTracker.h"

class Controller;
class Model;

class ScalerRotater : public engine::Component {
public:
    enum class Mode {
        SingleHand = 0,
        Ambiguous = 1, // both hands, until their way tells whether they scale or turn
        Scaling = 2,
        Rotating = 3,
        Unrestricted = 4, // both hands scale and turn
    };
    static constexpr float MIN_SCALE = 1e-5f, MAX_SCALE = 10000;

    // ── Set in the template ──
    engine::Ref<O_TextHint> textHintPrefab;       // the label between the hands
    engine::Ref<engine::SceneObject> crossPrefab; // in their middle, while they turn the model
    engine::Ref<engine::LineRenderer> line;       // between them

    bool AnyGripButtonPressed() const { return bool(grip_first); }
    static bool CurrentlyGripping();
    // The direction in the model that is up in the world: its own up, or a horizontal one.
    static engine::Vector3 CurrentModelVectorUp();
    static bool ModelIsStraightUp() { return CurrentModelVectorUp().y > 0; }
    // Onto the side that the head faces, or upright again. The point at `center` keeps its place.
    static void TiltOrUntiltModel(engine::Vector3 center);
    static void ApplyTilting(engine::Vector3 new_vector_up, engine::Vector3 center);
    // The round scale that is close to `target`; 0: none is. Always within both limits.
    static float DoSnap(float target, float snap_dist);

    void DoTracking(const Controllers& controllers);
    void CancelTracking(); // lets go

    void OnStart() override;

private:
    struct Held {                   // in this frame
        engine::Vector3 center{0};  // what the hands hold, in the world
        float scale = 1, round = 0; // round: the same, if it is a round one
        bool turned = false;
    };

    bool GripCounts(const Controller& controller) const;
    void GripDown(Controller& controller);
    void GripUp(Controller& controller);
    void GripDrag();
    void Sr_scrollWheelMove(Controller& controller, float& scroll_y, float from_joystick);
    bool DragOneHand(Held& held);
    bool DragTwoHands(Held& held);
    void Follow(const Held& held, engine::Vector3 held_in_model);
    void RecogniseGesture();
    std::string LabelFor(const Held& held) const;
    void ShowVisualFeedback(engine::Vector3 start, engine::Vector3 end, const std::string& text);
    void HideVisualFeedback();
    void ShowCross(engine::Vector3 position,
                   std::optional<engine::Quaternion> rotation); // none: hides it

    engine::Ref<Controller> grip_first, grip_second;
    // What the grip of a hand has taken besides the model: a dialog or a camera. A fast hand is
    // ahead of that for a frame. Lost: so is the hand, which takes it up again when it comes back.
    enum class OtherThing { None, Held, Lost };
    std::deque<OtherThing> grips_hold_other;
    std::optional<engine::Quaternion> grip_rotation; // of the model against the line of both hands
    engine::Vector3 grip_globalcenter{0};            // what was held in the last frame
    std::optional<float> grip_scale;                 // scale for each metre between the hands
    bool prev_clamp = false;                         // the scale was round before
    std::optional<float> wheel_set_scale;            // for the next frame
    float original_model_y = 0;                      // kept while the hands turn it
    float original_model_scale = 1;
    Timed::Time blocked_y; // until then the height stays
    engine::Vector3 model_vector_up{0, 1, 0};
    Mode mode = Mode::SingleHand;
    engine::Vector3 ambiguous_org_first_pos{0}, ambiguous_org_second_pos{0};

    engine::Ref<O_TextHint> text_hint;
    engine::Ref<engine::SceneObject> cross;
};
BOOST_DESCRIBE_STRUCT(ScalerRotater, (engine::Component), (textHintPrefab, crossPrefab, line))
