#pragma once
// What the tool frame needs of snapping and selection, and of the way in which the hand that rests
// may teleport. The rooms above implement and offer these (core/Offered.h). Main thread.

#include <memory>

#include "tools/framework/ToolBase.h"

class ISnapping {
public:
    virtual ~ISnapping() = default;

    // ── Life ──
    virtual void Setup() = 0;       // a new model is there: nothing is selected
    virtual void ModelBegins() = 0; // lets go of all that belongs to the last one
    virtual bool IsReady() const = 0;
    virtual void ResetLock() = 0;        // of a line or plane, with the guides of this frame
    virtual void ClearInputPoints() = 0; // the points that were touched
    virtual void ForgetCandidates() = 0; // points on which a hand rests
    virtual void ForgetHaptics() = 0;    // what it felt: the next hover gives a pulse again
    virtual void ClearSelection() = 0;
    virtual void ClearNearbyVertices() = 0;
    virtual void ChangedTopLevelScalePositionRotation(bool more_changes_coming,
                                                      bool screen_is_black) = 0;

    // ── A frame: begin, then the hovers or a drag, then end ──
    virtual void BeginFrame() = 0;                 // draws the box round the opened group
    virtual void BeginHover(Controller& hand) = 0; // its tool is asked next
    virtual void EndHovers() = 0; // no use began: the hand that rests shows its snap point, too
    virtual void EndDrag(bool show_other_hand) = 0; // where it would snap
    virtual void EndFrame() = 0;                    // draws guide and section plane
    // From now on; none: every vertex counts.
    virtual void IgnoreVertices(std::shared_ptr<const IgnoreVertexTable> moving) = 0;

    // ── The selection ──
    // At the end of each frame: shows it if it has changed, and tells the desktop once no tool is
    // in use.
    virtual void UpdateSelectionDisplay(engine::Color color, bool tool_in_use) = 0;
    virtual OverlayList* SelectionOverlays() = 0; // for the copies that blink; none: nothing shows
};

class IOtherHandTeleports {
public:
    virtual ~IOtherHandTeleports() = default;
    virtual bool CanTeleport() const = 0; // false: nothing is offered
    virtual void StartTeleport(Controller& controller) = 0;
    virtual bool HandleTeleport(Controller& controller) = 0; // true: it goes on
    virtual void AcceptTeleport() = 0;
    virtual void CancelTeleport() = 0;
    virtual engine::Ref<O_Pointer> GetBlinkingTeleportRing(float alpha) = 0;
};
