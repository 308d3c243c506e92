#include "render/AddRemoveFaces.h"

#include <algorithm>
#include <climits>
#include <map>

#include "engine/platform/Numbers.h"
#include "geometry/InParallel.h"

using namespace engine;

namespace {

constexpr int FREE_SLOT = -42;
constexpr int MOST_IN_PLACE = 200'000; // vertices
// So many vertices may be sent again for each one that a closed gap gives back.
constexpr int WORTH_SENDING = 8;
constexpr int FULL = 4'200'000; // a mesh that large takes no more faces

int WithHeadroom(int n)
{
    return n + n / 8 + 32;
}

// While a model comes its lists grow again and again, and each time all would have to be sent anew.
int Grown(int n, int before)
{
    return std::max(WithHeadroom(n), std::min(2 * before, FULL));
}

} // namespace

AddRemoveFaces::AddRemoveFaces()
{
    face_infos.Item<0>(face_infos.Append()) = {-1, -1};
}

int AddRemoveFaces::DuplicateVertex(int i)
{
    CompactVertex vertex = GetCompactVertex(i);
    AddVertex(vertex, GetNormal(i));
    return vertices.Count() - 1;
}

void AddRemoveFaces::SetTexCoords(int i, const Vector3x2& uvqs)
{
    const int page = i >> PAGE_SHIFT;
    if (!HasTexCoords(page)) {
        texcoords.resize(std::max(int(texcoords.size()), page + 1));
        texcoords[page] = TexCoordsPage::New();
    }
    texcoords[page].Write()[i & PAGE_MASK] = uvqs;
}

Vector3x2 AddRemoveFaces::GetTexCoords(int i) const
{
    const int page = i >> PAGE_SHIFT;
    return HasTexCoords(page) ? texcoords[page].Read()[i & PAGE_MASK] : Vector3x2();
}

void AddRemoveFaces::MoveTexCoordsLeft(int from, int to, int count)
{
    for (int i = 0; i < count; ++i)
        if (HasTexCoords((from + i) >> PAGE_SHIFT))
            SetTexCoords(to + i, GetTexCoords(from + i));
}

int AddRemoveFaces::AddFace(int base_vertex, int base_triangles, bool& new_page)
{
    new_page = false;
    int count = triangles.Count() - base_triangles;
    if (count <= 0) {
        TakeBackVertices(base_vertex);
        return 0;
    }
    int id = face_infos_freelist;
    if (id > 0)
        face_infos_freelist = face_infos.Item<0>(id).triangles_count;
    else
        id = face_infos.Append(new_page);
    face_infos.Item<0>(id) = {base_triangles, count};
    face_ids_in_order.push_back(id);
    return id;
}

uint32_t AddRemoveFaces::GetPackedInfoForRandomVertexOfFace(int face_id) const
{
    int triangle = face_infos.Item<0>(face_id).base_triangles;
    return vertices.Item<0>(triangles.Item<0>(triangle).v1).packed;
}

std::pair<int, int> AddRemoveFaces::GetIndicesBounds(const FaceInfo& face) const
{
    int lowest = INT_MAX, highest = -1;
    for (int i = face.base_triangles; i < face.base_triangles + face.triangles_count; ++i) {
        PackedTriangle t = triangles.Item<0>(i);
        lowest = std::min({lowest, t.v1, t.v2, t.v3});
        highest = std::max({highest, t.v1, t.v2, t.v3});
    }
    return {lowest, highest};
}

void AddRemoveFaces::Remove(int face_id)
{
    removed_faces.push_back(face_id);
}

void AddRemoveFaces::HideTemporarily(int face_id)
{
    if (!hidden_faces.insert(face_id).second)
        return;
    const FaceInfo& face = face_infos.Item<0>(face_id);
    SwitchHiding(face);
    NoteChange(face.base_triangles, face.triangles_count);
}

void AddRemoveFaces::UnhideAll()
{
    for (const auto& [page, switches] : pages_skipping)
        NoteChange(page * PAGE_SIZE + switches.front(), switches.back() - switches.front());
    pages_skipping.clear();
    hidden_faces.clear();
}

