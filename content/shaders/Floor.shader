// The studio's floor: oak boards, with a hole where the model reaches below them. The hole is where
// (x, z) of the world, times (z, w) of CustomHoleInFloor, plus its (x, y), lies inside 0 to 1.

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
uniform vec4 CustomHoleInFloor;
uniform int MVSMEnableShadows;
uniform vec4 MVSMDarkerAreas;  // first how much of the sun is left in the shadow
uniform mat4 VSM_WorldToModel; // into the frame in which the shadow map was drawn
in vec3 world, world_normal;
in vec4 tint;
in vec2 at;
out vec4 result;

float random(vec2 p)
{
    return fract(sin(dot(p, vec2(12.9898, 78.233))) * 43758.5453);
}

vec3 boards(vec2 p)
{
    const float WIDTH = 0.16, LENGTH = 1.9;
    float row = floor(p.y / WIDTH);
    float along = p.x / LENGTH + random(vec2(row, 3.0));
    vec2 board = vec2(floor(along), row);
    float shade = 0.86 + 0.2 * random(board);
    // The joints and the grain fade where a pixel is wider than they are.
    vec2 pixel = max(fwidth(p), 1e-5);
    vec2 edge = min(vec2(fract(along), fract(p.y / WIDTH)), 1.0 - vec2(fract(along), fract(p.y / WIDTH))) * vec2(LENGTH, WIDTH);
    float joint = 1.0 - min(edge.x / 0.003, min(edge.y / 0.003, 1.0));
    float grain = sin(p.y * 420.0 + sin(p.x * 2.1 + 9.0 * random(board)) * 5.0);
    shade *= 1.0 - 0.55 * joint * clamp(0.004 / max(pixel.x, pixel.y), 0.0, 1.0);
    shade *= 1.0 + 0.035 * grain * clamp(0.004 / pixel.y - 0.3, 0.0, 1.0);
    return vec3(0.42, 0.29, 0.17) * shade;
}

void main()
{
    vec2 hole = world.xz * CustomHoleInFloor.zw + CustomHoleInFloor.xy;
    if (CustomHoleInFloor.z != 0.0 && hole == clamp(hole, 0.0, 1.0))
        discard;
    vec4 surface = vec4(boards(world.xz), 1.0);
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
