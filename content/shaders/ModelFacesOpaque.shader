// Solid sides of the model's faces. Where one side gives only its depth, it writes alpha 0 and is blended.
keywords H_SHOW_EDGES H_HIGH_QUALITY H_ANIM_NO_BRANCH CUTPLANE_ENABLED

--common
#include "Nearer.glsl"
#include "ModelShared.glsl"
#include "ModelFaces.glsl"

pass OPAQUE_TWO_SIDED
cull MCull
--vertex
#include "ModelFacesVertex.glsl"
--fragment
#include "ModelFacesMaterial.glsl"
#include "Lighting.glsl"
#include "Shadows.glsl"
#include "ModelFacesLight.glsl"
uniform float RealRoomShows; // 0: there would be nothing but black behind a hole
layout(location = 0) out vec4 result;
layout(location = 1) out vec4 depth; // only for cameras that keep it

void main()
{
    cut_by_section_plane();
    Side side = this_side();
    depth = vec4(e_depth, 0.0, 0.0, 1.0);
#ifdef PASS_PASSTHROUGH_MAT
    // The first side shows the real room; both do when they are alike.
    uvec4 both = pairs[pair];
    if (RealRoomShows > 0.0 && (gl_FrontFacing || both.x == both.y)) {
        result = vec4(0.0);
        return;
    }
#endif
    bool solid = true;
#if defined(PASS_FRONT_OPAQUE_BACK_DEPTHONLY) || defined(PASS_DEPTHONLY_TWO_SIDED)
#ifdef PASS_FRONT_OPAQUE_BACK_DEPTHONLY
    solid = gl_FrontFacing;
#else
    solid = false;
#endif
    if (!solid) {
        // Softer texels let through what else is cut out behind them.
        if (side.color.a < 0.9)
            discard;
        result = vec4(0.0);
        return;
    }
#endif
    // The alpha of a solid picture tells how much light from around reaches it.
    float reached = side.textured ? side.color.a : 1.0;
    if (side.textured && side.color.a > 0.0)
        side.color.rgb /= side.color.a;
    side.color.a = 1.0;
    vec3 color = lit(side) * reached * not_occluded();
    result = vec4(with_edge_and_fog(vec4(color, 1.0), edge_here()).rgb, 1.0);
}

pass FRONT_OPAQUE_BACK_DEPTHONLY
cull MCull
blend premultiplied

pass DEPTHONLY_TWO_SIDED
cull MCull
color off

pass PASSTHROUGH_MAT
cull MCull
