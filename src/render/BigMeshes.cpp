#include "render/BigMeshes.h"

#include <cmath>

#include "render/AddRemoveEdges.h"
#include "render/DefaultNormals.h"

using namespace engine;

BigMeshes::BigMeshes()
{
    th_bigmeshes.push_back(std::make_shared<MeshInfo>(std::make_unique<AddRemoveEdges>()));
}

void BigMeshes::KeepMeshesWithin(int buffer_texels)
{
    const int full = buffer_texels - buffer_texels / 16; // the last face may have many corners
    stop_adding_anything = std::min(stop_adding_anything, full);
    stop_adding_matpairs = std::min(stop_adding_matpairs, full - full / 10);
}

// ── Faces ──

void BigMeshes::Th_StartLoad(size_t count)
{
    load = count;
    loaded = 0;
    for (auto& mesh : th_bigmeshes)
        if (mesh->faces)
            mesh->faces->StartLoad();
}

void BigMeshes::Th_StartAddFace(Vector3 normal, const std::shared_ptr<HSMaterial>& front,
                                const std::shared_ptr<HSMaterial>& back, unsigned face_flags,
                                int zshift)
{
    const MaterialPair& pair = Th_BuildMaterialPair(front, back, face_flags & FACE_FLAGS_MASK);
    af = {};
    af.reversed = pair.hsmat1 != front;
    af.textured = (front && front->texture) || (back && back->texture);
    af.rnorm = ClosestDefaultNormal(normal);
    af.packed = (VertexWord::ZSHIFT_BASE - (uint32_t(zshift) << VertexWord::RNORM_SHIFT)) |
                pair.materialpair_index;
    af.mesh_index = pair.mesh_index;
    af.adder = th_bigmeshes[pair.mesh_index]->faces;
    af.base_vertex = af.adder->GetBaseVertex();
    af.base_triangles = af.adder->GetBaseTriangles();
    if (face_flags & NoCastsShadows)
        af.normal_flags = NormalWord::WithAnim(0, NOANIMATION_NO_CAST_SHADOWS);
    af.last_normal_word = PackNormal(af.last_normal);
    if (af.adder->TooFull(stop_adding_anything))
        StopAddingToBigmesh(af.mesh_index); // this face still goes in
}

void BigMeshes::Th_AddVertex(Vector3 position, Vector3 normal)
{
    if (normal != af.last_normal) {
        af.last_normal = normal;
        af.last_normal_word = PackNormal(af.reversed ? -normal : normal);
    }
    af.adder->AddVertex({position, af.packed | VertexWord::STEM_RGB},
                        af.last_normal_word | af.normal_flags);
}

uint32_t BigMeshes::PackNormal(Vector3 n)
{
    float c = std::abs(n.z) + std::max(std::abs(n.x), std::abs(n.y));
    auto pack = [&](float x) {
        float scaled = x * 126 / c;
        return std::isfinite(scaled) ? int(std::nearbyint(scaled)) : 0;
    };
    return (uint32_t(pack(n.x) + 128) & NormalWord::PU_MASK) |
           uint32_t(n.z < 0) << NormalWord::ZSIGN_SHIFT |
           uint32_t(pack(n.y)) << NormalWord::PV_MASK_SHIFT;
}

