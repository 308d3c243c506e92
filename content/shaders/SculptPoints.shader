// Discs turned to the eye and equally large at any distance: pale blue where the surface hardly
// follows the hand, by way of green and yellow to red where it follows nearly all the way.
queue 3100

--common
#include "Nearer.glsl"

pass POINTS
cull off
blend alpha
depth test
--vertex
uniform usamplerBuffer MPoints; // place in the world, weight
out vec2 at;
flat out float weight;
void main()
{
    vec4 point = uintBitsToFloat(texelFetch(MPoints, gl_VertexID / 6));
    int corner = gl_VertexID % 6;
    at = vec2(corner == 1 || corner == 2 || corner == 4, corner == 2 || corner == 4 || corner == 5);
    at = at * 2.0 - 1.0;
    weight = point.w;
    vec4 center = e_view_projection * vec4(point.xyz, 1.0);
    float radius = 0.011; // of the target's height
    center.xy += at * radius * center.w * vec2(e_target_size.y / e_target_size.x, 1.0);
    gl_Position = nearer(center, 0.02);
}
--fragment
in vec2 at;
flat in float weight;
out vec4 result;
void main()
{
    float away = length(at);
    if (away > 1.0)
        discard;
    vec3 color = weight < 0.5 ? mix(vec3(0.25, 0.6, 1.0), vec3(0.95, 0.85, 0.1), weight * 2.0)
                              : mix(vec3(0.95, 0.85, 0.1), vec3(0.9, 0.08, 0.05), weight * 2.0 - 1.0);
    float edge = smoothstep(1.0, 0.85, away);
    result = vec4(away > 0.72 ? vec3(0.02) : color, edge * 0.9);
}
