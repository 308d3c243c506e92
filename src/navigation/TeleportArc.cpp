/*
 * Draws the path of a throw as dashes that travel from the hand to the hit point, and then the
 * drop from there to the floor. Places on the arc are given as seconds of flight, which
 * GetArcPositionAtTime turns into points. DrawArc fills a fixed set of line renderers from the
 * first on and switches off the rest, so arcHitTime and floor_point must be up to date before it
 * is called.
 */
#include "navigation/TeleportArc.h"

#include "core/SceneLoader.h"
#include "engine/platform/Numbers.h"
#include "navigation/Teleporter.h"

using namespace engine;

ENGINE_COMPONENT(TeleportArc)

void TeleportArc::OnStart()
{
    arcTimeOffset = Timed::time();
}

void TeleportArc::CreateLineRendererObjects()
{
    if (created)
        return;
    created = true;
    const auto material = SceneLoader::Get<Teleporter>()->teleportMaterial;
    for (int i = 0; i < segmentCount; i++) {
        auto line = SceneObject::Create("LineRenderer_" + NumberText(i), transform);
        auto& renderer = lineRenderers[size_t(i)] = line->Add<LineRenderer>();
        renderer->receive_shadows = renderer->light_probes = false;
        renderer->materials = {material};
        renderer->SetEnabled(false);
    }
}

void TeleportArc::Hide()
{
    HideLineSegments(0, segmentCount);
}

void TeleportArc::HideLineSegments(int start_segment, int end_segment)
{
    if (created)
        for (int i = start_segment; i < end_segment; i++)
            lineRenderers[size_t(i)]->SetEnabled(false);
}

bool TeleportArc::BeamIsEnabled() const
{
    // DrawArc fills the renderers from index 0, so the first one tells whether anything is drawn.
    return created && lineRenderers[0]->Enabled();
}

Color TeleportArc::GetColor()
{
    CreateLineRendererObjects();
    return lineRenderers[0]->start_color;
}

void TeleportArc::SetColor(Color color)
{
    // SetColor gives all lines one colour, so the first one speaks for all. GetColor also creates
    // the lines, which the loop below needs.
    const Color now = GetColor();
    const Vector4 change(color.r - now.r, color.g - now.g, color.b - now.b, color.a - now.a);
    if (glm::dot(change, change) < 1e-10f)
        return;
    for (auto& line : lineRenderers)
        line->start_color = line->end_color = color;
}

Vector3 TeleportArc::GetArcPositionAtTime(float time) const
{
    // The factor of one half is already in current_half_gravity, so it is not applied here.
    return startPos + projectileVelocity * time + current_half_gravity * (time * time);
}

float TeleportArc::WidthAt(float time) const
{
    const float part = std::clamp(time / arcHitTime, 0.0f, 1.0f);
    return thickness *
           (initial_beam_thickness + (final_beam_thickness - initial_beam_thickness) * part);
}

void TeleportArc::DrawArcSegment(int index, float start_time, float end_time)
{
    DrawArcSegment(index, GetArcPositionAtTime(start_time), WidthAt(start_time),
                   GetArcPositionAtTime(end_time), WidthAt(end_time));
}

void TeleportArc::DrawArcSegment(int index, Vector3 start, float start_thickness, Vector3 end,
                                 float end_thickness)
{
    LineRenderer& line = *lineRenderers.at(size_t(index));
    line.SetEnabled(true);
    line.start = start;
    line.end = end;
    line.start_width = start_thickness;
    line.end_width = end_thickness;
}

void TeleportArc::DrawArc()
{
    CreateLineRendererObjects();
    float dash = (Timed::time() - arcTimeOffset) * arcSpeed; // where the next one begins
    int index = 0;
    // After one timeStep the piece leaving the hand has grown to a full dash, the same as a new
    // one starting at 0, so the clock restarts without a visible jump.
    if (dash >= timeStep) {
        arcTimeOffset = Timed::time();
        dash = 0;
    } else if (dash > segmentBreak) { // the last one is still leaving the hand
        DrawArcSegment(index++, 0, std::min(arcHitTime, dash - segmentBreak));
    }

    // The hit is nearer than the next dash: the piece drawn above is given up, and its line is
    // reused for the drop or hidden at the end.
    if (dash >= arcHitTime)
        index = 0;
    // With timeStep 0.1, segmentBreak 0.03, a hit at 0.25 and dash at 0.06, the pieces are 0 to
    // 0.03, 0.06 to 0.13 and 0.16 to 0.23; dash ends at 0.26.
    while (dash < arcHitTime && dash < arcDuration && index < segmentCount) {
        const float start = dash;
        dash += timeStep;
        DrawArcSegment(index++, start, std::min({dash - segmentBreak, arcDuration, arcHitTime}));
    }

    // The drop to the floor grows shorter from its top, as if the dashes went on into it.
    constexpr float PER_METRE = 0.1f; // seconds on the arc
    if (floor_point && index < segmentCount) {
        const Vector3 top = GetArcPositionAtTime(arcHitTime);
        const float height = glm::distance(top, *floor_point);
        // What dash has run past the hit carries on down the drop: 0.01 s over, with a height of 1
        // m, leaves out the top tenth.
        const float gone = (dash - arcHitTime) / (PER_METRE * height);
        if (height > 0.05f && gone < 1) {
            const float width = thickness * final_beam_thickness;
            DrawArcSegment(index++, top + (*floor_point - top) * gone, width, *floor_point, width);
        }
    }
    HideLineSegments(index, segmentCount);
}
