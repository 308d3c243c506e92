// Dots at the neighbours of a snapped corner or edge, turned to the camera and equally large at any
// distance. Of the four corners of a dot all lie in one place until they are moved apart here.
queue 2497
default _Left 0.1 0.65 0.95 1
default _Right 0.98 0.55 0.1 1
default _Other 0.45 0.45 0.5 1

--common
#include "Nearer.glsl"

pass POINTS
cull off
--vertex
layout(std140) uniform CBufPoints { vec4 points[32]; }; // place in the world; -1 left, 1 right
uniform vec4 RWorldSpaceCameraPos; // y = -1024: corners; else the head, and these are edges
uniform vec4 _Left, _Right, _Other;
out vec2 at;
flat out vec4 color;
flat out float is_edge;
void main()
{
    vec4 point = points[gl_VertexID / 4];
    int corner = gl_VertexID % 4;
    at = vec2(corner % 2, corner / 2) * 2.0 - 1.0;
    is_edge = RWorldSpaceCameraPos.y > -1000.0 ? 1.0 : 0.0;
    color = point.w < -0.5 ? _Left : point.w > 0.5 ? _Right : _Other;
    vec4 center = e_view_projection * vec4(point.xyz, 1.0);
    float radius = point.w == 0.0 ? 0.006 : 0.009; // of the target's height
    center.xy += at * radius * center.w * vec2(e_target_size.y / e_target_size.x, 1.0);
    gl_Position = nearer(center, 0.02);
}
--fragment
in vec2 at;
flat in vec4 color;
flat in float is_edge;
out vec4 result;
void main()
{
    float away = is_edge > 0.5 ? abs(at.x) + abs(at.y) : length(at); // a diamond, or a disc
    if (away > 1.0)
        discard;
    result = vec4(away > 0.75 ? vec3(0.02) : color.rgb, 1.0);
}
