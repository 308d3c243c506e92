#pragma once
// Keeps the labels of one frame from covering each other: those of short sides meet in the middle
// of the shape. Each gives way to the ones before it, by as little as the eyes need, and a hand
// that points at its middle: labels are clicked within twice their size, and the first one takes
// it.
//
// Positions are in the world. Main thread.

#include <array>
#include <vector>

#include "engine/scene/Value.h"

class LabelsApart {
public:
    using Corners = std::array<engine::Vector3, 4>; // one after the other round the label

    void Clear() { placed.clear(); }
    // How far the label moves, as seen from the head, which stays where it is within a frame. The
    // label then has that place.
    engine::Vector3 Place(const Corners& label, engine::Vector3 head);

private:
    struct Cone { // from the head, round a label
        engine::Vector3 direction;
        float spread; // half of its width, a metre from the head
    };
    struct Placed {
        Corners corners;
        Cone cone;
    };
    static Cone ConeRound(const Corners& label, engine::Vector3 head);

    std::vector<Placed> placed;
};
