// Lines and thin shapes that tools draw over the model: a little nearer than what they lie on.
queue LINES
default _Color 1 1 1 1

--common
#include "Nearer.glsl"

pass LINE
cull back
--vertex
layout(location = 0) in vec4 position;
void main()
{
    gl_Position = nearer(e_view_projection * (e_object_to_world * position), 0.003);
}
--fragment
uniform vec4 _Color;
out vec4 result;
void main()
{
    result = _Color;
}
