#pragma once
// The beam of a teleport: dashes that travel along a thrown arc, thinner towards its end, and maybe
// a last piece that drops to where one will stand. Whoever aims fills the fields and draws it each
// frame; so do the figures of other people, each with an arc of its own. Main thread.

#include <array>
#include <limits>
#include <optional>

#include "core/Timed.h"
#include "engine/gpu/Mesh.h"
#include "engine/scene/Template.h"

class TeleportArc : public engine::Component {
public:
    static constexpr int segmentCount = 60;
    static constexpr float thickness = 0.01f; // metres
    // Seconds on the arc:
    static constexpr float arcDuration = 4.5f, timeStep = 0.075f, segmentBreak = 0.025f;
    static constexpr float arcSpeed = 0.2f; // of the dashes, for each second in the room
    static constexpr float NOTHING_HIT = std::numeric_limits<float>::max();

    // ── In the world ──
    engine::Vector3 startPos{0}, projectileVelocity{0}, current_half_gravity{0};
    float arcHitTime = NOTHING_HIT; // where it ends
    float initial_beam_thickness = 1, final_beam_thickness = 1;
    std::optional<engine::Vector3> floor_point; // where one will stand

    // ── Of other people's arcs; kept by the room of sessions ──
    Timed::Time time_out;
    engine::Matrix4x4 movement{1};

    void DrawArc();
    void Hide();
    bool BeamIsEnabled() const;
    engine::Color GetColor();
    void SetColor(engine::Color color);
    engine::Vector3 GetArcPositionAtTime(float time) const;

    void OnStart() override;

private:
    void CreateLineRendererObjects();
    void HideLineSegments(int start_segment, int end_segment);
    float WidthAt(float time) const;
    void DrawArcSegment(int index, float start_time, float end_time);
    void DrawArcSegment(int index, engine::Vector3 start, float start_thickness,
                        engine::Vector3 end, float end_thickness);

    std::array<engine::Ref<engine::LineRenderer>, segmentCount> lineRenderers;
    bool created = false;
    Timed::Time arcTimeOffset; // when the dashes last began anew
};
BOOST_DESCRIBE_STRUCT(TeleportArc, (engine::Component), ())
