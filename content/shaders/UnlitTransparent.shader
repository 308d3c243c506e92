// Colour and texture as they are, see-through by their alpha.
queue SEE_THROUGH
default _Color 1 1 1 1
default _Fogged 1
default _Cull 0 0 0 0

--common
#include "Nearer.glsl"
#include "Lighting.glsl"

pass TRANSPARENT
cull _Cull
blend alpha
depth test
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
    gl_Position = nearer(e_view_projection * place, 4e-4); // tints lie in the model's own faces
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
