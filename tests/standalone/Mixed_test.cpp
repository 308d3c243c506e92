// Commands of all kinds, one after the other.

#include <random>

#include "link/EditRecords.h"
#include "standalone/ModelDump.h"
#include "standalone/ModellingTest.h"

namespace {

class MixedEdits : public ModellingTest {
protected:
    // A box of its own for each seed, in an empty model.
    void Begin()
    {
        model.Edit([&](ContentEdit& cedit) {
            for (auto& fedef : cedit.EnumFedefs<FaceEdgeDefinition>())
                cedit.RemoveFaceEdgeDefinition(fedef);
            for (auto& [id, gdef] : model.Opened()->subgroups())
                cedit.RemoveGroupDefinition(gdef);
        });
        Box(4, 2, 4);
    }

    // One edit, on a grid of half metres.
    void Edit(std::mt19937& random)
    {
        auto below = [&](int count) { return int(random() % count); };
        const auto faces = Faces();
        const auto edges = Edges();
        const FaceRef face = faces.at(below(int(faces.size())));
        const SymEdge edge = edges.at(below(int(edges.size())));
        const auto sides = face->EnumEdges();
        auto on_face = [&] { // a corner, or the middle of a side
            const SymEdge& side = sides[below(int(sides.size()))];
            return below(2) ? side.v1 : (side.v1 + side.v2) / 2;
        };
        auto half_metres = [&] { return (below(5) - 2) / 2.0; };
        auto way = [&] {
            Vector3d to;
            for (int axis = 0; axis < 3; axis++)
                to[axis] = half_metres();
            return to;
        };
        switch (below(9)) {
        case 0:
        case 1:
        case 2: {
            const Vector3d from = on_face();
            return Run({Line(from, on_face())});
        }
        case 3:
        case 4:
            return Run({PushPull(face, half_metres(), below(4) == 0)});
        case 5:
            return Run({Pick(face), Move(way(), below(3) ? 0 : 1)});
        case 6:
            return Run({Pick(edge), Move(way())});
        case 7:
            return Run({Pick(edge), Simple("edit_delete")});
        case 8:
            Run({Pick(face), Pick(edge), Simple("edit_make_group")});
            auto explode = NewRecord<KExplode>();
            explode->id = Group()->group_id;
            return Run({explode});
        }
    }
};

} // namespace

TEST_F(MixedEdits, LeaveTheModelWhole)
{
    for (int seed = 0; seed < 20; seed++) {
        std::mt19937 random(seed);
        Begin();
        for (int edit = 0; edit < 15 && !Faces().empty(); edit++) {
            SCOPED_TRACE("seed " + std::to_string(seed) + ", edit " + std::to_string(edit));
            Edit(random);
            if (HasFailure())
                return;
        }
    }
}

TEST_F(MixedEdits, GiveTheSameModelEachTime)
{
    std::string first;
    for (int time = 0; time < 2; time++) {
        std::mt19937 random(1);
        Begin();
        for (int edit = 0; edit < 15; edit++)
            Edit(random);
        if (time == 0)
            first = ModelDump(model);
    }
    EXPECT_EQ(ModelDump(model), first);
}
