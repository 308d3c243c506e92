// How far the model's faces are, for the darkening of corners. MPostProcessFixAlpha is the alpha from
// which a texel counts as solid.
keywords H_ANIM_NO_BRANCH CUTPLANE_ENABLED
default MPostProcessFixAlpha 0.5

--common
#include "Nearer.glsl"
#include "ModelShared.glsl"
#include "ModelFaces.glsl"

pass OPAQUE
cull MCull
--vertex
#include "ModelFacesVertex.glsl"
--fragment
#include "ModelFacesMaterial.glsl"
uniform float MPostProcessFixAlpha;
out vec4 result;

void main()
{
    cut_by_section_plane();
    Side side = this_side();
#ifndef PASS_OPAQUE
    bool clear = side.color.a < MPostProcessFixAlpha;
#ifdef PASS_BACK_DEPTHONLY
    clear = clear && !gl_FrontFacing;
#endif
    if (clear)
        discard;
#endif
    result = vec4(distance(world, e_camera_position), 0.0, 0.0, 1.0);
}

pass BACK_DEPTHONLY
cull MCull

pass DEPTHONLY_TWO_SIDED
cull MCull
