// A see-through box with a brighter frame, so that it shows what can be clicked and hides nothing.
// What has no texture coordinates, such as a laser, is all frame.
queue SEE_THROUGH
default _Color 1 1 1 1

--common
#include "Nearer.glsl"
#include "Lighting.glsl"

pass BOX
cull back
blend alpha
depth test
--vertex
layout(location = 0) in vec4 position;
layout(location = 3) in vec4 uv;
out vec3 world;
out vec2 at;
void main()
{
    vec4 place = e_object_to_world * position;
    world = place.xyz;
    at = uv.xy;
    gl_Position = nearer(e_view_projection * place, 6e-4); // it touches the faces of what is inside
}
--fragment
uniform vec4 _Color;
in vec3 world;
in vec2 at;
out vec4 result;
void main()
{
    const float PIXELS = 2.5, FRAME = 0.9; // width and opacity of the frame
    vec2 from_edge = min(at, 1.0 - at) / max(fwidth(at) * PIXELS, 1e-6);
    float frame = 1.0 - smoothstep(0.6, 1.0, min(from_edge.x, from_edge.y));
    result = vec4(e_with_fog(_Color.rgb, world), mix(_Color.a, max(_Color.a, FRAME), frame));
}
