#pragma once
// The one-byte colour of an edge. The desktop's dash styles and the frame of a definition whose
// content was skipped are "colours" too: the edge shaders draw them with a pattern.

#include <cstdint>

enum class EdgeColor : uint8_t {
    Black = 0,
    Alternate = 1,  // edges of groups that are shown in the alternate look
    CustomBase = 2, // one slot for each material that colours edges
    CustomLast = 241,
    SkippedContentFrame = 242,
    DashedBase = 242, // 243 to 253: the desktop's dash styles 1 to 11
    DashedLast = 253,
    HiddenShortDash = 254, // these two belong to edges that are drawn only when hidden ones are
    SoftRegularDash = 255,
};

constexpr bool IsAlwaysVisible(EdgeColor color)
{
    return color < EdgeColor::HiddenShortDash;
}
constexpr bool IsDashStyle(EdgeColor color)
{
    return color > EdgeColor::DashedBase && color <= EdgeColor::DashedLast;
}
