// The marker in the solid of colours, in the colour that it stands for.
default _Color1 1 1 1 1

pass PICKED
cull back
--vertex
layout(location = 0) in vec4 position;
void main()
{
    gl_Position = e_view_projection * (e_object_to_world * position);
}
--fragment
uniform vec4 _Color1;
out vec4 result;
void main()
{
    result = vec4(_Color1.rgb, 1.0);
}
