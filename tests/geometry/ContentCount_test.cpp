#include "geometry/ContentCount.h"

#include <gtest/gtest.h>

#include "geometry/EdgeDefinition.h"

namespace {

using Definition = std::shared_ptr<ComponentDefinition>;

Definition WithOneEdge()
{
    auto cdef = std::make_shared<ComponentDefinition>();
    cdef->face_edge_definitions.emplace().push_back(
        std::make_shared<EdgeDefinition>(1, Vector3d(), Vector3d(1, 0, 0)));
    return cdef;
}
void Place(const Definition& inside, const Definition& around, int times = 1)
{
    for (int i = 0; i < times; ++i) {
        auto placed = std::make_shared<GroupDefinition>();
        placed->group_id = int(around->subgroups().size()) + 1;
        placed->cdef = inside;
        around->AddSubgroup(placed);
    }
}

} // namespace

TEST(ContentCount, HoldsMoreThan32Bits)
{
    Definition content = WithOneEdge();
    for (int level = 0; level < 10; ++level) {
        auto around = std::make_shared<ComponentDefinition>();
        around->face_edge_definitions.emplace();
        Place(content, around, 10);
        content = around;
    }
    EXPECT_EQ(CountContent(*content).edges, 10'000'000'000);
}

TEST(ContentCount, EndsWhereADefinitionIsPlacedInsideItself)
{
    const Definition outer = WithOneEdge(), inner = WithOneEdge();
    Place(inner, outer, 2);
    Place(outer, inner);
    EXPECT_EQ(CountContent(*outer).edges, 3);
    EXPECT_FALSE(inner->InfoStatistics()) << "a total that was cut short has been kept";
    inner->ClearSubgroups(); // the ring would keep itself alive
}
