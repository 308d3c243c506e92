/*
 * Checks the double precision matrix by identities, such as an inverse that undoes its matrix, and
 * by small cases that can be followed by hand. Points are columns to the right of the matrix.
 * Comparisons are exact where no rounding is expected and otherwise use tight tolerances.
 */
#include "core/Matrix4x4d.h"

#include <gtest/gtest.h>

namespace {

Matrix4x4d Diagonal(double x, double y, double z)
{
    return Matrix4x4d::GetTranslationScalingMatrix(Vector3d::zero, {x, y, z});
}

} // namespace

TEST(Matrix4x4d, InverseUndoes)
{
    Matrix4x4d placement =
        Matrix4x4d::GetTranslationRotationMatrix({3, -4, 5}, Quaterniond::AngleAxis(50, {1, 2, 3}));
    Matrix4x4d perspective = Matrix4x4d::identity;
    // With these two elements w becomes 0.5z + 1 and z becomes z - 2, so MultiplyPoint has to
    // divide by w for the inverse to lead back.
    perspective.m32 = 0.5;
    perspective.m23 = -2;
    for (const Matrix4x4d& m :
         {placement, placement * Diagonal(2, -3, 0.1), perspective * placement}) {
        EXPECT_TRUE(
            Matrix4x4d::AlmostEqual(Matrix4x4d::Inverse(m) * m, Matrix4x4d::identity, 1e-12));
        Vector3d p{0.3, 0.7, -1.1};
        EXPECT_LT(Vector3d::Distance(Matrix4x4d::Inverse(m).MultiplyPoint(m.MultiplyPoint(p)), p),
                  1e-12);
    }
    EXPECT_EQ(Matrix4x4d::Inverse(Matrix4x4d::identity), Matrix4x4d::identity);
    // A matrix without an inverse gives elements that aren't finite; it doesn't throw.
    EXPECT_FALSE(std::isfinite(Matrix4x4d::Inverse(Diagonal(1, 0, 1)).m00));
}

TEST(Matrix4x4d, AppliesTheRightFactorFirst)
{
    Matrix4x4d turn =
        Matrix4x4d::GetTranslationRotationMatrix({}, Quaterniond::AngleAxis(90, {0, 1, 0}));
    Matrix4x4d move = Matrix4x4d::GetTranslationMatrix({0, 0, 1});
    // The origin first moves to (0, 0, 1), then the quarter turn about y takes it to (1, 0, 0). In
    // the other order the turn leaves it in place.
    EXPECT_LT(Vector3d::Distance((turn * move).MultiplyPoint({}), {1, 0, 0}), 1e-15);
    EXPECT_LT(Vector3d::Distance((move * turn).MultiplyPoint({}), {0, 0, 1}), 1e-15);
}

TEST(Matrix4x4d, ElementsAreCountedByColumn)
{
    Matrix4x4d m = Matrix4x4d::GetTranslationMatrix({7, 8, 9});
    EXPECT_EQ(m(1, 3), 8);
    EXPECT_EQ(engine::Matrix4x4(m)[3][1], 8);
    EXPECT_EQ(Matrix4x4d(engine::Matrix4x4(m)), m);
    m.m01 = 5;
    // The index is row + 4 * column, so (4, 0) runs on into the next column and means m01. Only
    // the sum is checked: (0, 4) gives 16, one past the end.
    EXPECT_EQ(m(4, 0), 5);
    EXPECT_THROW(m(0, 4), std::out_of_range);
    EXPECT_THROW(m(-1, 0), std::out_of_range);
}

TEST(Matrix4x4d, ScaleAndRotationSurviveMirroring)
{
    EXPECT_EQ(Diagonal(-1, 2, 3).ExtractScale(), engine::Vector3(-1, 2, 3));
    // Mirroring is reported on x whichever axis has it, as the sign alone can't tell a mirrored y
    // from a mirrored x with a turn.
    EXPECT_EQ(Diagonal(1, -2, 3).ExtractScale(), engine::Vector3(-1, 2, 3));
    EXPECT_EQ(Diagonal(1, 2, 3).ExtractScale(), engine::Vector3(1, 2, 3));
    EXPECT_TRUE(Diagonal(-1, 2, 3).NegativeDet());
    EXPECT_FALSE(Diagonal(-1, -2, 3).NegativeDet());

    Quaterniond q = Quaterniond::AngleAxis(70, {1, -1, 2});
    Matrix4x4d m =
        Matrix4x4d::GetTranslationRotationMatrix({1, 2, 3}, q) * Diagonal(1e-4, 1e-4, 1e-4);
    // q and -q are the same rotation, hence the absolute value.
    EXPECT_NEAR(std::abs(Quaterniond::Dot(Quaterniond(m.ExtractRotation()), q)), 1, 1e-6);
}

TEST(Matrix4x4d, OrthogonalizedPutsTheLongestColumnFirst)
{
    struct Case {
        const char* what;
        Matrix4x4d in, out;
    };
    auto from = [](Vector3d a, Vector3d b, Vector3d c) {
        return Matrix4x4d::GetMatrixFrom3x3(a, b, c);
    };
    const Vector3d x{1, 0, 0}, y{0, 1, 0}, z{0, 0, 1};
    // Columns end up sorted by length and at right angles, without mirroring. A column that is
    // missing or lies along the first is replaced: from 4y alone come 4x and their cross product,
    // -16z. The mirrored case swaps its last two columns rather than negate one.
    for (const Case& c : {
             Case{"three lengths", Diagonal(1, 3, 2), from(3 * y, 2 * z, x)},
             Case{"nothing left", Diagonal(1e-6, 1e-6, 1e-6), Matrix4x4d::identity},
             Case{"skewed", from(4 * x, 2 * y + x, z), from(4 * x, 2 * y, z)},
             Case{"one column", from(4 * y, {}, {}), from(4 * y, 4 * x, -16 * z)},
             Case{"two columns along each other", from(4 * x, 2 * x, z),
                  from(4 * x, -4 * z, 16 * y)},
             Case{"mirrored", from(3 * x, 2 * y, -z), from(3 * x, -z, 2 * y)},
         }) {
        // The limit is held against squared lengths: columns of length 1e-6 have 1e-12 and count
        // as nothing.
        Matrix4x4d result = Matrix4x4d::Orthogonalized(c.in, 1e-10);
        EXPECT_TRUE(Matrix4x4d::AlmostEqual(result, c.out, 1e-12)) << c.what;
        EXPECT_FALSE(result.NegativeDet()) << c.what;
    }
}
