#pragma once
// How an edit fails. Whoever runs it tells the person, or only the log.

#include <stdexcept>
#include <string>

// The edit doesn't fit the model as it is now, or carries numbers that aren't finite. Only logged.
struct BadInternalState : std::runtime_error {
    explicit BadInternalState(const std::string& what = "the edit doesn't fit the model")
        : std::runtime_error(what)
    {
    }
};

// The engine can't do this. The box "Not implemented" names it.
struct MissingOperation : std::runtime_error {
    explicit MissingOperation(const std::string& opname) : std::runtime_error(opname) {}
};
