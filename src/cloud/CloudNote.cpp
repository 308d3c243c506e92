#include "cloud/CloudNote.h"

#include "cloud/CloudNetworking.h"
#include "core/CheckFinite.h"
#include "core/RunState.h"
#include "core/SceneLoader.h"
#include "engine/scene/Template.h"
#include "link/NetworkConn.h"
#include "model/Model.h"
#include "tools/overlays/NoteRibbons.h"
#include "tools/overlays/OverlayDrawing.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(NoteEdgeCollection)

namespace {

constexpr double RECORD_INTERVAL = 0.02;            // seconds
constexpr float RECORD_INTERVAL_DISTANCE = 0.0005f; // metres in the room
constexpr float SAME_SQUARE = 9.9999994e-11f;

RunState<std::vector<Ref<NoteEdgeCollection>>> collections; // in the order of their making

float SquaredDistance(Vector3 a, Vector3 b)
{
    return glm::dot(a - b, a - b);
}

void Execute(const RecordList& operations)
{
    SceneLoader::Get<NetworkConn>()->CloudExecuteOperations(operations);
}

} // namespace

// ── Segments of one colour ──

struct NoteEdgeCollection::NoteEdge : NoteRibbons::BVHNodeSegment {
    explicit NoteEdge(const RecEdge& edge)
        : BVHNodeSegment(edge.p1, edge.p2), scale_adjustment(edge.scale_adj)
    {
    }
    RecEdge Record() const
    {
        const Segment ends = GetSegment();
        return {ends.pt1, ends.pt2, scale_adjustment};
    }
    float scale_adjustment;
};

void NoteEdgeCollection::AddEdge(const RecEdge& edge)
{
    bvh_tree->AddObject(std::make_shared<NoteEdge>(edge));
    recomputeMesh = true;
}

void NoteEdgeCollection::RemoveEdge(Vector3 p1, Vector3 p2)
{
    const BBox look(glm::min(p1, p2), glm::max(p1, p2));
    std::shared_ptr<BVHNodeBase> match;
    bvh_tree->LocateSelect([&](const BVH::Child& node) -> std::optional<bool> {
        if (!node.IsLeaf())
            return node.bbox().Contains(look);
        const RecEdge edge = node.As<const NoteEdge>().Record();
        if (SquaredDistance(edge.p1, p1) >= SAME_SQUARE ||
            SquaredDistance(edge.p2, p2) >= SAME_SQUARE)
            return false;
        match = node.Shared();
        return std::nullopt;
    });
    if (!match)
        return;
    bvh_tree->RemoveObject(*match);
    recomputeMesh = true;
}

std::vector<NoteEdgeCollection::RecEdge> NoteEdgeCollection::RemoveEdges(Vector3 position,
                                                                         double distance_max)
{
    const auto limit = float(distance_max * distance_max);
    std::vector<std::shared_ptr<BVHNodeBase>> near;
    bvh_tree->LocateSelect([&](const BVH::Child& node) -> std::optional<bool> {
        const bool within = NoteRibbons::SqrDistance(node, position) < limit;
        if (within && node.IsLeaf())
            near.push_back(node.Shared());
        return within;
    });
    std::vector<RecEdge> removed;
    for (auto& node : near) {
        removed.push_back(static_cast<const NoteEdge&>(*node).Record());
        bvh_tree->RemoveObject(*node);
        recomputeMesh = true;
    }
    return removed;
}

void NoteEdgeCollection::Clear()
{
    bvh_tree = std::make_unique<BVH>();
    recomputeMesh = true;
}

std::shared_ptr<CNote> NoteEdgeCollection::Tell(const RecEdge& edge, bool deleted) const
{
    auto note = NewRecord<CNote>();
    note->cmd = deleted ? "note_del" : "note";
    note->col = KApplyGeometry::ColRGB(color);
    note->f = {edge.p1.x, edge.p1.z, edge.p1.y, edge.p2.x, edge.p2.z, edge.p2.y};
    if (!deleted)
        note->f.push_back(edge.scale_adj);
    return note;
}

void NoteEdgeCollection::OnLateFrame()
{
    if (!std::exchange(recomputeMesh, false))
        return;
    if (!edgesMesh) {
        edgesMesh = Owned(Mesh::Create("Shared strokes"));
        NoteRibbons::CreateRendererLine(edgesMesh.Get(), color, transform);
    }
    NoteRibbons::BrokenLineRenderer ribbons(edgesMesh.Get());
    bvh_tree->LocateSelect([&](const BVH::Child& node) -> std::optional<bool> {
        if (node.IsLeaf()) {
            const RecEdge edge = node.As<const NoteEdge>().Record();
            ribbons.AddBrokenLine(std::array{edge.p1, edge.p2}, edge.scale_adj);
        }
        return true;
    });
    ribbons.MakeMesh();
}

