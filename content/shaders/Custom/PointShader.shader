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
uniform vec4 _Spacings0, _Spacings4; // between points in each eighth of the node, in its metres
uniform vec4 _Middle;                // of the node
out vec3 world;
out vec3 tint;

// At least as wide as it should be, in pixels, and so wide that it reaches its neighbours. They lie
// at random: dots twice as wide as their distance leave 2 % of a surface open, in pinholes through
// which one sees what lies behind; 2.5 times leave 0.2 %.
void draw(vec3 point, mat4 to_world, float pixels)
{
    const float OVERLAP = 2.5, LARGEST = 0.05; // of the distance; of the target's height
    vec4 place = to_world * vec4(point, 1.0);
    world = place.xyz;
    gl_Position = e_view_projection * place;

    vec4 half_of_node = point.x < _Middle.x ? _Spacings0 : _Spacings4;
    vec2 quarter = point.z < _Middle.z ? half_of_node.xy : half_of_node.zw;
    float spacing = (point.y < _Middle.y ? quarter.x : quarter.y) * length(to_world[0].xyz);
    vec3 up = vec3(e_view_projection[0].y, e_view_projection[1].y, e_view_projection[2].y);
    float height = 0.5 * length(up) * OVERLAP * spacing / max(gl_Position.w, 1e-6);
    gl_PointSize = max(pixels, min(height, LARGEST) * e_target_size.y);
}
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
    tint = vec3(to_linear(point.w), to_linear(point.w >> 8), to_linear(point.w >> 16));
    draw(uintBitsToFloat(point.xyz), _Transform, _PointSizeX * e_target_size.x);
    if (point.w >> 24 != 0u)
        gl_Position = vec4(0.0, 0.0, 2.0, 1.0); // nowhere
}
#else
uniform float _PointSize; // pixels
layout(location = 0) in vec4 position;
layout(location = 2) in vec4 color;
void main()
{
    tint = color.rgb;
    draw(position.xyz, e_object_to_world, _PointSize);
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
