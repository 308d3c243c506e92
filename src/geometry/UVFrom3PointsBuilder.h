#pragma once
// The texture mapping of a face from the texture coordinates of three of its points.

#include "core/Matrix4x4d.h"
#include "geometry/FaceDefinition.h"

class UVFrom3PointsBuilder {
public:
    UVFrom3PointsBuilder(const Vector3d& p0, const Vector3d& p1, const Vector3d& p2,
                         const Vector3d& plane_normal);
    void ComputeUVs(engine::Vector2 uv0, engine::Vector2 uv1, engine::Vector2 uv2);
    void ComputeUVs01() { ComputeUVs({0, 0}, {1, 0}, {0, 1}); }
    FaceUV GetUVList(const SourceMaterial& srcmat) const; // scaled by the texture's size in inches

private:
    Matrix4x4d im;
    Vector3d origin, ptx, pty, ptz;
};
