#pragma once
// Two tools for checks, which drive the tool frame from end to end. The setting `toys` brings them
// into the toolbox: "1" only that, "pen" and "eye" also put that one into both hands. So does the
// name of any other tool there; the preference `toys` changes it while the program runs.

#include "tools/framework/ToolSelectionUI.h"

class T_ToyPen : public ToolBase { // draws one line
public:
    engine::Ref<O_Pointer> toyPenPointer;

    bool HandleHover(Controller& controller) override;
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    void HandleAccept() override;
    void HandleCancel() override;

private:
    struct ToyLine {
        Vector3d start, end;
        TypedLength length;
    };
    PerUse<ToyLine> line{*this};
};
BOOST_DESCRIBE_STRUCT(T_ToyPen, (ToolBase), (toyPenPointer))

class T_ToyEye : public ToolBase { // edits nothing
public:
    engine::Ref<O_Pointer> toyEyePointer;

    bool HandleHover(Controller& controller) override;
    void HandleAccept() override;
    void HandleCancel() override;
    bool AlwaysStopAfterTriggerRelease() override { return true; }
    Modes EditToolMode() const override { return {false, false}; }
    void PrepareMenuOptions(const AddGrayedToolDelegate& add_tool) override; // two commands
};
BOOST_DESCRIBE_STRUCT(T_ToyEye, (ToolBase), (toyEyePointer))

class Toys : public engine::Component { // puts them into the toolbox, and into the hands
public:
    void OnFrame() override;

private:
    void OpenBrowser(); // once, when a model is there
    void OpenAvatar();
    std::vector<engine::Ref<Controller>> given;
    std::string in_hand;
};
BOOST_DESCRIBE_STRUCT(Toys, (engine::Component), ())
