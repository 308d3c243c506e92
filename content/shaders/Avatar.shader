// Other people: a coloured shell with dark parts, a body that turns in itself. They fade in a fine
// raster, so nothing must be sorted. When nothing is heard of somebody, slices of them jump aside
// and drop out.
default _Color 1 1 1 1

--common
#include "Lighting.glsl"

pass LIT
--vertex
layout(location = 0) in vec4 position;
layout(location = 1) in vec3 normal;
layout(location = 3) in vec4 uv;
uniform float _Twist;        // radians, at the lower end of a body
uniform vec4 _BadReception;  // how bad, 1 / scale, height of the origin
out vec3 world, world_normal;
out float slice_place;
flat out int part;

float chance(float slice) { return fract(sin(slice * 12.9898) * 43758.5453); }

const float BODY_HEIGHT = 0.75; // metres below the eyes

void main()
{
    float turn = _Twist * clamp(-position.y / BODY_HEIGHT, 0.0, 1.0);
    mat3 twisted = mat3(cos(turn), 0.0, -sin(turn), 0.0, 1.0, 0.0, sin(turn), 0.0, cos(turn));
    vec4 place = e_object_to_world * vec4(twisted * position.xyz, 1.0);
    slice_place = (place.y - _BadReception.z) * _BadReception.y;
    if (_BadReception.x > 0.0) {
        float jump = chance(floor(slice_place * 14.0)) - 0.5;
        place.xyz += vec3(e_view[0][0], e_view[1][0], e_view[2][0]) * jump * 0.12 * _BadReception.x / _BadReception.y;
    }
    world = place.xyz;
    world_normal = (twisted * normal) * mat3(e_world_to_object);
    part = int(uv.x + 0.5);
    gl_Position = e_view_projection * place;
}
--fragment
uniform vec4 _Color;
uniform vec4 _BadReception;
in vec3 world, world_normal;
in float slice_place;
flat in int part;
out vec4 result;

const float RASTER[16] = float[16](0.5, 8.5, 2.5, 10.5, 12.5, 4.5, 14.5, 6.5, 3.5, 11.5, 1.5, 9.5, 15.5, 7.5, 13.5, 5.5);

void main()
{
    int x = int(gl_FragCoord.x) & 3, y = int(gl_FragCoord.y) & 3;
    if (_Color.a * 16.0 <= RASTER[y * 4 + x])
        discard;
    if (_BadReception.x > 0.0 && fract(slice_place * 43.0) < 0.5 * _BadReception.x)
        discard;

    // Numbers of parts as on hand controllers; glass and skin are a person's own.
    vec3 surface = part == 0 ? _Color.rgb : part == 20 ? vec3(0.012) : part == 21 ? vec3(0.62, 0.63, 0.66) : vec3(0.05);
    vec3 n = normalize(gl_FrontFacing ? world_normal : -world_normal);
    vec3 to_eye = normalize(e_camera_position - world);
    vec3 light = e_light_from(n) + 0.12;
    vec3 gloss = vec3(0.0);
    float shine = part == 20 ? 0.5 : 0.08;
    for (int i = 0; i < e_light_count; i++) {
        light += e_light_colors[i] * max(-dot(n, e_light_directions[i]), 0.0);
        vec3 between = normalize(to_eye - e_light_directions[i]);
        gloss += e_light_colors[i] * shine * pow(max(dot(n, between), 0.0), 40.0);
    }
    float rim = pow(1.0 - max(dot(n, to_eye), 0.0), 3.0);
    result = vec4(e_with_fog(surface * light + gloss + 0.08 * rim, world), 1.0);
}
