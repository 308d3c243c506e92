#pragma once
// A fresh folder that goes with the test. While it lives, data and documents lie in it, and the
// preferences start empty.

#include <filesystem>
#include <random>

#include "engine/platform/Files.h"
#include "engine/platform/Preferences.h"

class TestFolder {
public:
    TestFolder()
    {
        std::random_device random;
        path = std::filesystem::temp_directory_path() /
               ("quorvane-test-" + std::to_string(random()) + "-" + std::to_string(random()));
        std::filesystem::create_directories(path);
        engine::UseFolders(path / "data", path / "documents");
        engine::Preferences::Reload();
    }
    ~TestFolder()
    {
        engine::Preferences::Reload();
        std::error_code ignored; // a test may have removed it
        std::filesystem::remove_all(path, ignored);
    }
    TestFolder(const TestFolder&) = delete;

    std::filesystem::path path;
};
