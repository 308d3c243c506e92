#include "tools/drawing/DrapePathFinder.h"

using namespace engine;

namespace {

constexpr double EPSILON = 1e-5;         // metres, or a fraction of an edge
constexpr double IN_FRONT = 5e-5;        // metres from the shape, so that it doesn't meet itself
constexpr double FARTHEST = 1e7;         // metres
constexpr int STRIPS_AT_A_STRETCH = 100; // then updates of the model get in between

bool Near(const Vector3d& a, const Vector3d& b)
{
    return Vector3d::Distance2(a, b) < EPSILON * EPSILON;
}

// The walls that stand on one edge. Two pieces that meet on the same surface need none in between.
void AddWalls(std::vector<SymEdge> walls, const SymEdge& edge, std::vector<SymEdge>& edges)
{
    const Vector3d along = edge.v2 - edge.v1;
    std::stable_sort(walls.begin(), walls.end(), [&](const SymEdge& a, const SymEdge& b) {
        return Vector3d::Dot(along, a.v1) < Vector3d::Dot(along, b.v1);
    });
    std::vector<SymEdge> left;
    for (const SymEdge& wall : walls) {
        auto same = left.rbegin();
        while (same != left.rend() && Near(same->v1, wall.v1) && !Near(same->v2, wall.v2))
            ++same;
        if (same != left.rend() && Near(same->v1, wall.v1))
            left.erase(std::next(same).base());
        else
            left.push_back(wall);
    }
    edges.insert(edges.end(), left.begin(), left.end());
}

} // namespace

// ── One search, on the shared worker ──

class DrapePathFinder::Search {
public:
    Search(const Job& job, const Wanted& wanted, const std::weak_ptr<Found>& result)
        : job(job), direction(wanted.direction), with_walls(wanted.with_walls), result(result)
    {
    }

    Projection Run()
    {
        const auto& edges = job.shape.edges;
        for (auto edge = edges.rbegin(); edge != edges.rend(); ++edge)
            Project(*edge);
        auto access = job.geometry->WaitBVHAccess();
        projection.target_point = TargetPoint(*access);
        return std::move(projection);
    }

private:
    void Project(const SymEdge& edge)
    {
        std::vector<SymEdge> pending{edge}, walls;
        while (!pending.empty() && !result.expired()) {
            auto access = job.geometry->WaitBVHAccess();
            for (int i = 0; i < STRIPS_AT_A_STRETCH && !pending.empty(); ++i) {
                const SymEdge piece = pending.back();
                pending.pop_back();
                ProjectPiece(*access, piece, pending, walls);
            }
        }
        AddWalls(std::move(walls), edge, projection.edges);
    }

    // What the nearest face leaves over of the piece is pending again.
    void ProjectPiece(const Geometry::BVHAccess& access, const SymEdge& piece,
                      std::vector<SymEdge>& pending, std::vector<SymEdge>& walls)
    {
        const auto& [a, b] = piece;
        if (Vector3d::Cross(b - a, direction).sqrMagnitude() < EPSILON * EPSILON)
            return;
        const Vector3d ahead = direction * IN_FRONT;
        const auto hit =
            LaserFinder::Th_SheafTrace(access, {a + ahead, b + ahead, direction}, job.own_faces);
        if (!hit.fgeom)
            return;
        projection.edges.push_back({hit.fgeomp1, hit.fgeomp2});
        auto at = [&](double fraction) { return a + (b - a) * fraction; };
        if (with_walls) {
            walls.push_back({at(hit.frac1), hit.fgeomp1});
            walls.push_back({at(hit.frac2), hit.fgeomp2});
        }
        const auto [from, to] = std::minmax(hit.frac1, hit.frac2);
        if (from > EPSILON)
            pending.push_back({a, at(from)});
        if (to < 1 - EPSILON)
            pending.push_back({at(to), b});
    }

    Vector3d TargetPoint(const Geometry::BVHAccess& access) const
    {
        const Ray ray{Vector3(job.source + direction * IN_FRONT), Vector3(direction)};
        const auto face = LaserFinder::Th_RayTrace(
            access, ray, std::numeric_limits<float>::infinity(), true, job.own_faces);
        double distance = FARTHEST;
        if (face && face->TryIntersectPlaneWithLine(job.source, direction, distance))
            distance = std::clamp(distance, 0.0, FARTHEST);
        return job.source + direction * distance;
    }

    const Job& job;
    const Vector3d direction;
    const bool with_walls;
    const std::weak_ptr<Found>& result; // gone: nobody waits any more
    Projection projection;
};

// ── What the tool asks ──

DrapePathFinder::DrapePathFinder(std::shared_ptr<Geometry> geometry, Shape shape,
                                 const Vector3d& source)
{
    Job all{std::move(geometry), std::move(shape), {}, source};
    for (const auto& face : all.shape.faces)
        all.own_faces.insert(static_cast<const FaceGeometry*>(face.get()));
    job = std::make_shared<const Job>(std::move(all));
}

void DrapePathFinder::Project(const Wanted& next)
{
    if (wanted == next)
        return;
    wanted = next;
    if (!found)
        found = std::make_shared<Found>();
    dispatcher.Schedule([job = job, next, result = std::weak_ptr(found)] {
        Projection projection = Search(*job, next, result).Run();
        if (const auto still_wanted = result.lock())
            still_wanted->Set(std::move(projection));
    });
}

void DrapePathFinder::Forget()
{
    found = nullptr;
    wanted.reset();
}

std::shared_ptr<const DrapePathFinder::Projection> DrapePathFinder::LastFound() const
{
    const auto last = found ? found->Get() : nullptr;
    return last && !last->edges.empty() ? last : nullptr;
}
