#pragma once
// Lets a hand play a label's voice whatever tool it holds: it touches the loudspeaker.

#include <deque>

#include "notes/TextNoteDisplay.h"
#include "tools/framework/LocalTool.h"

class T_Loudspeaker : public ToolBase { // on the icon
public:
    void SetDpy(Controller& ctrl, const TextNoteDisplay& display)
    {
        ctrl.GetAdditionalData(ctrl_dpys) = TextLabel(display);
    }
    bool HandleHover(Controller& ctrl) override;
    Modes EditToolMode() const override { return {false, false}; }
    bool WorksWithConnection() const override { return true; } // says itself that there is none

private:
    std::deque<TextLabel> ctrl_dpys;
};

class LocalToolForLoudspeaker : public LocalTool { // below it, with the collider
public:
    engine::Ref<ToolBase> FetchLocalToolBase(Controller& ctrl) override;
    bool AcceptController(Controller& ctrl) override; // not the text tool, which does it itself
};

BOOST_DESCRIBE_STRUCT(T_Loudspeaker, (ToolBase), ())
BOOST_DESCRIBE_STRUCT(LocalToolForLoudspeaker, (LocalTool), ())
