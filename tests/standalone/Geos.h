#pragma once
// GEOS judges our drawings: an independent library for geometry in the plane. Tests only.

#include <utility>
#include <vector>

#include <geos_c.h>

#include "core/Vector2d.h"

class Geos {
public:
    using Loop = std::vector<Vector2d>; // without the first corner again at the end
    using Polygon = std::vector<Loop>;  // the outline, then the holes
    using Line = std::pair<Vector2d, Vector2d>;

    Geos();
    ~Geos();
    Geos(const Geos&) = delete;

    // Areas of all faces that the lines bound, rising. Lines may cross and lie on each other.
    std::vector<double> FaceAreas(const std::vector<Line>& lines);
    // The lines cut where they meet.
    std::vector<Line> Noded(const std::vector<Line>& lines);
    bool IsValid(const Polygon& polygon);
    bool Contains(const Polygon& polygon, Vector2d point); // inside, not on its outline
    double Area(const Polygon& polygon);
    double AreaOfUnion(const std::vector<Polygon>& polygons);

private:
    GEOSCoordSequence* Sequence(const Loop& points, bool closed);
    GEOSGeometry* PolygonOf(const Polygon& polygon);
    GEOSGeometry* UnionOf(const std::vector<Line>& lines);
    double AreaAndFree(GEOSGeometry* geometry);

    GEOSContextHandle_t geos;
};