void AddRemoveFaces::SetAnimation(int face_id, uint8_t animation)
{
    const FaceInfo& face = face_infos.Item<0>(face_id);
    auto [lowest, highest] = GetIndicesBounds(face);
    const bool was_moved = IsMoved(lowest);
    for (int i = lowest; i <= highest; ++i)
        GetNormal(i) = NormalWord::WithAnim(GetNormal(i), animation);
    if (IsMoved(lowest) != was_moved)
        mdata.Th_TrianglesCameOrWent(face.base_triangles, face.triangles_count);
    auto note_pages = [](std::set<int>& pages, int first, int last) {
        for (int page = first >> PAGE_SHIFT; page <= last >> PAGE_SHIFT; ++page)
            pages.insert(page);
    };
    note_pages(invalidate_normals_only, lowest, highest);
    note_pages(animated_lately, face.base_triangles,
               face.base_triangles + face.triangles_count - 1);
}

void AddRemoveFaces::MainThreadFlush(IMeshBuffers& buffers, bool& nonempty, BBox& bounds)
{
    pending_actions.Run(buffers, nonempty, bounds);
}

void AddRemoveFaces::ExtractMeshMinimal(int face_id, std::vector<Vector3>& out_vectors,
                                        std::vector<int>& out_triangles, std::vector<int>&) const
{
    const FaceInfo& face = face_infos.Item<0>(face_id);
    auto [lowest, highest] = GetIndicesBounds(face);
    int shift = int(out_vectors.size()) - lowest;
    for (int i = lowest; i <= highest; ++i)
        out_vectors.push_back(GetVertexPos(i));
    for (int i = face.base_triangles; i < face.base_triangles + face.triangles_count; ++i) {
        PackedTriangle t = triangles.Item<0>(i);
        out_triangles.insert(out_triangles.end(), {t.v1 + shift, t.v2 + shift, t.v3 + shift});
    }
}

std::string AddRemoveFaces::DebugAdderInfo(int& nb_triangles) const
{
    nb_triangles += sent_triangles;
    return std::to_string(sent_triangles) + " triangles, " + std::to_string(sent_vertices) +
           " vertices";
}

const std::vector<int>& AddRemoveFaces::GetPageSkipping(int page) const
{
    static const std::vector<int> none;
    const auto found = pages_skipping.find(page);
    return found == pages_skipping.end() ? none : found->second;
}

template <class F>
void AddRemoveFaces::ForEachPage(int first_triangle, int count, F visit)
{
    for (int i = first_triangle, end = first_triangle + count; i < end;) {
        const int page = i >> PAGE_SHIFT, stop = std::min(end, (page + 1) * PAGE_SIZE);
        visit(page, Span{i & PAGE_MASK, stop - page * PAGE_SIZE});
        i = stop;
    }
}

void AddRemoveFaces::SwitchHiding(const FaceInfo& face)
{
    ForEachPage(face.base_triangles, face.triangles_count, [&](int page, Span span) {
        std::vector<int>& switches = pages_skipping[page];
        for (int position : {span.from, span.to}) { // two in one place cancel out
            const auto at = std::ranges::lower_bound(switches, position);
            if (at != switches.end() && *at == position)
                switches.erase(at);
            else
                switches.insert(at, position);
        }
        if (switches.empty())
            pages_skipping.erase(page);
    });
}

void AddRemoveFaces::NoteChange(int first_triangle, int count)
{
    ForEachPage(first_triangle, count, [&](int page, Span span) {
        Span& known = changed_lately.try_emplace(page, span).first->second;
        known = {std::min(known.from, span.from), std::max(known.to, span.to)};
    });
}

// ── Done ──

void AddRemoveFaces::StartLoad()
{
    at_start_of_load = {triangles.Count(), vertices.Count()};
}

bool AddRemoveFaces::VerticesFit(int n) const
{
    return std::max(n, 1) <= mesh_vertices_total && n >= (mesh_vertices_total - 100000) / 4;
}

bool AddRemoveFaces::TrianglesFit(int n) const
{
    return n <= mesh_triangles_total && n >= (mesh_triangles_total - 9000) / 2;
}

