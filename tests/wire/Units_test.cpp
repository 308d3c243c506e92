// Inches with Z up come in and go out; metres with Y up are inside.
#include <cmath>

#include <gtest/gtest.h>

#include "wire/KApplyGeometry.h"
#include "wire/QCommand.h"

using namespace engine;

namespace {

TEST(Units, PointsChangeAxesAndScale)
{
    const double v[] = {1, 2, 3, 10, 20, 30, 99};
    EXPECT_EQ(QCommand::Vec3d(v), Vector3d(0.0254, 3 * 0.0254, 2 * 0.0254));
    EXPECT_EQ(QCommand::Vec3dList(v).size(), 2u);
    EXPECT_THROW(QCommand::Vec3d(std::span(v).first(2)), BadRecord);
    EXPECT_EQ(KApplyGeometry::Vec3a(Vector3d(1, 2, 3))[1], 3 * 39.37007874015748);
}

TEST(Units, AMatrixComesBackAsItWent)
{
    std::vector<double> desktop(16);
    for (int i = 0; i < 16; i++)
        desktop[i] = i + 1;
    const Matrix4x4d matrix = QCommand::Matrix(desktop);
    // The desktop's second column, its Y axis, is our third; its translation stands at 12.
    EXPECT_EQ(matrix(0, 2), 5);
    EXPECT_EQ(matrix(1, 3), 15 * 0.0254);
    auto back = KApplyGeometry::Matrix16a(matrix);
    auto back_single = KApplyGeometry::Matrix16a(static_cast<Matrix4x4>(matrix));
    for (int i = 0; i < 16; i++) {
        EXPECT_NEAR(back[i], desktop[i], 1e-13);
        EXPECT_NEAR(back_single[i], desktop[i], 1e-5);
    }
    EXPECT_THROW(QCommand::Matrix(std::span(desktop).first(15)), BadRecord);
}

// Else what is drawn there would stand elsewhere than what tools find.
TEST(Units, AScaleInTheLastNumberOfAMatrixCounts)
{
    const double desktop[] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 10, 20, 30, 0.5};
    const Matrix4x4d matrix = QCommand::Matrix(desktop);
    EXPECT_EQ(matrix.MultiplyVector({1, 1, 1}), Vector3d(2, 2, 2));
    EXPECT_EQ(static_cast<Vector3>(Vector3d(matrix.m03, matrix.m13, matrix.m23)),
              Vector3(0.508f, 1.524f, 1.016f));
    EXPECT_EQ(matrix.m33, 1);
}

TEST(Units, Colours)
{
    auto colour = QCommand::ColRGB(0xff336699);
    EXPECT_FLOAT_EQ(colour.r, 0.6f);
    EXPECT_FLOAT_EQ(colour.g, 0.4f);
    EXPECT_FLOAT_EQ(colour.b, 0.2f);
    EXPECT_EQ(colour.a, 1);
    EXPECT_EQ(KApplyGeometry::ColRGB({1.2f, 0.5f, -0.1f, 0.3f}), 33023u);
}

TEST(Units, ATextureMappingWithoutBaseCountsFromZeroZeroOne)
{
    std::vector<double> uv{1e300, 1e300, 1e300, 1, 0, 1, 2, 0, 1, 3, 5, 1};
    auto face_uv = QCommand::UVList(uv, 2, 10).value();
    EXPECT_TRUE(std::isinf(face_uv[0].x));
    EXPECT_FLOAT_EQ(face_uv[1].x, 2 / 0.0254f);
    EXPECT_FLOAT_EQ(face_uv[2].x, 6 / 0.0254f); // the last triple comes before the third
    EXPECT_FLOAT_EQ(face_uv[2].y, 50 / 0.0254f);
    EXPECT_FLOAT_EQ(face_uv[3].x, 4 / 0.0254f);
    EXPECT_FALSE(QCommand::UVList({}, 1, 1));
}

TEST(Records, ANullInPlaceOfIdsMeansThatNoneWereGiven)
{
    for (auto [text, given] :
         {std::pair("{}", false), {R"({"id_list": null})", false}, {R"({"id_list": []})", true}}) {
        QCommand record;
        FromJson(text, record);
        EXPECT_EQ(record.id_list.given, given) << text;
    }
}

} // namespace
