#pragma once
// The signs of all tools, in one style: a white drawing on a coloured tile with round corners. In
// the toolbox a tile is an icon; on a needle it is the pointer of the hand that holds the tool.
// Lengths are metres.

#include <string>

#include "tools/framework/GrayTool.h"

namespace signs {

// What a tool is about decides the colour of its tile.
enum class Kind { Look, Select, Draw, Change, Measure, Paint, Command };
engine::Color ColorOf(Kind kind);

// A drawing on a field of 24 × 24 units, Y up, as parts that are separated by ";". Each part is a
// letter and numbers:
//     l x y x y …       a line through these points        - x y x y …   the same, dashed
//     f x y x y …       a filled polygon                   d x y r       a disc
//     o x y r           a circle                           a x y r a b   an arc from a to b degrees
// Small letters draw in white, capital ones take away.
engine::Ref<engine::Texture> Drawing(const std::string& parts);
// The same in a colour, on nothing: for lines of menus.
engine::Ref<engine::Texture> Picture(const std::string& parts, engine::Color color);

// The tile, standing upright with its face towards -Z.
constexpr float ICON_SIZE = 0.056f;
engine::Ref<engine::SceneObject> AddTile(engine::Ref<engine::Transform> parent, Kind kind,
                                         const std::string& parts, float size = ICON_SIZE);
// An icon without a tool, for commands: give it a name and what it does.
engine::Ref<GrayTool> FillCommand(engine::SceneObject& root, const std::string& parts,
                                  const char* display_name, const char* tool_name, int overlay_id);
engine::Ref<engine::Mesh> Rod(); // diameter 1, height 2 along Y

} // namespace signs
