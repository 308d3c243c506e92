// The selection, with all that tools draw with.

#include "tools/snapping/Selection.h"
#include "content/tools/overlays/Assets.h"

using namespace engine;

ENGINE_MATERIAL("Snapping/Nearby corners", "NearbyPoints", [](Material&) {})
ENGINE_MATERIAL("Snapping/Nearby edges", "NearbyPoints", [](Material&) {})

ENGINE_ASSET("Selection", [](Selection& selection) {
    FillSelectionAssets(selection);
    selection.looks.nearbyVerticesMaterials = {Resource<Material>("Snapping/Nearby corners"),
                                               Resource<Material>("Snapping/Nearby edges")};
})

ENGINE_FOLDER("tools/snapping", {"Selection"})
