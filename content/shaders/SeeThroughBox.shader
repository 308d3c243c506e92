// A box that one looks into: every line of sight meets two of its sides, so their shape shows only
// if each direction has a shade of its own.
queue SEE_THROUGH
default _Color 1 1 1 1

--common
#include "Nearer.glsl"
#include "Lighting.glsl"

pass BOX
cull off
blend alpha
depth test
--vertex
layout(location = 0) in vec4 position;
out vec3 world;
void main()
{
    vec4 place = e_object_to_world * position;
    world = place.xyz;
    gl_Position = nearer(e_view_projection * place, 4e-4);
}
--fragment
uniform vec4 _Color;
in vec3 world;
out vec4 result;
void main()
{
    const vec3 SHADES = vec3(0.45, 1.0, 0.75); // of sides across each axis
    vec3 normal = normalize(cross(dFdx(world), dFdy(world)));
    result = vec4(e_with_fog(_Color.rgb * dot(normal * normal, SHADES), world), _Color.a);
}
