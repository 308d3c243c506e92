#pragma once
// What formulas know of a placed group: its attributes, as cells. They live for one click, and what
// a play writes into them never reaches the model. Main thread.
//
// A cell and its component own each other until whoever made them empties `variables`.

#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>

#include "dyncomp/FormulaValue.h"
#include "geometry/GroupGeometry.h"

struct Cell;

struct DynComponent {
    static constexpr double INCH = 0.0254, CENTIMETER = 0.01;

    std::shared_ptr<GroupGeometry> ggeom;
    std::unordered_map<std::u16string_view, std::shared_ptr<Cell>> variables; // by their own names
    std::u16string name;      // as its author wrote it
    double lengthunit = INCH; // of "x", "y" and "z", in metres

    void Add(std::shared_ptr<Cell> cell); // in place of one with that name
};

struct Cell {
    std::shared_ptr<DynComponent> component;
    std::u16string name; // lower case
    DoubleOrString value;
};

inline void DynComponent::Add(std::shared_ptr<Cell> cell)
{
    variables.erase(cell->name); // its key is the old cell's own
    variables.emplace(cell->name, cell);
}
