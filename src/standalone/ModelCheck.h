#pragma once
// What must hold after every edit, undo and redo. Tests ask it, and builds for development after
// each edit of a person. Geometry thread.

#include <string>
#include <vector>

#include "standalone/DefinitionRefs.h"

// What is wrong, a sentence each. `definitions`: the model's whole table.
// 1. Ids are above 0 and unique. What is placed stands in the model's table, and never in itself.
// 2. Loops have three corners or more, finite and in their plane, none twice in a row. The outline
//    runs round the normal, holes run the other way and lie inside.
// 3. No face covers itself or another one in its plane.
// 4. No vertex lies inside an edge, no edge is there twice, none lies free on the side of a face.
//    What came into the model that way, with a file, is its own affair.
// 5. Each visible place has as many entries as its definition has members.
std::vector<std::string> ModelCheck(const std::vector<CDefRef>& definitions);
bool ModelCheckIsQuick(const std::vector<CDefRef>& definitions); // takes some milliseconds at most
