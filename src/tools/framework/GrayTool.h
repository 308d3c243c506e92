#pragma once
// One icon of the toolbox, with the tool or the command behind it.

#include "tools/overlays/O_Pointer.h"

class GrayTool : public O_Pointer {
public:
    // ── Set in the template ──
    std::string toolName;              // what people read
    engine::Ref<O_Pointer> toolPrefab; // shown at the hand that holds the tool

    engine::Ref<GrayTool> submenuFrom; // of an icon below another
    engine::Vector3 tool_xyz{0};       // in the flat layout, toolbox units
};
BOOST_DESCRIBE_STRUCT(GrayTool, (O_Pointer), (toolName, toolPrefab))
