#include "tools/drawing/SelectedShape.h"

#include "tools/drawing/EachTool.h"

using namespace engine;

namespace {

template <class Tool>
class SelectedShapeTest : public EachTool<Tool> {};
using ToolsForShapes = testing::Types<T_Extrude, T_Drape, T_Offset>;

} // namespace

TYPED_TEST_SUITE(SelectedShapeTest, ToolsForShapes);

TYPED_TEST(SelectedShapeTest, WhileOnlyAGroupIsSelectedTheFaceUnderTheHandCounts)
{
    this->Load(peers::MakeBox({.groups = {{.corner = {3, 3, 0}}}}));
    this->selection().AddToSelection(this->Root().geometry->topggeom->children.at(0));
    this->Hold({0.3, 1.004, 0.1}, 5);
    this->Click();
    EXPECT_TRUE(this->InUse());
    this->tool->Cancel();

    this->Hold({0.5, 1.5, 0.5}, 5);
    if (!std::is_same_v<TypeParam, T_Extrude>)
        EXPECT_TRUE(this->Hint().starts_with("can't ") && this->Hint().ends_with(" group"))
            << this->Hint();
    this->Click();
    EXPECT_FALSE(this->InUse());
}
