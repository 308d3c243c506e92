#pragma once
// The program with a desktop beside it.

#include <chrono>
#include <utility>

#include <gmock/gmock.h>

#include "Patience.h"
#include "peers/Peer.h"
#include "stage/StageProcess.h"

class StageTest : public testing::Test {
protected:
    using Json = peers::Json;

    explicit StageTest(std::vector<std::string> arguments = {}) : stage(std::move(arguments)) {}

    // The first one sees what the desktop has sent, unless that's more than the link holds.
    void Frames(int n, double dt = 1 / 72.0)
    {
        peer.IsWritten(2);
        stage.Do(Json{{"do", "frames"}, {"n", n}, {"dt", dt}}.dump());
    }
    template <class Holds>
    bool FramesUntil(Holds holds)
    {
        const auto end = std::chrono::steady_clock::now() + PATIENCE;
        while (!holds()) {
            if (std::chrono::steady_clock::now() > end)
                return false;
            Frames(1);
        }
        return true;
    }
    void Load(const peers::Model& model)
    {
        peer.SendModel(model);
        EXPECT_TRUE(FramesUntil(
            [&] { return peer.Wait({{"cmd", "stat"}, {"ev", "model group bytes"}}, 0); }));
    }
    virtual void Hand(Json change, const char* hand = "right")
    {
        change.update({{"do", "hand"}, {"hand", hand}});
        stage.Do(change.dump());
    }
    std::vector<std::string> Logged(const std::string& start) // since the last time
    {
        std::vector<std::string> found;
        const engine::JsonValue log = stage.Do(R"({"do":"log"})");
        for (auto& line : log.At("lines").List())
            if (line.At("text").Text().starts_with(start))
                found.push_back(line.At("text").Text());
        return found;
    }
    // Objects, meshes, materials and textures that exist once everything rests: what only updates
    // of the shadows need goes 5 s after the last one.
    std::vector<int> Live()
    {
        std::vector<int> counts, before;
        do { // something late may still have changed the shadows
            before = std::exchange(counts, {});
            Frames(6 * 72);
            const engine::JsonValue counters = stage.Do(R"({"do":"counters"})");
            for (const char* what : {"objects", "meshes", "materials", "textures", "colliders"})
                counts.push_back(counters.At("live").At(what).Int());
        } while (counts != before);
        return counts;
    }

    StageProcess stage;
    peers::Peer peer;
};
