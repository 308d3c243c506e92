#include "files/DaeTexture.h"

#include "wire/KApplyGeometry.h"
#include "wire/QCommand.h"

namespace {

Matrix4x4d FromColumns(const Vector3d& x, const Vector3d& y, const Vector3d& z,
                       const Vector3d& base)
{
    Matrix4x4d matrix = Matrix4x4d::GetMatrixFrom3x3(x, y, z);
    matrix.m03 = base.x;
    matrix.m13 = base.y;
    matrix.m23 = base.z;
    return matrix;
}

// Level, and along the face.
Vector3d AlongFace(const Vector3d& normal)
{
    constexpr double LYING = 1e-9;
    const Vector3d along(-normal.z, 0, normal.x);
    return along.sqrMagnitude() < LYING ? Vector3d(1, 0, 0) : along.normalized();
}

// One repeat an inch along the face, as the desktop lays pictures that nobody has moved.
std::optional<Matrix4x4d> DefaultPosition(const Vector3d (&steps)[3], const Vector3d& normal,
                                          const dae::EditFrame& frame)
{
    constexpr double EXACT = 1e-9;
    const Vector3d along = AlongFace(normal), across = Vector3d::Cross(normal, along);
    auto change = [&](const Vector3d& way) {
        const Vector3d sum = way.x * steps[0] + way.y * steps[1] + way.z * steps[2];
        return Vector2d(sum.x, sum.y);
    };
    Vector2d u = change(along), v = change(across);
    const bool mirrored = u.x < 0;
    if (mirrored)
        u = -u;
    if (v.y < 0)
        v = -v;
    constexpr double PER_METRE = KApplyGeometry::RSCALE;
    if (!((u - Vector2d(PER_METRE, 0)).sqrMagnitude() < EXACT &&
          (v - Vector2d(0, PER_METRE)).sqrMagnitude() < EXACT))
        return std::nullopt;

    const Vector3d edit_normal = frame.back.MultiplyVector(normal);
    const Vector3d edit_along = mirrored ? -AlongFace(edit_normal) : AlongFace(edit_normal);
    const Vector3d edit_across = Vector3d::Cross(edit_normal, edit_along).normalized();
    const Vector3d origin = frame.to.MultiplyPoint(Vector3d::zero);
    auto repeats = [&](const Vector3d& edit_way, double scale) {
        const Vector3d way = frame.to.MultiplyVector(edit_way);
        return way / (way.sqrMagnitude() * scale);
    };
    const Vector3d s = repeats(edit_along, QCommand::SCALE);
    const Vector3d t = repeats(edit_across, -QCommand::SCALE);
    return FromColumns({s.x, t.x, 0}, {s.y, t.y, 0}, {s.z, t.z, 0},
                       {-Vector3d::Dot(origin, s), -Vector3d::Dot(origin, t), 1});
}

} // namespace

Matrix4x4d dae::TextureMatrix(std::span<const double> stored, const Vector3d& normal,
                              const EditFrame& frame)
{
    if (stored.empty()) {
        const double n = std::abs(normal.z);
        const bool upright = n <= std::abs(normal.x) && n <= std::abs(normal.y);
        const double d = upright ? 1 : 0, e = 1 - d;
        return FromColumns({d, e, 0}, {0, d, e}, Vector3d::zero, Vector3d::zero);
    }
    constexpr double NO_BASE = 1e300;
    auto triple = [&](size_t i) { return Vector3d(stored[i], stored[i + 1], stored[i + 2]); };
    const bool has_base = triple(0) != Vector3d(NO_BASE, NO_BASE, NO_BASE);
    const Vector3d base = has_base ? triple(0) : Vector3d(0, 0, 1);
    const Vector3d steps[3]{(triple(3) - base) / QCommand::SCALE,
                            (triple(6) - base) / QCommand::SCALE,
                            (triple(9) - base) / QCommand::SCALE};
    if (!has_base)
        if (const auto position = DefaultPosition(steps, normal, frame))
            return *position;
    return FromColumns(steps[0], steps[1], steps[2], base);
}

Vector2d dae::TextureCoordinates(const Matrix4x4d& texture, const Vector3d& point)
{
    constexpr double NO_DIVISOR = 1e-6;
    const Vector3d at = texture.MultiplyPoint(point); // the last row is that of the identity
    return std::abs(at.z) > NO_DIVISOR ? Vector2d(at.x / at.z, at.y / at.z) : Vector2d(at.x, at.y);
}
