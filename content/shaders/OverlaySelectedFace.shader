// Selected faces: a pattern of dots that keeps its size in the world. The vertex colour says along
// which axes the face lies.
queue SELECTED_FACES
default _Color 0.1 0.1 1 1
default _InvScale 90 0 0 0

--common
#include "Nearer.glsl"

pass DOTS
cull off
blend alpha
depth test
--vertex
layout(location = 0) in vec4 position;
layout(location = 2) in vec4 color;
out vec2 at;
uniform vec4 _InvScale;
void main()
{
    vec3 p = position.xyz * _InvScale.x;
    at = color.r > 0.5 ? p.zy : color.g > 0.5 ? p.xy : p.xz;
    gl_Position = nearer(e_view_projection * (e_object_to_world * position), 4e-4);
}
--fragment
uniform vec4 _Color;
in vec2 at;
out vec4 result;
void main()
{
    vec2 cell = fract(at) - 0.5;
    float soft = max(length(fwidth(at)), 0.02);
    float dot_ = 1.0 - smoothstep(0.22 - soft, 0.22 + soft, length(cell));
    result = vec4(_Color.rgb, _Color.a * mix(0.18, 0.9, dot_ * clamp(1.5 - soft, 0.0, 1.0)));
}
