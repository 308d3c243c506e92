// What holds for each drawing tool.

#include "tools/drawing/DrawingTest.h"
#include "tools/drawing/T_Box.h"
#include "tools/drawing/T_Circle.h"
#include "tools/drawing/T_CopyAlongSpline.h"
#include "tools/drawing/T_Drape.h"
#include "tools/drawing/T_Eraser.h"
#include "tools/drawing/T_Extrude.h"
#include "tools/drawing/T_FreeHand.h"
#include "tools/drawing/T_Offset.h"
#include "tools/drawing/T_Pencil.h"
#include "tools/drawing/T_PencilArc.h"
#include "tools/drawing/T_PushPull.h"
#include "tools/drawing/T_Rectangle.h"
#include "tools/framework/TextOnController.h"

using namespace engine;

namespace {

template <class Tool>
class AllTools : public DrawingTest<Tool> {
protected:
    void SetUp() override
    {
        DrawingTest<Tool>::SetUp();
        Instantiate(Resource<TextOnController>("TextOnController"));
    }
};
using Tools = testing::Types<T_Pencil, T_PushPull, T_Rectangle, T_Circle, T_PencilArc, T_Offset,
                             T_FreeHand, T_Eraser, T_Box, T_Extrude, T_Drape>;
TYPED_TEST_SUITE(AllTools, Tools);

} // namespace

TYPED_TEST(AllTools, ADragCreatesNoObjectAndKeepsNoOldModel)
{
    this->Load(peers::MakeBox());
    const std::weak_ptr<Geometry> old = this->Root().geometry;
    for (bool again : {false, true}) {
        this->Hold({0.3, 1.004, 0.052});
        this->Trigger(true);
        this->SettledFrames(2);
        ASSERT_TRUE(this->InUse());
        this->Hold({0.35, 1.004, 0.2}, 30);
        const int before = LiveCount<SceneObject>();
        this->SettledFrames(100);
        EXPECT_EQ(LiveCount<SceneObject>(), before) << again;
        this->tool->Cancel();
        this->Trigger(false);
        this->SettledFrames(2);
    }
    this->Load(peers::MakeSquare());
    EXPECT_TRUE(this->FramesUntil([&] { return old.expired(); }));
}
