#pragma once
// Lays a grid of markers on the floor of a scene, round its own place.

#include "engine/scene/Template.h"

class FloorGrid : public engine::Component {
public:
    // ── Set in the scene ──
    engine::Ref<engine::SceneObject> gridPoint; // what is copied; hidden itself
    int columns = 0, rows = 0;                  // along x, along z
    float pointSpacing = 1;                     // metres

    void OnCreated() override;
};
BOOST_DESCRIBE_STRUCT(FloorGrid, (engine::Component), (gridPoint, columns, rows, pointSpacing))
