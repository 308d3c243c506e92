#pragma once

#include "tools/overlays/SelectionAssets.h"

// The looks of the selection asset that all tools share.
void FillSelectionAssets(SelectionAssets& assets);
