#pragma once
// The two surroundings of the model: the room, while the model fits into it, and outside. Objects
// at the top of the scenes, and directly below, say with this component where they are shown.
//
// Main thread.

#include <vector>

#include "core/SceneLoader.h"
#include "engine/frame/Event.h"
#include "engine/scene/Template.h"

class TableauChanger : public engine::Component {
public:
    enum Tableau { None = 0, Warehouse = 1, Outside = 2 }; // None: not chosen yet
    int tableauxSelection = 0;                             // those in which this object is shown

    static Tableau currentTableau();
    static void UpdateTableau(Tableau new_tableau);
    static std::vector<engine::Ref<TableauChanger>> FindTableauChangers();
    static void UpdateLightProbes(bool outside);
    // After each switch: pages and tools that show which one it is.
    static engine::Event<>& Changed();
};
BOOST_DESCRIBE_STRUCT(TableauChanger, (engine::Component), (tableauxSelection))
