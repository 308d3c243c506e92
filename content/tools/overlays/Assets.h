#pragma once

#include "engine/gpu/Queue.h"
#include "tools/overlays/SelectionAssets.h"

// A see-through colour on the model's faces.
inline void Tint(engine::Material& m, engine::Color color)
{
    m.Set("_Color", color);
    m.queue = engine::Queue::TINTS;
}

// The looks of the selection asset that all tools share.
void FillSelectionAssets(SelectionAssets& assets);
