#include <future>

#include "tools/drawing/EachTool.h"

using namespace engine;

TYPED_TEST_SUITE(EachTool, DrawingTools);

TYPED_TEST(EachTool, CreatesNoObjectInADragAndKeepsNoOldModel)
{
    this->Load(peers::MakeBox());
    const std::weak_ptr<Geometry> old = this->Root().geometry;
    for (bool again : {false, true}) {
        this->ChooseSomething({0, 1, 0});
        this->Hold({0.3, 1.004, 0.052}, 5);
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

// Who waited for the model would wait for ever.
TYPED_TEST(EachTool, HoversAndDragsWhileTheModelIsBusy)
{
    this->Load(peers::MakeBox());
    this->ChooseSomething({0, 1, 0});
    this->Hold({0.3, 1.004, 0.052}, 5);
    for (bool drags : {false, true}) {
        if (drags)
            this->Trigger(true);
        this->SettledFrames(2);
        ASSERT_EQ(this->InUse(), drags);
        this->Hold({0.35, 1.004, 0.1}, 5);
        std::promise<void> taken, free;
        std::thread writer([&] {
            std::unique_lock hold(this->Root().geometry->updates_rwlock);
            taken.set_value();
            free.get_future().wait();
        });
        taken.get_future().wait();
        for (int i = 0; i < 10; ++i) {
            this->MoveTo({0.35, 1.004, 0.1 + 0.01 * i});
            this->Frames(1);
        }
        free.set_value();
        writer.join();
        this->SettledFrames(2);
    }
    this->tool->Cancel();
}
