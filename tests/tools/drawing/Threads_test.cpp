// For the thread checker as well: both hands work with each tool, in turns, while their model
// changes under them.

#include "tools/drawing/EachTool.h"

using namespace engine;

TYPED_TEST_SUITE(EachTool, DrawingTools);

TYPED_TEST(EachTool, IsUsedByBothHandsWhileUpdatesStreamIn)
{
    constexpr int FRAMES = 1000, CYCLE = 50; // hover, press, drag, release; sometimes cancel
    const peers::Model town = peers::MakeTown();
    const auto camera = Camera::Main();
    this->Load(town);
    this->left().tracked = true;
    std::vector<Vector3d> places; // of the ground, and in groups
    {
        auto access = this->Root().geometry->WaitReadAccess();
        const GroupGeometry& top = *this->Root().geometry->topggeom;
        std::vector<Vector3d> ground;
        for (const auto& one : *top.RenderedGeometries())
            if (const FaceDefinition* face = one->Definition().IfFace())
                for (const Vector3d& vertex : face->EnumVertices())
                    ground.push_back(Vector3d::LerpUnclamped(vertex, face->Center(), 0.2));
        for (const auto& group : top.children)
            for (const auto& one : *group->RenderedGeometries()) {
                places.push_back(one->EnumVertices().front());
                places.push_back(ground[places.size() / 2 % ground.size()]);
            }
    }
    ASSERT_GT(places.size(), 100u);
    int used = 0;
    for (int frame = 0; frame < FRAMES; ++frame) {
        const int cycle = frame / CYCLE, step = frame % CYCLE, hand = cycle % 2;
        camera->SetEnabled(frame % 250 == 200); // updates end in a picture
        if (frame % 250 == 60)
            this->peer.SendModel(town, {}, {}, true);
        if (step == 0)
            this->ChooseSomething(places[size_t(cycle) % places.size()]);
        for (int one : {0, 1}) {
            const Vector3d& place = places[size_t(cycle * 37 + one * 12) % places.size()];
            this->MoveTo(place + Vector3d(0.003, 0.002 + 0.01 * std::max(0, step - 20), 0.001),
                         one);
        }
        this->Trigger(step >= 20 && step < 45, hand);
        if (step == 19)
            this->SettledFrames(2); // so that the press finds something
        this->Frames(1);
        used += this->InUse();
        if (step == 44 && cycle % 5 == 4)
            this->tool->Cancel();
        if (step == 10)
            this->tool->ToolMenuCommands(this->Hand(hand));
        this->peer.Received();
    }
    this->Trigger(false, 0);
    this->Trigger(false, 1);
    camera->SetEnabled(true);
    EXPECT_TRUE(this->FramesUntil([&] { return this->Hub().model_is_updating == false; }));
    EXPECT_GT(used, 0);
    EXPECT_EQ(this->log.Errors(), std::vector<std::string>());
}
