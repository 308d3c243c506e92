/*
 * Collects the vertices and edges that a sculpting hand moves, by spreading from the first faces
 * and edges to whatever shares a near vertex or near edge with them. A Run does this for one set
 * of parameters: it grows the set of definitions, records those kept whole, then divides the
 * others and joins everything into one surface by exact place. The map of corners serves both
 * halves, first for the answer whether a place is far, later for its number in the surface. The
 * result is published only if the search wasn't interrupted.
 */
#include "tools/transform/SculptSearch.h"

#include <unordered_map>
#include <unordered_set>

#include "core/TriangulatorTess.h"
#include "engine/platform/Numbers.h"
#include "geometry/AbstractGeometry.h"
#include "tools/transform/FaceDivision.h"

using namespace engine;

namespace {

constexpr float TOUCHES = 1e-4f;  // metres, of boxes; their leaves are then asked exactly
constexpr double MOST_STEPS = 20; // of dividing triangles, for a radius as long as the longest edge
constexpr int MORE_STEPS = 50;

// None: the face can't be divided into triangles between its own corners.
std::optional<FaceTriangulation> Triangulate(TriangulatorTess& triangulator,
                                             const FaceDefinition& face)
{
    std::vector<TriangulatorTess::Loop> loops;
    face.ForEachLoop([&](const FaceDefinition::Loop& loop) { loops.push_back(loop.Vertices()); });
    auto result = triangulator.TriangulateFace(face.plane.normal, loops);
    if (!result)
        return std::nullopt;
    // A vertex to which no corner is mapped was added by the triangulator. Such vertices do no
    // harm as long as no triangle uses them.
    std::vector<bool> is_corner(result->v_list.size());
    for (int place : result->v_map)
        is_corner[size_t(place)] = true;
    const bool only_corners =
        std::all_of(result->triangulation.begin(), result->triangulation.end(),
                    [&](int place) { return is_corner[size_t(place)]; });
    return only_corners ? std::move(result) : std::nullopt;
}

bool HaveSameShape(const FaceEdgeDefinition& a, const FaceEdgeDefinition& b)
{
    return !a.IfFace() == !b.IfFace() && a.EnumVertices() == b.EnumVertices();
}

} // namespace

class SculptSearch::Run {
public:
    // The division keeps functions that hold this Run's address, so a Run must stay where it was
    // made. MostSteps() reads p while the members are being set up, so p has to be declared before
    // division.
    Run(const SculptSearch& search, const SculptParameters& parameters,
        const Geometry::BVHAccess& access)
        : search(search), p(parameters), access(access), group(access.read_access.CurrentGroup()),
          division({.longest = p.longest,
                    .most_steps = MostSteps(),
                    .flatten = [this](const Vector3d& place) { return Flatten(place); },
                    .matters =
                        [this](const Vector3d& a, const Vector3d& b, const Vector3d& c) {
                            return p.center->AreNear(Vector3(a), Vector3(b), Vector3(c), p.radius);
                        }})
    {
    }

    std::optional<SculptedSurface> Find() // none: nobody wants it any more
    {
        FaceEdgeList kept_whole;
        for (const auto& one : search.start)
            if (auto current = Current(one))
                Reach(current);
        for (const auto& one : search.kept_whole)
            if (auto current = Current(one))
                kept_whole.push_back(std::move(current));
        if (!Grow())
            return std::nullopt;
        for (const auto& one : kept_whole) {
            one->ForEachEdge(
                [&](const SymEdge& edge) {
                    const int from = Vertex(edge.v1);
                    AddEdge(from, Vertex(edge.v2), true);
                },
                false);
            // Only after Grow(), which could enter it in the known ones again. The loop below
            // passes over whatever is no longer known, so these faces and edges are recorded
            // undivided.
            known.erase(one.get());
        }
        for (const auto& one : reached) {
            if (search.interrupted)
                return std::nullopt;
            if (!known.contains(one.get()))
                continue;
            if (const EdgeDefinition* edge = one->IfEdge())
                AddDivided(edge->v1, edge->v2);
            else
                AddFace(*one->IfFace());
        }
        division.Divide();
        AddTriangles();
        return std::move(surface);
    }

private:
    int MostSteps() const
    {
        // Squared, because the number of pieces grows with the area: radius 1 and longest 0.25
        // give 20 * 4 * 4 + 50 = 370 steps. If longest is 0 the quotient isn't finite, and no
        // steps are allowed.
        const double relative = double(p.radius) / double(p.longest);
        const double steps = MOST_STEPS * relative * relative;
        return std::isfinite(steps) ? ToInt(steps) + MORE_STEPS : 0;
    }
    Vector2 Flatten(const Vector3d& place) const
    {
        return {glm::dot(Vector3(place), p.across1), glm::dot(Vector3(place), p.across2)};
    }

