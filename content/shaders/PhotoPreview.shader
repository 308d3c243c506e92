// The picture of a camera, as it is. The colour's alpha covers it with that colour, for a flash.
queue 2996
default _Color 1 1 1 0

pass PICTURE
cull off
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
    result = vec4(mix(texture(_MainTex, at).rgb, _Color.rgb, _Color.a), 1.0);
}
