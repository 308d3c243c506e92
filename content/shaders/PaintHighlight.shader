// Marks a face without hiding it: a pattern of a colour with light and dark borders, which shows on
// white walls as on dark bricks. Its size follows the distance in steps, so that it neither swims
// nor gets too fine.
queue 2950
default g_vOutlineColor 1 0.5 0 1
default _Pattern 0 0 0 0

--common
#include "Nearer.glsl"

pass PATTERN
cull back
blend alpha
depth test
--vertex
layout(location = 0) in vec4 position;
layout(location = 1) in vec3 normal;
out vec3 world, side;
void main()
{
    vec4 place = e_object_to_world * position;
    world = place.xyz;
    side = normal * mat3(e_world_to_object);
    gl_Position = nearer(e_view_projection * place, 6e-4);
}
--fragment
uniform vec4 g_vOutlineColor;
uniform vec4 _Pattern; // 0 stripes, 1 crossed stripes, 2 dots; how much of the face they take
in vec3 world, side;
out vec4 result;

vec4 pattern(vec2 at)
{
    // 0 in the middle of a stripe or dot, 1 between two of them.
    float across = abs(fract(at.x + at.y) * 2.0 - 1.0);
    if (_Pattern.x > 1.5)
        across = length(fract(at * 1.6) * 2.0 - 1.0);
    else if (_Pattern.x > 0.5)
        across = min(across, abs(fract(at.x - at.y) * 2.0 - 1.0));
    float edge = across - _Pattern.y, soft = fwidth(across) + 1e-4;
    float inside = clamp(0.5 - edge / soft, 0.0, 1.0);
    float border = clamp(0.5 - (abs(edge) - 0.05) / soft, 0.0, 1.0);
    vec3 rim = edge < 0.0 ? vec3(1.0) : vec3(0.05);
    vec4 color = vec4(g_vOutlineColor.rgb, g_vOutlineColor.a * mix(0.12, 0.85, inside));
    return mix(color, vec4(rim, 0.8 * g_vOutlineColor.a), border);
}

void main()
{
    vec3 n = abs(side);
    vec2 at = n.y > n.x && n.y > n.z ? world.xz : n.x > n.z ? world.zy : world.xy;
    float far = log2(max(distance(world, e_camera_position), 0.25));
    at /= 0.06 * exp2(floor(far));
    // Where the next step begins, one size fades into the other.
    result = mix(pattern(at), pattern(at * 0.5), smoothstep(0.75, 1.0, fract(far)));
}
