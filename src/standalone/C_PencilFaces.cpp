// Faces along a new edge: those that it divides, and those that it closes.

#include "standalone/C_Pencil.h"
#include "standalone/FaceFront.h"
#include "standalone/PlaneDrawing.h"

// ── What lies in a plane ──

static Vector3d Middle(const Vector3d& a, const Vector3d& b)
{
    return (a + b) / 2;
}

static bool IsCorner(const BVHVertex& vertex, const FaceRef& face)
{
    const auto fedefs = vertex.GetFedefs();
    return std::find(fedefs.begin(), fedefs.end(), face) != fedefs.end();
}

// ── Dividing ──

namespace {

// The edges inside a face that hang together with a new one, up to the face's own corners.
class EdgesInside {
public:
    EdgesInside(const ContentEdit& cedit, const FaceRef& face)
        : tree(cedit.bvh_vertex_tree()), face(face), loops(LoopsOf(*face))
    {
    }

    // None: the new edge leads nowhere.
    std::optional<std::vector<SymEdge>> Around(const Vector3d& s1, const Vector3d& s2)
    {
        if (!VisitEnd(s1, s2) || !VisitEnd(s2, s1))
            return std::nullopt;
        while (!open.empty()) {
            const BVHVertex* vertex = open.back();
            open.pop_back();
            for (const Vector3d& other : OthersInside(*vertex)) {
                edges.push_back({vertex->Position(), other});
                Visit(tree.TryGetVertex(other));
            }
        }
        return std::move(edges);
    }

private:
    std::vector<Vector3d> OthersInside(const BVHVertex& vertex) const
    {
        auto others = VertexBVH::EnumOtherPointsOfEdgesFromVertex(vertex);
        std::erase_if(others, [&](const Vector3d& other) {
            return !face->plane.Contains(other) ||
                   !LiesInside(Middle(vertex.Position(), other), face->plane.normal, loops);
        });
        return others;
    }

    bool VisitEnd(const Vector3d& end, const Vector3d& other_end)
    {
        const BVHVertex* vertex = tree.TryGetVertex(end);
        if (!vertex)
            return false;
        if (IsCorner(*vertex, face))
            return true;
        const auto others = OthersInside(*vertex);
        Visit(vertex);
        return std::any_of(others.begin(), others.end(), [&](const Vector3d& other) {
            return !C_Base::AreOneVertex(other, other_end);
        });
    }

    void Visit(const BVHVertex* vertex)
    {
        if (vertex && !IsCorner(*vertex, face) && seen.insert(vertex).second)
            open.push_back(vertex);
    }

    const VertexBVH& tree;
    const FaceRef& face;
    const PlaneLoops loops;
    std::vector<SymEdge> edges;
    std::vector<const BVHVertex*> open;
    std::unordered_set<const BVHVertex*> seen;
};

} // namespace

int C_Pencil::SplitFacesAroundEdge(ContentEdit& cedit, const Vector3d& s1, const Vector3d& s2)
{
    int number_of_splits = 0;
    const Vector3d middle = Middle(s1, s2);
    for (const FaceRef& face : cedit.EnumFedefs<FaceDefinition>(middle)) {
        if (!face->plane.Contains(s1) || !face->plane.Contains(s2) ||
            VertexBVH::MeasureInsideness(middle, *face) != 1)
            continue;
        const auto around = EdgesInside(cedit, face).Around(s1, s2);
        if (!around)
            continue;
        PlaneDrawing drawing(face->plane.normal);
        drawing.AddLoops(*face);
        drawing.AddBothWays({s1, s2});
        for (const SymEdge& edge : *around)
            drawing.AddBothWays(edge);
        const auto parts = drawing.Faces();
        if (!drawing.IsBound({s1, s2}))
            continue;
        cedit.RemoveFaceEdgeDefinition(face);
        for (auto& part : parts)
            AddFaceDefinitionRemovingAdjacentEdges(cedit, part.Of(*face));
        number_of_splits++;
    }
    return number_of_splits;
}

// ── Closing ──

