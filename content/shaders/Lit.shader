// Ordinary solid objects: colour and texture under the sun and the light from around.
default _Color 1 1 1 1

--common
#include "Lighting.glsl"

pass LIT
--vertex
layout(location = 0) in vec4 position;
layout(location = 1) in vec3 normal;
layout(location = 2) in vec4 color;
layout(location = 3) in vec4 uv;
out vec3 world, world_normal;
out vec4 tint;
out vec2 at;
void main()
{
    vec4 place = e_object_to_world * position;
    world = place.xyz;
    world_normal = normal * mat3(e_world_to_object);
    tint = color;
    at = uv.xy;
    gl_Position = e_view_projection * place;
}
--fragment
uniform vec4 _Color;
uniform sampler2D _MainTex;
uniform float _MainTex_bias;
in vec3 world, world_normal;
in vec4 tint;
in vec2 at;
out vec4 result;
void main()
{
    vec4 surface = _Color * tint * texture(_MainTex, at, _MainTex_bias);
    vec3 n = normalize(gl_FrontFacing ? world_normal : -world_normal);
    vec3 light = e_light_from(n);
    for (int i = 0; i < e_light_count; i++)
        light += e_light_colors[i] * max(-dot(n, e_light_directions[i]), 0.0);
    result = vec4(e_with_fog(surface.rgb * light, world), surface.a);
}