    // ── What takes part ──

    void Reach(const std::shared_ptr<FaceEdgeDefinition>& definition)
    {
        // Each definition gets in once, which also ends the growing. The known ones are bare
        // pointers; they stay valid because reached shares ownership.
        if (known.insert(definition.get()).second) {
            reached.push_back(definition);
            pending.push_back(definition);
        }
    }
    // All of the opened group whose boxes hold the points.
    template <class Matches>
    void ReachAt(const PointFamily& points, Matches matches)
    {
        access.LocateSelect([&](const BVH::Child& node) -> std::optional<bool> {
            if (!node.bbox().TouchesAll(points))
                return false;
            if (node.IsLeaf()) {
                const AbstractGeometry& leaf = AsGeometry(node);
                if (leaf.group_geom == group && !known.contains(&leaf.Definition()) &&
                    matches(leaf.Definition()))
                    Reach(leaf.GetFaceEdgeDefinition());
            }
            return true;
        });
    }
    // An update replaces definitions, and what was taken may have a successor in the same place.
    std::shared_ptr<FaceEdgeDefinition>
    Current(const std::shared_ptr<FaceEdgeDefinition>& taken) const
    {
        // Only those with id 0 are looked up again. If none of the same shape is found the result
        // is null, and Find() leaves the definition out.
        if (taken->entity_id != 0)
            return taken;
        const BBox box = taken->GetBBox();
        std::shared_ptr<FaceEdgeDefinition> successor;
        access.LocateSelect([&](const BVH::Child& node) -> std::optional<bool> {
            if (!node.bbox().TouchesAll(PointFamily(box.min, box.max, TOUCHES)))
                return false;
            if (node.IsLeaf() && AsGeometry(node).group_geom == group &&
                HaveSameShape(AsGeometry(node).Definition(), *taken)) {
                successor = AsGeometry(node).GetFaceEdgeDefinition();
                return std::nullopt;
            }
            return true;
        });
        return successor;
    }

    bool Grow()
    {
        while (!pending.empty()) {
            if (search.interrupted)
                return false;
            const auto next = pending.back();
            pending.pop_back();
            next->ForEachVertexAndEdge(
                [&](const Vector3d& vertex) { return IsFar(vertex); },
                [&](const Vector3d& a, bool a_is_far, const Vector3d& b, bool b_is_far) {
                    // If one end is near, IsFar() has already reached everything at that vertex,
                    // the neighbour across this edge included. So only edges with two far ends
                    // need a look of their own.
                    if (a_is_far && b_is_far && next->IfFace())
                        ReachAcross({a, b});
                });
        }
        return true;
    }
    bool IsFar(const Vector3d& vertex) // if not, all that have it take part
    {
        Corner& corner = corners[vertex];
        // Asked once for each place, however many faces meet there, so the tree is searched for it
        // once at most.
        if (!corner.is_far) {
            corner.is_far = !p.center->AreNear(Vector3(vertex), p.radius);
            if (!*corner.is_far)
                ReachAt(PointFamily(Vector3(vertex), TOUCHES),
                        [&](const FaceEdgeDefinition& one) { return one.ContainsVertex(vertex); });
        }
        return *corner.is_far;
    }
    void ReachAcross(const SymEdge& edge) // the radius, though both ends lie outside
    {
        const Vector3 a(edge.v1), b(edge.v2);
        // An edge whose ends lie 3 m to either side of the centre still passes through a radius of
        // 1 m.
        if (p.center->AreNearBetween(a, b, p.radius))
            ReachAt(PointFamily(a, b, TOUCHES), [&](const FaceEdgeDefinition& one) {
                return one.IfFace() && one.ContainsEdge(edge);
            });
    }

    // ── What it is divided into ──

