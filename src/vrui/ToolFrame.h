#pragma once
// What hands, dialogs and menus ask of the tools above them. The tool frame implements and offers
// this (core/Offered.h); before it does, dialogs work without tools. Main thread.

#include "engine/scene/SceneObject.h"

class Controller;
class PopupDialogCanvas;
class PopupMenu;

class ToolFrame {
public:
    virtual ~ToolFrame() = default;

    // No tool hears the hands while a modal dialog is open. Calls come in pairs, never nested.
    virtual void SuspendControllersUpdate(bool hide_overlays) = 0;
    virtual void RestoreControllersUpdate() = 0;
    virtual bool ControllersUpdateWasSuspended() const = 0;
    virtual void TemporarilyHideOverlays() = 0; // until a tool draws again

    // One of the colliders below that canvas is at this hand.
    virtual bool CtrlIsOver(Controller& ctrl, const PopupDialogCanvas& canvas) const = 0;
    // Lets the tool driver hand over the controllers that are inside the colliders of a dialog:
    // adds a PopupDialogTool to its canvas, and a LocalTool to each collider below that has none.
    virtual void AddDialogTool(PopupDialogCanvas& canvas) = 0;

    virtual engine::Ref<PopupMenu> PopupMenuPrefab() const = 0;
    virtual void StartCustomizing() = 0; // controllers get their colours back
};
