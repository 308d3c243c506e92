// The models of the scripted desktop, which is written apart from the program, and its own count of
// what they hold.

#include "geometry/PeerModelTest.h"

#include <gmock/gmock.h>

// Looks for what is near, without a pause.
class Searcher {
public:
    // The thread starts in the initialiser, so stop is declared before search and has its value
    // when the loop first reads it. The loop uses this object, which therefore has to stay in
    // place.
    explicit Searcher(std::shared_ptr<Geometry> geometry)
        : search([this, geometry = std::move(geometry)] {
              for (int i = 0; !stop; i++) {
                  // The points sweep x from -25 to 24, y from 0 to 6 and z from -20 to 19. Access
                  // is taken anew in each round, so the model can change in between.
                  const engine::Vector3 point(i % 50 - 25.0f, i % 7, i % 40 - 20.0f);
                  auto access = geometry->WaitBVHAccess();
                  access->Locate(1e9f, [&](const BVH::Child& node, float) {
                      return node.IsLeaf() ? AsGeometry(node).SqrDistanceToPoint(point)
                                           : node.bbox().SqrDistance(point);
                  });
                  access->AllCurrentFacesAndEdgesNear({Vector3d(point)});
              }
          })
    {
    }
    ~Searcher()
    {
        // The loop ends after its current round. Without the join, destroying the running
        // std::thread would end the program.
        stop = true;
        search.join();
    }

private:
    std::atomic<bool> stop = false;
    std::thread search;
};

class PeerModels : public PeerModelTest, public testing::WithParamInterface<const char*> {};

TEST_P(PeerModels, CountTheSameHereAndThere)
{
    const peers::Model model = peers::MakeModel(GetParam());
    const Searcher searcher(geometry);
    Play(model.frames);
    Settle();
    thread->EmitModelStats();
    EXPECT_EQ(screen.counters, model.counters);
    const auto leaves = Leaves().size();
    EXPECT_EQ(leaves, screen.counters["geometry faces"] + screen.counters["geometry edges"]);

    // The same content comes again as an update and must replace what stands, so the number of
    // leaves stays.
    Play(model.AsUpdate());
    Settle();
    EXPECT_THAT(Leaves(), testing::SizeIs(leaves));
    EXPECT_THAT(log.Warnings(), testing::IsEmpty());
    EXPECT_THAT(log.Errors(), testing::IsEmpty());
    EXPECT_THAT(log.Exceptions(), testing::IsEmpty());
}

TEST_F(PeerModelTest, OneModelReplacesAnotherWhileItLoads)
{
    const auto town = peers::MakeModel("town"), square = peers::MakeModel("square");
    for (int i = 0; i < 5; i++) {
        std::optional<Searcher> searcher(geometry);
        Play(town.frames); // nobody waits for it
        NewModel();
        // Ends the old searcher, which has held its geometry through the change of model, before
        // it starts one on the geometry that is current now.
        searcher.emplace(geometry);
        Play(square.frames);
        Settle();
        EXPECT_EQ(Leaves().size(), 1u);
    }
    EXPECT_THAT(log.Errors(), testing::IsEmpty());
    EXPECT_THAT(log.Exceptions(), testing::IsEmpty());
}

INSTANTIATE_TEST_SUITE_P(, PeerModels, testing::Values("square", "box", "town"));
