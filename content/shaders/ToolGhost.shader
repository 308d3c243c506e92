// Icons that will appear below another one: pale, and only where the hand is near. The hand's place
// comes in a measure of its own, which stands in the fourth value.
queue SEE_THROUGH
default _Color 0.75 0.85 1 0.5

pass GHOST
cull back
blend alpha
depth test
--vertex
layout(location = 0) in vec4 position;
layout(location = 1) in vec3 normal;
out vec3 world, to_eye, side;
void main()
{
    vec4 place = e_object_to_world * position;
    world = place.xyz;
    to_eye = e_camera_position - world;
    side = normal * mat3(e_world_to_object);
    gl_Position = e_view_projection * place;
}
--fragment
uniform vec4 _Color;
uniform vec4 MControllerPosition;
in vec3 world, to_eye, side;
out vec4 result;
void main()
{
    float away = distance(world * MControllerPosition.w, MControllerPosition.xyz); // about 2.4 at most
    float rim = 1.0 - clamp(dot(normalize(to_eye), normalize(side)), 0.0, 1.0);
    result = vec4(_Color.rgb, _Color.a * (0.35 + 0.65 * rim) * smoothstep(2.4, 0.4, away));
}
