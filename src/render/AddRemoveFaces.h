#pragma once
// The buffers of all faces of a big mesh: vertices, triangles with border bytes, and whose they
// are. Faces come at the end. What is removed leaves a gap, since closing it would send again all
// that lies behind: Done does so once the gaps have grown to a good part of that. Then it prepares
// the smallest set of uploads.
//
// All but MainThreadFlush runs on the geometry thread.

#include <atomic>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <unordered_set>

#include "render/GpuLayouts.h"
#include "render/IAdder.h"
#include "render/MeshColliderData.h"
#include "render/PagedList.h"

class AddRemoveFaces : public IAdder {
public:
    struct FaceInfo {
        int base_triangles = 0;  // below 0: not in use
        int triangles_count = 0; // not in use: the next free slot
    };

    AddRemoveFaces();

    // ── Feeding ──
    int GetBaseVertex() const { return vertices.Count(); }
    int GetBaseTriangles() const { return triangles.Count(); }
    void AddVertex(const CompactVertex& vertex, uint32_t normal)
    {
        int i = vertices.Append();
        GetCompactVertex(i) = vertex;
        GetNormal(i) = normal;
    }
    int DuplicateVertex(int i);
    engine::Vector3 GetVertexPos(int i) const { return vertices.Item<0>(i).pos; }
    CompactVertex& GetCompactVertex(int i) { return vertices.Item<0>(i); }
    uint32_t& GetNormal(int i) { return vertices.Item<1>(i); }
    // By an animation: it isn't where it lies here.
    bool IsMoved(int vertex) const
    {
        return NormalWord::Anim(vertices.Item<1>(vertex)) >= uint32_t(ANIMATION_MIN);
    }
    // Only for faces with textures, before they are complete.
    void SetTexCoords(int i, const Vector3x2& uvqs);
    void AddTriangle(int v1, int v2, int v3, uint8_t borders)
    {
        int i = triangles.Append();
        triangles.Item<0>(i) = {v1, v2, v3};
        triangles.Item<1>(i) = borders;
    }
    // Ends a face that began at these counts and returns its id. A face without triangles gets id
    // 0, and its vertices are taken back. Sets `new_page` when the table of faces has grown by a
    // page.
    int AddFace(int base_vertex, int base_triangles, bool& new_page);
    // From here on much may come at once. In the midst of it, the next Done makes room for the rest
    // as well: so many times what has come since.
    void StartLoad();
    void ExpectMore(double times) { still_to_come = times; }
    void TakeBackVertices(int base_vertex) { vertices.SetCountToLowerValue(base_vertex); }

    // The packed word of one of its vertices, which names the material pair of all.
    uint32_t GetPackedInfoForRandomVertexOfFace(int face_id) const;
    int RemovedFacesCount() const { return int(removed_faces.size()); }
    std::pair<int, int> GetIndicesBounds(const FaceInfo& face) const; // lowest and highest vertex
    bool Compact(); // closes all gaps of removed faces; false: there are none

    // ── IAdder ──
    void Remove(int face_id) override;
    void HideTemporarily(int face_id) override;
    void UnhideAll() override;
    void SetAnimation(int face_id, uint8_t animation) override;
    bool PrepareUploads(IMeshBuffers& buffers, UploadBudget& budget) override
    {
        return pending_actions.Prepare(buffers, budget);
    }
    void MainThreadFlush(IMeshBuffers& buffers, bool& nonempty, BBox& bounds) override;
    void Done() override;
    void ExtractMeshMinimal(int face_id, std::vector<engine::Vector3>& out_vectors,
                            std::vector<int>& out_triangles,
                            std::vector<int>& out_stems) const override;
    bool TooFull(int limit) const override { return vertices.Count() >= limit; }
    std::string DebugAdderInfo(int& nb_triangles) const override;

