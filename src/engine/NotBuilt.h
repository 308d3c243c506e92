#pragma once
// What a function of the contract throws until it is written. It never silently does nothing.

#include <stdexcept>
#include <string>

namespace engine {

class NotBuilt : public std::logic_error {
public:
    explicit NotBuilt(const std::string& what) : std::logic_error("not built yet: " + what) {}
};

} // namespace engine
