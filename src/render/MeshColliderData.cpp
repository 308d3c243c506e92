#include "render/MeshColliderData.h"

#include <bit>

#include "engine/physics/Physics.h"
#include "engine/scene/Template.h"
#include "render/AddRemoveFaces.h"

using namespace engine;

namespace {

// Finds the place of a vertex by its exact position: a table of twice as many slots as a piece has
// vertices. Slots of earlier pieces are told apart by their round, so nothing is ever cleared.
class PositionMap {
public:
    void Clear() { round++; }
    // The index of that position in the list, where it is added if it's new.
    uint32_t Find(Vector3 position, std::vector<Vector3>& vertices)
    {
        position += Vector3(0); // -0 is 0
        uint32_t hash = 0;
        for (int axis = 0; axis < 3; axis++)
            hash = (std::rotl(hash, 13) ^ std::bit_cast<uint32_t>(position[axis])) * 0x9E3779B1u;
        for (size_t i = hash >> 15;; i = (i + 1) % slots.size()) {
            Slot& slot = slots[i];
            if (slot.round != round) {
                slot = {round, static_cast<uint32_t>(vertices.size())};
                vertices.push_back(position);
                return slot.index;
            }
            if (vertices[slot.index] == position)
                return slot.index;
        }
    }

private:
    struct Slot {
        uint32_t round = 0, index = 0;
    };
    std::vector<Slot> slots{1 << 17};
    uint32_t round = 1;
};

// Those without area hold nobody, and those of whole countries upset the search.
bool Counts(Vector3 a, Vector3 b, Vector3 c)
{
    const Vector3 cross = glm::cross(b - a, c - a);
    const float squared = glm::dot(cross, cross);
    return squared > 1e-10f && squared < 1e18f;
}

using Piece = MeshColliderData::Piece;

class PieceBuilder {
public:
    bool HasRoom(const AddRemoveFaces& faces, int first) const
    {
        return vertices.size() + 3 * size_t(CountInPage(faces, first)) <=
               MeshColliderData::MOST_VERTICES;
    }
    void AddPage(const AddRemoveFaces& faces, int first) // its visible triangles
    {
        const int in_page = CountInPage(faces, first);
        const std::vector<int>& skip = faces.GetPageSkipping(first >> PAGE_SHIFT);
        for (size_t i = 0; i <= skip.size(); i += 2) {
            const int from = i == 0 ? 0 : skip[i - 1];
            const int to = i < skip.size() ? std::min(skip[i], in_page) : in_page;
            for (int t = first + from; t < first + to; t++)
                Add(faces, faces.GetTriangle(t));
        }
    }
    Piece Finish(int end)
    {
        Piece piece;
        piece.source_triangle_end = end;
        piece.updated = true;
        // Copies have the right size, and the lists here keep their memory for the next piece.
        piece.vertices = std::make_shared<const std::vector<Vector3>>(vertices);
        piece.indices = std::make_shared<const std::vector<uint32_t>>(indices);
        if (!piece.indices->empty())
            piece.tree = CollisionTree::Build(piece.vertices, piece.indices);
        Clear();
        return piece;
    }
    void Clear() // for the next one
    {
        vertices.clear();
        indices.clear();
        places.Clear();
    }

private:
    static int CountInPage(const AddRemoveFaces& faces, int first)
    {
        return std::min(faces.GetBaseTriangles() - first, PAGE_SIZE);
    }
    void Add(const AddRemoveFaces& faces, const PackedTriangle& corners)
    {
        if (faces.IsMoved(corners.v1)) // an opened door stops nobody
            return;
        const Vector3 a = faces.GetVertexPos(corners.v1), b = faces.GetVertexPos(corners.v2),
                      c = faces.GetVertexPos(corners.v3);
        if (Counts(a, b, c))
            for (Vector3 corner : {a, b, c})
                indices.push_back(places.Find(corner, vertices));
    }

