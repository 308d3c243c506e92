#include "core/Matrix4x4d.h"

#include <bit>
#include <cstdint>
#include <utility>

namespace {

using Element = double Matrix4x4d::*;
constexpr Element ELEMENTS[16] = {
    &Matrix4x4d::m00, &Matrix4x4d::m10, &Matrix4x4d::m20, &Matrix4x4d::m30,
    &Matrix4x4d::m01, &Matrix4x4d::m11, &Matrix4x4d::m21, &Matrix4x4d::m31,
    &Matrix4x4d::m02, &Matrix4x4d::m12, &Matrix4x4d::m22, &Matrix4x4d::m32,
    &Matrix4x4d::m03, &Matrix4x4d::m13, &Matrix4x4d::m23, &Matrix4x4d::m33};

Element ElementAt(int row, int column)
{
    long place = row + 4L * column;
    if (place < 0 || place > 15)
        throw std::out_of_range("Matrix4x4d index");
    return ELEMENTS[place];
}

// [[a, b], [c, d]]: a quarter of a matrix while it is inverted.
struct Matrix2x2d {
    double a, b, c, d;

    double Det() const { return a * d - b * c; }
    Matrix2x2d Adjugate() const { return {d, -b, -c, a}; }
    friend Matrix2x2d operator*(const Matrix2x2d& p, const Matrix2x2d& q)
    {
        return {p.a * q.a + p.b * q.c, p.a * q.b + p.b * q.d, p.c * q.a + p.d * q.c,
                p.c * q.b + p.d * q.d};
    }
    friend Matrix2x2d operator*(double s, const Matrix2x2d& q)
    {
        return {s * q.a, s * q.b, s * q.c, s * q.d};
    }
    friend Matrix2x2d operator-(const Matrix2x2d& p, const Matrix2x2d& q)
    {
        return {p.a - q.a, p.b - q.b, p.c - q.c, p.d - q.d};
    }
};

} // namespace

Matrix4x4d::Matrix4x4d(const engine::Matrix4x4& m)
{
    for (int i = 0; i < 16; ++i)
        this->*ELEMENTS[i] = m[i / 4][i % 4];
}

Matrix4x4d::operator engine::Matrix4x4() const
{
    engine::Matrix4x4 m;
    for (int i = 0; i < 16; ++i)
        m[i / 4][i % 4] = static_cast<float>(this->*ELEMENTS[i]);
    return m;
}

double& Matrix4x4d::operator()(int row, int column)
{
    return this->*ElementAt(row, column);
}

double Matrix4x4d::operator()(int row, int column) const
{
    return this->*ElementAt(row, column);
}

Matrix4x4d operator*(const Matrix4x4d& a, const Matrix4x4d& b)
{
    Matrix4x4d r;
    r.m00 = a.m00 * b.m00 + a.m01 * b.m10 + a.m02 * b.m20 + a.m03 * b.m30;
    r.m10 = a.m10 * b.m00 + a.m11 * b.m10 + a.m12 * b.m20 + a.m13 * b.m30;
    r.m20 = a.m20 * b.m00 + a.m21 * b.m10 + a.m22 * b.m20 + a.m23 * b.m30;
    r.m30 = a.m30 * b.m00 + a.m31 * b.m10 + a.m32 * b.m20 + a.m33 * b.m30;
    r.m01 = a.m00 * b.m01 + a.m01 * b.m11 + a.m02 * b.m21 + a.m03 * b.m31;
    r.m11 = a.m10 * b.m01 + a.m11 * b.m11 + a.m12 * b.m21 + a.m13 * b.m31;
    r.m21 = a.m20 * b.m01 + a.m21 * b.m11 + a.m22 * b.m21 + a.m23 * b.m31;
    r.m31 = a.m30 * b.m01 + a.m31 * b.m11 + a.m32 * b.m21 + a.m33 * b.m31;
    r.m02 = a.m00 * b.m02 + a.m01 * b.m12 + a.m02 * b.m22 + a.m03 * b.m32;
    r.m12 = a.m10 * b.m02 + a.m11 * b.m12 + a.m12 * b.m22 + a.m13 * b.m32;
    r.m22 = a.m20 * b.m02 + a.m21 * b.m12 + a.m22 * b.m22 + a.m23 * b.m32;
    r.m32 = a.m30 * b.m02 + a.m31 * b.m12 + a.m32 * b.m22 + a.m33 * b.m32;
    r.m03 = a.m00 * b.m03 + a.m01 * b.m13 + a.m02 * b.m23 + a.m03 * b.m33;
    r.m13 = a.m10 * b.m03 + a.m11 * b.m13 + a.m12 * b.m23 + a.m13 * b.m33;
    r.m23 = a.m20 * b.m03 + a.m21 * b.m13 + a.m22 * b.m23 + a.m23 * b.m33;
    r.m33 = a.m30 * b.m03 + a.m31 * b.m13 + a.m32 * b.m23 + a.m33 * b.m33;
    return r;
}

