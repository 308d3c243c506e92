#pragma once
// The tools, as the desktop link sees them: on and off, short texts at the controllers, and
// overlays that blink until an edit is done. The tool frame implements and offers this
// (core/Offered.h). Main thread.

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "engine/scene/SceneObject.h"

class ExecuteOp;

// The copies of a tool's overlays that blink for one edit. They go with this.
class IBlinkingOverlays {
public:
    virtual ~IBlinkingOverlays() = default;
};

class IToolSide {
public:
    virtual ~IToolSide() = default;

    virtual void StartupActivate() = 0;  // a model is there
    virtual void StartCustomizing() = 0; // controllers get their colours back
    virtual void SetTextOnController(const std::string& text, float seconds) = 0;
    // Each frame in the slot of its own, also while tools are suspended.
    virtual void SetSerializeHandler(std::function<void()> send_position) = 0;

    // Copies what the tool shows now, then lets the tool draw afresh. The copies take their
    // materials from `edit`. `selection`: the selection blinks too, for removal or not.
    virtual std::unique_ptr<IBlinkingOverlays>
    DuplicateToBlinkAfterAccept(ExecuteOp& edit, std::optional<bool> selection_for_removal) = 0;
};
