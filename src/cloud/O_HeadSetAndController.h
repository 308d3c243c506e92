#pragma once
// What shows of another person: a headset with a name and a body below it, a controller, a teleport
// beam. Packets come ten to twenty times a second, so it glides to where the latest one says. It
// fades before one's own eyes, and looks broken when nothing comes any more.
//
// The photo of oneself shows the same figure, without packets. Main thread.

#include "cloud/HeadSetUserName.h"
#include "core/Timed.h"
#include "engine/physics/Physics.h"
#include "navigation/TeleportArc.h"
#include "navigation/UserFigure.h"

class O_HeadSetAndController : public UserFigure {
public:
    // ── Set in the template ──
    engine::Ref<engine::Renderer> brighterColorRenderer; // the shell; takes the colours
    engine::Ref<engine::Renderer> brighterColorRendererOutlineOnly;
    engine::Ref<engine::Transform> bodyAttach; // above the body's shapes
    engine::Ref<engine::Renderer> vlineRenderer;
    engine::Ref<HeadSetUserName> headSetUserName;
    engine::Ref<TeleportArc> teleportArc;
    engine::Ref<engine::Collider> fadeOutCollider;
    std::vector<engine::Ref<engine::Renderer>> fadeOutButtons;

    int source_client_id = 0; // whose it is; 0: nobody's in a session

    // In the model. Without a brightness it is dark.
    void UpdateFromCloud(engine::Vector3 p, engine::Quaternion q, engine::Vector3 scale,
                         float brighter_color = 0);
    void SetPlayerColor(engine::Color color) { player_color = color; }
    void SetPlayerModel(int new_model_id); // the body's shape
    void SetUserName(const std::string& username, int flags, int new_model_id) override;
    void UpdateBodyPosition(engine::Quaternion rotation, float extra_alpha,
                            bool bad_reception) override;

    void SerializeOverlay(ISerialization& ser) override; // std::logic_error: packets carry it
    void DeserializeOverlay(IDeserialization& deser, engine::Vector3 scale) override;

    void OnFrame() override;
    void OnDisabled() override;

protected:
    void SetTargetPosition(engine::Vector3 position, engine::Quaternion rotation,
                           engine::Vector3 scale, float brightness, float expected_interval);
    virtual void UpdateHandPoses(float fraction_time) {} // 0 to 1 on the way to the target

private:
    struct State {
        engine::Vector3 position{0};
        engine::Quaternion rotation{1, 0, 0, 0};
        engine::Vector3 scale{1};
        float brightness = 0; // speaks, or presses a button
    };
    struct Look {
        float extra_alpha = 1, bad_reception = 0;
    };
    void UpdatePosition();
    void RefreshTeleportArc();
    Look SetBrighterColor();
    void UpdateBody(engine::Quaternion rotation, Look look);
    float ComputeBodyAngle(engine::Quaternion rotation); // the twist, in radians
    float ShowLocatorLine(float apparent_size);          // its alpha
    void ApplyColors(Look look, float body_alpha, float line_alpha, float twist);

    State source, current, target;
    Timed::Time source_time; // of the latest target; 0: none came since it shows
    Timed::Time estimated_frame_end;
    float estimated_unit_frame_time = 0.1f; // seconds between two targets
    int model_id = 0;
    float body_bottom_angle = 0; // degrees
    Timed::Time body_bottom_angle_time = Timed::Time::NegativeInfinity;
    engine::Ref<engine::Renderer> body_renderer; // of the shape that shows
    float twist_factor = 1;
};
BOOST_DESCRIBE_STRUCT(O_HeadSetAndController, (Overlay),
                      (hide_vline, brighterColorRenderer, brighterColorRendererOutlineOnly,
                       bodyAttach, vlineRenderer, headSetUserName, teleportArc, fadeOutCollider,
                       fadeOutButtons))
