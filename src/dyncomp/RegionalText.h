#pragma once
// What formulas do by the conventions of the user's region: how numbers and money are written, what
// counts as the same text, and capitals. Main thread.

#include <optional>
#include <string>
#include <string_view>

#include "core/FunctionRef.h"

namespace regional {

std::optional<double> ReadNumber(std::u16string_view text);
std::u16string Money(double amount, std::optional<int> decimals); // none: as usual there
std::u16string TitleCase(std::u16string_view text);

struct Place {
    size_t begin, end;
};
// Shows where the needle stands, from there on and without overlaps, until the answer is false.
void ForEach(std::u16string_view needle, std::u16string_view text, size_t from,
             FunctionRef<bool(Place found)> see);

} // namespace regional
