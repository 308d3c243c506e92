// The part of the renderer that gives its contents back: as plain meshes, and for those who look
// for a fault.

#include <fstream>

#include "render/DrawnModel.h"
#include "render/LargeSketchPiece.h"
#include "render/LightDirection.h"

using namespace engine;

// Goes through the meshes of the last upload, has each one extracted again by a recomputer made
// for this call, and hands over its pieces one at a time. Meshes of edges and empty ones are
// skipped. `see` should copy what it wants to keep.
void ZozeRevezu::EnumLargeSketchPieces(const std::function<void(const LargeSketchPiece&)>& see)
{
    LightDirectionRecomputer normals(hsComputeShader, "ReextractMesh2");
    for (auto& mesh : state->drawn)
        if (!mesh->IsEdges() && mesh->nonempty)
            for (const LargeSketchPiece& piece :
                 ExtractAllMeshInformation(*mesh->info, normals.ReextractMesh2(mesh->buffers)))
                see(piece);
}

// Empty meshes are included, unlike in EnumLargeSketchPieces. Meshes of edges are left out, so
// positions can differ from those in `drawn`.
std::vector<Ref<Mesh>> ZozeRevezu::DebugAllMeshes() const
{
    std::vector<Ref<Mesh>> meshes;
    for (auto& mesh : state->drawn)
        if (!mesh->IsEdges())
            meshes.push_back(mesh->buffers.mesh.Get());
    return meshes;
}

std::string ZozeRevezu::DebugMeshInfo() const
{
    if (state->drawn.empty())
        return "no m_bigmeshes";
    std::string text;
    int all_triangles = 0, all_pairs = 0, all_edges = 0;
    auto number = [](auto n) { return std::to_string(n); };
    // Held over the whole loop, so that the figures of all meshes belong together.
    std::lock_guard hold(state->meshes->updates_lock);
    for (size_t i = 0; i < state->drawn.size(); ++i) {
        const DrawnMesh& mesh = *state->drawn[i];
        text += "BigMesh " + number(i) + " (" + (mesh.nonempty ? "nonempty" : "empty") +
                ", transparent_sides = " + number(mesh.Kind()) + ", zshift = 0)\n" +
                mesh.info->adder->DebugAdderInfo(all_triangles) + "\n";
        if (!mesh.IsEdges()) {
            // The list can have null and unassigned places, so its size is not the number of
            // pairs.
            auto pairs =
                std::count_if(mesh.info->material_pairs.begin(), mesh.info->material_pairs.end(),
                              [](auto& pair) { return pair && pair->IsAssigned(); });
            text += number(pairs) + " material pairs\n" +
                    number(mesh.info->textures_installed.size()) + " textures installed, " +
                    number(mesh.info->textures_installed_bits.CurrentUsageCount()) + " slots\n";
            all_pairs += int(pairs);
        }
        if (mesh.hqedges_args_indices.Get()) {
            // The first number of the arguments is the index count, two to an edge: 600 indices
            // are 300 edges.
            uint32_t indices;
            mesh.hqedges_args_indices->Read(&indices, 0, 1);
            text += number(indices / 2) + " high-quality edges\n";
            all_edges += int(indices / 2);
        }
        text += "----------\n";
    }
    return text + "total " + number(all_triangles) + " triangles, " + number(all_pairs) +
           " material pairs, " + number(all_edges) + " high-quality edges";
}

// ── Dumps ──

