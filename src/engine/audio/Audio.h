#pragma once
// Sound clips, sources and the microphone.

#include <span>
#include <utility>
#include <vector>

#include "engine/frame/Event.h"
#include "engine/scene/Object.h"

namespace engine {

class Clip : public Object { // one channel
public:
    static Ref<Clip> Create(std::vector<float> samples, int rate);
    int Samples() const;
    int Rate() const;
    void Read(int from, std::span<float> into) const; // wraps around the end
};
class AudioSource : public Component {
public:
    Ref<Clip> clip;
    bool loop = false;
    void Play(int from_sample = 0);
    void PlayOnce(Ref<Clip> what, float volume = 1);
    void Stop();
    bool Playing() const;
};
struct AudioOutput { // a component's interface; sounds while the source beside it plays without a
                     // clip
    virtual void Fill(std::span<float> interleaved, int channels) = 0; // on the audio thread
};
struct Audio {
    static int OutputRate();
    static inline Event<> on_device_changed;
};
struct Microphone { // the default one
    static int Count();
    static std::pair<int, int> Rates();            // lowest and highest; 0 and 0: any
    static Ref<Clip> Start(int seconds, int rate); // records in a ring; none when refused
    static int Position();
    static bool Recording();
    static void Stop();
    static bool Allowed();
    static void AskPermission(); // the person's answer shows in Allowed() later
};

} // namespace engine
