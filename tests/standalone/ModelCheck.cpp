#include "standalone/ModelCheck.h"

#include <unordered_set>

#include "core/CheckFinite.h"
#include "engine/platform/Numbers.h"
#include "standalone/C_Base.h"
#include "standalone/Geos.h"
#include "standalone/LocalModel.h"
#include "standalone/VertexBVH.h"

namespace {

using Loop = FaceDefinition::Loop;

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
            if (auto face = fedef->IfFace(); face && !face->custom_mesh)
                faces.emplace_back(face, face->GetBBox());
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
        const Vector3d origin = a.loop[0], z = a.plane.normal,
                       x = Vector3d::Cross(z, std::abs(z.x) < 0.6 ? Vector3d::right : Vector3d::up)
                               .normalized(),
                       y = Vector3d::Cross(z, x);
        double round = 0; // metres of outline, each of which may stand off by the tolerance
        auto flat = [&](const FaceDefinition& face) {
            Geos::Polygon polygon;
            face.ForEachLoop([&](const Loop& loop) {
                auto& ring = polygon.emplace_back();
                for (auto& corner : loop)
                    ring.push_back(
                        {Vector3d::Dot(corner - origin, x), Vector3d::Dot(corner - origin, y)});
                for (auto& side : loop.EnumEdges())
                    round += Vector3d::Distance(side.v1, side.v2);
            });
            return polygon;
        };
        const auto first = flat(a), second = flat(b);
        double twice = 0;
        try {
            twice = geos.Area(first) + geos.Area(second) - geos.AreaOfUnion({first, second});
        } catch (const std::runtime_error&) {
            return Fault("crosses itself, or face " + std::to_string(b.entity_id) + " does", &a);
        }
        if (twice > 1e-5 * round)
            Fault("covers " + std::to_string(twice) + " m² of face " + std::to_string(b.entity_id),
                  &a);
    }

    Geos geos;
    const ComponentDefinition* cdef = nullptr;
    std::unique_ptr<VertexBVH> index;
};

} // namespace

std::vector<std::string> ModelCheck(const LocalModel& model)
{
    Check check;
    const auto table = model.Definitions();
    for (auto& cdef : table)
        check.Definition(*cdef, table);
    return check.faults;
}
