#pragma once
// Placements and transforms of the model in double precision. Columns 0 to 2 are the images of the
// axes, column 3 the translation; points are columns, so `a * b` applies b first.

#include "core/Quaterniond.h"

struct Matrix4x4d {
    // m<row><column>, stored column by column like the engine's matrix.
    double m00 = 0, m10 = 0, m20 = 0, m30 = 0;
    double m01 = 0, m11 = 0, m21 = 0, m31 = 0;
    double m02 = 0, m12 = 0, m22 = 0, m32 = 0;
    double m03 = 0, m13 = 0, m23 = 0, m33 = 0;

    constexpr Matrix4x4d() = default; // all zero
    explicit Matrix4x4d(const engine::Matrix4x4& m);
    explicit operator engine::Matrix4x4() const;

    static const Matrix4x4d identity;
    static Matrix4x4d GetTranslationMatrix(const Vector3d& t);
    static Matrix4x4d GetTranslationScalingMatrix(const Vector3d& t, const Vector3d& s);
    static Matrix4x4d GetTranslationRotationMatrix(const Vector3d& t, const Quaterniond& q);
    static Matrix4x4d GetMatrixFrom3x3(const Vector3d& img100, const Vector3d& img010,
                                       const Vector3d& img001);

    // The element at place row + 4 * column, so (4, 0) is m01; std::out_of_range outside 0 to 15.
    double& operator()(int row, int column);
    double operator()(int row, int column) const;

    Vector3d MultiplyPoint(const Vector3d& p) const; // divides by the image's fourth coordinate
    constexpr Vector3d MultiplyVector(const Vector3d& v) const
    {
        return {m00 * v.x + m01 * v.y + m02 * v.z, m10 * v.x + m11 * v.y + m12 * v.z,
                m20 * v.x + m21 * v.y + m22 * v.z};
    }

    static Matrix4x4d Inverse(const Matrix4x4d& mat); // not finite for a singular matrix
    // An orthogonal frame from the columns, the longest first, their lengths kept; no translation.
    // Columns whose squared length falls below epsilon2 are replaced.
    static Matrix4x4d Orthogonalized(const Matrix4x4d& mat, double epsilon2);
    static bool AlmostEqual(const Matrix4x4d& a, const Matrix4x4d& b, double epsilon);

    constexpr bool NegativeDet() const; // mirrors
    double RoughScaleSqrt3() const;     // √3 times the scale, if that is uniform

    engine::Vector3 Sideways() const { return engine::Vector3(Vector3d{m00, m10, m20}); }
    engine::Vector3 Upwards() const { return engine::Vector3(Vector3d{m01, m11, m21}); }
    engine::Vector3 Forward() const { return engine::Vector3(Vector3d{m02, m12, m22}); }
    engine::Vector3 ExtractPosition() const { return engine::Vector3(Vector3d{m03, m13, m23}); }
    engine::Quaternion ExtractRotation() const;
    engine::Vector3 ExtractScale() const; // x is negative when the matrix mirrors

    constexpr bool operator==(const Matrix4x4d&) const = default; // exact
};

Matrix4x4d operator*(const Matrix4x4d& a, const Matrix4x4d& b);

namespace Matrix4x4Extensions {
bool NegativeDet(const engine::Matrix4x4& mat);
}

template <>
struct std::hash<Matrix4x4d> {
    size_t operator()(const Matrix4x4d& m) const noexcept;
};

namespace matrix_detail {
constexpr Matrix4x4d Identity()
{
    Matrix4x4d m;
    m.m00 = m.m11 = m.m22 = m.m33 = 1;
    return m;
}
} // namespace matrix_detail

inline constexpr Matrix4x4d Matrix4x4d::identity = matrix_detail::Identity();

inline Vector3d Matrix4x4d::MultiplyPoint(const Vector3d& p) const
{
    double w = m30 * p.x + m31 * p.y + m32 * p.z + m33;
    return {(m00 * p.x + m01 * p.y + m02 * p.z + m03) / w,
            (m10 * p.x + m11 * p.y + m12 * p.z + m13) / w,
            (m20 * p.x + m21 * p.y + m22 * p.z + m23) / w};
}

constexpr bool Matrix4x4d::NegativeDet() const
{
    return m00 * (m11 * m22 - m12 * m21) - m01 * (m10 * m22 - m12 * m20) +
               m02 * (m10 * m21 - m11 * m20) <
           0;
}
