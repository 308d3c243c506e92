#include "standalone/C_Pencil.h"

#include <unordered_set>

#include "standalone/C_Vertex.h"

C_Pencil::C_Pencil(const Vector3d& p1, const Vector3d& p2, Mode mode, CSelection* csel1)
    : C_Base("C_Pencil"), p1(p1), p2(p2), mode(mode), csel1(csel1)
{
}

void C_Pencil::AddEdgeOnly(ContentEdit& cedit, const Vector3d& p1, const Vector3d& p2,
                           CSelection* csel1)
{
    C_Pencil(p1, p2, EdgesOnly, csel1).UpdateGeometry(cedit);
}

void C_Pencil::TryAddSingleEdge(ContentEdit& cedit, const Vector3d& p1, const Vector3d& p2)
{
    C_Pencil(p1, p2, SingleEdge).UpdateGeometry(cedit);
}

void C_Pencil::UpdateGeometry(ContentEdit& cedit)
{
    const Vector3d from = Place(cedit, p1), to = Place(cedit, p2);
    if (AreOneVertex(from, to)) {
        if (mode != SingleEdge)
            C_Vertex(Place(cedit, (from + to) / 2)).UpdateGeometry(cedit);
        return;
    }
    const bool is_there = cedit.bvh_vertex_tree().EdgeExistsAlready(from, to);
    if (mode == SingleEdge && (is_there || !FindSplitPoints(cedit, from, to).empty()))
        return;
    corners = {from, to};
    if (!is_there)
        SplitGeometryAtPoints(cedit);

    cedit.added_any_face = false;
    for (size_t i = 1; i < corners.size(); i++) {
        DrawSubsegment(cedit, corners[i - 1], corners[i]);
        if (mode == AddFace)
            AddNewFaces(cedit, corners[i - 1], corners[i]);
    }
    added_any_face = cedit.added_any_face;
    if (csel1)
        for (size_t i = 1; i < corners.size(); i++)
            csel1->Add(SymEdge{corners[i - 1], corners[i]});
}

// An edge that goes through a corner beside it is bent there, and may then meet something else. So
// each piece is looked at again, until none meets anything.
void C_Pencil::SplitGeometryAtPoints(ContentEdit& cedit)
{
    for (const Vector3d& end : corners)
        C_Vertex(end).UpdateGeometry(cedit);
    std::unordered_set<Vector3d> seen(corners.begin(), corners.end());
    std::vector<Vector3d> ahead{corners.back()};
    corners.pop_back();
    while (!ahead.empty()) {
        std::vector<Vector3d> stops = FindSplitPoints(cedit, corners.back(), ahead.back());
        std::erase_if(stops, [&](const Vector3d& stop) { return !seen.insert(stop).second; });
        for (const Vector3d& stop : stops)
            C_Vertex(stop).UpdateGeometry(cedit);
        if (stops.empty()) {
            corners.push_back(ahead.back());
            ahead.pop_back();
        }
        ahead.insert(ahead.end(), stops.rbegin(), stops.rend());
    }
}

// Where the edge meets other edges, if it meets any between their ends and its own.
static std::optional<Vector3d> Crossing(const Vector3d& from, const Vector3d& to,
                                        const SymEdge& other)
{
    const Vector3d way = to - from;
    const Vector3d across = Vector3d::Cross(other.v2 - other.v1, way);
    const double length = across.magnitude();
    if (length < POINT_EPSILON2)
        return std::nullopt; // parallel
    if (std::abs(Vector3d::Dot(across, other.v1 - from)) > length * POINT_EPSILON)
        return std::nullopt; // one passes above the other
    const Vector3d sideways = Vector3d::Cross(across, way);
    const double s1 = Vector3d::Dot(other.v1 - from, sideways),
                 s2 = Vector3d::Dot(other.v2 - from, sideways);
    if ((s1 < 0) == (s2 < 0))
        return std::nullopt;
    const Vector3d crossing = other.v2 + (other.v1 - other.v2) * (s2 / (s2 - s1));
    const double along = Vector3d::Dot(crossing - from, way);
    if (along <= 0 || along >= way.sqrMagnitude())
        return std::nullopt;
    if (from.IsBetweenPoints(other.v1, other.v2, POINT_EPSILON) ||
        to.IsBetweenPoints(other.v1, other.v2, POINT_EPSILON))
        return std::nullopt; // that end meets it, and is a corner of it
    return crossing;
}

// Corners come first. Only an edge that passes none is cut where it crosses others: these then have
// both ends well away from it.
std::vector<Vector3d> C_Pencil::FindSplitPoints(const ContentEdit& cedit, const Vector3d& from,
                                                const Vector3d& to) const
{
    const auto near = cedit.EnumFedefs<FaceEdgeDefinition>(from, to);
    std::vector<Vector3d> points;
    auto add = [&](const Vector3d& point) {
        const Vector3d place = Place(cedit, point);
        if (!AreOneVertex(place, from) && !AreOneVertex(place, to))
            points.push_back(place);
    };
    const Vector3d way = to - from;
    auto along = [&](const Vector3d& point) { return Vector3d::Dot(point - from, way); };

    for (auto& fedef : near)
        fedef->ForEachVertex([&](const Vector3d& corner) {
            const double t = along(corner);
            if (t > 0 && t < way.sqrMagnitude() && corner.DistanceToSegment2(from, to) < EPSILON2)
                add(corner);
        });
    if (points.empty())
        for (auto& fedef : near)
            fedef->ForEachEdge(
                [&](const SymEdge& edge) {
                    if (auto crossing = Crossing(from, to, edge))
                        add(*crossing);
                },
                false);

    std::stable_sort(points.begin(), points.end(),
                     [&](const Vector3d& a, const Vector3d& b) { return along(a) < along(b); });
    auto last = std::unique(points.begin(), points.end(), AreOneVertex);
    points.erase(last, points.end());
    return points;
}

void C_Pencil::DrawSubsegment(ContentEdit& cedit, const Vector3d& s1, const Vector3d& s2)
{
    if (SplitFacesAroundEdge(cedit, s1, s2) == 0)
        cedit.AddEdgeIfNotPresent(s1, s2);
}
