#pragma once
// A model that is viewed from the cloud: it comes as compressed blocks, which are kept in a file
// for the next visit. The same channel tells who else views it, and where they are.
//
// Main thread, unless it says otherwise.

#include <cstdint>
#include <optional>
#include <string>

struct CloudCache {   // what is stored of a cloud model
    int64_t size = 0; // bytes
    bool complete = false;

    static std::optional<CloudCache> Find(const std::string& token); // none: never visited
};
