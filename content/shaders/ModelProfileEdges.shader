// Outlines, from records of 28 bytes. First thick and as they are seen, then thin and through faces.
keywords H_EDGE_COLORS H_WITH_FADEOUT CUTPLANE_ENABLED
default MProfileEdgeExtraThickness 1

--common
#include "Nearer.glsl"
#include "ModelShared.glsl"
#include "ModelLines.glsl"

pass AS_SEEN
cull off
blend alpha
--vertex
uniform usamplerBuffer MEdgeVertices;
flat out uint color;
flat out vec3 start;
out vec3 local;

float part(int edge, int i)
{
    return uintBitsToFloat(texelFetch(MEdgeVertices, 7 * edge + i).x);
}

void main()
{
#ifdef PASS_THROUGH_FACES
    int edge = gl_VertexID >> 1, number = -1;
#else
    int edge = gl_VertexID >> 3, number = gl_VertexID >> 1 & 3;
#endif
    uint word = texelFetch(MEdgeVertices, 7 * edge + 6).x;
    color = word & 255u;
    uint animation = word >> 8 & 255u;
    vec3 v1 = animated(vec3(part(edge, 0), part(edge, 1), part(edge, 2)), animation);
    vec3 v2 = animated(vec3(part(edge, 3), part(edge, 4), part(edge, 5)), animation);
    start = v1;
    local = (gl_VertexID & 1) == 0 ? v1 : v2;
    vec3 from = (e_object_to_world * vec4(v1, 1.0)).xyz, to = (e_object_to_world * vec4(v2, 1.0)).xyz;
    vec3 world = (gl_VertexID & 1) == 0 ? from : to;
    gl_Position = line_on_top(e_view_projection * vec4(world, 1.0));
    if (number >= 0)
        gl_Position = beside(gl_Position, from, to, number, MProfileEdgeExtraThickness);
}
--fragment
#include "Lighting.glsl"
#include "ModelLinesFragment.glsl"

pass THROUGH_FACES
cull off
blend alpha
depth off
