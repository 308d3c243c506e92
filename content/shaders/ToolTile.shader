// A tool's sign: a white drawing on a coloured tile, lit from the person's side, so that it reads
// the same wherever the person stands.
default _Color 0.3 0.3 0.3 1

pass TILE
cull back
--vertex
layout(location = 0) in vec4 position;
layout(location = 1) in vec3 normal;
layout(location = 3) in vec4 uv;
out vec3 to_eye, side;
out vec2 at;
void main()
{
    vec4 place = e_object_to_world * position;
    to_eye = e_camera_position - place.xyz;
    side = normal * mat3(e_world_to_object);
    at = uv.xy;
    gl_Position = e_view_projection * place;
}
--fragment
uniform vec4 _Color;
uniform sampler2D _Drawing;
in vec3 to_eye, side;
in vec2 at;
out vec4 result;
void main()
{
    float facing = clamp(dot(normalize(to_eye), normalize(side)), 0.0, 1.0);
    float drawn = texture(_Drawing, at).r;
    result = vec4(mix(_Color.rgb, vec3(0.95), drawn) * (0.55 + 0.45 * facing), 1.0);
}
