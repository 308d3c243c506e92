// Lines and thin shapes that tools draw over the model: a little nearer than what they lie on.
queue 2490
default _Color 1 1 1 1

pass LINE
cull back
--vertex
layout(location = 0) in vec4 position;
void main()
{
    gl_Position = e_view_projection * (e_object_to_world * position);
    gl_Position.z -= 0.0004 * gl_Position.w;
}
--fragment
uniform vec4 _Color;
out vec4 result;
void main()
{
    result = _Color;
}