void NoteEdgeCollection::OnDestroyed()
{
    std::erase(*collections, Ref(this));
}

// ── All colours ──

Ref<NoteEdgeCollection> CloudNote::GetInstancedEdges(Color color)
{
    for (auto& one : *collections)
        if (one->color.r == color.r && one->color.g == color.g && one->color.b == color.b &&
            one->color.a == color.a)
            return one;
    auto made =
        SceneLoader::Get<Model>()->NewGameObjStructure("Shared strokes")->Add<NoteEdgeCollection>();
    made->color = color;
    collections->push_back(made);
    return made;
}

void CloudNote::ClearAllNotes()
{
    for (auto& one : *collections)
        one->Clear();
}

void CloudNote::MessageNote(const SCommand& command)
{
    constexpr size_t BOTH_ENDS = 6;
    const auto& f = command.f;
    if (f.size() < BOTH_ENDS || !std::ranges::all_of(f, [](float x) { return std::isfinite(x); }))
        throw BadRecord("a shared stroke without its ends");
    auto edges = GetInstancedEdges(QCommand::ColRGB(command.col));
    const Vector3 p1(f[0], f[2], f[1]), p2(f[3], f[5], f[4]);
    if (command.cmd == "note_del")
        edges->RemoveEdge(p1, p2);
    else
        edges->AddEdge({p1, p2, f.size() > BOTH_ENDS ? f[BOTH_ENDS] : 0});
}

// ── My pen ──

namespace {

class NoteRecorder : public INoteRecorder {
public:
    void StartRecording(Vector3 start_pt, Color color, PositionGetter getter, bool) override
    {
        edge_coll = CloudNote::GetInstancedEdges(color);
        recorded_points = {start_pt};
        next_update = Timed::time() + RECORD_INTERVAL;
        pos_getter = std::move(getter);
    }
    void Drag(Controller& follow_ctrl) override
    {
        if (Timed::time() <= next_update)
            return;
        const Vector3 p1 = recorded_points.back(), p2(pos_getter(follow_ctrl));
        const float scale = SceneLoader::Get<Model>()->transform->WorldScale().y;
        if (!CheckFinite::IsFinite(p2) || glm::distance(p1, p2) * scale < RECORD_INTERVAL_DISTANCE)
            return;
        recorded_points.push_back(p2);
        const NoteEdgeCollection::RecEdge edge{p1, p2, NoteRibbons::CurrentNoteScale()};
        edge_coll->AddEdge(edge);
        Execute({edge_coll->Tell(edge, false)});
        next_update = Timed::time() + RECORD_INTERVAL;
    }
    void Accept() override {}
    void Cancel() override
    {
        RecordList gone;
        for (size_t i = recorded_points.size(); i-- > 1;) {
            const Vector3 p1 = recorded_points[i - 1], p2 = recorded_points[i];
            edge_coll->RemoveEdge(p1, p2);
            gone.push_back(edge_coll->Tell({p1, p2, 0}, true));
        }
        Execute(gone);
    }

private:
    Ref<NoteEdgeCollection> edge_coll;
    std::vector<Vector3> recorded_points;
    Timed::Time next_update;
    PositionGetter pos_getter;
};

class NoteEraser : public INoteRecorder {
public:
    void StartRecording(Vector3, Color, PositionGetter getter, bool) override
    {
        pos_getter = std::move(getter);
    }
    void Drag(Controller& follow_ctrl) override
    {
        const auto [center, radius] = bubble.Drag(pos_getter(follow_ctrl));
        for (auto& edges : *collections) {
            RecordList gone;
            for (const auto& edge : edges->RemoveEdges(Vector3(center), radius)) {
                gone.push_back(edges->Tell(edge, true));
                old_edges.emplace_back(edges, edge);
            }
            if (!gone.empty())
                Execute(gone);
        }
        OverlayDrawing::OverlaySphereAtRadius(center, radius);
    }
    void Accept() override {}
    void Cancel() override
    {
        RecordList back;
        for (const auto& [edges, edge] : old_edges) {
            edges->AddEdge(edge);
            back.push_back(edges->Tell(edge, false));
        }
        Execute(back);
    }

private:
    PositionGetter pos_getter;
    O_SnapDistance::DynamicBubbleTracker bubble;
    std::vector<std::pair<Ref<NoteEdgeCollection>, NoteEdgeCollection::RecEdge>> old_edges;
};

} // namespace

std::unique_ptr<INoteRecorder> CloudNote::NewRecorder(bool eraser)
{
    if (eraser)
        return std::make_unique<NoteEraser>();
    return std::make_unique<NoteRecorder>();
}