// Comes from `stop` to `start`, and walks on, turning as sharply as possible to the side that will
// be inside, until it takes that first edge again. Returns the corners from `start` to `stop`.
// None: the edge leads nowhere on this side, or the same walk runs along both of its sides.
static std::vector<Vector3d> SearchNewFace1(const VertexBVH& tree, const BVHVertex* start,
                                            const BVHVertex* stop, const Vector3d& normal)
{
    constexpr int AT_MOST_STEPS = 499; // a tangle of edges must not hold up everything

    const double height = Vector3d::Dot(start->Position(), normal);
    std::vector<Vector3d> chain{start->Position()};
    const BVHVertex *before = stop, *current = start;
    for (int step = 0; step <= AT_MOST_STEPS; step++) {
        const Vector3d here = current->Position();
        const Vector3d incoming = here - before->Position();
        const Vector3d outwards = Vector3d::Cross(normal, incoming);
        const BVHVertex* next = nullptr;
        double smallest = 0;
        for (const Vector3d& other : VertexBVH::EnumOtherPointsOfEdgesFromVertex(*current)) {
            if (std::abs(Vector3d::Dot(other, normal) - height) > POINT_EPSILON)
                continue;
            const BVHVertex* vertex = tree.TryGetVertex(other);
            if (!vertex || vertex == current)
                continue;
            const Vector3d way = vertex->Position() - here;
            const double angle =
                vertex == before // to turn back comes last
                    ? 4
                    : std::atan2(Vector3d::Dot(way, outwards), Vector3d::Dot(way, incoming));
            if (!next || angle < smallest) {
                next = vertex;
                smallest = angle;
            }
        }
        if (!next || (current == start && next == stop))
            return {};
        if (current == stop && next == start)
            return chain;
        chain.push_back(next->Position());
        before = current;
        current = next;
    }
    return {};
}

// Takes out what is walked there and back. The new edge closes the loop, and never is.
static void RemoveDeadEnds(std::vector<Vector3d>& loop)
{
    std::vector<Vector3d> kept;
    for (const Vector3d& corner : loop) {
        if (kept.size() >= 2 && kept[kept.size() - 2] == corner)
            kept.pop_back();
        else
            kept.push_back(corner);
    }
    loop = std::move(kept);
}

// The face that the edge closes on its inner side, or none.
static FaceRef SearchNewFace(const ContentEdit& cedit, const BVHVertex* start,
                             const BVHVertex* stop, const Vector3d& normal)
{
    std::vector<Vector3d> chain = SearchNewFace1(cedit.bvh_vertex_tree(), start, stop, normal);
    RemoveDeadEnds(chain);
    if (chain.size() < 3)
        return nullptr;
    FaceDefinition::Loop loop(chain);
    if (ContentEdit::SignedArea(normal, loop) < POINT_EPSILON2)
        return nullptr;
    return ContentEdit::NewFaceDefinition(std::move(loop), {},
                                          AffineSpace::Plane::FromPointAndNormal(chain[0], normal));
}

// The normals of all planes in which the edge may close a face: through it and another edge at
// `s1`, or at a corner that edges lead to straight on from there. The surest ones come first, since
// a short edge says little about where its plane lies far away.
static std::vector<Vector3d> PlanesAround(const VertexBVH& tree, const BVHVertex& s1,
                                          const Vector3d& s2)
{
    const Vector3d way = s1.Position() - s2;
    std::vector<Vector3d> across;
    std::vector<const BVHVertex*> open{&s1};
    std::unordered_set<const BVHVertex*> seen{&s1};
    while (!open.empty()) {
        const BVHVertex* vertex = open.back();
        open.pop_back();
        for (const Vector3d& other : VertexBVH::EnumOtherPointsOfEdgesFromVertex(*vertex)) {
            if (other.DistanceToLine(s2, s1.Position()) >= POINT_EPSILON) {
                across.push_back(Vector3d::Cross(other - s2, way));
                continue;
            }
            const BVHVertex* next = tree.TryGetVertex(other);
            if (Vector3d::Dot(other - s1.Position(), way) > POINT_EPSILON2 && next &&
                seen.insert(next).second)
                open.push_back(next);
        }
    }
    std::stable_sort(across.begin(), across.end(), [](const Vector3d& a, const Vector3d& b) {
        return a.sqrMagnitude() > b.sqrMagnitude();
    });
    for (Vector3d& normal : across)
        normal = normal.normalized();
    return across;
}

