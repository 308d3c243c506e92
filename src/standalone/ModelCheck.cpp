#include "standalone/ModelCheck.h"

#include <unordered_set>

#include "core/CheckFinite.h"
#include "core/Vector2d.h"
#include "engine/platform/Numbers.h"
#include "standalone/C_Base.h"
#include "standalone/VertexBVH.h"

namespace {

using Loop = FaceDefinition::Loop;

// ── Areas in a plane ──

struct Side { // of a loop, from left to right
    double from, to, at_from, at_to;
    int direction; // 1; -1: the loop runs from right to left here
    double At(double x) const { return std::lerp(at_from, at_to, (x - from) / (to - from)); }
};
struct Outline {
    std::vector<Side> sides;
    double length = 0; // m, also of sides that run upright and are none of these
};

// All loops of the face, seen along the normal of `plane_of`.
Outline Flat(const FaceDefinition& plane_of, const FaceDefinition& face)
{
    const Vector3d origin = plane_of.loop[0], z = plane_of.plane.normal,
                   x = Vector3d::Cross(z, std::abs(z.x) < 0.6 ? Vector3d::right : Vector3d::up)
                           .normalized(),
                   y = Vector3d::Cross(z, x);
    Outline outline;
    face.ForEachLoop([&](const Loop& loop) {
        for (int i = 0; i < loop.Length(); i++) {
            const Vector3d a = loop[i] - origin, b = loop[(i + 1) % loop.Length()] - origin;
            const Vector2d from{Vector3d::Dot(a, x), Vector3d::Dot(a, y)},
                to{Vector3d::Dot(b, x), Vector3d::Dot(b, y)};
            if (from.x < to.x)
                outline.sides.push_back({from.x, to.x, from.y, to.y, 1});
            else if (from.x > to.x)
                outline.sides.push_back({to.x, from.x, to.y, from.y, -1});
            outline.length += Vector3d::Distance(a, b);
        }
    });
    return outline;
}

double Area(const Outline& outline) // negative: it runs the other way round
{
    double area = 0;
    for (const Side& side : outline.sides)
        area += side.direction * (side.to - side.from) * (side.at_from + side.at_to) / 2;
    return area;
}

// Of what lies in both. Where an outline overlaps itself, that counts as often. Each two sides have
// their part in it: the area between them, where one runs above the other.
double CommonArea(const Outline& a, const Outline& b)
{
    double area = 0;
    for (const Side& one : a.sides)
        for (const Side& other : b.sides) {
            const double from = std::max(one.from, other.from), to = std::min(one.to, other.to);
            if (from >= to)
                continue;
            const double first = one.At(from) - other.At(from), last = one.At(to) - other.At(to);
            const double sum = std::abs(first) + std::abs(last);
            const bool cross = (first < 0) != (last < 0);
            const double apart = (cross ? (first * first + last * last) / sum : sum) / 2;
            area -= one.direction * other.direction * (to - from) * apart / 2;
        }
    return area;
}

// Sides may stand off by as much.
double Tolerance(const Outline& outline)
{
    return POINT_EPSILON * outline.length;
}

class Check {
public:
    std::vector<std::string> faults;

    void Definition(const ComponentDefinition& checked, const std::vector<CDefRef>& table)
    {
        cdef = &checked;
        index = std::make_unique<VertexBVH>();
        if (!Ids(table) || !Shapes())
            return; // the rest would only repeat it
        for (auto& fedef : cdef->FacesEdges())
            index->AddFedef(fedef);
        Edges();
        Covering();
        for (auto& ggeom : cdef->rendered_groups.All())
            if (ggeom->visibility != GroupGeometry::Visibility::Hidden &&
                ggeom->RenderedGeometries()->size() != cdef->FacesEdges().size())
                Fault("a place has " + std::to_string(ggeom->RenderedGeometries()->size()) +
                      " entries for " + std::to_string(cdef->FacesEdges().size()) + " members");
    }

private:
    void Fault(const std::string& what, const FaceEdgeDefinition* fedef = nullptr)
    {
        faults.push_back(
            "definition " + std::to_string(cdef->cdef_id.value_or(-1)) +
            (fedef ? (fedef->IfFace() ? ", face " : ", edge ") + std::to_string(fedef->entity_id)
                   : "") +
            ": " + what);
    }

    bool Ids(const std::vector<CDefRef>& table)
    {
        const size_t before = faults.size();
        std::unordered_set<int> ids;
        for (auto& fedef : cdef->FacesEdges())
            if (fedef->entity_id <= 0 || !ids.insert(fedef->entity_id).second)
                Fault("a bad id, or there twice", fedef.get());
        for (auto& [id, gdef] : cdef->subgroups()) {
            if (id <= 0 || id != gdef->group_id)
                Fault("group " + std::to_string(id) + " has a bad id");
            if (!gdef->cdef->is_image && !std::count(table.begin(), table.end(), gdef->cdef))
                Fault("group " + std::to_string(id) + " places a definition out of the table");
        }
        std::vector<const ComponentDefinition*> inside{cdef};
        std::unordered_set<const ComponentDefinition*> seen;
        while (!inside.empty()) {
            auto* next = inside.back();
            inside.pop_back();
            for (auto& [id, gdef] : next->subgroups()) {
                if (gdef->cdef.get() == cdef) {
                    Fault("lies inside itself");
                    return false;
                }
                if (seen.insert(gdef->cdef.get()).second)
                    inside.push_back(gdef->cdef.get());
            }
        }
        return faults.size() == before;
    }

    bool Shapes()
    {
        const size_t before = faults.size();
        for (auto& fedef : cdef->FacesEdges()) {
            fedef->ForEachVertex([&](const Vector3d& corner) {
                if (!CheckFinite::IsFinite(corner))
                    Fault("a corner isn't finite", fedef.get());
            });
            if (auto face = fedef->IfFace(); face && faults.size() == before)
                Face(*face);
        }
        return faults.size() == before;
    }

