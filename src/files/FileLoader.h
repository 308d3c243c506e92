#pragma once
// Opens a model file: hands its records to the link, as if a desktop streamed them, a slice in each
// frame.

#include <functional>

#include "engine/platform/Files.h"

struct FileLoader {
    // Main thread. `done` runs once all is handed over; the model may still be built then. If that
    // fails, a box says why and `done` never runs. A file that is still being opened is given up.
    static void OpenFile(const engine::Path& path, std::function<void()> done);
};
