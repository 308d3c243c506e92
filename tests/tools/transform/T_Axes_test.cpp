#include "tools/transform/T_Axes.h"

#include "tools/transform/TransformTest.h"

using namespace engine;
using peers::Json;

namespace {

constexpr double METRE = 39.37007874015748; // inches

class AxesTest : public TransformTest<T_Axes> {
protected:
    void Prepare(T_Axes& axes) override
    {
        axes.axesMaterials.assign(3, selection().looks.defaultMaterial);
        axes.axesPointers.assign(4, selection().crossPointerPrefab);
    }
    static void ExpectAxes(const std::vector<Json>& edit, std::vector<double> org,
                           std::vector<double> x, std::vector<double> y, std::vector<double> z)
    {
        ASSERT_EQ(edit.size(), 2u);
        ExpectNear(Numbers(edit[0]["org"]), org, 1e-9);
        ExpectNear(Numbers(edit[0]["x"]), x, 1e-9);
        ExpectNear(Numbers(edit[0]["y"]), y, 1e-9);
        ExpectNear(Numbers(edit[0]["z"]), z, 1e-9);
        EXPECT_EQ(edit[1]["op_name"], "Move Axes");
    }
};

} // namespace

TEST_F(AxesTest, AClickSetsTheOrigin)
{
    Load(peers::MakeBox());
    Hold({1, 1, 1});
    EXPECT_EQ(Hint(), "set axes origin on vertex");
    Click();
    ExpectAxes(Edit(), {METRE, METRE, METRE}, {METRE, 0, 0}, {0, METRE, 0}, {0, 0, METRE});
}

TEST_F(AxesTest, TheRedAxisTurnsAboutTheUprightOne)
{
    Load(peers::MakeBox());
    Hold({-0.5, 0, 0});
    EXPECT_EQ(Hint(), "move red axis");
    Hold({0.5, 0, 0});
    Carry({0.5, 0, 0}, {0, 0, 1});
    ExpectAxes(Edit(), {0, 0, 0}, {0, METRE, 0}, {-METRE, 0, 0}, {0, 0, METRE});
}
