// For the thread checker as well: a group is carried over a town while updates stream in.

#include "tools/transform/T_Move.h"
#include "tools/transform/T_MoveFreehand.h"
#include "tools/transform/TransformTest.h"

using namespace engine;

namespace {

// The fixture is built once for T_Move and once for T_MoveFreehand, so both tools carry through
// the same updates. Inherited members need this-> because the base class depends on Tool.
template <class Tool>
class CarriedOverATown : public TransformTest<Tool> {
protected:
    void Prepare(Tool& tool) override
    {
        tool.moveMat = tool.copyMat = tool.blackMat = this->selection().looks.defaultMaterial;
        tool.groupsMoveMeshPrefab = tool.groupsCopyMeshPrefab = this->GroupCopy();
    }
};
using MovingTools = testing::Types<T_Move, T_MoveFreehand>;
TYPED_TEST_SUITE(CarriedOverATown, MovingTools);

} // namespace

TYPED_TEST(CarriedOverATown, WhileUpdatesStreamIn)
{
    constexpr int FRAMES = 400;
    const peers::Model town = peers::MakeTown();
    const auto camera = Camera::Main();
    this->Load(town);
    Vector3d corner;
    {
        // The corner is copied out so that the read access ends with this block, before the frames
        // below run.
        auto access = this->Root().geometry->WaitReadAccess();
        const auto& groups = this->Root().geometry->topggeom->children;
        corner = groups.at(0)->RenderedGeometries()->at(0)->EnumVertices().at(0);
    }
    this->Hold(corner, 5);
    this->Trigger(true);
    this->SettledFrames(2);
    // Asserted before the loop, so that the same check after it tells whether the updates took the
    // group out of the hand.
    ASSERT_TRUE(this->InUse());
    for (int frame = 0; frame < FRAMES; ++frame) {
        // Of the 400 frames the camera is on for 140 and 290, each 120 frames after a model was
        // sent at 20 and 170. The model sent at 320 gets its picture after the loop, where the
        // camera stays on.
        camera->SetEnabled(frame % 150 == 140); // updates end in a picture
        if (frame % 150 == 20)
            this->peer.SendModel(town, {}, {}, true);
        // Starts half a unit above the corner and creeps on each frame, to 19.95 along x and 11.97
        // along z at frame 399.
        this->MoveTo(corner + Vector3d(0.05 * frame, 0.5, 0.03 * frame));
        this->Frames(1);
    }
    camera->SetEnabled(true);
    EXPECT_TRUE(this->FramesUntil([&] { return this->Hub().model_is_updating == false; }));
    EXPECT_TRUE(this->InUse());
    this->Trigger(false);
    EXPECT_FALSE(this->Edit().empty());
    EXPECT_EQ(this->log.Errors(), std::vector<std::string>());
}