void AddRemoveFaces::Done()
{
    const bool removed = !removed_faces.empty();
    LeaveGaps();
    bool closed = removed && CloseGaps(FirstGapWorthClosing());

    auto soon = [more = std::exchange(still_to_come, 0)](int now, int at_start) {
        return std::max(now, int(std::min<double>(now + more * (now - at_start), FULL)));
    };
    auto vertices_soon = [&] { return soon(vertices.Count(), at_start_of_load.vertices); };
    auto triangles_soon = [&] {
        return std::max(soon(triangles.Count(), at_start_of_load.triangles), 1);
    };
    // What moves in place must arrive within one frame. If that is much, and nearly all, new
    // buffers are filled instead, while the old ones are drawn.
    const int in_place = vertices.Count() - std::min(gpu_valid_count_v, vertices.Count());
    bool all_anew = closed && in_place > MOST_IN_PLACE && in_place > vertices.Count() / 2;
    // New ones begin without gaps.
    if ((all_anew || !VerticesFit(vertices_soon()) || !TrianglesFit(triangles_soon())) && Compact())
        closed = all_anew = true;
    const int unchanged = cpu_valid_count_t;

    PendingUploads::Batch batch;
    const int n = vertices_soon(), m = triangles_soon();
    const bool too_few = std::max(n, 1) > mesh_vertices_total || m > mesh_triangles_total;
    const bool new_vertices = !VerticesFit(n) || all_anew;
    if (new_vertices) {
        mesh_vertices_total = too_few ? Grown(n, mesh_vertices_total) : WithHeadroom(n);
        batch.Do(UploadJob::Kind::AllocateVertices, mesh_vertices_total);
        gpu_valid_count_v = 0;
        mesh_has_texcoords = false;
    }
    // The first faces with textures come behind all that is there.
    if (!mesh_has_texcoords &&
        std::ranges::any_of(texcoords, [](auto& page) { return bool(page); })) {
        mesh_has_texcoords = true;
        batch.Do(UploadJob::Kind::AllocateTexCoords, mesh_vertices_total);
    }
    const bool new_triangles = !TrianglesFit(m) || all_anew;
    if (new_triangles) {
        mesh_triangles_total = too_few ? Grown(m, mesh_triangles_total) : WithHeadroom(m);
        batch.Do(UploadJob::Kind::AllocateTriangles, mesh_triangles_total);
        cpu_valid_count_t = 0;
    }
    const bool only_appends = !closed && invalidate_normals_only.empty();
    SendVertexPages(batch);
    batch.bounds = TotalBox();

    batch.beside = (new_vertices || only_appends) && (new_triangles || changed_lately.empty());
    batch.whole = new_vertices && new_triangles;
    SendTrianglePages(batch);
    cpu_valid_count_t = triangles.Count();
    NoteChangesForColliders(unchanged, closed);
    animated_lately.clear();
    changed_lately.clear();

    sent_triangles = cpu_valid_count_t - triangles_in_gaps;
    sent_vertices = gpu_valid_count_v - vertices_in_gaps;
    batch.nonempty = triangles.Count() > 0;
    pending_actions.Add(std::move(batch));
}

void AddRemoveFaces::NoteChangesForColliders(int unchanged, bool closed)
{
    const int from = closed || unchanged < triangles.Count() ? unchanged : INT_MAX;
    for (const auto& [page, span] : changed_lately)
        if (page * PAGE_SIZE < from)
            mdata.Th_TrianglesCameOrWent(page * PAGE_SIZE, PAGE_SIZE);
    if (from != INT_MAX)
        mdata.Th_TrianglesChanged(from);
}

bool AddRemoveFaces::Compact()
{
    LeaveGaps();
    return CloseGaps(0);
}

std::pair<int, int> AddRemoveFaces::VerticesOfGap(int face_id) const
{
    const PackedTriangle& any = triangles.Item<0>(face_infos.Item<0>(face_id).base_triangles);
    return {any.v1, any.v3};
}