// ── Adding ──

// Of what a drawing bounds, the part that has this edge becomes the face. False: there is none.
static bool TakePartAt(const SymEdge& edge, PlaneDrawing& drawing, FaceDefinition& fdef)
{
    for (auto& part : drawing.Faces()) {
        const auto sides = part.loop.EnumEdges();
        if (std::find(sides.begin(), sides.end(), edge) == sides.end())
            continue;
        fdef.loop = std::move(part.loop);
        fdef.holes = std::move(part.holes);
        return true;
    }
    return false;
}

// A new face goes round the faces that lie inside its outline, and along the edges between them.
// False: its place is taken.
static bool FitIn(const ContentEdit& cedit, FaceDefinition& fdef)
{
    const Vector3d& normal = fdef.plane.normal;
    const SymEdge new_edge{fdef.loop[fdef.loop.Length() - 1], fdef.loop[0]}; // closes the loop
    std::vector<FaceRef> near = cedit.EnumFedefs<FaceDefinition>(fdef.GetBBox());
    std::erase_if(near, [&](const FaceRef& face) { return !LiesInPlane(*face, fdef.plane); });

    const PlaneLoops outline = LoopsOf(fdef);
    PlaneDrawing around(normal);
    around.AddLoops(fdef);
    bool any_inside = false;
    for (const FaceRef& face : near)
        if (auto inside = PointInside(normal, LoopsOf(*face));
            inside && LiesInside(*inside, normal, outline)) {
            around.CutOut(*face);
            any_inside = true;
        }
    if (any_inside && !TakePartAt(new_edge, around, fdef))
        return false;

    PlaneDrawing along(normal);
    along.AddLoops(fdef);
    const auto edges = along.EdgesInside(cedit.bvh_vertex_tree(), fdef);
    for (const SymEdge& edge : edges)
        along.AddBothWays(edge);
    if (!edges.empty() && !TakePartAt(new_edge, along, fdef))
        return false;

    const auto inside = PointInside(normal, LoopsOf(fdef));
    return inside && std::none_of(near.begin(), near.end(), [&](const FaceRef& face) {
               return LiesInside(*inside, normal, LoopsOf(*face));
           });
}

void C_Pencil::AddFaceDefinitionRemovingAdjacentEdges(ContentEdit& cedit, const FaceRef& fdef)
{
    cedit.AddFaceEdgeDefinition(fdef);
    for (const SymEdge& side : fdef->EnumEdges())
        for (const EdgeRef& edge :
             cedit.bvh_vertex_tree().GetFedefsAroundEdge<EdgeDefinition>(side.v1, side.v2))
            cedit.RemoveFaceEdgeDefinition(edge);
}

void C_Pencil::AddNewFaces(ContentEdit& cedit, const Vector3d& s1, const Vector3d& s2)
{
    const VertexBVH& tree = cedit.bvh_vertex_tree();
    const BVHVertex *start = tree.TryGetVertex(s1), *stop = tree.TryGetVertex(s2);
    if (!start || !stop)
        return;
    std::vector<Vector3d> known;
    for (const FaceRef& face : tree.GetFedefsAroundEdge<FaceDefinition>(s1, s2))
        known.push_back(face->plane.normal);

    std::vector<FaceRef> found;
    for (const Vector3d& normal : PlanesAround(tree, *start, stop->Position())) {
        constexpr double NEARLY_THE_SAME = 0.99999; // cosine
        if (std::any_of(known.begin(), known.end(), [&](const Vector3d& other) {
                return std::abs(Vector3d::Dot(normal, other)) > NEARLY_THE_SAME;
            }))
            continue;
        known.push_back(normal);
        for (const Vector3d& side : {normal, -normal})
            if (auto face = SearchNewFace(cedit, start, stop, side))
                found.push_back(std::move(face));
    }
    for (FaceRef& face : found) {
        if (!FitIn(cedit, *face))
            continue;
        if (ShowsItsBack(tree, *face))
            face = ContentEdit::Reverse(*face);
        AddFaceDefinitionRemovingAdjacentEdges(cedit, face);
        TurnOutwards(cedit, face);
    }
}
