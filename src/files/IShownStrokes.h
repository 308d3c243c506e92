#pragma once
// The freehand strokes that are shown, for a copy of a model that comes from a desktop. Whoever
// shows them offers this (core/Offered.h). A local model keeps its own strokes.

#include <vector>

#include "wire/QCommand.h"

class IShownStrokes {
public:
    virtual ~IShownStrokes() = default;
    // Main thread. Layer by layer, with the layer's name in `newlayer` of its first stroke alone;
    // `pts` in metres, and `n` three times their number.
    virtual std::vector<QNoteLine> Strokes() = 0;
};
