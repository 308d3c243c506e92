#pragma once
// "Save", as the desktop asks for it. The select tool implements and offers this (core/Offered.h).
// Main thread.

#include <string>

class ISaveCommand {
public:
    virtual ~ISaveCommand() = default;
    virtual void ExecuteSave(const std::string& file_name) = 0; // asks the desktop
};