// Empties the triangles of removed faces. Their vertices stay as they are, and nobody asks for
// them.
void AddRemoveFaces::LeaveGaps()
{
    auto base_of = [&](int id) { return face_infos.Item<0>(id).base_triangles; };
    std::ranges::sort(removed_faces, {}, base_of);
    removed_faces.erase(std::unique(removed_faces.begin(), removed_faces.end()),
                        removed_faces.end());
    for (int id : removed_faces) {
        const auto [first, count] = face_infos.Item<0>(id);
        const auto [lowest, highest] = GetIndicesBounds({first, count});
        if (hidden_faces.erase(id))
            SwitchHiding({first, count});
        for (int i = first; i < first + count; ++i) {
            triangles.Item<0>(i) = {lowest, lowest, highest};
            triangles.Item<1>(i) = 0;
        }
        NoteChange(first, count);
        for (int page = lowest >> PAGE_SHIFT; page <= highest >> PAGE_SHIFT; ++page)
            smaller_lately.insert(smaller_lately.end(), page);
        triangles_in_gaps += count;
        vertices_in_gaps += highest - lowest + 1;
    }
    const auto older = ptrdiff_t(gaps.size());
    gaps.insert(gaps.end(), removed_faces.begin(), removed_faces.end());
    std::ranges::inplace_merge(gaps, gaps.begin() + older, {}, base_of);
    removed_faces.clear();
}

size_t AddRemoveFaces::FirstGapWorthClosing() const
{
    size_t first = gaps.size();
    int given_back = 0; // vertices
    for (size_t i = gaps.size(); i-- > 0;) {
        const auto [lowest, highest] = VerticesOfGap(gaps[i]);
        given_back += highest - lowest + 1;
        if ((gpu_valid_count_v - lowest) / WORTH_SENDING <= given_back)
            first = i;
    }
    return first;
}

// Between two gaps lies a run of faces that stay; its triangles and its vertices each move left as
// a block.
bool AddRemoveFaces::CloseGaps(size_t first_gap)
{
    if (first_gap >= gaps.size())
        return false;
    auto base_of = [&](int id) { return face_infos.Item<0>(id).base_triangles; };
    auto first = std::ranges::lower_bound(face_ids_in_order, base_of(gaps[first_gap]), {}, base_of);
    size_t write = first - face_ids_in_order.begin();
    int new_i = base_of(gaps[first_gap]);
    int new_v = write == 0
                    ? 0
                    : GetIndicesBounds(face_infos.Item<0>(face_ids_in_order[write - 1])).second + 1;
    cpu_valid_count_t = std::min(cpu_valid_count_t, new_i);
    gpu_valid_count_v = std::min(gpu_valid_count_v, new_v);

    struct Run {
        int old_v, shift; // its first vertex; how far its triangles move, to the left
        FaceInfo last;    // already shifted
    };
    std::optional<Run> run;
    auto move_run = [&] {
        if (!run)
            return;
        int end = run->last.base_triangles + run->last.triangles_count;
        int down = run->old_v - new_v;
        for (int i = new_i; i < end; ++i) {
            int from = i + run->shift;
            PackedTriangle t = triangles.Item<0>(from);
            triangles.Item<0>(i) = {t.v1 - down, t.v2 - down, t.v3 - down};
            triangles.Item<1>(i) = triangles.Item<1>(from);
        }
        int count = GetIndicesBounds(run->last).second - new_v + 1;
        MoveTexCoordsLeft(run->old_v, new_v, count);
        new_v = vertices.BlockMoveLeft(run->old_v, new_v, count);
        new_i = end;
        run.reset();
    };

    size_t next_gap = first_gap;
    for (size_t read = write; read < face_ids_in_order.size(); ++read) {
        int id = face_ids_in_order[read];
        FaceInfo& face = face_infos.Item<0>(id);
        if (next_gap < gaps.size() && id == gaps[next_gap]) {
            move_run();
            const auto [lowest, highest] = VerticesOfGap(id);
            vertices_in_gaps -= highest - lowest + 1;
            triangles_in_gaps -= face.triangles_count;
            face = {FREE_SLOT, face_infos_freelist};
            face_infos_freelist = id;
            ++next_gap;
            continue;
        }
        if (!run)
            run = Run{GetIndicesBounds(face).first, face.base_triangles - new_i, {}};
        face.base_triangles -= run->shift;
        run->last = face;
        face_ids_in_order[write++] = id;
    }
    move_run();

    face_ids_in_order.resize(write);
    gaps.resize(first_gap);
    pages_skipping.clear(); // some of them have moved
    for (int id : hidden_faces)
        SwitchHiding(face_infos.Item<0>(id));
    at_start_of_load.triangles -= triangles.Count() - new_i;
    at_start_of_load.vertices -= vertices.Count() - new_v;
    triangles.SetCountToLowerValue(new_i);
    vertices.SetCountToLowerValue(new_v);
    texcoords.resize(std::min(int(texcoords.size()), vertices.PageCount()));
    smaller_lately.insert(new_v >> PAGE_SHIFT);
    return true;
}

