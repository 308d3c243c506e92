// Colour and texture as they are, solid.
default _Color 1 1 1 1
default _Fogged 1

--common
#include "Lighting.glsl"

pass UNLIT
cull off
--vertex
layout(location = 0) in vec4 position;
layout(location = 2) in vec4 color;
layout(location = 3) in vec4 uv;
out vec3 world;
out vec4 tint;
out vec2 at;
void main()
{
    vec4 place = e_object_to_world * position;
    world = place.xyz;
    tint = color;
    at = uv.xy;
    gl_Position = e_view_projection * place;
}
--fragment
uniform vec4 _Color;
uniform float _Fogged; // 0: what people read, which no fog covers
uniform sampler2D _MainTex;
uniform float _MainTex_bias;
in vec3 world;
in vec4 tint;
in vec2 at;
out vec4 result;
void main()
{
    result = _Color * tint * texture(_MainTex, at, _MainTex_bias);
    if (_Fogged > 0.0)
        result.rgb = e_with_fog(result.rgb, world);
}