    // ── Reading whole meshes, while the geometry thread stands still ──
    const PackedTriangle& GetTriangle(int i) const { return triangles.Item<0>(i); }
    const CompactVertex& GetCompactVertex(int i) const { return vertices.Item<0>(i); }
    Vector3x2 GetTexCoords(int i) const; // of a face without textures: anything
    // Sorted positions where hiding begins and ends in that page of triangles.
    const std::vector<int>& GetPageSkipping(int page) const;

    // A dashed edge lies on one of these faces, or did.
    std::atomic<bool> any_edge_visible_but_dashed = false;
    MeshColliderData mdata; // what nobody can walk through

private:
    PagedList<CompactVertex, uint32_t> vertices; // with their normals
    // By page of vertices. Most faces have no textures, and pages of them need none.
    using TexCoordsPage = SharedPage<std::array<Vector3x2, PAGE_SIZE>>;
    std::vector<TexCoordsPage> texcoords;
    PagedList<PackedTriangle, uint8_t> triangles;

    PagedList<FaceInfo> face_infos; // slot 0 is no face
    int face_infos_freelist = -1;
    std::vector<int> face_ids_in_order; // of their triangles, and of their vertices; with gaps
    std::vector<int> removed_faces;     // since the last Done
    // Faces that were removed before and keep their place and their id, in the same order. All
    // their triangles are empty, and go from their first to their last vertex.
    std::vector<int> gaps;
    int triangles_in_gaps = 0, vertices_in_gaps = 0;

    std::unordered_set<int> hidden_faces;
    std::map<int, std::vector<int>> pages_skipping; // see GetPageSkipping; none where all show

    // What the GPU has, unchanged, and the room there.
    int cpu_valid_count_t = 0, gpu_valid_count_v = 0;
    int mesh_triangles_total = 0, mesh_vertices_total = 0;
    bool mesh_has_texcoords = false;
    struct {
        int triangles = 0, vertices = 0;
    } at_start_of_load;
    double still_to_come = 0;
    std::set<int> invalidate_normals_only; // pages of vertices
    std::set<int> animated_lately;         // pages of triangles that may move now, or no more
    struct Span {
        int from, to;
    };
    // By page: triangles there that a gap has taken or that hide or show again, and others.
    std::map<int, Span> changed_lately;
    std::set<int> smaller_lately; // pages of vertices that have lost some

    std::vector<BBoxBuilder> page_boxes;         // of vertices
    std::vector<std::vector<MeshRun>> page_runs; // of triangles, as they were sent

    PendingUploads pending_actions;
    std::atomic<int> sent_triangles = 0, sent_vertices = 0;

    std::pair<int, int> VerticesOfGap(int face_id) const; // the first and the last
    void LeaveGaps();
    size_t FirstGapWorthClosing() const;
    bool CloseGaps(size_t first);  // and those behind it; false: there was none
    bool VerticesFit(int n) const; // into the buffers, and don't leave most of them empty
    bool TrianglesFit(int n) const;
    template <class F> // called with each page, and the triangles' span there
    static void ForEachPage(int first_triangle, int count, F visit);
    void NoteChange(int first_triangle, int count);
    void SwitchHiding(const FaceInfo& face); // it shows no longer, or again
    void NoteChangesForColliders(int unchanged, bool closed);
    bool HasTexCoords(int page) const { return page < int(texcoords.size()) && texcoords[page]; }
    void MoveTexCoordsLeft(int from, int to, int count);
    // Of a page, from there to its end.
    void SendNormals(PendingUploads::Batch& batch, int page, int from = 0) const;
    void SendVertices(PendingUploads::Batch& batch, int page, int from) const; // all about them
    void SendVertexPages(PendingUploads::Batch& batch);
    BBoxBuilder BoxOf(int first_vertex, int end) const; // of those that no gap holds
    std::vector<MeshRun> RunsOf(int page) const;        // of triangles
    bool AnyMoves(int first_triangle, int end) const;
    bool IsUnseen(int first_triangle, int end) const; // in one page: all is hidden or gone
    BBox TotalBox() const;
    void SendTrianglePages(PendingUploads::Batch& batch);
    void SendTriangles(PendingUploads::Batch& batch, int page, Span span);
};
