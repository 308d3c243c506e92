#pragma once
// Puts tools into the toolbox. Places, names and signs of all icons stand in Toolbox.cpp; the room
// that builds a tool brings only the tool, in its own content:
//
//     static const bool PENCIL = AddTool("Pencil", [](GrayTool& icon) {
//         icon.toolPrefab = Resource<O_Pointer>("Tools/Line Pointer");
//         icon.object->Add<T_Pencil>()->pencilActivePrefab = …;
//     });

#include <functional>
#include <string>

#include "tools/framework/GrayTool.h"

// `display_name`: as in the table.
bool AddTool(std::string display_name, std::function<void(GrayTool& icon)> build);
