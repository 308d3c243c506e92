// Depth of what casts shadows, as the sun sees it: from -64 to 64 over the shadow camera's range. Alpha
// tells how much of a pixel is covered.
keywords H_ANIM_NO_BRANCH CUTPLANE_ENABLED

--common
#include "Nearer.glsl"
#include "ModelShared.glsl"
#include "ModelFaces.glsl"

pass PLAIN
cull MCull
--vertex
uniform usamplerBuffer MCompactVertices, MNormals;
layout(location = 3) in vec3 front_uvq_in;
layout(location = 4) in vec3 back_uvq_in;
flat out uint pair;
out vec3 front_uvq, back_uvq, local, world, normal;
out vec4 stem;
out float light;

void main()
{
    uvec4 vertex = texelFetch(MCompactVertices, gl_VertexID);
    uint normal_word = texelFetch(MNormals, gl_VertexID).x, animation = normal_word >> 9 & 127u;
    local = animated(uintBitsToFloat(vertex.xyz), animation);
    world = local;
    normal = vec3(0.0);
    pair = vertex.w & 511u;
    front_uvq = front_uvq_in;
    back_uvq = back_uvq_in;
    stem = vec4(0.0);
    light = 0.0;
    gl_Position = e_view_projection * vec4((e_object_to_world * vec4(local, 1.0)).xyz, 1.0);
    if (animation == 1u) // casts none
        gl_Position = vec4(0.0, 0.0, 9.0, 1.0);
}
--fragment
#ifdef PASS_WITHOUT_CLEAR_TEXELS
#include "ModelFacesMaterial.glsl"
#else
in vec3 local;
#endif
uniform float MShadowForceDithering; // 0: it isn't dithered; else so much of it casts shadows
uniform float CutPlane_Shadows; // 0: what is cut off casts none, 2: at half strength
out vec4 result;

float threshold() // an even mix of thresholds, so that half-clear things cast half a shadow
{
    uvec2 at = uvec2(gl_FragCoord.xy) & 3u;
    uint x = at.x ^ at.y;
    uint order = (x & 1u) << 3 | (at.y & 1u) << 2 | (x & 2u) | at.y >> 1;
    return (float(order) + 0.5) / 16.0;
}

void main()
{
#ifdef CUTPLANE_ENABLED
    bool cut_off = dot(CutPlane_PlanePos, vec4(local, 1.0)) < 0.0;
    if (cut_off && (CutPlane_Shadows == 0.0 || (CutPlane_Shadows == 2.0 && threshold() > 0.5)))
        discard;
#endif
#ifdef PASS_WITHOUT_CLEAR_TEXELS
    float alpha = this_side().color.a;
    if (MShadowForceDithering > 0.0 ? alpha * MShadowForceDithering < threshold() : alpha < 0.5)
        discard;
#endif
    result = vec4((e_depth - 0.5) * 128.0, 0.0, 0.0, 1.0);
}

pass WITHOUT_CLEAR_TEXELS
cull MCull