    void AddFace(const FaceDefinition& face)
    {
        const auto triangles = Triangulate(triangulator, face);
        if (!triangles) {
            // Without usable triangles the outline alone is divided, and nothing is added inside
            // the face.
            face.ForEachEdge([&](const SymEdge& edge) { AddDivided(edge.v1, edge.v2); }, false);
            return;
        }
        // Filled with the face's own corners instead of the triangulator's vertices, as Vertex()
        // tells places apart exactly and neighbouring faces must meet in the same ones. This needs
        // ForEachVertex() to go in the order of the loops given to Triangulate(). The list hides
        // the member of the same name.
        std::vector<Vector3d> corners(triangles->v_list.size());
        size_t vertex = 0;
        face.ForEachVertex(
            [&](const Vector3d& corner) { corners[size_t(triangles->v_map[vertex++])] = corner; });
        // The triangles below count from this number, so the places of one face must be numbered
        // without gaps.
        const int first = division.AddPlace(corners.at(0));
        for (size_t i = 1; i < corners.size(); ++i)
            division.AddPlace(corners[i]);
        const auto& list = triangles->triangulation;
        for (size_t i = 0; i + 2 < list.size(); i += 3)
            division.AddTriangle({first + list[i], first + list[i + 1], first + list[i + 2]});
    }
    void AddDivided(const Vector3d& a, const Vector3d& b)
    {
        // Halves until a piece is short enough or outside the radius: 1 m with longest 0.3 becomes
        // four pieces of 0.25 m if all are near. The middle is the same from either end, so faces
        // that share the edge get the same places.
        const Vector2 along = Flatten(b) - Flatten(a);
        const Vector3d middle = (a + b) * 0.5;
        // Far from the origin two neighbouring places may lie further apart than the longest piece.
        const bool has_middle = Vector3(middle) != Vector3(a) && Vector3(middle) != Vector3(b);
        if (p.longest > 0 && glm::dot(along, along) > p.longest * p.longest && has_middle &&
            !search.interrupted && p.center->AreNear(Vector3(a), Vector3(b), p.radius)) {
            AddDivided(a, middle);
            AddDivided(middle, b);
        } else {
            // In a statement of its own, because C++ leaves open which argument is evaluated
            // first, and the numbering would depend on it.
            const int from = Vertex(a);
            AddEdge(from, Vertex(b), true);
        }
    }
    void AddTriangles()
    {
        constexpr int NONE = -1;
        std::vector<int> vertices(division.CountPlaces(), NONE); // of the places
        auto vertex = [&](int place) {
            int& number = vertices[size_t(place)];
            return number == NONE ? number = Vertex(division.Place(place)) : number;
        };
        for (const auto& part : division.Parts())
            for (size_t i = 0; i < 3; ++i) {
                const int from = vertex(part.corners[i]);
                // Triangles that were divided bring in their sides too, as not final. A side that
                // also belongs to an undivided one becomes final in AddEdge(), whichever comes
                // first.
                AddEdge(from, vertex(part.corners[(i + 1) % 3]), !part.divided);
            }
    }
    void AddEdge(int from, int to, bool is_final)
    {
        if (from == to)
            return;
        // An edge is kept in the chain of its later vertex, so both directions search the same
        // one. After 0-2 and 2-1, as edges 0 and 1, the chain of vertex 2 starts at edge 1, goes
        // on to edge 0 and ends.
        int& last = last_edge[size_t(std::max(from, to))];
        for (int i = last; i != NO_EDGE; i = edge_before[size_t(i)]) {
            SculptedSurface::Edge& edge = surface.edges[size_t(i)];
            if ((edge.from == from && edge.to == to) || (edge.from == to && edge.to == from)) {
                edge.is_final |= is_final;
                return;
            }
        }
        // Grows in step with the edges, so one index serves both lists. It must take the old start
        // of the chain before the next line replaces it.
        edge_before.push_back(last);
        last = int(surface.edges.size());
        surface.edges.push_back({from, to, is_final});
    }
    int Vertex(const Vector3d& place)
    {
        Corner& corner = corners[place];
        if (corner.number == Corner::NO_VERTEX) {
            corner.number = int(surface.vertices.size());
            surface.vertices.push_back({p.center->Distance(Vector3(place), p.radius), place});
            last_edge.push_back(NO_EDGE);
        }
        return corner.number;
    }

    const SculptSearch& search;
    const SculptParameters& p;
    const Geometry::BVHAccess& access;
    const std::shared_ptr<GroupGeometry> group; // the opened one

    FaceEdgeList reached, pending; // in the order of finding, so that all runs find alike
    std::unordered_set<const FaceEdgeDefinition*> known;
    struct Corner {
        static constexpr int NO_VERTEX = -1;
        std::optional<bool> is_far; // once it was asked
        int number = NO_VERTEX;     // of the surface
    };
    std::unordered_map<Vector3d, Corner> corners; // by exact place
    TriangulatorTess triangulator;
    FaceDivision division;
    SculptedSurface surface;
    // For each vertex a chain of the edges between it and earlier ones.
    static constexpr int NO_EDGE = -1;
    std::vector<int> last_edge, edge_before;
};

SculptSearch::SculptSearch(std::shared_ptr<Geometry> geometry, FaceEdgeList start,
                           FaceEdgeList kept_whole)
    : geometry(std::move(geometry)), start(std::move(start)), kept_whole(std::move(kept_whole))
{
}

void SculptSearch::Th_Compute(const SculptParameters& parameters)
{
    std::optional<SculptedSurface> surface;
    {
        auto access = geometry->WaitBVHAccess();
        surface = Run(*this, parameters, *access).Find();
    }
    // Asked again, since the mark may come after the last check in Find(). The access has been
    // given back by now, and without a new surface the previous one stays readable.
    if (surface && !interrupted)
        found.Set(std::move(*surface));
}
