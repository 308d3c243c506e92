#pragma once
// Small changes of what is selected.

#include "standalone/C_Base.h"

struct C_SelectMisc {
    // On all faces that have the selected edges. Free-standing edges are always drawn.
    static void SetEdgeVisible(ContentEdit& cedit, bool set_visible);
    static void ReverseFaces(ContentEdit& cedit); // turned over, they stay selected
};
