/*
 * Pulls faces of boxes and checks the distance and the face id that are sent. Pull() presses at
 * one place, moves to another, can run something while the trigger is still held, and returns the
 * push/pull record after the release. The other tests cover what happens around a pull: updates
 * and replacement of the model, a busy model, hidden faces, and groups that are mirrored,
 * stretched or turned.
 */
#include "tools/drawing/T_PushPull.h"

#include <future>

#include "geometry/NativeTransform.h"
#include "link/ExecuteOp.h"
#include "tools/drawing/DrawingTest.h"

using namespace engine;
using peers::Json;

namespace {

class PushPullTest : public DrawingTest<T_PushPull> {
protected:
    void Prepare(T_PushPull& push_pull) override
    {
        push_pull.pushPull2 = selection().crossPointerPrefab;
        push_pull.newBorderMat = push_pull.newSummitMat = selection().looks.defaultMaterial;
    }
    // Presses there, and lets go there.
    Json Pull(Vector3d from, Vector3d to, const std::function<void()>& meanwhile = {})
    {
        Hold(from);
        Trigger(true);
        SettledFrames(2);
        Hold(to, 60);
        if (meanwhile) {
            meanwhile();
            SettledFrames(3);
        }
        Trigger(false);
        for (const Json& record : Edit())
            if (record["cmd"] == "edit_push_pull")
                return record;
        return {};
    }
};

} // namespace

TEST_F(PushPullTest, AFaceIsPulled)
{
    Load(peers::MakeBox());
    Hold({0.5, 1.005, 0.5});
    EXPECT_EQ(Hint(), "push/pull");
    // The hand ends 313 mm above the face, and the distance is rounded to 310 mm, or 12.2 inches.
    const Json push = Pull({0.5, 1.005, 0.5}, {0.5, 1.313, 0.5});
    EXPECT_EQ(push["id"], 22);
    EXPECT_NEAR(push["distance"].get<double>(), 12.204724409448819, 1e-9); // 31 cm
    EXPECT_EQ(push["copy"], 0);
}

TEST_F(PushPullTest, AHeightSnappedToIsExactAndATypedOneHolds)
{
    Load(peers::MakeBox());
    // The height of the hand is used as it is here: 1.2345 - 1 gives 0.2345 m, or 9.232 inches,
    // without rounding to centimetres.
    EXPECT_NEAR(Pull({0.5, 1.005, 0.5}, {-0.617, 1.2345, -0.8})["distance"].get<double>(),
                9.23228346456693, 1e-9);
    Load(peers::MakeBox());
    // The typed distance has no sign. The hand is below the face, so the 0.3 m go inwards and are
    // sent as -11.811 inches.
    EXPECT_NEAR(Pull({0.5, 1.005, 0.5}, {0.5, 0.8, 0.5},
                     [&] { Type("set distance...", "0.3"); })["distance"]
                    .get<double>(),
                -11.811023622047244, 1e-9);
}

TEST_F(PushPullTest, KeepsTheFacesIdOverAnUpdate)
{
    const auto model = peers::MakeBox();
    Load(model);
    const Json push = Pull({0.5, 1.005, 0.5}, {0.5, 1.313, 0.5}, [&] {
        const auto before = Root().geometry->current_ggeom()->RenderedGeometries();
        for (auto& frame : model.AsUpdate(0))
            peer.Send(frame);
        // Waits until the new geometries are in place and the update is over, so that the release
        // works on the updated model and not on the old one.
        EXPECT_TRUE(FramesUntil([&] {
            return Root().geometry->current_ggeom()->RenderedGeometries() != before &&
                   Hub().model_is_updating == false;
        }));
    });
    EXPECT_EQ(push["id"], 22);
}

TEST_F(PushPullTest, ABusyModelKeepsNoFrameWaiting)
{
    Load(peers::MakeBox());
    Hold({0.5, 1.005, 0.5});
    ASSERT_EQ(Hint(), "push/pull");
    std::promise<void> taken, free;
    std::thread writer([&] {
        std::unique_lock hold(Root().geometry->updates_rwlock);
        taken.set_value();
        free.get_future().wait();
    });
    taken.get_future().wait();
    SettledFrames(20);
    // A pull needs a face, so there is no hint at all while the model can't be read. The lock is
    // handed over by two promises, and the thread must be joined before the test returns.
    EXPECT_EQ(Hint(), "");
    free.set_value();
    writer.join();
    SettledFrames(2);
    EXPECT_EQ(Hint(), "push/pull");
}

