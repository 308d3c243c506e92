// Ordinary solid objects: colour and texture under the sun and the light from around.
default _Color 1 1 1 1

--common
#include "Lighting.glsl"
#include "Shadows.glsl"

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
uniform int MVSMEnableShadows;
uniform vec4 MVSMDarkerAreas;  // first how much of the sun is left in the shadow
uniform mat4 VSM_WorldToModel; // into the frame in which the shadow map was drawn
in vec3 world, world_normal;
in vec4 tint;
in vec2 at;
out vec4 result;
void main()
{
    vec4 surface = _Color * tint * texture(_MainTex, at, _MainTex_bias);
    vec3 n = normalize(gl_FrontFacing ? world_normal : -world_normal);
    vec3 light = e_light_from(n);
    for (int i = 0; i < e_light_count; i++) {
        float direct = max(-dot(n, e_light_directions[i]), 0.0);
        if (i == 0 && direct > 0.0 && e_receive_shadows > 0.0 && MVSMEnableShadows != 0) {
            vec3 side = normalize(mat3(VSM_WorldToModel) * n);
            direct *= mix(MVSMDarkerAreas.x, 1.0, sun_reaches((VSM_WorldToModel * vec4(world, 1.0)).xyz, side));
        }
        light += e_light_colors[i] * direct;
    }
    result = vec4(e_with_fog(surface.rgb * light, world), surface.a);
}
