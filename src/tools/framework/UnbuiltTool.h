#pragma once
// Holds the place of a tool in the toolbox until its room is built.

#include "tools/framework/ToolBase.h"

class UnbuiltTool : public ToolBase {
public:
    std::string what; // for the log: "the eraser"

    bool HandleHover(Controller& controller) override;
    Modes EditToolMode() const override { return {false, false}; }

private:
    bool said = false;
};
BOOST_DESCRIBE_STRUCT(UnbuiltTool, (ToolBase), (what))
