// Dashed lines: the first texture coordinate runs along the line in metres.
queue LINES
default _Color 1 1 1 1
default _Dash 0.02 0 0 0

--common
#include "Nearer.glsl"

pass DASHES
cull off
--vertex
layout(location = 0) in vec4 position;
layout(location = 3) in vec4 uv;
out float along;
void main()
{
    along = uv.x;
    gl_Position = nearer(e_view_projection * (e_object_to_world * position), 0.003);
}
--fragment
uniform vec4 _Color, _Dash;
in float along;
out vec4 result;
void main()
{
    if (fract(along / _Dash.x) > 0.6)
        discard;
    result = _Color;
}
