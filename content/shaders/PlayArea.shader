// A thin border round a field from -1 to 1, equally wide on all sides however the field is scaled.
queue PLAY_AREA
default _Color 1 1 1 1
default _Width 0.03

--common
#include "Lighting.glsl"

pass BORDER
cull off
blend alpha
depth test
--vertex
layout(location = 0) in vec4 position;
out vec3 world;
out vec2 at;
out vec2 half_size;
void main()
{
    half_size = vec2(length(e_object_to_world[0].xyz), length(e_object_to_world[2].xyz));
    at = position.xz * half_size;
    vec4 place = e_object_to_world * position;
    world = place.xyz;
    gl_Position = e_view_projection * place;
}
--fragment
uniform vec4 _Color;
uniform float _Width;
in vec3 world;
in vec2 at;
in vec2 half_size;
out vec4 result;
void main()
{
    vec2 inside = half_size - abs(at); // metres to the edges
    float edge = min(inside.x, inside.y);
    if (edge > _Width)
        discard;
    result = _Color;
    result.rgb = e_with_fog(result.rgb, world);
}
