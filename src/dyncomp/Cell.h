#pragma once
// What formulas know of a placed group: its attributes, as cells. They live for one click, and what
// a play writes into them never reaches the model. Main thread.
//
// A cell and its component own each other until whoever made them empties `variables`.

#include <memory>
#include <string>

#include "core/OrderedMap.h"
#include "dyncomp/FormulaValue.h"
#include "geometry/GroupGeometry.h"

struct Cell;

struct DynComponent {
    static constexpr double INCH = 0.0254, CENTIMETER = 0.01;

    std::shared_ptr<GroupGeometry> ggeom;
    OrderedMap<std::u16string, std::shared_ptr<Cell>> variables; // by their lower-case names
    std::u16string name;                                         // as its author wrote it
    double lengthunit = INCH;                                    // of "x", "y" and "z", in metres
};

struct Cell {
    std::shared_ptr<DynComponent> component;
    std::u16string name; // lower case
    DoubleOrString value;
};
