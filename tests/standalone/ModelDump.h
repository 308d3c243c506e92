#pragma once
// The whole model as text: definitions with faces, edges, texts and placements, each in its own
// frame whatever is open, then materials, strokes and axes. Sorted by id, numbers in hexadecimal:
// equal texts mean equal models, to the bit.

#include <string>

class LocalModel;

std::string ModelDump(const LocalModel& model);
