// The same as Paint, for materials that let light through and for canvases, where nothing hides by depth.
queue SEE_THROUGH
default _Color 1 1 1 1

--common
#include "PaintLight.glsl"

pass PAINT
cull back
blend alpha
depth test
--vertex
layout(location = 0) in vec4 position;
layout(location = 1) in vec3 normal;
layout(location = 2) in vec4 color;
layout(location = 3) in vec4 uv;
out vec3 to_eye, side;
out vec4 tint;
out vec2 at;
void main()
{
    vec4 place = e_object_to_world * position;
    to_eye = e_camera_position - place.xyz;
    side = normal * mat3(e_world_to_object);
    tint = color;
    at = uv.xy;
    gl_Position = e_view_projection * place;
}
--fragment
uniform vec4 _Color;
uniform sampler2D _MainTex;
in vec3 to_eye, side;
in vec4 tint;
in vec2 at;
out vec4 result;
void main()
{
    vec4 surface = _Color * tint * texture(_MainTex, at);
    result = vec4(e_in_soft_light(surface.rgb, to_eye, side), surface.a);
}