// By quarters: [[A, B], [C, D]].
Matrix4x4d Matrix4x4d::Inverse(const Matrix4x4d& m)
{
    Matrix2x2d a{m.m00, m.m01, m.m10, m.m11}, b{m.m02, m.m03, m.m12, m.m13};
    Matrix2x2d c{m.m20, m.m21, m.m30, m.m31}, d{m.m22, m.m23, m.m32, m.m33};
    double det_a = a.Det(), det_b = b.Det(), det_c = c.Det(), det_d = d.Det();
    Matrix2x2d p = a.Adjugate() * b, q = d.Adjugate() * c;
    double trace = p.a * q.a + p.b * q.c + p.c * q.b + p.d * q.d;
    double scale = 1 / (det_a * det_d + det_b * det_c - trace);

    Matrix2x2d top_left = scale * (det_d * a - b * q).Adjugate();
    Matrix2x2d top_right = scale * (det_b * c - d * p.Adjugate()).Adjugate();
    Matrix2x2d bottom_left = scale * (det_c * b - a * q.Adjugate()).Adjugate();
    Matrix2x2d bottom_right = scale * (det_a * d - c * p).Adjugate();

    Matrix4x4d r;
    r.m00 = top_left.a, r.m01 = top_left.b, r.m10 = top_left.c, r.m11 = top_left.d;
    r.m02 = top_right.a, r.m03 = top_right.b, r.m12 = top_right.c, r.m13 = top_right.d;
    r.m20 = bottom_left.a, r.m21 = bottom_left.b, r.m30 = bottom_left.c, r.m31 = bottom_left.d;
    r.m22 = bottom_right.a, r.m23 = bottom_right.b, r.m32 = bottom_right.c, r.m33 = bottom_right.d;
    return r;
}

Matrix4x4d Matrix4x4d::GetTranslationMatrix(const Vector3d& t)
{
    return GetTranslationScalingMatrix(t, Vector3d::one);
}

Matrix4x4d Matrix4x4d::GetTranslationScalingMatrix(const Vector3d& t, const Vector3d& s)
{
    Matrix4x4d m = identity;
    m.m00 = s.x, m.m11 = s.y, m.m22 = s.z;
    m.m03 = t.x, m.m13 = t.y, m.m23 = t.z;
    return m;
}

Matrix4x4d Matrix4x4d::GetTranslationRotationMatrix(const Vector3d& t, const Quaterniond& q)
{
    Matrix4x4d m = GetMatrixFrom3x3(q._MultiplyRight(), q._MultiplyUp(), q._MultiplyForward());
    m.m03 = t.x, m.m13 = t.y, m.m23 = t.z;
    return m;
}

Matrix4x4d Matrix4x4d::GetMatrixFrom3x3(const Vector3d& img100, const Vector3d& img010,
                                        const Vector3d& img001)
{
    Matrix4x4d m = identity;
    m.m00 = img100.x, m.m10 = img100.y, m.m20 = img100.z;
    m.m01 = img010.x, m.m11 = img010.y, m.m21 = img010.z;
    m.m02 = img001.x, m.m12 = img001.y, m.m22 = img001.z;
    return m;
}

Matrix4x4d Matrix4x4d::Orthogonalized(const Matrix4x4d& mat, double epsilon2)
{
    Vector3d longest{mat.m00, mat.m10, mat.m20}, middle{mat.m01, mat.m11, mat.m21},
        shortest{mat.m02, mat.m12, mat.m22};
    // The order of these three steps decides which of two equally long columns comes first.
    if (longest.sqrMagnitude() < middle.sqrMagnitude())
        std::swap(longest, middle);
    if (shortest.sqrMagnitude() > longest.sqrMagnitude())
        std::swap(longest, shortest);
    if (middle.sqrMagnitude() < shortest.sqrMagnitude())
        std::swap(middle, shortest);
    if (longest.sqrMagnitude() < epsilon2)
        return identity;

    middle -= Vector3d::Project(middle, longest);
    if (middle.sqrMagnitude() < epsilon2) {
        bool vertical = longest.x * longest.x + longest.z * longest.z < epsilon2;
        middle = vertical ? Vector3d{longest.y, -longest.x, 0} : Vector3d{longest.z, 0, -longest.x};
    }
    shortest =
        shortest - Vector3d::Project(shortest, longest) - Vector3d::Project(shortest, middle);
    if (shortest.sqrMagnitude() < epsilon2)
        shortest = Vector3d::Cross(longest, middle);

    Matrix4x4d result = GetMatrixFrom3x3(longest, middle, shortest);
    return result.NegativeDet() ? GetMatrixFrom3x3(longest, shortest, middle) : result;
}

bool Matrix4x4d::AlmostEqual(const Matrix4x4d& a, const Matrix4x4d& b, double epsilon)
{
    for (Element element : ELEMENTS)
        if (!(std::abs(a.*element - b.*element) < epsilon))
            return false;
    return true;
}

double Matrix4x4d::RoughScaleSqrt3() const
{
    return std::sqrt(m00 * m00 + m10 * m10 + m20 * m20 + m01 * m01 + m11 * m11 + m21 * m21 +
                     m02 * m02 + m12 * m12 + m22 * m22);
}

engine::Quaternion Matrix4x4d::ExtractRotation() const
{
    return engine::Look(Forward(), Upwards());
}

engine::Vector3 Matrix4x4d::ExtractScale() const
{
    engine::Matrix4x4 m(*this);
    engine::Vector3 scale(glm::length(m[0]), glm::length(m[1]), glm::length(m[2]));
    if (NegativeDet())
        scale.x = -scale.x;
    return scale;
}

bool Matrix4x4Extensions::NegativeDet(const engine::Matrix4x4& mat)
{
    return glm::determinant(glm::mat3(mat)) < 0;
}

size_t std::hash<Matrix4x4d>::operator()(const Matrix4x4d& m) const noexcept
{
    uint64_t sum = 0;
    for (Element element : ELEMENTS) {
        sum ^= std::bit_cast<uint64_t>(m.*element + 0.0); // turns -0.0 into 0.0
        sum *= 0x9E3779B97F4A7C15;
        sum ^= sum >> 32;
    }
    return sum;
}