void AddRemoveFaces::SendNormals(PendingUploads::Batch& batch, int page, int from) const
{
    const size_t first = size_t(page) * PAGE_SIZE + from, count = vertices.CountInPage(page) - from;
    batch.Write(MeshBuffer::Normals, first * 4, count * 4, vertices.Share<1>(page, from));
}

void AddRemoveFaces::SendVertices(PendingUploads::Batch& batch, int page, int from) const
{
    const size_t first = size_t(page) * PAGE_SIZE + from, count = vertices.CountInPage(page) - from;
    constexpr size_t POINT = sizeof(CompactVertex), UVQS = sizeof(Vector3x2);
    batch.Write(MeshBuffer::Vertices, first * POINT, count * POINT, vertices.Share<0>(page, from));
    SendNormals(batch, page, from);
    if (HasTexCoords(page))
        batch.Write(MeshBuffer::TexCoords, first * UVQS, count * UVQS,
                    texcoords[page].Share(&texcoords[page].Read()[from]));
}

void AddRemoveFaces::SendVertexPages(PendingUploads::Batch& batch)
{
    page_boxes.resize(vertices.PageCount());
    int first_page = gpu_valid_count_v >> PAGE_SHIFT;
    if (gpu_valid_count_v >= vertices.Count())
        first_page = vertices.PageCount();
    const int end = vertices.PageCount();
    for (int page = first_page; page < end; ++page)
        SendVertices(batch, page, std::max(gpu_valid_count_v - page * PAGE_SIZE, 0));
    auto renew_box = [&](int page) {
        page_boxes[page] = BoxOf(page * PAGE_SIZE, page * PAGE_SIZE + vertices.CountInPage(page));
    };
    constexpr int PART = 16; // pages: of a large model there are hundreds
    InParallel((end - first_page + PART - 1) / PART, [&](int part) {
        const int first = first_page + part * PART;
        for (int page = first; page < std::min(first + PART, end); ++page)
            renew_box(page);
    });
    const int first_whole_page = first_page + ((gpu_valid_count_v & PAGE_MASK) != 0);
    invalidate_normals_only.erase(invalidate_normals_only.lower_bound(first_whole_page),
                                  invalidate_normals_only.end());
    for (int page : smaller_lately)
        if (page < first_page && page < vertices.PageCount())
            renew_box(page);
    smaller_lately.clear();

    for (int page : invalidate_normals_only)
        if (page < vertices.PageCount())
            SendNormals(batch, page);
    invalidate_normals_only.clear();
    gpu_valid_count_v = vertices.Count();
}

BBoxBuilder AddRemoveFaces::BoxOf(int first_vertex, int end) const
{
    auto gap = std::ranges::lower_bound(gaps, first_vertex, {},
                                        [&](int id) { return VerticesOfGap(id).second; });
    BBoxBuilder box;
    for (int i = first_vertex; i < end;) {
        int stop = std::min(end, (i | PAGE_MASK) + 1); // those lie side by side
        if (gap != gaps.end()) {
            const auto [lowest, highest] = VerticesOfGap(*gap);
            if (lowest <= i) {
                i = highest + 1;
                ++gap;
                continue;
            }
            stop = std::min(stop, lowest);
        }
        const CompactVertex* points = &GetCompactVertex(i);
        Vector3 least = points->pos, most = least;
        for (int k = 1; k < stop - i; ++k) {
            least = glm::min(least, points[k].pos);
            most = glm::max(most, points[k].pos);
        }
        box.Add(BBox(least, most));
        i = stop;
    }
    return box;
}

