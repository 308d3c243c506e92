// A hand controller: each part has a number in its texture coordinates, and takes that number's
// colour. A part whose colour has a negative alpha isn't there.
tag ControllerComponents 1

--common
#include "Lighting.glsl"

pass LIT
--vertex
layout(location = 0) in vec4 position;
layout(location = 1) in vec3 normal;
layout(location = 3) in vec4 uv;
out vec3 world, world_normal;
flat out int part;
void main()
{
    vec4 place = e_object_to_world * position;
    world = place.xyz;
    world_normal = normal * mat3(e_world_to_object);
    part = int(uv.x + 0.5);
    gl_Position = e_view_projection * place;
}
--fragment
uniform vec4 _Components[16]; // as people name colours, not in linear light
in vec3 world, world_normal;
flat in int part;
out vec4 result;
void main()
{
    vec4 color = _Components[part];
    if (color.a < 0.0)
        discard;
    vec3 surface = pow(color.rgb, vec3(2.2)) + 0.006; // black plastic is never quite black
    vec3 n = normalize(world_normal);
    vec3 to_eye = normalize(e_camera_position - world);
    vec3 light = e_light_from(n) + 0.12;
    vec3 gloss = vec3(0.0);
    for (int i = 0; i < e_light_count; i++) {
        light += e_light_colors[i] * max(-dot(n, e_light_directions[i]), 0.0);
        vec3 between = normalize(to_eye - e_light_directions[i]);
        gloss += e_light_colors[i] * 0.12 * pow(max(dot(n, between), 0.0), 40.0);
    }
    // The rim stands out from dark surroundings.
    float rim = pow(1.0 - max(dot(n, to_eye), 0.0), 4.0);
    result = vec4(surface * light + gloss + 0.05 * rim, 1.0);
}
