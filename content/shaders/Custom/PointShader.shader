// The dots of a point cloud, in their own colours. They come from a mesh, or from a buffer in which
// a kernel marks those that are hidden.
keywords FROM_BUFFER
default _Color 1 1 1 1
default _PointSize 1

--common
#include "Lighting.glsl"

pass POINTS
cull off
--vertex
out vec3 world;
out vec3 tint;
#ifdef FROM_BUFFER
uniform usamplerBuffer _PointBuffer; // place, then red, green, blue and whether it is hidden
uniform mat4 _Transform;
uniform float _PointSizeX; // of the target's width

float to_linear(uint channel)
{
    float gamma = float(channel & 255u) / 255.0;
    return gamma <= 0.04045 ? gamma / 12.92 : pow((gamma + 0.055) / 1.055, 2.4);
}
void main()
{
    uvec4 point = texelFetch(_PointBuffer, gl_VertexID);
    vec4 place = _Transform * vec4(uintBitsToFloat(point.xyz), 1.0);
    world = place.xyz;
    tint = vec3(to_linear(point.w), to_linear(point.w >> 8), to_linear(point.w >> 16));
    gl_PointSize = _PointSizeX * e_target_size.x;
    gl_Position = point.w >> 24 == 0u ? e_view_projection * place : vec4(0.0, 0.0, 2.0, 1.0);
}
#else
uniform float _PointSize; // pixels
layout(location = 0) in vec4 position;
layout(location = 2) in vec4 color;
void main()
{
    vec4 place = e_object_to_world * position;
    world = place.xyz;
    tint = color.rgb;
    gl_PointSize = _PointSize;
    gl_Position = e_view_projection * place;
}
#endif
--fragment
uniform vec4 _Color;
in vec3 world;
in vec3 tint;
out vec4 result;
void main()
{
    result = vec4(e_with_fog(_Color.rgb * tint, world), 1.0);
}
