#pragma once
// What the tool frame needs of snapping and selection, and of the way in which the hand that rests
// may teleport. The rooms above implement and offer these (core/Offered.h). Main thread.

#include "tools/overlays/IPick.h"
#include "tools/overlays/O_Pointer.h"

class Controller;

class ISnapping {
public:
    virtual ~ISnapping() = default;
    virtual void Setup() = 0;       // a new model is there: nothing is selected
    virtual void ModelBegins() = 0; // lets go of all that belongs to the last one
    virtual bool IsReady() const = 0;
    virtual void ResetLock() = 0;        // of a line or plane, with the guides of this frame
    virtual void ClearInputPoints() = 0; // the points that were touched
    virtual void ForgetCandidates() = 0; // points on which a hand rests
    virtual void ClearSelection() = 0;
    virtual void ClearNearbyVertices() = 0;
    // The hand that rests shows its snap point, too. Without a pick it looks for one.
    virtual void AddOtherInputPointsForHover(Controller& idle_ctrl,
                                             const std::shared_ptr<IPick>& pick) = 0;
    virtual void AddOverlayExplicitGuidePoint() = 0; // of the tape measure, if there is one
    virtual void OverlayOpenedGroup() = 0;           // the box around it, unless that is the model
    // At the end of each frame: shows the selection if it has changed, and tells the desktop once
    // no tool is in use.
    virtual void UpdateSelectionDisplay(engine::Color color, bool tool_in_use) = 0;
    virtual void ChangedTopLevelScalePositionRotation(bool more_changes_coming,
                                                      bool screen_is_black) = 0;
};

class IOtherHandTeleports {
public:
    virtual ~IOtherHandTeleports() = default;
    virtual void StartTeleport(Controller& controller) = 0;
    virtual bool HandleTeleport(Controller& controller) = 0; // true: it goes on
    virtual void AcceptTeleport() = 0;
    virtual void CancelTeleport() = 0;
    virtual engine::Ref<O_Pointer> GetBlinkingTeleportRing(float alpha) = 0;
};
