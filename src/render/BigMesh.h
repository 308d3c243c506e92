#pragma once
// One big mesh as the geometry thread fills it: its buffers, its material pairs, its texture slots.
// All faces of a mesh are transparent in the same way, so that one draw a pass suffices.

#include <array>
#include <memory>
#include <set>
#include <vector>

#include "geometry/HSMaterial.h"
#include "render/AddRemoveFaces.h"
#include "render/TextureUsageMarker.h"

// How a mesh's pairs combine opaque, transparent and cutout sides. The first material of a pair is
// the one named first here.
enum class TransparentSides {
    Edges = -1,
    OpaqueOpaque = 0,
    OpaqueTransparent = 1,
    TransparentTransparent = 2,
    OpaqueCutout = 3,
    TransparentCutout = 4,
    CutoutCutout = 5,
    PseudoOpaque = 7, // 7 to 9: kinds 0 to 2 whose first material is pseudo-opaque
    PseudoOpaqueTransparent = 8,
    PseudoOpaqueBoth = 9,
    Passthrough = 10, // at least one side
};
constexpr int NUM_TRANSPARENT_SIDES = 12;

// What a face says about itself besides its materials.
enum EFaceFlags : unsigned {
    AltStemColor = 1, // its group is shown in the alternate look
    NoReceivesShadows = 2,
    NoCastsShadows = 4, // said by each vertex, the others by the material pair
    FACE_FLAGS_MASK = 3,
};

struct MaterialPair {
    static constexpr uint16_t MI_NOT_ASSIGNED = 0xFFFF;
    std::shared_ptr<HSMaterial> hsmat1, hsmat2;
    uint16_t mesh_index = MI_NOT_ASSIGNED;
    uint32_t materialpair_index = 0; // its slot; of a free one, the next free slot
    int face_flags = 0;              // EFaceFlags, the first two bits

    bool IsAssigned() const { return mesh_index != MI_NOT_ASSIGNED; }
    void InitUnassigned(uint32_t next) { *this = {.materialpair_index = next}; }
};

struct MeshInfo {
    const std::unique_ptr<IAdder> adder;
    AddRemoveFaces* const faces; // the same buffers; none for the edge mesh
    const TransparentSides transparent_sides;

    // Guarded by the renderer's updates_lock; only the geometry thread writes.
    std::array<std::unique_ptr<MaterialPair>, NUM_MATPAIR> material_pairs; // made as needed
    uint32_t material_pairs_free_list = 0;                                 // NUM_MATPAIR: none
    struct InstalledTexture {
        std::shared_ptr<HSTexture> texture;
        int slot;
    };
    std::vector<InstalledTexture> textures_installed;
    TextureUsageMarker textures_installed_bits{NUM_TEXTURES};
    std::array<uint16_t, NUM_TEXTURES> texture_usage_count{}; // sides of pairs, by slot
    bool materials_updated = true; // the main thread must build the table of pairs anew
    std::optional<std::set<uint32_t>> incomplete_replacements; // pairs that are being replaced

    MeshInfo(std::unique_ptr<AddRemoveFaces> faces, TransparentSides kind)
        : adder(std::move(faces)), faces(static_cast<AddRemoveFaces*>(adder.get())),
          transparent_sides(kind)
    {
    }
    explicit MeshInfo(std::unique_ptr<IAdder> edges)
        : adder(std::move(edges)), faces(nullptr), transparent_sides(TransparentSides::Edges),
          material_pairs_free_list(NUM_MATPAIR)
    {
    }

    int TextureSlot(const HSTexture* texture) const; // -1: not installed
    void InstallTexture(const std::shared_ptr<HSTexture>& texture);
    void ReleaseTexture(const HSTexture* texture); // by one side of a pair
    std::vector<MaterialPairEntry> PairTable() const;
};

uint32_t PackColorOrTexId(const MeshInfo& mesh, const HSMaterial* material);
uint32_t PackUniformRoughMetal(const HSMaterial* material);
