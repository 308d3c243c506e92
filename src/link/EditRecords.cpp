#include "link/EditRecords.h"

#include "wire/KApplyGeometry.h"

KSetNote::KSetNote(const QNoteLine& stroke)
    : key(stroke.key), color(stroke.color), layer(stroke.newlayer), scale(stroke.scale)
{
    if (stroke.pts.size() < 2)
        throw std::invalid_argument("KSetNote: note's pts is too short (hidden note?)");
    for (auto& point : stroke.pts)
        for (double value : KApplyGeometry::Vec3a(Vector3d(point)))
            pts.push_back(float(value));
}
