// Edges of faces as lines between their own vertices. The second end carries the colour.
keywords H_EDGE_COLORS H_WITH_FADEOUT H_CHECK_FOR_DASHED CUTPLANE_ENABLED

--common
#include "Nearer.glsl"
#include "ModelShared.glsl"
#include "ModelLines.glsl"
#ifndef H_CHECK_FOR_DASHED
#define NO_DASHES
#endif

pass AS_SEEN
cull off
blend alpha
--vertex
uniform usamplerBuffer MCompactVertices, MNormals;
layout(std140) uniform CBufMaterialPairColorOrTexID {
    uvec4 pairs[128];
};
flat out uint color;
flat out vec3 start;
out vec3 local;

void main()
{
    uvec4 vertex = texelFetch(MCompactVertices, gl_VertexID);
    uint normal = texelFetch(MNormals, gl_VertexID).x;
    local = animated(uintBitsToFloat(vertex.xyz), normal >> 9 & 127u);
    start = local;
    color = normal >> 16 & 255u;
#ifndef H_EDGE_COLORS
    if (color == 0u && (pairs[vertex.w & 511u].z & 0x20000u) != 0u)
        color = 1u;
#endif
    vec3 world = (e_object_to_world * vec4(local, 1.0)).xyz;
    gl_Position = line_on_top(e_view_projection * vec4(world, 1.0));
}
--fragment
#include "Lighting.glsl"
#include "ModelLinesFragment.glsl"

pass THROUGH_FACES
cull off
blend alpha
depth off
