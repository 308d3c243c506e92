#include "geometry/UVFrom3PointsBuilder.h"

#include "geometry/SourceMaterial.h"

// A mapping is linear in (1, x, y, z). Four points fix it: the three, and one straight above the
// first with the same coordinates, so that nothing changes along the normal.
UVFrom3PointsBuilder::UVFrom3PointsBuilder(const Vector3d& p0, const Vector3d& p1,
                                           const Vector3d& p2, const Vector3d& plane_normal)
{
    const std::array points{p0, p1, p2, p0 + plane_normal};
    Matrix4x4d m;
    for (int row = 0; row < 4; row++) {
        m(row, 0) = 1;
        m(row, 1) = points[row].x;
        m(row, 2) = points[row].y;
        m(row, 3) = points[row].z;
    }
    im = Matrix4x4d::Inverse(m);
}

void UVFrom3PointsBuilder::ComputeUVs(engine::Vector2 uv0, engine::Vector2 uv1, engine::Vector2 uv2)
{
    auto solve = [&](int row) {
        Vector3d sum;
        const std::array values{uv0, uv1, uv2, uv0};
        for (int k = 0; k < 4; k++)
            sum += Vector3d{values[k].x, values[k].y, 1} * im(row, k);
        return sum;
    };
    origin = solve(0);
    ptx = solve(1);
    pty = solve(2);
    ptz = solve(3);
}

FaceUV UVFrom3PointsBuilder::GetUVList(const SourceMaterial& srcmat) const
{
    auto reduce = [&](const Vector3d& v) {
        return static_cast<engine::Vector3>(
            Vector3d{v.x * srcmat.width_inches, v.y * srcmat.height_inches, v.z});
    };
    return {reduce(origin), reduce(ptx), reduce(pty), reduce(ptz)};
}
