/*
 * Gives tests a folder, a way to write a model there, to open it through the program's own
 * handler, and to save it from the background thread. The offers made in SetUp have to stand
 * before a model is opened. Open and Save run frames while they wait, because the work needs the
 * main loop to go on.
 */
#pragma once
// Models that are opened from files and saved, and the boxes that say what went wrong.

#include "files/FileSaver.h"
#include "files/ModelFiles.h"
#include "standalone/IUpperSides.h"
#include "standalone/StandaloneHandler.h"
#include "tools/snapping/SnapTest.h"

// Keeps the text of each box where a test can read it, and opens nothing.
struct Boxes : SnapTestRooms {
    std::vector<std::string> shown;
    void OpenMessageBox(const MessageBoxRequest& box) override { shown.push_back(box.text); }
};

class FilesTest : public SnapTest {
protected:
    void SetUp() override
    {
        SnapTest::SetUp();
        Offer<IUserSide>(&boxes);
        OfferModelFiles();
        OfferLocalEngine();
    }
    // Takes the place of SnapTest's own, which therefore doesn't run for these tests.
    void TearDown() override {}
    // The body runs before the members go, so the offer is taken back while the boxes still exist.
    ~FilesTest() override { TakeBack<IUserSide>(&boxes); }

    engine::Path Write(const std::string& name, const peers::Model& model)
    {
        const engine::Path path = folder / name;
        peers::WriteFrames(path.string(), model.frames);
        return path;
    }
    void Open(const engine::Path& path)
    {
        auto handler = std::make_shared<StandaloneHandler>();
        handler->LoadStandaloneModel(path.string());
        // Waits for both: the hub has to hold this very handler, and the model's update has to be
        // over.
        ASSERT_TRUE(FramesUntil([&] {
            return Hub().StandaloneHandler() == handler && Hub().model_is_updating == false;
        }));
        ASSERT_EQ(Root().local_filename, path.string());
        SettledFrames(2);
    }
    // What it throws comes as text; empty: it worked. `meanwhile` runs once it has begun.
    std::string Save(const engine::Path& path, const std::function<void()>& meanwhile = {})
    {
        std::atomic<bool> done = false;
        std::string failure;
        // The closure has its own copy of the geometry; the rest it reaches by reference, which is
        // why Save waits for it.
        Root().geometry->bkgnd_thread->RWaitForSync([&, geometry = Root().geometry] {
            try {
                FileSaver(geometry).Th_SaveFile(path);
            } catch (const std::exception& error) {
                failure = error.what();
            }
            // Set last: whoever sees it true can read the finished text of the failure.
            done = true;
        });
        if (meanwhile) {
            // The file with ".new" after its name shows that writing has begun, so what runs next
            // falls in the middle of the save.
            while (!std::filesystem::exists(path.string() + ".new"))
                std::this_thread::yield();
            meanwhile();
        }
        EXPECT_TRUE(FramesUntil([&] { return done.load(); }));
        return failure;
    }

    Boxes boxes;
    const engine::Path folder = engine::DocumentsFolder();
};
