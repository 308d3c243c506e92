#pragma once
// What the drawing tools can use of the selection: its faces and edges. While it has none, they
// take what is under the hand.
//
// Main thread.

#include "tools/snapping/Selection.h"

struct SelectedShape {
    static bool IsThere(); // quick: tools ask in each frame
    // In the order of selecting.
    static std::vector<Picks::Pick> Items();
    // The same; faces that are known by their ids only, such as the desktop's, get their places.
    static std::vector<Picks::Pick> PlacedItems(const Geometry::ReadAccess& access);
    // "can't offset group" while something else is selected, too; otherwise empty.
    static std::string Refusal(const std::string& action);
};
