#pragma once
// Fixes the model at one place in the real room, for people who see both. The settings page of the
// scenes starts it; no icon of the toolbox does. Main thread.

#include "vrui/Controller.h"

class IFixedModelPage { // that page; it offers itself (core/Offered.h)
public:
    virtual ~IFixedModelPage() = default;
    virtual void ChangedFixedModel() = 0; // fixed, or free again
};

class T_FixingModel {
public:
    // The hand places it in four steps. `quick`: it is fixed where it stands.
    static void PositionModelInSpace(Controller& ctrl, bool quick);
    static void ToggleLockToChosenPosition(); // frees it, or brings it back to where it was fixed
    static bool HasSavedFixedPosition();
};
