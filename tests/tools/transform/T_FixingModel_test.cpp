#include "tools/transform/T_FixingModel.h"

#include "tools/transform/T_Axes.h"
#include "tools/transform/TransformTest.h"

using namespace engine;

namespace {

class FixingTest : public TransformTest<T_Axes> { // the hand holds another tool
protected:
    void Prepare(T_Axes& axes) override
    {
        axes.axesMaterials.assign(3, selection().looks.defaultMaterial);
        axes.axesPointers.assign(4, selection().crossPointerPrefab);
    }
    void Seconds(double seconds) { Frames(int(seconds * 72)); }
    Vector3 Place() { return Root().transform->Position(); }
};

} // namespace

TEST_F(FixingTest, TheModelStaysWhereItWasFixed)
{
    Load(peers::MakeBox());
    const Vector3 fixed = Place();
    T_FixingModel::PositionModelInSpace(Hand(), true);
    Frames(3);
    EXPECT_TRUE(T_FixingModel::HasSavedFixedPosition());
    EXPECT_FALSE(Root().TeleportingAllowed());
    Root().transform->SetPosition(fixed + Vector3(0.00005f, 0, 0));
    Seconds(0.3);
    EXPECT_NE(Place(), fixed) << "too little to matter";
    Root().transform->SetPosition(fixed + Vector3(1, 0, 0));
    Seconds(0.25);
    EXPECT_EQ(Place(), fixed);

    T_FixingModel::ToggleLockToChosenPosition();
    Root().transform->SetPosition(fixed + Vector3(1, 0, 0));
    Seconds(0.3);
    EXPECT_EQ(Place(), fixed + Vector3(1, 0, 0));
    T_FixingModel::ToggleLockToChosenPosition();
    Seconds(0.3);
    EXPECT_EQ(Place(), fixed);
}

TEST_F(FixingTest, AMuchSmallerModelThatComesIsFreeAgain)
{
    const struct {
        const char* what;
        peers::Model fixed, next;
        float scale; // at which it is fixed; a town stands on the table at 0.027
        bool stays_fixed;
    } cases[] = {{"a box after a town", peers::MakeTown(), peers::MakeBox(), 0.027f, false},
                 {"a box after a town in life size", peers::MakeTown(), peers::MakeBox(), 1, true},
                 {"a larger town", peers::MakeTown(), peers::MakeTown(2), 0.027f, true},
                 {"the same one, as tiny as it was left", peers::MakeTown(), peers::MakeTown(),
                  0.001f, true}};
    for (const auto& one : cases) {
        SCOPED_TRACE(one.what);
        Load(one.fixed);
        PlaceModel(one.scale);
        T_FixingModel::PositionModelInSpace(Hand(), true);
        Frames(3);
        Load(one.next);
        Seconds(0.5);
        EXPECT_EQ(Root().fixed_model_position, one.stays_fixed);
        EXPECT_FLOAT_EQ(Root().transform->LocalScale().y, one.stays_fixed ? one.scale : 1);
        EXPECT_TRUE(T_FixingModel::HasSavedFixedPosition());
        Root().fixed_model_position = false;
        Seconds(0.3);
    }
}

TEST_F(FixingTest, AHandMovesThenTurnsTheModel)
{
    Load(peers::MakeBox());
    T_FixingModel::PositionModelInSpace(Hand(), false);
    Hold({0, 1, 0});
    ASSERT_TRUE(InUse());
    Click(); // the anchor lies on a corner
    Hold({0.5, 1.3, 0}, 10);
    EXPECT_NEAR(Place().x, 0.5, 1e-4);
    EXPECT_NEAR(Place().y, 0, 1e-6);
    Click();
    Hold({1.5, 1, 0}); // the next corner
    Click();
    Hold({0.5, 1, 1}, 10); // a quarter turn about the first one
    EXPECT_NEAR(Root().transform->Right().z, 1, 1e-3);
    EXPECT_NEAR(Place().x, 0.5, 1e-3);
    tool->GetCurrentlyUsedTool()->Cancel(); // undoes the turn alone
    EXPECT_NEAR(Root().transform->Right().x, 1, 1e-5);
    EXPECT_NEAR(Place().x, 0.5, 1e-4);
    EXPECT_TRUE(T_FixingModel::HasSavedFixedPosition());
    SettledFrames(2);
    EXPECT_FALSE(InUse());
}
