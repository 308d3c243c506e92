#pragma once
// Both hands hold the animation tool, before components that a scripted desktop has sent.

#include "dyncomp/T_Animation.h"
#include "tools/drawing/DrawingTest.h"

class AnimationTest : public DrawingTest<T_Animation> {
protected:
    using Group = std::shared_ptr<GroupGeometry>;

    void Prepare(T_Animation& tool) override
    {
        tool.cubeMesh = engine::Resource<engine::Mesh>("Cube");
    }
    // By its number among the blocks.
    Group Find(int block)
    {
        auto access = Root().geometry->WaitReadAccess();
        std::vector<Group> open{Root().geometry->topggeom};
        while (!open.empty()) {
            const Group ggeom = open.back();
            open.pop_back();
            if (ggeom->gdef->group_id == 41 + block)
                return ggeom;
            open.insert(open.end(), ggeom->children.begin(), ggeom->children.end());
        }
        throw std::out_of_range("there is no such block");
    }
    void Shift(const Group& ggeom, float x) // of its place in the group around it
    {
        Animator::FindAnimator(ggeom)->UpdatePosition(0, x);
    }
    // As a laser click starts it; then until it has ended.
    void Play(const Group& ggeom)
    {
        ASSERT_TRUE(tool->plays.StartAnimation(true, ggeom, Hand()));
        tool->plays.StartUsingTool(Hand());
        ASSERT_TRUE(FramesUntil([&] { return !tool->plays.AnimationIsRunning(); }));
        SettledFrames(3);
    }
};