namespace {

// Writes values as raw bytes, with no padding between them. The type of each argument sets its
// width in the file, so the casts at the callers are part of the format.
class DumpFile {
public:
    explicit DumpFile(const std::string& name) : out(name, std::ios::binary) {}
    template <class... T>
    void Put(T... values)
    {
        (out.write(reinterpret_cast<const char*>(&values), sizeof values), ...);
    }

private:
    std::ofstream out;
};

// Materials get their number, and their record, when they are first met.
class MaterialNumbers {
public:
    int Of(const HSMaterial* material, DumpFile& out)
    {
        // The size is taken before the insertion, so numbers start at 0. A null material gets a
        // number but no record: A, null, B become 0, 1, 2, with records for the first and the
        // last.
        auto [place, is_new] = numbers.try_emplace(material, int(numbers.size()));
        if (is_new && material) {
            const HSTexture* texture = material->texture.get();
            Ref<Texture> picture = texture ? texture->texture : nullptr;
            Vector2 size = texture ? texture->texsize : Vector2(0);
            Color c = material->color;
            out.Put(0x99080D, int(material->flags), int(material->for_image),
                    picture ? picture->Width() : 0, picture ? picture->Height() : 0, double(c.r),
                    double(c.g), double(c.b), double(c.a), double(size.x), double(size.y));
        }
        return place->second;
    }

private:
    std::map<const HSMaterial*, int> numbers;
};

} // namespace

// Writes the meshes that have at least one triangle: in version 10 as one merged mesh without
// materials, in version 11 mesh by mesh with their material pairs. Any other version leaves the
// file empty.
void ZozeRevezu::DebugDump(const std::string& file_name, int version) const
{
    DumpFile out(file_name);
    std::vector<const MeshInfo*> meshes;
    // Summed up first, because the header of version 10 holds the totals ahead of the data.
    int vertices = 0, triangles = 0;
    for (auto& mesh : state->drawn)
        if (const AddRemoveFaces* faces = mesh->info->faces;
            faces && faces->GetBaseTriangles() > 0) {
            meshes.push_back(mesh->info.get());
            vertices += faces->GetBaseVertex();
            triangles += faces->GetBaseTriangles();
        }
    auto put_vertices = [&](const AddRemoveFaces& faces, bool with_words) {
        for (int i = 0; i < faces.GetBaseVertex(); ++i) {
            const CompactVertex& vertex = faces.GetCompactVertex(i);
            out.Put(vertex.pos);
            if (with_words)
                out.Put(vertex.packed);
        }
    };
    // `base` moves the indices past the vertices of earlier meshes: behind a mesh of 100 vertices,
    // index 5 becomes 105.
    auto put_triangles = [&](const AddRemoveFaces& faces, int base) {
        for (int i = 0; i < faces.GetBaseTriangles(); ++i) {
            PackedTriangle t = faces.GetTriangle(i);
            out.Put(t.v1 + base, t.v2 + base, t.v3 + base);
        }
    };

    // Both loops must take the meshes in the same order, or `base` would point into the wrong
    // vertices.
    if (version == 10) {
        out.Put(0x3842372A, vertices, 3 * triangles);
        for (const MeshInfo* mesh : meshes)
            put_vertices(*mesh->faces, false);
        int base = 0;
        for (const MeshInfo* mesh : meshes) {
            put_triangles(*mesh->faces, base);
            base += mesh->faces->GetBaseVertex();
        }
    } else if (version == 11) {
        out.Put(0x3842372B);
        // Shared by all meshes, so a material has one record in the file even when several meshes
        // use it.
        MaterialNumbers materials;
        for (const MeshInfo* mesh : meshes) {
            for (const auto& pair : mesh->material_pairs) {
                if (!pair || !pair->IsAssigned())
                    continue;
                // Each call may write a record, which then lies ahead of the pair that refers to
                // it. Separate statements keep the two in a fixed order; as arguments of one call
                // they would have none.
                int first = materials.Of(pair->hsmat1.get(), out);
                int second = materials.Of(pair->hsmat2.get(), out);
                out.Put(0x990D10, int(pair->materialpair_index), first, second, 0);
            }
            out.Put(0x99020D, mesh->faces->GetBaseVertex(), 3 * mesh->faces->GetBaseTriangles(), 0,
                    0);
            put_vertices(*mesh->faces, true);
            // No offset here, since each mesh is written with its own vertices just before its
            // triangles.
            put_triangles(*mesh->faces, 0);
        }
    }
}