TEST_F(PushPullTest, WhatIsHiddenCanStayUntilTheEditIsDone)
{
    Load(peers::MakeBox());
    auto hidden = [&] {
        int count = 0;
        auto access = Root().geometry->WaitReadAccess();
        // Places in the list can be empty, so they are checked before the flag is read.
        for (const auto& one : *access->CurrentGroup()->RenderedGeometries())
            count += one && one->hidden_flag != 0;
        return count;
    };
    auto begin = [&] {
        Hold({0.5, 1.005, 0.5});
        Trigger(true);
        SettledFrames(2);
        ASSERT_EQ(hidden(), 1);
    };
    auto end = [&](Ref<ExecuteOp> edit) {
        // This comes before Cancel(), so that the face is still hidden afterwards. It shows again
        // a frame later if there is no edit, or once the edit's object is destroyed.
        ToolBase::HideUntilDone(edit);
        tool->Cancel();
        Trigger(false);
        EXPECT_EQ(hidden(), 1);
        Frames(1);
    };
    begin();
    end({});
    EXPECT_EQ(hidden(), 0) << "there is no edit to wait for";

    begin();
    auto edit = Root().NewGameObjStructure("Edit")->Add<ExecuteOp>();
    end(edit);
    EXPECT_EQ(hidden(), 1);
    DestroyNow(edit->object);
    Frames(1);
    EXPECT_EQ(hidden(), 0);
}

TEST_F(PushPullTest, AGroupIsLeftAlone)
{
    Load(BoxWithGroup());
    Hold({3, 1, -0.005});
    EXPECT_EQ(Hint(), "can't push/pull group");
    Click();
    EXPECT_FALSE(InUse());
}

TEST_F(PushPullTest, NothingKeepsTheOldModel)
{
    Load(peers::MakeBox());
    // The following steps fill the places that could hold on to the old model: selected faces and
    // edges, a touched point, a finished pull and one that is still going on.
    selection().SetSelection({22, 23}, {{0, 0, 0}, {1, 0, 0}});
    auto touched = std::make_shared<InputPoint>();
    touched->SetPosition(PickAt({0, 0, 0}), nullptr);
    selection().AddInputPoint(std::move(touched));
    Pull({0.5, 1.005, 0.5}, {0.5, 1.313, 0.5});
    Hold({0.3, 1.005, 0.5});
    Trigger(true); // and another one begins
    SettledFrames(3);
    EXPECT_TRUE(InUse());
    // A weak pointer doesn't keep the old model alive, so it expires as soon as the last holder
    // lets go.
    const std::weak_ptr<Geometry> old = Root().geometry;
    Load(peers::MakeSquare());
    SettledFrames(5);
    EXPECT_TRUE(old.expired()) << old.use_count();
}

TEST_F(PushPullTest, AMirroredAndStretchedGroupCountsInItsOwnInches)
{
    NativeTransform nat;
    Matrix4x4d placed = Matrix4x4d::identity;
    placed.m00 = -1;
    placed.m11 = 2;
    nat.Update(placed, Matrix4x4d::Inverse(placed));
    // 0.3 m are 11.811 inches, halved by the stretch along y. The mirrored x turns the sign round,
    // although the direction itself isn't mirrored.
    EXPECT_NEAR(nat.ScaleOfVec3a({0, 1, 0}, 0.3), -5.905511811023622, 1e-12);
}

TEST_F(PushPullTest, InAStretchedAndTurnedGroupAFaceMovesUnlessItWouldSlide)
{
    for (const bool askew : {false, true}) {
        const peers::Placement place = Stretched(askew);
        Load(BoxWithGroup(false, place));
        // The group has to be open, since a closed one is refused as a whole.
        OpenGroup();
        const peers::Point middle = place.Apply({1, 0.5, 0.5});
        const Vector3d at(middle.x, middle.z, middle.y);
        // The face looks along the group's x axis, turned by 30 degrees. When askew, the x part is
        // halved, which tilts the normal away from that axis.
        const Vector3d normal = Vector3d(std::sqrt(0.75) / (askew ? 2 : 1), 0, 0.5).normalized();
        Hold(at + normal * 0.005);
        EXPECT_EQ(Hint(), askew ? "can't push/pull: group transform changes normal" : "push/pull");
        if (!askew) { // in the group's own inches, which are twice as long there
            const Json push = Pull(at + normal * 0.005, at + normal * 0.31);
            // The hand ends 0.31 m from the face, which is 0.155 m in the stretched group, or
            // 6.102 inches.
            EXPECT_NEAR(push["distance"].get<double>(), 6.102362204724409, 1e-9);
        }
    }
}
