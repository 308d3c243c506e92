#pragma once
// The records that the shaders and kernels of the model read, and the bit fields inside them. What
// is written here must match content/shaders/Model*: little-endian 4-byte fields in declaration
// order, without gaps.

#include <cstdint>

#include "engine/scene/Value.h"

// ── One vertex of a face mesh: buffer "MCompactVertices" ──
struct CompactVertex {
    engine::Vector3 pos{0}; // in the model's frame
    uint32_t packed = 0;
};
static_assert(sizeof(CompactVertex) == 16);

struct VertexWord { // CompactVertex::packed; the light-direction kernel writes bits 24 to 31
    static constexpr uint32_t MATERIALPAIR_MASK = 511;
    static constexpr int STEM_R_SHIFT = 9, STEM_G_SHIFT = 10, STEM_B_SHIFT = 11;
    static constexpr int STEM_A_SHIFT = 12;
    static constexpr uint32_t STEM_A_MASK = 127;
    static constexpr uint32_t STEM_RGB = 0xE00;
    static constexpr uint32_t STEM_FIELD = STEM_RGB | STEM_A_MASK << STEM_A_SHIFT;
    // 29 - z-shift: of two faces in one plane, the one with the larger number is nearer.
    static constexpr int RNORM_SHIFT = 19;
    static constexpr uint32_t RNORM_MASK = 31;
    static constexpr int ZSHIFT_MAX = 28; // z-shifts run from 1 to here
    static constexpr uint32_t ZSHIFT_BASE = 0xE80000;
    static constexpr int LIGHT_SHIFT = 24;
};

// ── Its second word: buffer "MNormals" ──
struct NormalWord {
    // The normal is (px, py, +-(126 - max(|px|, |py|))), normalised.
    static constexpr uint32_t PU_MASK = 255; // px + 128
    static constexpr int ZSIGN_SHIFT = 8;
    static constexpr int ANIMMASK_SHIFT = 9;
    static constexpr uint32_t ANIMMASK = 127;
    static constexpr int EDGE_COLOR_SHIFT = 16; // EdgeColor of the side that starts here
    static constexpr int PV_MASK_SHIFT = 24;    // py, signed
    static constexpr uint32_t PV_MASK = 255;

    static constexpr uint32_t Anim(uint32_t word) { return word >> ANIMMASK_SHIFT & ANIMMASK; }
    static constexpr uint32_t WithAnim(uint32_t word, uint32_t anim)
    {
        return (word & ~(ANIMMASK << ANIMMASK_SHIFT)) | (anim & ANIMMASK) << ANIMMASK_SHIFT;
    }
    static constexpr uint32_t WithEdgeColor(uint32_t word, uint32_t color)
    {
        return (word & ~(0xFFu << EDGE_COLOR_SHIFT)) | (color & 0xFF) << EDGE_COLOR_SHIFT;
    }
};

// Animation numbers of faces and edges.
constexpr int NOANIMATION_CAST_SHADOWS = 0;
constexpr int NOANIMATION_NO_CAST_SHADOWS = 1;
constexpr int ANIMATION_MIN = 2, ANIMATION_MAX = 127;

// ── Texture coordinates: the mesh's vertex buffer, channels 0 (front) and 1 (back) ──
struct Vector3x2 {
    engine::Vector3 front_uvq{0}, back_uvq{0};
};
static_assert(sizeof(Vector3x2) == 24);

// ── The index buffer: three words a triangle, then one border byte a triangle ──
struct PackedTriangle {
    int32_t v1 = 0, v2 = 0, v3 = 0;
    bool IsEmpty() const { return v1 == v2; } // as those of hidden and removed faces are
};
static_assert(sizeof(PackedTriangle) == 12);

struct BorderByte {
    // Two bits for the side opposite to each corner: bit 1, a visible edge lies there; bit 0, it is
    // visible even when hidden edges are not. Corner 3 in bits 0 and 1, then corner 1, corner 2.
    static constexpr uint8_t VISIBLE = 2, ALWAYS_VISIBLE = 1;
    static constexpr int CORNER3_SHIFT = 0, CORNER1_SHIFT = 2, CORNER2_SHIFT = 4;
    // A side's colour stands in the normal word of one of its ends: that of side 1-2 at vertex 2,
    // of 2-3 at 3, of 3-1 at 1. In a flipped triangle it is the other end.
    static constexpr uint8_t FLIPPED = 64;
};

// ── Standalone edges: buffers "MEdgeVertices" and "MEdgeAnimCol" ──
// The latter holds colour | animation << 8, two edges a word.
struct EdgeSegment {
    engine::Vector3 v1{0}, v2{0};
};
static_assert(sizeof(EdgeSegment) == 24);

// ── Profile edges ──
struct ProfileEdge { // drawn as it stands
    engine::Vector3 v1{0}, v2{0};
    uint32_t edge_anim_mat = 0; // colour | animation << 8
};
static_assert(sizeof(ProfileEdge) == 28);

struct ProfileCandidate { // drawn when the eye sees one of its two faces from behind
    engine::Vector3 v1{0};
    float alpha = 0;
    engine::Vector3 v2_minus_v1{0};
    float beta = 0;
    uint32_t edge_anim_mat = 0;
};
static_assert(sizeof(ProfileCandidate) == 36);

// ── Constant block "CBufMaterialPairColorOrTexID": one entry a pair ──
struct MaterialPairEntry {
    uint32_t color_or_tex1 = 0, color_or_tex2 = 0;
    uint32_t rough_metal1 = 0, rough_metal2 = 0;
};
static_assert(sizeof(MaterialPairEntry) == 16);

struct PairWord {
    static constexpr uint32_t NO_MATERIAL = 0xFF808080;
    static constexpr uint32_t TEXTURE = 0x00FF0000; // upper half of a texture word
    static constexpr uint32_t TEXTURE_HAS_PBR = 0x10, TEXTURE_USES_Q = 0x80;
    static constexpr uint32_t RECEIVES_SHADOWS = 1 << 16, ALT_STEM_COLOR = 1 << 17;
};

constexpr int NUM_MATPAIR = 128;
constexpr int NUM_TEXTURES = 13;
constexpr int NUM_TEXTURES_POW2 = 16;
constexpr int MATERIALPAIR_BLOCK_BYTES = NUM_MATPAIR * sizeof(MaterialPairEntry);

// ── Constant block "CBufZozeRevezu", shared by all meshes of a model, in float4 ──
struct SharedTable {
    static constexpr int DEFAULT_NORMALS = 29;                // u and v of each
    static constexpr int ANIM_MATRICES = 2 * DEFAULT_NORMALS; // three rows each
    static constexpr int ANIM_INVERSES = ANIM_MATRICES + 3 * 128;
    static constexpr int SIZE = ANIM_INVERSES + 3 * 128;
};
static_assert(SharedTable::SIZE == 826);

// ── High-quality edges: arguments of an indexed draw and, from word 16 on, its indices ──
constexpr int HQEDGES_FIRST_INDEX = 16;
constexpr int HQEDGES_HASHTABLE_SIZE = 0x100000;