class BigMeshes::VertexColorComputer final : public StemPacker::BaseVertexColorComputer {
public:
    VertexColorComputer(AddRemoveFaces& adder, int base_vertex, std::vector<uint8_t>& flags)
        : adder(adder), base_vertex(base_vertex), edge_flags(flags)
    {
    }
    int DuplicateVertex(int vertex) override
    {
        return adder.DuplicateVertex(base_vertex + vertex) - base_vertex;
    }
    void SetVertexTColor(int vertex, TColor color) override
    {
        uint32_t& packed = adder.GetCompactVertex(base_vertex + vertex).packed;
        uint32_t rgb = (color.rgba & TColor::RGB) >> 8;
        packed = (packed & ~VertexWord::STEM_FIELD) | rgb << VertexWord::STEM_R_SHIFT |
                 uint32_t(color.Alpha() / 2) << VertexWord::STEM_A_SHIFT;
    }
    void SetEdgeRendering(int start_vertex, int corner, EdgeColor color) override
    {
        if (color != EdgeColor::Black) {
            uint32_t& normal = adder.GetNormal(base_vertex + start_vertex);
            normal = NormalWord::WithEdgeColor(normal, uint32_t(color));
            if (IsDashStyle(color))
                adder.any_edge_visible_but_dashed = true;
        }
        edge_flags[corner] = IsAlwaysVisible(color)
                                 ? BorderByte::VISIBLE | BorderByte::ALWAYS_VISIBLE
                                 : BorderByte::VISIBLE;
    }
    Vector3 GetVertexPos(int vertex) const override
    {
        return adder.GetVertexPos(base_vertex + vertex);
    }

private:
    AddRemoveFaces& adder;
    int base_vertex;
    std::vector<uint8_t>& edge_flags;
};

void BigMeshes::Th_AddTriangulation(std::span<const int> given, bool reversed,
                                    std::span<const VisibleEdge> visible_edges)
{
    triangulation.assign(given.begin(), given.end());
    edge_flags.assign(given.size(), 0);
    if (!visible_edges.empty()) {
        VertexColorComputer computer(*af.adder, af.base_vertex, edge_flags);
        stem_packer.ComputeVertexColorsForVisibleEdges(
            visible_edges, triangulation, af.adder->GetBaseVertex() - af.base_vertex, computer);
    }
    bool flip = reversed != af.reversed;
    for (int corner = 0; corner + 2 < int(triangulation.size()); corner += 3)
        flip ? AddTriangle(corner, corner + 1, corner + 2, flip)
             : AddTriangle(corner, corner + 2, corner + 1, flip);
}

// Corners of the triangulation, in the order in which they are drawn.
void BigMeshes::AddTriangle(int a, int b, int c, bool flip)
{
    struct Corner {
        int vertex;
        uint8_t flags;
    };
    auto corner = [&](int i) { return Corner{af.base_vertex + triangulation[i], edge_flags[i]}; };
    Corner p1 = corner(a), p2 = corner(b), p3 = corner(c);
    // The last vertex must have two more behind it.
    int highest = af.adder->GetBaseVertex() - 3;
    if (p3.vertex > highest) {
        Corner old1 = p1, old2 = p2, old3 = p3;
        if (old1.vertex <= highest)
            p1 = old2, p2 = old3, p3 = old1;
        else if (old2.vertex <= highest)
            p1 = old3, p2 = old1, p3 = old2;
        else
            return;
    }
    af.adder->AddTriangle(
        p1.vertex, p2.vertex, p3.vertex,
        uint8_t(p3.flags << BorderByte::CORNER3_SHIFT | p1.flags << BorderByte::CORNER1_SHIFT |
                p2.flags << BorderByte::CORNER2_SHIFT | (flip ? BorderByte::FLIPPED : 0)));
}

void BigMeshes::Th_AddTextureCoord(const std::optional<Matrix4x4>& front_uvq,
                                   const std::optional<Matrix4x4>& back_uvq)
{
    if (!af.textured)
        return;
    const DefaultNormal& frame = DefaultNormals()[af.rnorm];
    struct Rows {
        Vector4 u, v, q;
    };
    auto rows = [&](const std::optional<Matrix4x4>& m) {
        return m ? Rows{Row(*m, 0), Row(*m, 1), Row(*m, 2)}
                 : Rows{{frame.u, 0}, {frame.v, 0}, {0, 0, 0, 1}};
    };
    Rows front = rows(af.reversed ? back_uvq : front_uvq);
    Rows back = rows(af.reversed ? front_uvq : back_uvq);
    for (int i = af.base_vertex; i < af.adder->GetBaseVertex(); ++i) {
        Vector4 p(af.adder->GetVertexPos(i), 1);
        af.adder->SetTexCoords(i,
                               {{glm::dot(front.u, p), glm::dot(front.v, p), glm::dot(front.q, p)},
                                {glm::dot(back.u, p), glm::dot(back.v, p), glm::dot(back.q, p)}});
    }
}

