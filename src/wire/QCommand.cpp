/*
 * Converts the number lists of received records into points, colours, matrices and texture
 * mappings. Fixed-size lists pass through Need before they are indexed, because a span doesn't
 * check its index; surplus numbers are ignored.
 */
#include "wire/QCommand.h"

using namespace engine;

namespace {

void Need(std::span<const double> v, size_t count)
{
    if (v.size() < count)
        throw BadRecord("a list of " + std::to_string(v.size()) + " numbers where " +
                        std::to_string(count) + " are needed");
}

} // namespace

Vector3d QCommand::Vec3d(std::span<const double> v)
{
    Need(v, 3);
    return Vector3d(v[0] * SCALE, v[2] * SCALE, v[1] * SCALE);
}

Vector3d QCommand::Vec3d_NoScale(std::span<const double> v)
{
    Need(v, 3);
    return Vector3d(v[0], v[2], v[1]);
}

Vector3 QCommand::Vec3Float(float fx, float fy, float fz)
{
    constexpr float scale = static_cast<float>(SCALE);
    return {fx * scale, fz * scale, fy * scale};
}

std::vector<Vector3d> QCommand::Vec3dList(std::span<const double> v_list)
{
    std::vector<Vector3d> points;
    points.reserve(v_list.size() / 3);
    // Written as i + 3 because size() - 3 would wrap around for a short list. Seven numbers give
    // two points.
    for (size_t i = 0; i + 3 <= v_list.size(); i += 3)
        points.push_back(Vec3d(v_list.subspan(i, 3)));
    return points;
}

Color QCommand::ColRGB(uint32_t c)
{
    auto part = [c](int shift) { return static_cast<float>((c >> shift) & 0xff) / 255.0f; };
    return {part(0), part(8), part(16), 1};
}

Matrix4x4d QCommand::Matrix(std::span<const double> matrix)
{
    Need(matrix, 16);
    Matrix4x4d result;
    for (int i = 0; i < 4; i++)
        for (int j = 0; j < 4; j++)
            result(i, j) = matrix[MATRIX_INDEX[4 * i + j]];
    // Just the translation is a length; the other entries have no unit.
    for (int i = 0; i < 3; i++)
        result(i, 3) *= SCALE;
    // The desktop keeps an even scale in the last number: 0.5 is twice as large. Nobody else does.
    const double w = result.m33;
    // With w = 0.5, a diagonal 1 becomes 2 and a translation of 10 inches, by now 0.254, becomes
    // 0.508. A w of 0 can't divide, and with other values in the bottom row, dividing three rows
    // would change the mapping.
    if (w != 1 && w != 0 && result.m30 == 0 && result.m31 == 0 && result.m32 == 0) {
        for (int i = 0; i < 3; i++)
            for (int j = 0; j < 4; j++)
                result(i, j) /= w;
        result.m33 = 1;
    }
    return result;
}

std::optional<FaceUV> QCommand::UVList(std::span<const double> uv, double width, double height)
{
    if (uv.empty())
        return std::nullopt;
    Need(uv, 12);
    auto single = [&](double x, double y, double z) {
        return Vector3(static_cast<float>(x), static_cast<float>(y), static_cast<float>(z));
    };
    constexpr double NO_BASE = 1e300;
    std::array<double, 3> base{uv[0], uv[1], uv[2]};
    if (base[0] == NO_BASE && base[1] == NO_BASE && base[2] == NO_BASE)
        base = {0, 0, 1};
    auto difference = [&](int i) {
        return single((uv[i] - base[0]) / SCALE, (uv[i + 1] - base[1]) / SCALE,
                      (uv[i + 2] - base[2]) / SCALE);
    };
    // The peer's order is p0, p1, p2, p3; ours is p0, p1, p3, p2.
    FaceUV face_uv{single(uv[0], uv[1], uv[2]), difference(3), difference(9), difference(6)};
    // The base is stretched along with the differences; z stays as it is.
    for (Vector3& side : face_uv) {
        side.x *= static_cast<float>(width);
        side.y *= static_cast<float>(height);
    }
    return face_uv;
}
