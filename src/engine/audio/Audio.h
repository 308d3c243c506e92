#pragma once
// Sound clips, sources and the microphone.
//
// Sound goes by the program's clock: while frames are driven one by one, it advances with them. The
// settings "loudspeaker" and "microphone" name WAV files that stand in for the devices; the latter
// plays in a loop.

#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "engine/frame/Event.h"
#include "engine/scene/Object.h"

namespace engine {

namespace inner {
struct Samples;
}

class Clip : public Object { // one channel
public:
    static Ref<Clip> Create(std::vector<float> samples, int rate);
    int Samples() const;
    int Rate() const;
    void Read(int from, std::span<float> into) const; // wraps around the end

    explicit Clip(std::shared_ptr<inner::Samples> samples);
    const std::shared_ptr<inner::Samples> samples; // shared with who plays or records
};

class AudioSource : public Component {
public:
    Ref<Clip> clip; // none: the AudioOutput beside it
    bool loop = false;
    void Play(int from_sample = 0);                  // in place of what it plays
    void PlayOnce(Ref<Clip> what, float volume = 1); // over what it plays
    void Stop();                                     // all of it
    bool Playing() const;
    void OnDisabled() override;
};

// A component's interface; sounds while the source beside it plays without a clip.
struct AudioOutput {
    // Comes on the audio thread, filled with silence. Allocates nothing, and waits for nobody
    // longer than a few microseconds. Disabling or destroying the component waits until it has
    // returned.
    virtual void Fill(std::span<float> interleaved, int channels) = 0;
};

struct Audio {
    static int OutputRate();
    static inline Event<> on_device_changed;
};

struct Microphone { // the default one
    static int Count();
    static std::pair<int, int> Rates(); // lowest and highest; 0 and 0: any
    // Records in a ring; none when refused, also while someone records.
    static Ref<Clip> Start(int seconds, int rate);
    static int Position(); // where the next sample goes
    static bool Recording();
    static void Stop();
    static bool Allowed();
    static void AskPermission(); // the person's answer shows in Allowed() later
};

} // namespace engine
