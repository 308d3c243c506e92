// Whole edits on a local model: applied, undone and redone.

#include <gmock/gmock.h>

#include "standalone/LocalModel.h"
#include "standalone/ModelCheck.h"
#include "standalone/ModelDump.h"

using testing::ElementsAre;
using testing::IsEmpty;
using Loop = FaceDefinition::Loop;

namespace {

FaceRef Square(double x, double z)
{
    return ContentEdit::TryCreateFaceDefinition(
        Loop(std::vector<Vector3d>{{x, 0, z}, {x, 0, z + 1}, {x + 1, 0, z + 1}, {x + 1, 0, z}}),
        {});
}

} // namespace

TEST_F(LocalModelTest, UndoAndRedoLeadToTheSameModelsBitForBit)
{
    const std::string empty = ModelDump(model);
    model.Edit([](ContentEdit& cedit) { cedit.AddFaceEdgeDefinition(Square(0, 0)); }, "First");
    CHECK_MODEL(model);
    const std::string first = ModelDump(model);
    model.Edit(
        [](ContentEdit& cedit) {
            auto face = cedit.EnumFedefs<FaceDefinition>().Collect().at(0);
            cedit.RemoveFaceEdgeDefinition(face);
            cedit.AddFaceEdgeDefinition(Square(0.1, 0.3));
        },
        "Second");
    CHECK_MODEL(model);
    const std::string second = ModelDump(model);
    EXPECT_NE(first, second);
    EXPECT_THAT(model.UndoNames(), ElementsAre("First", "Second"));

    model.Undo();
    EXPECT_EQ(ModelDump(model), first);
    model.Undo(5);
    EXPECT_EQ(ModelDump(model), empty);
    CHECK_MODEL(model);
    EXPECT_THAT(model.RedoNames(), ElementsAre("Second", "First"));
    model.Redo(2);
    EXPECT_EQ(ModelDump(model), second);
    CHECK_MODEL(model);
}
