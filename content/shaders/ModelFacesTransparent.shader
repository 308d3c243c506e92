// Sides of the model's faces that let something through. MPostProcessFixAlpha fades them further.
queue SEE_THROUGH
keywords H_SHOW_EDGES H_HIGH_QUALITY H_ANIM_NO_BRANCH CUTPLANE_ENABLED
default MPostProcessFixAlpha 1

--common
#include "Nearer.glsl"
#include "ModelShared.glsl"
#include "ModelFaces.glsl"

pass TRANSPARENT_TWO_SIDED
cull MCull
blend premultiplied
depth test
--vertex
#include "ModelFacesVertex.glsl"
--fragment
#include "ModelFacesMaterial.glsl"
#include "Lighting.glsl"
#include "Shadows.glsl"
#include "ModelFacesLight.glsl"
uniform float MPostProcessFixAlpha;
layout(location = 0) out vec4 result;

void main()
{
    cut_by_section_plane();
#if defined(PASS_DEPTH_PSEUDOOPAQUE_TWO_SIDED) || defined(PASS_DEPTH_FRONT_PSEUDOOPAQUE_BACK_CULLED)
    result = vec4(0.0);
#elif defined(PASS_EDGES)
    float edge = edge_here();
    if (edge < 0.05)
        discard;
    result = with_edge_and_fog(vec4(0.0), 1.0) * edge;
#else
    Side side = this_side();
    vec4 color = vec4(lit(side), side.color.a);
    float edge = edge_here();
#ifdef H_SHOW_EDGES
    if (MPostProcessFixAlpha == 1.0) { // that pass has drawn them
        result = with_edge_and_fog(color, 0.0) * (1.0 - edge);
        return;
    }
#endif
    result = with_edge_and_fog(color, edge) * MPostProcessFixAlpha;
#endif
}

// Comes first, for glass is drawn in no order: so each pane tints the edges behind it.
pass EDGES
cull MCull
blend premultiplied

// First the depth alone, then the colour where the depth is equal: nothing shines through from inside.
pass DEPTH_PSEUDOOPAQUE_TWO_SIDED
cull MCull
color off

pass PSEUDOOPAQUE_TWO_SIDED
cull MCull
blend premultiplied
depth test

pass DEPTH_FRONT_PSEUDOOPAQUE_BACK_CULLED
cull back
color off
