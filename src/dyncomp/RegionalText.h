#pragma once
// What formulas do by the conventions of the user's region: how numbers and money are written, what
// counts as the same text, and capitals. Main thread.

#include <optional>
#include <string>
#include <string_view>

namespace regional {

std::optional<double> ReadNumber(std::u16string_view text);
std::u16string Money(double amount, std::optional<int> decimals); // none: as usual there
std::u16string TitleCase(std::u16string_view text);

struct Place {
    size_t begin, end;
};
// The first one from there on; none: there is none.
std::optional<Place> Find(std::u16string_view needle, std::u16string_view text, size_t from);

} // namespace regional