    PositionMap places;
    std::vector<Vector3> vertices;
    std::vector<uint32_t> indices;
};

// Of the first pieces those with changed pages. Returns how many of them hold: where much has come
// back, a piece is too small.
size_t RebuildChanged(std::vector<Piece>& pieces, size_t count, const std::set<int>& changed_pages,
                      const AddRemoveFaces& faces, PieceBuilder& builder)
{
    int start = 0;
    for (size_t i = 0; i < count; start = pieces[i++].source_triangle_end) {
        const int end = pieces[i].source_triangle_end;
        const auto changed = changed_pages.lower_bound(start >> PAGE_SHIFT);
        if (changed == changed_pages.end() || *changed >= end >> PAGE_SHIFT)
            continue;
        for (int first = start; first < end; first += PAGE_SIZE) {
            if (!builder.HasRoom(faces, first)) {
                builder.Clear();
                return i;
            }
            builder.AddPage(faces, first);
        }
        pieces[i] = builder.Finish(end);
    }
    return count;
}

} // namespace

MeshColliderData::MeshColliderData() = default;
MeshColliderData::~MeshColliderData() = default;

void MeshColliderData::Th_TrianglesChanged(int from)
{
    valid_count_t = std::min(valid_count_t, from);
    std::lock_guard hold(monitor);
    state = EState::MustPrepare;
}

void MeshColliderData::Th_TrianglesCameOrWent(int first, int count)
{
    for (int page = first >> PAGE_SHIFT; page <= (first + count - 1) >> PAGE_SHIFT; page++)
        changed_pages.insert(page);
    std::lock_guard hold(monitor);
    state = EState::MustPrepare;
}

void MeshColliderData::Th_Prepare(const AddRemoveFaces& faces)
{
    if (state != EState::MustPrepare)
        return;
    std::lock_guard hold(monitor);
    if (!disposed)
        BuildPieces(faces);
    if (disposed)
        pieces.clear();
    state = EState::ReadyToApply;
}

void MeshColliderData::BuildPieces(const AddRemoveFaces& faces)
{
    // The last piece may have room left, so it is always built anew.
    size_t keep = 0;
    while (keep + 1 < pieces.size() && pieces[keep].source_triangle_end <= valid_count_t)
        keep++;
    PieceBuilder builder;
    keep = RebuildChanged(pieces, keep, changed_pages, faces, builder);
    const int start = keep > 0 ? pieces[keep - 1].source_triangle_end : 0;
    const int count = faces.GetBaseTriangles();
    pieces.resize(keep);

    for (int first = start; first < count && !disposed; first += PAGE_SIZE) {
        if (!builder.HasRoom(faces, first))
            pieces.push_back(builder.Finish(first));
        builder.AddPage(faces, first);
    }
    if (start < count)
        pieces.push_back(builder.Finish(count));
    valid_count_t = count;
    changed_pages.clear();
}

MeshColliderData::EApplyResult MeshColliderData::Apply(Ref<SceneObject> meshCollidersPrefab,
                                                       Ref<Transform> base_transform)
{
    if (state == EState::Idle || disposed)
        return ENoChanges;
    std::unique_lock hold(monitor, std::try_to_lock);
    if (!hold || state == EState::MustPrepare)
        return EMustTryAgain;
    if (state == EState::Idle)
        return ENoChanges;

    mcolliders.resize(std::max(mcolliders.size(), pieces.size()));
    for (size_t i = 0; i < mcolliders.size(); i++) {
        if (i < pieces.size() && mcolliders[i] && !pieces[i].updated)
            continue;
        if (mcolliders[i])
            DestroyNow(mcolliders[i]->object);
        mcolliders[i] = nullptr;
        if (i >= pieces.size())
            continue;
        pieces[i].updated = false;
        if (!pieces[i].tree)
            continue;
        mcolliders[i] = Instantiate(meshCollidersPrefab, base_transform)->Add<MeshCollider>();
        mcolliders[i]->tree = pieces[i].tree;
    }
    mcolliders.resize(pieces.size());
    state = EState::Idle;
    return EModified;
}

void MeshColliderData::Dispose()
{
    disposed = true; // the other thread stops at its next page
    mcolliders.clear();
}
