#pragma once
// A controller that nobody holds: on the tutorial's stand its buttons light up as in the replay.

#include "engine/gpu/Mesh.h"
#include "engine/scene/Template.h"
#include "navigation/IRecordedSessions.h"
#include "vrui/PelmoraVRManager.h"

namespace QuorvaneTutorial {

class StaticController : public engine::Component {
public:
    enum class Action { Press = 1, Release = 2, Held = 3 };

    // ── Set in the template ──
    // The parts are the renderers below "button", "grip", "trackpad" and "trigger".
    engine::Ref<engine::Material> highlightMaterial, highlightBodyMaterial;

    void ButtonAction(int button, Action action); // IRecordedSession::CtrlButtons
    void OnFixedStep() override;                  // outlines fade

private:
    struct Part {
        int button;
        engine::Ref<engine::Renderer> rend;
        engine::Ref<engine::Material> mat_original;
        engine::Owned<engine::Material> mat_highlight; // none: it is off
        float current_highlight = 0;                   // width of the outline
        bool pressed = false;

        void SetCurrentHighlight(float width);
    };
    std::vector<Part>& GetParts();
    void AddParts(const char* name, int button);
    std::vector<Part> _parts;
    bool collected = false;
};
BOOST_DESCRIBE_STRUCT(StaticController, (engine::Component),
                      (highlightMaterial, highlightBodyMaterial))

// Both controllers of one make, and what points at their buttons. Its first two children carry the
// left and the right one.
class CtrlStand : public engine::Component {
public:
    // ── Set in the template ──
    int model = int(ControllerModel::OculusTouch);
    engine::Ref<engine::SceneObject> triggerRight, touchpadRight, gripLeft, scrollRight;
    float tiltToShowGrip = 0; // degrees

    void SetHints(bool trigger, bool touchpad, bool grip, bool scroll);
    engine::Ref<StaticController> GetStaticController(int index) const;
};
BOOST_DESCRIBE_STRUCT(CtrlStand, (engine::Component),
                      (model, triggerRight, touchpadRight, gripLeft, scrollRight, tiltToShowGrip))

} // namespace QuorvaneTutorial
