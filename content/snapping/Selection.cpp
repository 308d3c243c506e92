// The selection, with all that tools draw with.

#include "snapping/Selection.h"
#include "content/tools/overlays/Assets.h"

ENGINE_ASSET("Selection", [](Selection& selection) { FillSelectionAssets(selection); })

ENGINE_FOLDER("snapping", {"Selection"})
