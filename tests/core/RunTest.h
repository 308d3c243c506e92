#pragma once
// Each test as a run of its own: an empty data folder, and everything that the process shares
// begins anew.

#include <atomic>
#include <filesystem>
#include <string>

#include <unistd.h>

#include <gtest/gtest.h>

#include "core/EndRun.h"
#include "core/SceneLoader.h"
#include "engine/platform/Files.h"
#include "engine/platform/Preferences.h"

class RunTest : public testing::Test {
protected:
    RunTest()
    {
        static int number = 0;
        folder = std::filesystem::temp_directory_path() /
                 ("quorvane-test-" + std::to_string(getpid()) + "-" + std::to_string(++number));
        std::filesystem::remove_all(folder); // of an earlier process with this number
        engine::UseFolders(folder / "data", folder / "documents");
        engine::Preferences::Reload();
    }
    ~RunTest() override
    {
        EndRun();
        std::filesystem::remove_all(folder);
    }

    // What the main thread does with posted actions in one frame.
    static void RunPosted() { SceneLoader::WaitForAndRunOneShotEvents(0); }

private:
    std::filesystem::path folder;
};
