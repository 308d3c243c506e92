// The picture of a dialog, drawn elsewhere. Its see-through parts are already weighed with their
// alpha. From behind it isn't there.
queue SEE_THROUGH
default _Color 1 1 1 1

pass DIALOG
cull back
blend premultiplied
depth both
--vertex
layout(location = 0) in vec4 position;
layout(location = 3) in vec4 uv;
out vec2 at;
void main()
{
    at = uv.xy;
    gl_Position = e_view_projection * (e_object_to_world * position);
}
--fragment
uniform vec4 _Color;
uniform sampler2D _MainTex;
in vec2 at;
out vec4 result;
void main()
{
    result = _Color * texture(_MainTex, at);
    if (result.a < 0.004)
        discard; // hides nothing behind it
}
