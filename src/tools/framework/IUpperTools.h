#pragma once
// What the toolbox and the context menu ask of rooms above the tool frame. Each room offers its own
// (core/Offered.h); while nobody does, there is nothing to animate and no line to add. Main thread.

#include <memory>
#include <vector>

#include "tools/overlays/IPick.h"
#include "vrui/PopupMenuItem.h"

class Controller;

class IAnimations {
public:
    virtual ~IAnimations() = default;
    virtual void DeactivateAnimations(bool reset_animation_finder, bool model_was_updated) = 0;
    virtual void ResetAnimationFinder() = 0; // groups have turned, or a tag shows or hides them
};

class IEditMenuLines { // of the select tool
public:
    using Picks = std::vector<std::shared_ptr<IPick>>;
    virtual ~IEditMenuLines() = default;
    // `under_hand`: what the tool of that hand has just shown as picked.
    virtual std::vector<PopupMenuItem>
    PrepareCommonMenuOptionsForAnyEditTool(Controller& ctrl, const Picks& under_hand) = 0;
};

class IMeasuringLines { // of the section plane, then of the tape measure
public:
    virtual ~IMeasuringLines() = default;
    virtual void AddSectionPlaneCommands(std::vector<PopupMenuItem>& items) = 0;
    virtual void AddGuidePointCommands(std::vector<PopupMenuItem>& items) = 0;
    virtual void OverlayGuide() = 0; // in each frame in which there is one: its point and line
};

class IVoice { // of a session with others
public:
    virtual ~IVoice() = default;
    virtual bool IsRunning() const = 0;
    virtual bool IsSendingVoiceData() const = 0;
    virtual void SendVoiceData(bool on) = 0;
};