// Triangles and vertices come in the same order, face by face.
std::vector<MeshRun> AddRemoveFaces::RunsOf(int page) const
{
    std::vector<MeshRun> runs;
    int first = page * PAGE_SIZE;
    for (const int end = first + triangles.CountInPage(page); first < end; first += MeshRun::MOST) {
        const int count = std::min(MeshRun::MOST, end - first);
        auto [lowest, highest] = GetIndicesBounds({first, count});
        runs.push_back({count, BoxOf(lowest, highest + 1).GetBBox(), AnyMoves(first, first + count),
                        IsUnseen(first, first + count)});
    }
    return runs;
}

bool AddRemoveFaces::AnyMoves(int first_triangle, int end) const
{
    for (int i = first_triangle; i < end; ++i)
        if (const PackedTriangle& t = triangles.Item<0>(i); !t.IsEmpty() && IsMoved(t.v1))
            return true;
    return false;
}

bool AddRemoveFaces::IsUnseen(int first_triangle, int end) const
{
    const std::vector<int>& switches = GetPageSkipping(first_triangle >> PAGE_SHIFT);
    auto next = switches.begin();
    for (int i = first_triangle; i < end; ++i) {
        while (next != switches.end() && *next <= (i & PAGE_MASK))
            ++next;
        const bool is_hidden = (next - switches.begin()) % 2;
        if (!is_hidden && !triangles.Item<0>(i).IsEmpty())
            return false;
    }
    return true;
}

BBox AddRemoveFaces::TotalBox() const
{
    BBoxBuilder box;
    for (const BBoxBuilder& page : page_boxes)
        box.Add(page);
    return box.GetBBox();
}

void AddRemoveFaces::SendTrianglePages(PendingUploads::Batch& batch)
{
    std::vector<MeshRun> shown;
    page_runs.resize(triangles.PageCount());
    for (int page = 0; page < triangles.PageCount(); ++page) {
        const int count = triangles.CountInPage(page);
        // So many of the page's first triangles are there.
        const int valid = std::clamp(cpu_valid_count_t - page * PAGE_SIZE, 0, count);
        const auto changed = changed_lately.find(page);
        if (changed != changed_lately.end() && changed->second.from < valid)
            SendTriangles(batch, page, {changed->second.from, std::min(changed->second.to, valid)});
        if (valid < count)
            SendTriangles(batch, page, {valid, count});
        if (valid < count || changed != changed_lately.end() || animated_lately.contains(page) ||
            page + 1 == triangles.PageCount())
            page_runs[page] = RunsOf(page); // of the last page some may have gone
        shown.insert(shown.end(), page_runs[page].begin(), page_runs[page].end());
    }
    if (shown.empty()) { // something is always drawn: one triangle without size
        std::memset(batch.Write(MeshBuffer::Triangles, 0, sizeof(PackedTriangle)), 0,
                    sizeof(PackedTriangle));
        std::memset(batch.Write(MeshBuffer::Triangles, size_t(mesh_triangles_total) * 12, 4), 0, 4);
        shown.push_back({1, {}});
    }
    batch.Draw(UploadJob::Kind::Triangles, std::move(shown));
}

void AddRemoveFaces::SendTriangles(PendingUploads::Batch& batch, int page, Span span)
{
    const int from = span.from & ~3; // border bytes are written four at a time
    const size_t first = size_t(page) * PAGE_SIZE + from, size = (span.to - from) * 12;
    const std::vector<int>& switches = GetPageSkipping(page);
    if (switches.empty()) {
        batch.Write(MeshBuffer::Triangles, first * 12, size, triangles.Share<0>(page, from));
    } else {
        const auto& source = triangles.PageAt(page).Column<0>();
        auto* sent =
            reinterpret_cast<PackedTriangle*>(batch.Write(MeshBuffer::Triangles, first * 12, size));
        std::memcpy(sent, &source[from], size);
        // A hidden triangle keeps its place but collapses into a point.
        for (size_t i = 0; i + 1 < switches.size(); i += 2) {
            const int begin = std::max(switches[i], from), end = std::min(switches[i + 1], span.to);
            const int point = source[switches[i]].v1;
            if (begin < end)
                std::fill(sent + begin - from, sent + end - from,
                          PackedTriangle{point, point, point});
        }
    }
    batch.Write(MeshBuffer::Triangles, size_t(mesh_triangles_total) * 12 + first,
                ((span.to + 3) & ~3) - from, triangles.Share<1>(page, from));
}
