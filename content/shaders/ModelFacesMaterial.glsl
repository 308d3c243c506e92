flat in uint pair;
in vec3 front_uvq, back_uvq, local, world, normal;
in vec4 stem;
in float light;

layout(std140) uniform CBufMaterialPairColorOrTexID {
    uvec4 pairs[128]; // a colour or texture for each side, roughness and metalness for each
};
uniform vec4 GlobMatTexSizes[29];
uniform sampler2D GlobMatTex0, GlobMatTex1, GlobMatTex2, GlobMatTex3, GlobMatTex4, GlobMatTex5, GlobMatTex6;
uniform sampler2D GlobMatTex7, GlobMatTex8, GlobMatTex9, GlobMatTex10, GlobMatTex11, GlobMatTex12;

// Samplers can't be chosen by a number that varies, and derivatives not be taken in a branch.
vec4 texture_in_slot(uint slot, vec2 uv, vec2 dx, vec2 dy)
{
    switch (slot) {
    case 0u: return textureGrad(GlobMatTex0, uv, dx, dy);
    case 1u: return textureGrad(GlobMatTex1, uv, dx, dy);
    case 2u: return textureGrad(GlobMatTex2, uv, dx, dy);
    case 3u: return textureGrad(GlobMatTex3, uv, dx, dy);
    case 4u: return textureGrad(GlobMatTex4, uv, dx, dy);
    case 5u: return textureGrad(GlobMatTex5, uv, dx, dy);
    case 6u: return textureGrad(GlobMatTex6, uv, dx, dy);
    case 7u: return textureGrad(GlobMatTex7, uv, dx, dy);
    case 8u: return textureGrad(GlobMatTex8, uv, dx, dy);
    case 9u: return textureGrad(GlobMatTex9, uv, dx, dy);
    case 10u: return textureGrad(GlobMatTex10, uv, dx, dy);
    case 11u: return textureGrad(GlobMatTex11, uv, dx, dy);
    default: return textureGrad(GlobMatTex12, uv, dx, dy);
    }
}

struct Side {
    vec4 color; // linear, premultiplied
    bool textured, has_pbr;
    uint slot;
    vec2 uv, dx, dy;
};

bool is_texture(uint word)
{
    return word >> 16 == 0x00FFu;
}

Side this_side()
{
    uint word = gl_FrontFacing ? pairs[pair].x : pairs[pair].y;
    vec3 uvq = gl_FrontFacing ? front_uvq : back_uvq;
    Side side;
    side.textured = is_texture(word);
    side.slot = word & 15u;
    side.has_pbr = side.textured && (word & 16u) != 0u;
    side.uv = uvq.xy / uvq.z * GlobMatTexSizes[side.slot].xy;
    side.dx = dFdx(side.uv);
    side.dy = dFdy(side.uv);
    if (side.textured) {
        side.color = texture_in_slot(side.slot, side.uv, side.dx, side.dy);
        side.color.a *= float(word >> 8 & 255u) / 255.0;
        side.color.rgb *= side.color.a;
    } else {
        side.color = unpackUnorm4x8(word);
    }
    return side;
}

void cut_by_section_plane()
{
#ifdef CUTPLANE_ENABLED
    if (dot(CutPlane_PlanePos, vec4(local, 1.0)) < 0.0)
        discard;
#endif
}
