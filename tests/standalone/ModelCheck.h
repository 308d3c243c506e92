#pragma once
// What must hold after every edit, undo and redo. Call it through the macro, which says where:
//
//     CHECK_MODEL(model);

#include <string>
#include <vector>

#include <gmock/gmock.h>

class LocalModel;

// What is wrong, a sentence each:
// 1. Ids are above 0 and unique. What is placed stands in the model's table, and never in itself.
// 2. Loops have three corners or more, finite and in their plane, none twice in a row. The outline
//    runs round the normal, holes run the other way and lie inside.
// 3. No two faces of one plane cover each other.
// 4. No vertex lies inside an edge, no edge is there twice, none lies free on the side of a face.
//    What the test itself put into the model that way is its own affair.
// 5. Each visible place has as many entries as its definition has members.
std::vector<std::string> ModelCheck(const LocalModel& model);

#define CHECK_MODEL(model) ASSERT_THAT(ModelCheck(model), testing::IsEmpty())
