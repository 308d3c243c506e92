#include "standalone/Geos.h"

#include <algorithm>
#include <stdexcept>

Geos::Geos() : geos(GEOS_init_r()) {}

Geos::~Geos()
{
    GEOS_finish_r(geos);
}

GEOSCoordSequence* Geos::Sequence(const Loop& points, bool closed)
{
    const unsigned size = unsigned(points.size()) + closed;
    GEOSCoordSequence* sequence = GEOSCoordSeq_create_r(geos, size, 2);
    for (unsigned i = 0; i < size; i++) {
        const Vector2d& p = points[i % points.size()];
        GEOSCoordSeq_setXY_r(geos, sequence, i, p.x, p.y);
    }
    return sequence;
}

GEOSGeometry* Geos::PolygonOf(const Polygon& polygon)
{
    std::vector<GEOSGeometry*> rings;
    for (const Loop& loop : polygon)
        rings.push_back(GEOSGeom_createLinearRing_r(geos, Sequence(loop, true)));
    return GEOSGeom_createPolygon_r(geos, rings.at(0), rings.data() + 1,
                                    unsigned(rings.size()) - 1);
}

GEOSGeometry* Geos::UnionOf(const std::vector<Line>& lines)
{
    std::vector<GEOSGeometry*> parts;
    for (const auto& [from, to] : lines)
        parts.push_back(GEOSGeom_createLineString_r(geos, Sequence({from, to}, false)));
    GEOSGeometry* all = GEOSGeom_createCollection_r(geos, GEOS_MULTILINESTRING, parts.data(),
                                                    unsigned(parts.size()));
    GEOSGeometry* noded = GEOSUnaryUnion_r(geos, all);
    GEOSGeom_destroy_r(geos, all);
    if (!noded)
        throw std::runtime_error("GEOS can't unite these lines");
    return noded;
}

std::vector<double> Geos::FaceAreas(const std::vector<Line>& lines)
{
    std::vector<double> areas;
    if (lines.empty())
        return areas;
    GEOSGeometry* noded = UnionOf(lines);
    const GEOSGeometry* all = noded;
    GEOSGeometry* faces = GEOSPolygonize_r(geos, &all, 1);
    for (int i = 0; i < GEOSGetNumGeometries_r(geos, faces); i++)
        GEOSArea_r(geos, GEOSGetGeometryN_r(geos, faces, i), &areas.emplace_back());
    GEOSGeom_destroy_r(geos, faces);
    GEOSGeom_destroy_r(geos, noded);
    std::sort(areas.begin(), areas.end());
    return areas;
}

std::vector<Geos::Line> Geos::Noded(const std::vector<Line>& lines)
{
    std::vector<Line> result;
    GEOSGeometry* noded = UnionOf(lines);
    for (int i = 0; i < GEOSGetNumGeometries_r(geos, noded); i++) {
        const GEOSGeometry* part = GEOSGetGeometryN_r(geos, noded, i);
        const GEOSCoordSequence* points = GEOSGeom_getCoordSeq_r(geos, part);
        unsigned size = 0;
        GEOSCoordSeq_getSize_r(geos, points, &size);
        Vector2d before;
        for (unsigned k = 0; k < size; k++) {
            Vector2d p;
            GEOSCoordSeq_getXY_r(geos, points, k, &p.x, &p.y);
            if (k > 0)
                result.push_back({before, p});
            before = p;
        }
    }
    GEOSGeom_destroy_r(geos, noded);
    return result;
}

bool Geos::IsValid(const Polygon& polygon)
{
    GEOSGeometry* geometry = PolygonOf(polygon);
    const bool valid = GEOSisValid_r(geos, geometry) == 1;
    GEOSGeom_destroy_r(geos, geometry);
    return valid;
}

bool Geos::Contains(const Polygon& polygon, Vector2d point)
{
    GEOSGeometry* around = PolygonOf(polygon);
    GEOSGeometry* at = GEOSGeom_createPoint_r(geos, Sequence({point}, false));
    const bool contains = GEOSContains_r(geos, around, at) == 1;
    GEOSGeom_destroy_r(geos, at);
    GEOSGeom_destroy_r(geos, around);
    return contains;
}

double Geos::AreaAndFree(GEOSGeometry* geometry)
{
    if (!geometry)
        throw std::runtime_error("GEOS can't work out this area");
    double area = 0;
    GEOSArea_r(geos, geometry, &area);
    GEOSGeom_destroy_r(geos, geometry);
    return area;
}

double Geos::Area(const Polygon& polygon)
{
    return AreaAndFree(PolygonOf(polygon));
}

double Geos::AreaOfUnion(const std::vector<Polygon>& polygons)
{
    std::vector<GEOSGeometry*> parts;
    for (const Polygon& polygon : polygons)
        parts.push_back(PolygonOf(polygon));
    GEOSGeometry* all = GEOSGeom_createCollection_r(geos, GEOS_GEOMETRYCOLLECTION, parts.data(),
                                                    unsigned(parts.size()));
    GEOSGeometry* united = GEOSUnaryUnion_r(geos, all);
    GEOSGeom_destroy_r(geos, all);
    return AreaAndFree(united);
}
