/*
 * Builds the closing record of an edit list and turns points, directions, matrices and colours
 * into the numbers the desktop expects. A point swaps Y and Z and is multiplied by RSCALE, while a
 * direction is just swapped. Icons live apart from the records, in a table keyed by step name.
 */
#include "wire/KApplyGeometry.h"

#include <map>

#include "core/RunState.h"
#include "engine/platform/Numbers.h"
#include "wire/QCommand.h"

using namespace engine;

namespace {

// A float of its own: with the double RSCALE, the brace list in the float Vec3a would narrow and
// not compile.
constexpr float RSCALE_FLOAT = 39.37008f;
RunState<std::map<std::string, Ref<Object>>> _icons;

} // namespace

std::shared_ptr<KApplyGeometry> KApplyGeometry::Named(std::string op_name)
{
    auto apply = NewRecord<KApplyGeometry>();
    apply->op_name = std::move(op_name);
    return apply;
}

void KApplyGeometry::SetIcon(const std::string& op_name, Ref<Object> icon)
{
    (*_icons)[op_name] = icon;
}

bool KApplyGeometry::TryGetUndoOpnameIcon(const std::string& op_name, Ref<Object>& smaller_icon)
{
    // Looked up with find, since operator[] would add an empty entry for each unknown name. On
    // false, smaller_icon keeps its old value.
    auto found = _icons->find(op_name);
    if (found == _icons->end() || !found->second)
        return false;
    smaller_icon = found->second;
    return true;
}

std::shared_ptr<KApplyGeometry> KApplyGeometry::KeepSelected() const
{
    auto apply = NewRecord<KApplyGeometry>();
    apply->op_name = op_name;
    apply->selected = 1;
    return apply;
}

void KApplyGeometry::CopyVec3(std::span<const double, 3> source, std::vector<double>& target,
                              size_t target_base)
{
    for (size_t i = 0; i < 3; i++)
        target.at(target_base + i) = source[i];
}

void KApplyGeometry::CopyVec3(const Vector3d& point, std::vector<double>& target,
                              size_t target_base)
{
    // The target must already have the room: at() throws when it is too short and doesn't grow it.
    target.at(target_base) = point.x * RSCALE;
    target.at(target_base + 1) = point.z * RSCALE;
    target.at(target_base + 2) = point.y * RSCALE;
}

void KApplyGeometry::AppendDirection(const Vector3d& direction, std::vector<double>& target)
{
    target.insert(target.end(), {direction.x, direction.z, direction.y});
}

std::vector<double> KApplyGeometry::Vec3a(const Vector3d& point)
{
    return {point.x * RSCALE, point.z * RSCALE, point.y * RSCALE};
}

std::vector<float> KApplyGeometry::Vec3a(Vector3 point)
{
    return {point.x * RSCALE_FLOAT, point.z * RSCALE_FLOAT, point.y * RSCALE_FLOAT};
}

std::vector<double> KApplyGeometry::Vec3a(const std::vector<Vector3d>& v_list)
{
    std::vector<double> flat(v_list.size() * 3);
    for (size_t i = 0; i < v_list.size(); i++)
        CopyVec3(v_list[i], flat, i * 3);
    return flat;
}

std::vector<double> KApplyGeometry::Matrix16a(const Matrix4x4d& matrix)
{
    std::vector<double> result(16);
    // MATRIX_INDEX swaps Y with Z in rows and columns and stores column by column. Just the
    // translation has a unit to convert: 2 m in row 1, column 3 becomes 78.74 at entry 14.
    for (int i = 0; i < 4; i++)
        for (int j = 0; j < 4; j++)
            result[QCommand::MATRIX_INDEX[4 * i + j]] =
                j == 3 && i < 3 ? matrix(i, j) * RSCALE : matrix(i, j);
    return result;
}

std::vector<float> KApplyGeometry::Matrix16a(const Matrix4x4& matrix)
{
    std::vector<float> result(16);
    Matrix16a(matrix, std::span<float, 16>(result));
    return result;
}

void KApplyGeometry::Matrix16a(const Matrix4x4& matrix, std::span<float, 16> result)
{
    for (int i = 0; i < 4; i++)
        for (int j = 0; j < 4; j++)
            result[QCommand::MATRIX_INDEX[4 * i + j]] =
                j == 3 && i < 3 ? matrix[j][i] * RSCALE_FLOAT : matrix[j][i];
}

uint32_t KApplyGeometry::ColRGB(Color c)
{
    // Without the clamp, a red of 2 would give 510 and spill into green's bits. Red 1, green 0,
    // blue 1 gives 0xff00ff.
    auto part = [](float value) {
        return static_cast<uint32_t>(ToInt(RoundEven(std::clamp(value, 0.0f, 1.0f) * 255.0f)));
    };
    return part(c.r) | part(c.g) << 8 | part(c.b) << 16;
}