    void Face(const FaceDefinition& face)
    {
        bool outer = true;
        face.ForEachLoop([&](const Loop& loop) {
            if (loop.Length() < 3)
                return Fault("a loop of " + std::to_string(loop.Length()) + " corners", &face);
            for (auto& corner : loop)
                if (const double off = face.plane.AbsoluteDistanceToPoint(corner); off > 1e-5)
                    Fault("corner " + corner.ToString() + " is " + engine::NumberText(off * 1e6) +
                              " µm out of its plane",
                          &face);
            for (int i = 0; i < loop.Length(); i++)
                if (C_Base::AreOneVertex(loop[i], loop[(i + 2) % loop.Length()]))
                    Fault("a loop turns back at " + loop[(i + 1) % loop.Length()].ToString(),
                          &face);
            const double area = ContentEdit::SignedArea(face, loop);
            if (outer ? area <= 0 : area >= 0)
                Fault((outer ? "the outline has the area " : "a hole has the area ") +
                          std::to_string(area),
                      &face);
            if (!outer)
                for (auto& corner : loop)
                    if (!face.PointInsidePolygon(engine::Vector3(corner), face.loop) &&
                        !OnLoop(corner, face.loop))
                        Fault("a hole lies outside", &face);
            outer = false;
        });
    }

    static bool OnLoop(const Vector3d& point, const Loop& loop)
    {
        for (auto& side : loop.EnumEdges())
            if (point.IsBetweenPoints(side.v1, side.v2, 2e-5))
                return true;
        return false;
    }

    void Edges()
    {
        std::unordered_map<const BVHVertex*, std::unordered_set<const BVHVertex*>> free_standing,
            sides;
        for (auto& fedef : cdef->FacesEdges())
            fedef->ForEachEdge(
                [&](const SymEdge& edge) {
                    const BVHVertex *a = index->TryGetVertex(edge.v1),
                                    *b = index->TryGetVertex(edge.v2);
                    if (a == b)
                        return Fault("an edge has both ends in one vertex, " + edge.v1.ToString(),
                                     fedef.get());
                    if (a > b)
                        std::swap(a, b);
                    if (fedef->IfFace())
                        sides[a].insert(b);
                    else if (!free_standing[a].insert(b).second)
                        Fault("an edge is there twice", fedef.get());
                    Between(*fedef, edge, a, b);
                },
                false);
        for (auto& [a, ends] : free_standing)
            for (auto* b : ends)
                if (sides[a].contains(b))
                    Fault("a free-standing edge lies on the side of a face, from " +
                          a->Position().ToString() + " to " + b->Position().ToString());
    }

    void Between(const FaceEdgeDefinition& fedef, const SymEdge& edge, const BVHVertex* a,
                 const BVHVertex* b)
    {
        const BBox box = edge.GetBBox();
        index->LocateSelect([&](const BVH::Child& node) -> std::optional<bool> {
            if (!node.bbox().Touches(box))
                return false;
            if (!node.IsLeaf())
                return true;
            const BVHVertex* found = &node.As<BVHVertex>();
            if (found != a && found != b) {
                const Vector3d vertex = found->Position();
                if (vertex.StrictlyInsideSegment(edge.v1, edge.v2, 1e-5))
                    Fault("a vertex lies inside an edge, at " + vertex.ToString(), &fedef);
            }
            return true;
        });
    }

    // Two at a time: if no two cover each other, all together don't.
    void Covering()
    {
        std::vector<std::pair<const FaceDefinition*, BBox>> faces;
        for (auto& fedef : cdef->FacesEdges())
            if (auto face = fedef->IfFace(); face && !face->custom_mesh) {
                const Outline once = Flat(*face, *face);
                if (std::abs(CommonArea(once, once) - std::abs(Area(once))) > Tolerance(once))
                    Fault("crosses itself", face);
                faces.emplace_back(face, face->GetBBox());
            }
        for (size_t i = 0; i < faces.size(); i++)
            for (size_t j = 0; j < i; j++)
                if (faces[i].second.Touches(faces[j].second) &&
                    InOnePlane(*faces[i].first, *faces[j].first))
                    TwoFaces(*faces[i].first, *faces[j].first);
    }

    static bool InOnePlane(const FaceDefinition& a, const FaceDefinition& b)
    {
        for (auto& corner : b.loop)
            if (!a.plane.Contains(corner))
                return false;
        return true;
    }

    void TwoFaces(const FaceDefinition& a, const FaceDefinition& b)
    {
        const Outline first = Flat(a, a), second = Flat(a, b);
        const double common = std::abs(CommonArea(first, second));
        if (common > Tolerance(first) + Tolerance(second))
            Fault("covers " + std::to_string(common) + " m² of face " + std::to_string(b.entity_id),
                  &a);
    }

    const ComponentDefinition* cdef = nullptr;
    std::unique_ptr<VertexBVH> index;
};

} // namespace

std::vector<std::string> ModelCheck(const std::vector<CDefRef>& definitions)
{
    Check check;
    for (auto& cdef : definitions)
        check.Definition(*cdef, definitions);
    return check.faults;
}

bool ModelCheckIsQuick(const std::vector<CDefRef>& definitions)
{
    constexpr size_t MANY = 2000;
    if (definitions.size() > MANY)
        return false;
    size_t corners = 0;
    for (auto& cdef : definitions)
        for (auto& fedef : cdef->FacesEdges()) {
            fedef->ForEachVertex([&](const Vector3d&) { corners++; });
            if (corners > MANY)
                return false;
        }
    return true;
}
