#pragma once
// Where model files and exports lie on this device, and what new ones are called. Main thread,
// unless it says otherwise.

#include <optional>
#include <string>
#include <string_view>

#include "engine/platform/Files.h"

struct OpenModelDialog {
    static constexpr std::string_view EXTENSION = ".quorvane"; // of model files

    // Folders; made when they are missing. Throws when that can't be done, and the person is told.
    static engine::Path GetModelDirectory();
    static engine::Path GetExportDirectory();
    // As people know that path from their device.
    static std::string GetUserDisplayDirectory(const engine::Path& path);

    // The whole path of a file that doesn't exist yet: "House 3" gives "House 4.quorvane", or a
    // higher number; without a name it is "Untitled 1.quorvane". None: the folder can't be read,
    // and the person has been told.
    static std::optional<engine::Path> TryGetNextFreeFileName(const std::string& opt_orgname = {});
    // What the person typed, fit for the name of a file without its extension: what no name may
    // hold becomes "_", and long ones are cut. May be empty. Any thread.
    static std::string ValidFileName(std::string_view name);

private:
    static engine::Path GetStorageDirectory(const std::string& folder);
    static engine::Path RetryStorageDirectory(const std::string& folder);
};
