#include "render/AddRemoveEdges.h"

using namespace engine;

AddRemoveEdges::AddRemoveEdges()
{
    pages_to_invalidate.insert(0); // so that the first Done makes the buffers
}

int AddRemoveEdges::AddEdge(Vector3 v1, Vector3 v2, EdgeColor color)
{
    int id = edges_free_list;
    if (id >= 1) {
        edges_free_list = edges_by_id[id];
    } else {
        id = int(edges_by_id.size());
        edges_by_id.push_back(0);
    }
    Store(id, {v1, v2}, std::uint8_t(color));
    return id;
}

void AddRemoveEdges::Store(int id, const Edge& edge, std::uint8_t color)
{
    int i = edges.Append();
    edges.Item<0>(i) = edge;
    edges.Item<1>(i) = id;
    edges.Item<2>(i) = color;
    edges_by_id[id] = i;
    pages_to_invalidate.insert(i >> PAGE_SHIFT);
}

std::optional<std::pair<EdgeSegment, std::uint16_t>> AddRemoveEdges::TakeOut(int id)
{
    int i = edges_by_id[id];
    if (i == EDGE_REMOVED)
        return {};
    std::pair taken{edges.Item<0>(i), edges.Item<2>(i)};
    int last = edges.Count() - 1;
    edges.Item<0>(i) = edges.Item<0>(last);
    edges.Item<1>(i) = edges.Item<1>(last);
    edges.Item<2>(i) = edges.Item<2>(last);
    edges_by_id[edges.Item<1>(i)] = i;
    edges.SetCountToLowerValue(last);
    if (i != last)
        pages_to_invalidate.insert(i >> PAGE_SHIFT);
    last_box_stale = true;
    return taken;
}

void AddRemoveEdges::Remove(int id)
{
    if (!TakeOut(id))
        removed_hidden_edges.insert(id);
    edges_by_id[id] = edges_free_list;
    edges_free_list = id;
}

void AddRemoveEdges::HideTemporarily(int id)
{
    if (auto taken = TakeOut(id)) {
        edges_by_id[id] = EDGE_REMOVED;
        hidden_edges.push_back({id, taken->first, std::uint8_t(taken->second)});
    }
    removed_hidden_edges.erase(id);
}

void AddRemoveEdges::UnhideAll()
{
    // An id may have been removed while hidden, used again and hidden again: its newest record
    // wins.
    for (const HiddenEdge& hidden : hidden_edges) {
        if (removed_hidden_edges.contains(hidden.id))
            continue;
        int i = edges_by_id[hidden.id];
        if (i == EDGE_REMOVED) {
            Store(hidden.id, hidden.edge, hidden.color);
            continue;
        }
        edges.Item<0>(i) = hidden.edge;
        edges.Item<2>(i) = hidden.color;
        pages_to_invalidate.insert(i >> PAGE_SHIFT);
    }
    hidden_edges.clear();
    removed_hidden_edges.clear();
}

void AddRemoveEdges::SetAnimation(int id, std::uint8_t animation)
{
    int i = edges_by_id[id];
    if (i == EDGE_REMOVED)
        return;
    std::uint16_t& word = edges.Item<2>(i);
    word = std::uint16_t((word & 0xFF) | animation << 8);
    pages_to_invalidate.insert(i >> PAGE_SHIFT);
}

void AddRemoveEdges::MainThreadFlush(IMeshBuffers& buffers, bool& nonempty, BBox& bounds)
{
    pending_actions.Run(buffers, nonempty, bounds);
}

void AddRemoveEdges::ExtractMeshMinimal(int id, std::vector<Vector3>& out_vectors,
                                        std::vector<int>&, std::vector<int>& out_stems) const
{
    int i = edges_by_id[id];
    if (i == EDGE_REMOVED)
        return;
    int first = int(out_vectors.size());
    const Edge& edge = edges.Item<0>(i);
    out_vectors.insert(out_vectors.end(), {edge.v1, edge.v2});
    out_stems.insert(out_stems.end(), {first, first + 1});
}

std::string AddRemoveEdges::DebugAdderInfo(int&) const
{
    return std::to_string(sent_edges) + " edges";
}

void AddRemoveEdges::Done()
{
    if (pages_to_invalidate.empty() && !last_box_stale)
        return;
    PendingUploads::Batch batch;
    int n = edges.Count();
    page_boxes.resize(edges.PageCount());
    if (n > mesh_edges_total) {
        mesh_edges_total = std::max(n + n / 16, 2 * mesh_edges_total + 32);
        batch.Do(UploadJob::Kind::AllocateEdges, mesh_edges_total);
        batch.beside = batch.whole = true;
        for (int page = 0; page < edges.PageCount(); ++page)
            SendPage(batch, page);
        if (n == 0) { // one segment without size, so that the buffers never hold garbage
            std::memset(batch.Write(MeshBuffer::Vertices, 0, sizeof(Edge)), 0, sizeof(Edge));
            std::memset(batch.Write(MeshBuffer::EdgeWords, 0, 4), 0, 4);
        }
    } else {
        for (int page : pages_to_invalidate)
            if (page < edges.PageCount())
                SendPage(batch, page);
    }
    if (last_box_stale && n > 0)
        ComputePageBox(edges.PageCount() - 1);
    last_box_stale = false;
    pages_to_invalidate.clear();

    BBoxBuilder box;
    for (const BBox& page : page_boxes)
        box.Add(page);
    batch.bounds = box.GetBBox();
    batch.nonempty = n > 0;
    batch.Do(UploadJob::Kind::Edges, n);
    sent_edges = n;
    pending_actions.Add(std::move(batch));
}

void AddRemoveEdges::SendPage(PendingUploads::Batch& batch, int page)
{
    const auto& source = edges.PageAt(page);
    int count = edges.CountInPage(page), words = (count + 1) & ~1;
    std::size_t first = std::size_t(page) * PAGE_SIZE;
    std::memcpy(batch.Write(MeshBuffer::Vertices, first * sizeof(Edge), count * sizeof(Edge)),
                source.Column<0>().data(), count * sizeof(Edge));
    std::memcpy(batch.Write(MeshBuffer::EdgeWords, first * 2, words * 2), source.Column<2>().data(),
                words * 2);
    ComputePageBox(page);
}

void AddRemoveEdges::ComputePageBox(int page)
{
    const auto& segments = edges.PageAt(page).Column<0>();
    BBoxBuilder box;
    for (int i = 0; i < edges.CountInPage(page); ++i) {
        box.Add(segments[i].v1);
        box.Add(segments[i].v2);
    }
    page_boxes[page] = box.GetBBox();
}
