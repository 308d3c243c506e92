// Bars in the colours of their corners, in a picture of their own.

pass BARS
cull off
depth off
--vertex
layout(location = 0) in vec4 position;
layout(location = 2) in vec4 color;
out vec4 tint;
void main()
{
    tint = color;
    gl_Position = e_view_projection * position;
}
--fragment
in vec4 tint;
out vec4 result;
void main()
{
    result = tint;
}
