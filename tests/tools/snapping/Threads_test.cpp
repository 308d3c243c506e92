// For the thread checker as well: hands ask in each frame while the model changes under them.

#include "tools/snapping/LaserFinder.h"
#include "tools/snapping/SnapTest.h"

using namespace engine;

namespace {

class TwoHandsHover : public SnapTest {
protected:
    void HoverWhile(const std::function<void(int frame)>& change);
    const peers::Model town = peers::MakeTown();
};

} // namespace

void TwoHandsHover::HoverWhile(const std::function<void(int frame)>& change)
{
    Load(town);
    left().tracked = true;
    Camera::Main()->SetEnabled(false); // pictures aren't asked for, and would take minutes
    // Along the edges of what is there, so that something is found.
    std::vector<Vector3d> places;
    {
        auto access = Root().geometry->WaitReadAccess();
        for (const auto& one : *Root().geometry->topggeom->RenderedGeometries())
            for (const Vector3d& vertex : one->EnumVertices())
                places.push_back(vertex);
        for (const auto& group : Root().geometry->topggeom->children)
            for (const auto& one : *group->RenderedGeometries())
                places.push_back(one->EnumVertices().front());
    }
    ASSERT_GT(places.size(), 100u);
    int found = 0;
    for (int frame = 0; frame < 150; ++frame) {
        change(frame);
        OverlayDrawing::BeginDrawing();
        for (int hand : {0, 1}) {
            MoveTo(places[size_t(frame * 37 + hand * 11) % places.size()] +
                       Vector3d(0.004, 0.003, 0),
                   hand);
            // As tools do: a pick, its text, its subspace, a touched point.
            for (int ignore : {0x50, 0x54, 0x23}) {
                auto pick = SnappingTool::FindClosest(Hand(hand), ignore);
                found += !pick->GetText("at ").empty();
                pick->ContainsPoint(pick->GetPoint());
                if (frame % 5 == 0) {
                    auto point = std::make_shared<InputPoint>();
                    point->SetPosition(pick, pick->GetSubspace());
                    selection().AddInputPoint(point);
                }
                SnappingTool::AdjustOpt options;
                options.follow_ctrl = &Hand(hand);
                SnappingTool::AutoAdjust(pick, options);
            }
            LaserFinder::RayTraceAnywhere(Hand(hand));
        }
        OverlayDrawing::EndDrawing();
        Frames(1);
    }
    EXPECT_GT(found, 0); // nothing is found while the model changes
}

TEST_F(TwoHandsHover, WhileUpdatesStreamIn)
{
    HoverWhile([&](int frame) {
        if (frame % 50 == 10)
            peer.SendModel(town, {}, {}, true);
    });
}

TEST_F(TwoHandsHover, WhileGroupsOpenAndClose) // which moves the points of their definitions
{
    HoverWhile([&](int frame) {
        const auto geometry = Root().geometry;
        if (frame % 10 == 0) {
            auto access = geometry->WaitReadAccess();
            const auto& groups = geometry->topggeom->children;
            geometry->bkgnd_thread->RNativeOpenGroup(groups.at(size_t(frame / 10) % groups.size()));
        } else if (frame % 10 == 5) {
            geometry->bkgnd_thread->RNativeCloseGroup(1);
        }
    });
}
