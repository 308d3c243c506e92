#pragma once
// Meshes so large that each camera draws only what it sees of them, and that a picture of them may
// take several frames.

#include "engine/gpu/CommandBuffer.h"

namespace engine {

struct MeshPart {
    int first_index = 0, index_count = 0; // of vertices, where there are no indices
    Bounds bounds;                        // of all that it ever draws, before the mesh is placed
};
using MeshParts = std::shared_ptr<const std::vector<MeshPart>>;

// As CommandBuffer::Draw does with sub-mesh 0, but those parts alone that the camera sees.
void DrawParts(CommandBuffer& commands, Ref<Mesh> mesh, MeshParts parts, const Matrix4x4& place,
               Ref<Material> material, int pass, const Properties& block = {});
// Likewise with CommandBuffer::DrawProcedural.
void DrawParts(CommandBuffer& commands, Topology topology, MeshParts parts, const Matrix4x4& place,
               Ref<Material> material, int pass, const Properties& block = {});

// While it lives, cameras leave out what they see before `first`, and what begins `most` indices
// behind it. To be used for one camera at a time, which draws its target in several frames:
//
//     Portion portion(done, MOST);
//     camera->Render();
//     done = portion.Rest().value_or(0);
class Portion {
public:
    Portion(int64_t first, int64_t most);
    ~Portion();
    Portion(const Portion&) = delete;
    std::optional<int64_t> Rest() const; // where the next one begins; none: that was all

    static bool Takes(const MeshPart& seen); // for the painter, which asks once for each

private:
    int64_t first, end, seen = 0;
    bool leaves_some = false;
};

} // namespace engine
