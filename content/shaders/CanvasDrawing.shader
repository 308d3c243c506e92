// Signs on canvases: the drawing's first value says how far the colour covers what lies below.
queue SEE_THROUGH

pass CANVAS
cull off
blend alpha
depth test
--vertex
layout(location = 0) in vec4 position;
layout(location = 2) in vec4 color;
layout(location = 3) in vec4 uv;
out vec4 tint;
out vec2 at;
void main()
{
    tint = color;
    at = uv.xy;
    gl_Position = e_view_projection * (e_object_to_world * position);
}
--fragment
uniform sampler2D _MainTex;
in vec4 tint;
in vec2 at;
out vec4 result;
void main()
{
    result = vec4(tint.rgb, tint.a * texture(_MainTex, at).r);
}
