#pragma once
// What holds for each drawing tool is tested with all of them.

#include "tools/drawing/DrawingTest.h"
#include "tools/drawing/T_Box.h"
#include "tools/drawing/T_Circle.h"
#include "tools/drawing/T_CopyAlongSpline.h"
#include "tools/drawing/T_Drape.h"
#include "tools/drawing/T_Eraser.h"
#include "tools/drawing/T_Extrude.h"
#include "tools/drawing/T_FreeHand.h"
#include "tools/drawing/T_Offset.h"
#include "tools/drawing/T_Pencil.h"
#include "tools/drawing/T_PencilArc.h"
#include "tools/drawing/T_PushPull.h"
#include "tools/drawing/T_Rectangle.h"
#include "tools/framework/TextOnController.h"

template <class Tool>
class EachTool : public DrawingTest<Tool> {
protected:
    void SetUp() override
    {
        DrawingTest<Tool>::SetUp();
        engine::Instantiate(engine::Resource<TextOnController>("TextOnController"));
    }
    // Some tools need a path that is selected before.
    void ChooseSomething(const Vector3d& corner)
    {
        if constexpr (std::is_same_v<Tool, T_CopyAlongSpline>) {
            this->selection().ClearSelection();
            this->selection().AddToSelection(corner, corner + Vector3d(1, 0, 0));
        }
    }
};
using DrawingTools =
    testing::Types<T_Pencil, T_PushPull, T_Rectangle, T_Circle, T_PencilArc, T_Offset, T_FreeHand,
                   T_Eraser, T_Box, T_Extrude, T_Drape, T_CopyAlongSpline>;
