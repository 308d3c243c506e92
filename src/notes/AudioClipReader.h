#pragma once
// Plays a voice from its pages, which come one by one and in any order. Where one is missing it
// waits in silence. Main thread, except Fill.

#include <atomic>
#include <mutex>
#include <optional>

#include <boost/describe/class.hpp>

#include "engine/audio/Audio.h"
#include "engine/scene/SceneObject.h"
#include "notes/VoicePage.h"

class AudioClipReader : public engine::Component, public engine::AudioOutput {
public:
    // From that page on. Pages that are there stay, if their number is the same.
    void StartPlaying(int from_page, int num_pages);
    void StopPlaying();
    void AddPage(int page, RawBytes data); // one beyond the last is ignored
    bool ShouldAskForPage(int page) const;

    float Amplitude() const { return amplitude; }    // 0 to 1
    int CurrentPage() const { return current_page; } // to be decoded next
    bool Finished() const { return finished; }       // at the end, or at a bad page

    void Fill(std::span<float> interleaved, int channels) override;
    void OnFrame() override;
    void OnDestroyed() override { StopPlaying(); }

private:
    struct Player; // what the audio thread uses
    void StartNow();
    void ReadData(std::span<float> wanted);
    bool DecodeNext();

    std::mutex player_lock; // guards the next one; held while a piece is decoded
    std::shared_ptr<Player> player;
    mutable std::mutex pages_lock; // guards the next one; taken after the other
    std::vector<std::optional<RawBytes>> all_pages;

    bool playing = false;
    std::atomic<float> amplitude = 0;
    std::atomic<int> current_page = 0;
    std::atomic<bool> finished = false, bad_page = false;
};
BOOST_DESCRIBE_STRUCT(AudioClipReader, (engine::Component), ())
