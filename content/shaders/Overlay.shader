// A colour over everything, at any depth.
queue 4000
default _Color 1 1 1 1

pass OVERLAY
cull off
blend alpha
depth off
--vertex
layout(location = 0) in vec4 position;
void main()
{
    gl_Position = e_view_projection * (e_object_to_world * position);
}
--fragment
uniform vec4 _Color;
out vec4 result;
void main()
{
    result = _Color;
}
