#pragma once
// The buffer of all standalone edges of the model, a dense array of segments. Edges of faces are
// not here; the face shaders and the high-quality edges draw them from the triangles.
//
// All but MainThreadFlush runs on the geometry thread.

#include <atomic>
#include <unordered_map>
#include <unordered_set>

#include "geometry/EdgeColor.h"
#include "render/DenseList.h"
#include "render/GpuLayouts.h"
#include "render/IAdder.h"

class AddRemoveEdges : public IAdder {
public:
    using Edge = EdgeSegment;

    int AddEdge(engine::Vector3 v1, engine::Vector3 v2, EdgeColor color); // ids start at 1

    void Remove(int edge_id) override;
    void HideTemporarily(int edge_id) override;
    void UnhideAll() override;
    void SetAnimation(int edge_id, uint8_t animation) override;
    bool PrepareUploads(IMeshBuffers& buffers, UploadBudget& budget) override
    {
        return pending_actions.Prepare(buffers, budget);
    }
    void MainThreadFlush(IMeshBuffers& buffers, bool& nonempty, BBox& bounds) override;
    void Done() override;
    void ExtractMeshMinimal(int edge_id, std::vector<engine::Vector3>& out_vectors,
                            std::vector<int>& out_triangles,
                            std::vector<int>& out_stems) const override;
    bool TooFull(int) const override { return false; }
    std::string DebugAdderInfo(int& nb_triangles) const override;

private:
    DenseList<Edge, uint16_t> edges; // segment, colour | animation << 8
    std::vector<std::vector<MeshRun>> page_runs;
    bool last_runs_stale = false; // edges have gone from the last page
    int mesh_edges_total = -1;

    struct HiddenEdge {
        int id;
        Edge edge;
        uint8_t color;
    };
    std::vector<HiddenEdge> hidden_edges; // in the order of hiding
    std::unordered_map<int, uint8_t> hidden_animations;
    std::unordered_set<int> removed_hidden_edges;

    PendingUploads pending_actions;
    std::atomic<int> sent_edges = 0;

    void Send(PendingUploads::Batch& batch, int first, int count); // of one page
    std::vector<MeshRun> RunsOf(int page) const;
};
