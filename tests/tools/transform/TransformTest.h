/*
 * Extends the drawing fixture for tools that move geometry: it presses at one place and lets go at
 * another, counts what the model hides meanwhile, and checks that frames go on while a writer
 * holds the model's lock. The counts take read access for their own scope only, so they fit
 * between the frames of a carry. Free helpers read numbers from JSON and compare them within a
 * tolerance.
 */
#pragma once
// Both hands hold a tool that moves things, with the looks that it has in the program.

#include <condition_variable>
#include <shared_mutex>

#include "core/BkgndThread.h"
#include "engine/scene/Template.h"
#include "tools/drawing/DrawingTest.h"
#include "tools/framework/TextOnController.h"

template <class Tool>
class TransformTest : public DrawingTest<Tool> {
protected:
    void SetUp() override
    {
        DrawingTest<Tool>::SetUp();
        engine::Instantiate(engine::Resource<TextOnController>("TextOnController"));
    }
    engine::Ref<engine::MeshHolder> GroupCopy() // a template
    {
        using namespace engine;
        auto source = SceneObject::Create("Copy of groups");
        source->Add<MeshRenderer>()->materials = {
            Material::Create(Resource<Shader>("UnlitTransparent"))};
        return source->Add<MeshHolder>();
    }
    // Presses at one place and lets go at the other.
    void Carry(Vector3d from, Vector3d to, const std::function<void()>& meanwhile = {})
    {
        this->Hold(from);
        this->Trigger(true);
        this->SettledFrames(2);
        this->Hold(to, 60);
        // Runs with the trigger still down, so it sees the tool in mid-carry; the frames after it
        // let what it changed take effect before the release.
        if (meanwhile) {
            meanwhile();
            this->SettledFrames(3);
        }
        this->Trigger(false);
    }
    int Hidden()
    {
        auto access = this->Root().geometry->WaitReadAccess();
        return HiddenOf(*access->CurrentGroup());
    }
    // Looks one level down: neither the current group's own geometries nor those of deeper groups
    // are counted.
    int HiddenInGroups()
    {
        int count = 0;
        auto access = this->Root().geometry->WaitReadAccess();
        for (const auto& group : access->CurrentGroup()->children)
            count += HiddenOf(*group);
        return count;
    }
    // True: these frames went on while another thread was writing to the model.
    bool FramesGoOnWhileTheModelIsBusy(int frames)
    {
        std::mutex guard;
        std::condition_variable changed;
        bool busy = false, drawn = false, in_time = false;
        // The writer keeps the model locked until the frames are done or PATIENCE has passed. If
        // the frames wait for that lock, drawn stays false, the wait times out and in_time becomes
        // false, so the test fails instead of hanging.
        const auto writer = BkgndThread::Start("writer", [&, geometry = this->Root().geometry] {
            std::unique_lock hold(geometry->updates_rwlock);
            std::unique_lock lock(guard);
            busy = true;
            changed.notify_all();
            in_time = changed.wait_for(lock, PATIENCE, [&] { return drawn; });
        });
        std::unique_lock lock(guard);
        // No frame may run before the writer owns the model, or the frames would prove nothing.
        changed.wait(lock, [&] { return busy; });
        // The guard must be free during the frames: on a timeout the writer needs it back before
        // it can leave and unlock the model.
        lock.unlock();
        this->Frames(frames);
        lock.lock();
        drawn = true;
        changed.notify_all();
        lock.unlock();
        // The writer needs the guard once more to wake up, hence the unlock before this. After the
        // join, in_time can be read without a lock.
        writer.Join();
        return in_time;
    }

private:
    static int HiddenOf(const GroupGeometry& group)
    {
        int count = 0;
        // The entries may be empty, and those count as nothing. & binds tighter than &&, so each
        // hidden one adds exactly 1.
        for (const auto& one : *group.RenderedGeometries())
            count += one && one->hidden_flag & AbstractGeometry::HIDDEN;
        return count;
    }
};

inline std::vector<double> Numbers(const peers::Json& list)
{
    return list.get<std::vector<double>>();
}
inline void ExpectNear(const std::vector<double>& found, const std::vector<double>& expected,
                       double tolerance)
{
    // Leaves this helper when the sizes differ, so the loop cannot read past the shorter list. The
    // calling test goes on.
    ASSERT_EQ(found.size(), expected.size());
    for (size_t i = 0; i < found.size(); ++i)
        EXPECT_NEAR(found[i], expected[i], tolerance) << i;
}
