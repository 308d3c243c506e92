// Faces of a model that has become the room, as far as light shines through them.
queue SEE_THROUGH
tag VSMCustomShadow CLEAR
default _Color 1 1 1 1
default _MainTexSize 1 1 0 0

--common
#include "Nearer.glsl"
#include "Lighting.glsl"
#include "Shadows.glsl"
#include "WarehouseFace.glsl"

pass LIT_CLEAR
cull back
blend alpha
depth test
--vertex
layout(location = 0) in vec4 position;
layout(location = 1) in vec3 normal;
layout(location = 3) in vec4 uvq;
out vec3 world, world_normal, at;
void main()
{
    vec4 place = e_object_to_world * position;
    world = place.xyz;
    world_normal = normal * mat3(e_world_to_object);
    at = vec3(uvq.xy * _MainTexSize.xy, uvq.z == 0.0 ? 1.0 : uvq.z);
    gl_Position = e_view_projection * place;
#ifdef PASS_LIT_SOLID
    gl_Position = nearer(gl_Position, -0.003 * _ZShift);
#endif
}
--fragment
uniform sampler2D _MainTex;
uniform int MVSMEnableShadows;
uniform vec4 MVSMDarkerAreas; // first how much of the sun is left in the shadow
in vec3 world, world_normal, at;
out vec4 result;
void main()
{
    vec4 surface = _Color * texture(_MainTex, at.xy / at.z);
    vec3 n = normalize(world_normal), light = AROUND * e_light_from(n);
    for (int i = 0; i < e_light_count; i++) {
        float direct = max(-dot(n, e_light_directions[i]), 0.0);
        if (i == 0 && direct > 0.0 && MVSMEnableShadows != 0)
            direct *= mix(MVSMDarkerAreas.x, 1.0, sun_reaches(world, n));
        light += SUN * e_light_colors[i] * direct;
    }
    result = vec4(e_with_fog(surface.rgb * light, world), surface.a);
}