DrawnName BigMeshes::Th_FaceComplete()
{
    ++loaded;
    bool new_page;
    const int number = af.adder->AddFace(af.base_vertex, af.base_triangles, new_page);
    if (new_page)
        Th_TriggerFacesAdded();
    return {number, af.mesh_index};
}

DrawnName BigMeshes::Th_AddEdge(Vector3 v1, Vector3 v2, EdgeColor color)
{
    ++loaded;
    return {static_cast<AddRemoveEdges&>(*th_bigmeshes[0]->adder).AddEdge(v1, v2, color), 0};
}

// ── All meshes ──

void BigMeshes::Th_UnhideAll()
{
    for (auto& mesh : th_bigmeshes)
        mesh->adder->UnhideAll();
}

void BigMeshes::Th_SetAnimation(DrawnName name, uint8_t animation)
{
    th_bigmeshes[name.mesh]->adder->SetAnimation(name.number, animation);
}

void BigMeshes::Th_Flush()
{
    af.adder = nullptr;
    for (auto& mesh : th_bigmeshes)
        mesh->adder->Done();
    Flush();
}

// During a long load the user should see something grow: once an upload, after some 100,000 faces.
void BigMeshes::Th_TriggerFacesAdded()
{
    constexpr int PAGES = 11;
    int pages = intermediate_auto_flush;
    if (pages < 0)
        return;
    if (pages < PAGES) {
        // An upload may have set it to 0 meanwhile; then this page counts for nothing.
        intermediate_auto_flush.compare_exchange_strong(pages, pages + 1);
        return;
    }
    intermediate_auto_flush = -1;
    for (auto& mesh : th_bigmeshes)
        if (mesh->faces && mesh->faces->RemovedFacesCount() > 0)
            return; // they stay in the picture until all that replaces them is there
    if (loaded > 0 && loaded < load)
        for (auto& mesh : th_bigmeshes)
            if (mesh->faces)
                mesh->faces->ExpectMore(double(load - loaded) / double(loaded));
    Th_Flush();
}

void BigMeshes::Th_ExtractMeshMinimal(std::span<const DrawnName> names,
                                      std::vector<Vector3>& out_vectors,
                                      std::vector<int>& out_triangles,
                                      std::vector<int>& out_stems) const
{
    out_vectors.clear();
    out_triangles.clear();
    out_stems.clear();
    for (DrawnName name : names)
        th_bigmeshes[name.mesh]->adder->ExtractMeshMinimal(name.number, out_vectors, out_triangles,
                                                           out_stems);
    if (out_vectors.empty())
        out_vectors.emplace_back(0);
    if (out_triangles.empty())
        out_triangles.assign(3, 0);
    if (out_stems.empty())
        out_stems.assign(2, 0);
}

void BigMeshes::Flush()
{
    {
        std::lock_guard hold(updates_lock);
        must_flush = true;
    }
    pending_updates = true;
}

void BigMeshes::MaterialsHaveBeenUpdated()
{
    {
        std::lock_guard hold(updates_lock);
        must_refresh_all_materials = true;
    }
    pending_updates = true;
}

bool BigMeshes::WaitingToFlush() const
{
    std::lock_guard hold(updates_lock);
    return must_flush;
}

int BigMeshes::GuessZShifts(uint32_t counter)
{
    int reversed = 0;
    for (int bit = 0; bit < 10; ++bit)
        reversed |= (counter >> bit & 1) << (9 - bit);
    return reversed % 26 + 3;
}
