// One colour all around: that of the fog.
pass SKY
cull off
depth test
--vertex
layout(location = 0) in vec4 position;
void main()
{
    gl_Position = e_view_projection * (e_object_to_world * position);
}
--fragment
uniform vec4 _Tint;
out vec4 result;
void main()
{
    result = vec4(_Tint.rgb, 1.0);
}
