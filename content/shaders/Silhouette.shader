// The outline of a solid thing: the thing blown up along its normals and seen from inside. Where
// something else hides it, it takes the masked colour. Without a width of its own it grows with the
// distance, so that it is equally thick in the picture.
queue SILHOUETTES
default g_vOutlineColor 1 0 0 1
default g_vMaskedOutlineColor 0.8 0 0 0.7
default g_flOutlineWidth 0

--common
#define GROWN vec3 far = vec3(e_object_to_world * position); \
    vec3 out_of = normalize(normal * mat3(e_world_to_object)); \
    float thick = g_flOutlineWidth > 0.0 ? g_flOutlineWidth \
                                         : 0.0015 + 0.002 * distance(far, e_camera_position); \
    gl_Position = e_view_projection * vec4(far + out_of * thick, 1.0);

pass MASKED
cull front
blend alpha
depth off
--vertex
layout(location = 0) in vec4 position;
layout(location = 1) in vec3 normal;
uniform float g_flOutlineWidth;
void main()
{
    GROWN
}
--fragment
uniform vec4 g_vMaskedOutlineColor;
out vec4 result;
void main()
{
    result = vec4(g_vMaskedOutlineColor.rgb, g_vMaskedOutlineColor.a * 0.35);
}

pass OUTLINE
cull front
blend alpha
depth both
--vertex
layout(location = 0) in vec4 position;
layout(location = 1) in vec3 normal;
uniform float g_flOutlineWidth;
void main()
{
    GROWN
}
--fragment
uniform vec4 g_vOutlineColor;
out vec4 result;
void main()
{
    result = g_vOutlineColor;
}
