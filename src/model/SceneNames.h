#pragma once
// A model opens at the scene whose name ends with this mark, in whatever case. Any thread.

#include "engine/platform/Text.h"

inline constexpr std::string_view SUFFIX_AUTO = " [Quorvane auto]";

inline bool IsAutomaticScene(std::string_view name)
{
    return name.size() >= SUFFIX_AUTO.size() &&
           engine::FoldCase(name.substr(name.size() - SUFFIX_AUTO.size())) ==
               engine::FoldCase(SUFFIX_AUTO);
}
