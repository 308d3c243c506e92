// An axis of the model: a line along Z of its object, some pixels wide at any distance. Its strip has no
// width until the two sides are moved apart here.
queue LINES
default _Color 1 1 1 1
default _Pixels 1.5 0 0 0

--common
#include "Nearer.glsl"

pass AXIS
cull off
--vertex
layout(location = 0) in vec4 position;
layout(location = 3) in vec4 uv; // x: which side
uniform vec4 _Pixels;            // half the width
void main()
{
    mat4 seen = e_view_projection * e_object_to_world;
    vec4 start = seen[3], end = seen[3] + seen[2];
    // An end behind the eye is brought before it, or the line would fold over.
    const float NEAR = 0.01;
    vec4 from = start, to = end;
    if (start.w < NEAR && end.w > NEAR)
        from = mix(end, start, (end.w - NEAR) / (end.w - start.w));
    else if (end.w < NEAR && start.w > NEAR)
        to = mix(start, end, (start.w - NEAR) / (start.w - end.w));
    vec2 way = (to.xy / to.w - from.xy / from.w) * e_target_size.xy;
    vec2 across = length(way) > 1e-4 ? normalize(vec2(-way.y, way.x)) : vec2(0.0, 1.0);
    vec4 own = position.z > 0.5 ? to : from;
    own.xy += across * uv.x * _Pixels.x * 2.0 * e_target_size.zw * own.w;
    gl_Position = nearer(own, 0.003);
}
--fragment
uniform vec4 _Color;
out vec4 result;
void main()
{
    result = _Color;
}
