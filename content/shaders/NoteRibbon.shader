// Freehand strokes: each point has two vertices at the same place, which are moved apart here, at right
// angles to the stroke and to the eye's ray.
queue 2480
default _Color 1 0 0 1
default _ZShift 0

--common
#include "Nearer.glsl"

pass RIBBON
cull off
--vertex
layout(location = 0) in vec4 position;
layout(location = 3) in vec4 uv; // the stroke's direction, turned round for one of the two; w: see WIDTH
uniform float _ZShift;           // -1: over other strokes
const float WIDTH = 0.0015;      // metres in the room, where w is below 0: strokes that are being drawn
const float THINNEST = 0.75;     // pixels, half a stroke
void main()
{
    vec3 place = (e_object_to_world * position).xyz;
    vec4 seen = e_view_projection * vec4(place, 1.0);
    if (uv.w != 0.0) { // else it is hidden
        vec3 way = mat3(e_object_to_world) * uv.xyz;
        float half_width = 0.5 * (uv.w < 0.0 ? WIDTH : length(way));
        float pixel = 2.0 * abs(seen.w) * e_target_size.w / e_projection[1][1];
        vec3 across = cross(way, e_camera_position - place);
        if (dot(across, across) > 1e-20)
            place += normalize(across) * max(half_width, THINNEST * pixel);
        seen = e_view_projection * vec4(place, 1.0);
    }
    gl_Position = nearer(seen, _ZShift < 0.0 ? 0.004 : 0.002);
}
--fragment
uniform vec4 _Color;
out vec4 result;
void main()
{
    result = _Color;
}
