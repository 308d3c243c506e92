#include "render/AddRemoveEdges.h"

using namespace engine;

int AddRemoveEdges::AddEdge(Vector3 v1, Vector3 v2, EdgeColor color)
{
    return edges.Add({v1, v2}, uint8_t(color));
}

void AddRemoveEdges::Remove(int id)
{
    if (edges.IsInside(id))
        last_runs_stale = true;
    else
        removed_hidden_edges.insert(id);
    edges.Remove(id);
}

void AddRemoveEdges::HideTemporarily(int id)
{
    if (edges.IsInside(id)) {
        const uint16_t word = edges.Get<1>(id);
        hidden_edges.push_back({id, edges.Get<0>(id), uint8_t(word)});
        hidden_animations[id] = uint8_t(word >> 8);
        edges.TakeOut(id);
        last_runs_stale = true;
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
        const auto word = uint16_t(hidden.color | hidden_animations[hidden.id] << 8);
        if (!edges.IsInside(hidden.id)) {
            edges.PutBack(hidden.id, hidden.edge, word);
            continue;
        }
        edges.Change<0>(hidden.id) = hidden.edge;
        edges.Change<1>(hidden.id) = word;
    }
    hidden_edges.clear();
    hidden_animations.clear();
    removed_hidden_edges.clear();
}

void AddRemoveEdges::SetAnimation(int id, uint8_t animation)
{
    if (!edges.IsInside(id)) {
        hidden_animations[id] = animation;
        return;
    }
    uint16_t& word = edges.Change<1>(id);
    word = uint16_t((word & 0xFF) | animation << 8);
}

void AddRemoveEdges::MainThreadFlush(IMeshBuffers& buffers, bool& nonempty, BBox& bounds)
{
    pending_actions.Run(buffers, nonempty, bounds);
}

void AddRemoveEdges::ExtractMeshMinimal(int id, std::vector<Vector3>& out_vectors,
                                        std::vector<int>&, std::vector<int>& out_stems) const
{
    if (!edges.IsInside(id))
        return;
    int first = int(out_vectors.size());
    const Edge& edge = edges.Get<0>(id);
    out_vectors.insert(out_vectors.end(), {edge.v1, edge.v2});
    out_stems.insert(out_stems.end(), {first, first + 1});
}

std::string AddRemoveEdges::DebugAdderInfo(int&) const
{
    return std::to_string(sent_edges) + " edges";
}

void AddRemoveEdges::Done()
{
    const int n = edges.Items().Count(), pages = edges.Items().PageCount();
    const bool too_few = n > mesh_edges_total;
    if (too_few)
        edges.ChangeAll();
    const auto changed = edges.TakeChanged();
    if (!too_few && changed.empty() && !last_runs_stale)
        return;
    PendingUploads::Batch batch;
    if (too_few) {
        mesh_edges_total = std::max(n + n / 16, 2 * mesh_edges_total + 32);
        batch.Do(UploadJob::Kind::AllocateEdges, mesh_edges_total);
        batch.beside = batch.whole = true;
        if (n == 0) { // one segment without size, so that the buffers never hold garbage
            std::memset(batch.Write(MeshBuffer::Vertices, 0, sizeof(Edge)), 0, sizeof(Edge));
            std::memset(batch.Write(MeshBuffer::EdgeWords, 0, 4), 0, 4);
        }
    }
    page_runs.resize(pages);
    for (int known = -1; const auto& run : changed) {
        Send(batch, run.first, run.count);
        if (std::exchange(known, run.Page()) != run.Page())
            page_runs[run.Page()] = RunsOf(run.Page());
    }
    if (last_runs_stale && n > 0)
        page_runs.back() = RunsOf(pages - 1);
    last_runs_stale = false;

    BBoxBuilder box;
    std::vector<MeshRun> shown;
    for (const auto& page : page_runs)
        for (const MeshRun& run : page) {
            box.Add(run.bounds);
            shown.push_back(run);
        }
    batch.bounds = box.GetBBox();
    batch.nonempty = n > 0;
    batch.Draw(UploadJob::Kind::Edges, std::move(shown));
    sent_edges = n;
    pending_actions.Add(std::move(batch));
}

void AddRemoveEdges::Send(PendingUploads::Batch& batch, int first, int count)
{
    const int page = first >> PAGE_SHIFT, in_page = first & PAGE_MASK, words = (count + 1) & ~1;
    batch.Write(MeshBuffer::Vertices, first * sizeof(Edge), count * sizeof(Edge),
                edges.Items().Share<0>(page, in_page));
    batch.Write(MeshBuffer::EdgeWords, size_t(first) * 2, words * 2,
                edges.Items().Share<1>(page, in_page));
}

std::vector<MeshRun> AddRemoveEdges::RunsOf(int page) const
{
    const auto& segments = edges.Items().PageAt(page).Column<0>();
    const auto& words = edges.Items().PageAt(page).Column<1>();
    const int count = edges.Items().CountInPage(page);
    std::vector<MeshRun> runs;
    for (int first = 0; first < count; first += MeshRun::MOST) {
        MeshRun run{std::min(MeshRun::MOST, count - first)};
        BBoxBuilder box;
        for (int i = first; i < first + run.count; ++i) {
            box.Add(segments[i].v1);
            box.Add(segments[i].v2);
            run.moves |= words[i] >> 8 >= ANIMATION_MIN;
        }
        run.bounds = box.GetBBox();
        runs.push_back(run);
    }
    return runs;
}
