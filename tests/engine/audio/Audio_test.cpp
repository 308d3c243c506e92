/*
 * Sends generated tones through clips, sources and the mixer, and measures how strong chosen
 * frequencies are in what comes out. Sound is pulled in two ways: by stepping frames while
 * settings name files as microphone and loudspeaker, or by asking the mixer for a block directly.
 * The mixer and the settings are shared by the tests, so each one destroys its sources and puts
 * its settings back. One test lets a second thread pull sound while components end, to show that
 * ending waits for a running call.
 */
#include "engine/audio/Audio.h"

#include <atomic>
#include <cmath>

#include <gtest/gtest.h>

#include "engine/TestFolder.h"
#include "engine/audio/Mixer.h"
#include "engine/audio/Wav.h"
#include "engine/frame/Frame.h"
#include "engine/frame/Steps.h"
#include "engine/platform/ByteReader.h"
#include "engine/scene/Template.h"

using namespace engine;
using namespace engine::inner;

namespace {

// Strength is the peak of the sine, the same measure that Strength() below gives back.
std::vector<float> Tone(double hertz, int rate, double seconds, float strength = 0.5f)
{
    std::vector<float> samples;
    for (int i = 0; i < rate * seconds; ++i)
        samples.push_back(strength * static_cast<float>(std::sin(2 * M_PI * hertz * i / rate)));
    return samples;
}

// How strong a tone is in these samples.
double Strength(std::span<const float> samples, double hertz, int rate)
{
    // Correlates with a cosine and a sine, so the phase doesn't matter. The factor 2 / n makes a
    // sine with peak 0.5 come out as 0.5, exactly so when whole periods fit: 500 Hz has 50 of them
    // in 0.1 s.
    double real = 0, imaginary = 0;
    for (size_t i = 0; i < samples.size(); ++i) {
        double angle = 2 * M_PI * hertz * static_cast<double>(i) / rate;
        real += samples[i] * std::cos(angle);
        imaginary += samples[i] * std::sin(angle);
    }
    return 2 * std::hypot(real, imaginary) / static_cast<double>(samples.size());
}

// The left channel of what the loudspeaker would play.
std::vector<float> Produce(double seconds)
{
    // Two floats for each moment, left and right in turn.
    std::vector<float> both(static_cast<size_t>(seconds * Mixer::RATE) * 2), left;
    TheMixer().Produce(both);
    for (size_t i = 0; i < both.size(); i += 2)
        left.push_back(both[i]);
    return left;
}

// The caller ends the source by destroying its object.
Ref<AudioSource> Source(Ref<Clip> clip = {})
{
    auto source = SceneObject::Create("Source")->Add<AudioSource>();
    source->clip = clip;
    return source;
}

void Frames(double seconds)
{
    // A part of a frame counts as a whole one: 1.1 s is 79.2 frames, so 80 are stepped.
    for (int i = 0; i < seconds * 72; ++i)
        Frame::Step(1.0 / 72);
}

class Hum : public Component, public AudioOutput {
public:
    // Atomic, because Fill runs on the audio thread while the other callbacks run on the test's
    // thread.
    std::atomic<bool> alive = false, filled = false;
    std::atomic<int> late = 0;
    void OnEnabled() override { alive = true; }
    void OnDisabled() override { alive = false; }
    void Fill(std::span<float> interleaved, int channels) override
    {
        // Looking 200 times keeps the call open long enough for an end on the other thread to fall
        // into it.
        for (int i = 0; i < 200; ++i)
            late += !alive; // the component must not end meanwhile
        for (auto& value : interleaved)
            value = 0.25f;
        filled = true;
    }
};
BOOST_DESCRIBE_STRUCT(Hum, (Component), ())
ENGINE_COMPONENT(Hum)

} // namespace

// The way of a voice: a file into the microphone, a clip to a source, a file from the loudspeaker.
TEST(Sound, ATonePassesFromTheMicrophoneToTheLoudspeaker)
{
    TestFolder folder;
    auto spoken = (folder.path / "in.wav").string(), heard = (folder.path / "out.wav").string();
    {
        std::vector<float> both;
        for (float value : Tone(440, 44100, 1))
            both.insert(both.end(), {value, value});
        WavWriter(spoken, 44100, 2).Write(both);
    }
    Settings::Put("microphone", spoken);
    Settings::Put("loudspeaker", heard);
    RunHooks(Hook::Shutdown); // so that the settings count
    Frame::Step(0);

    ASSERT_EQ(Microphone::Count(), 1);
    auto clip = Microphone::Start(2, 16000);
    ASSERT_TRUE(clip);
    EXPECT_FALSE(Microphone::Start(2, 16000)); // someone records
    EXPECT_EQ(Microphone::Position(), 0);
    Frames(0.5);
    // Half a second at 16000 a second. Two more seconds make 40000, and the clip of 32000 wraps
    // that to 8000 again.
    EXPECT_EQ(Microphone::Position(), 8000);
    Frames(2);
    EXPECT_EQ(Microphone::Position(), 8000); // it went around
    auto source = Source(clip);
    source->Play();
    Frames(1);
    EXPECT_TRUE(source->Playing());
    Microphone::Stop();
    EXPECT_FALSE(Microphone::Recording());
    // The clip lasts 2 s and has played for 1 s, so this goes just past its end.
    Frames(1.1);
    EXPECT_FALSE(source->Playing());

    auto wav = ReadWav(ReadFile(heard));
    EXPECT_EQ(wav.rate, Mixer::RATE);
    // 36 + 144 + 72 + 80 steps are 332 / 72 = 4.61 s, within the two frames allowed.
    EXPECT_NEAR(wav.samples.size(), 4.6 * Mixer::RATE, Mixer::RATE / 36.0);
    std::span all(wav.samples);
    // The source starts at 2.5 s, so the first two seconds must be silent. The part below runs
    // from 2.7 to 3.2 s, well inside the playing.
    EXPECT_LT(Strength(all.first(2 * Mixer::RATE), 440, Mixer::RATE), 0.001);
    auto part = all.subspan(Mixer::RATE * 27 / 10, Mixer::RATE / 2);
    EXPECT_NEAR(Strength(part, 440, Mixer::RATE), 0.5, 0.03);
    EXPECT_LT(Strength(part, 880, Mixer::RATE), 0.01);

    DestroyNow(source->object);
    DestroyNow(clip);
    Settings::Put("microphone", "");
    Settings::Put("loudspeaker", "");
    // Shutdown runs once more so that this test's files don't stay in use for the next.
    RunHooks(Hook::Shutdown);
}

TEST(Sound, SourcesMixRepeatAndEnd)
{
    auto low = Clip::Create(Tone(500, 48000, 0.1), 48000);
    // The rate differs from the mixer's on purpose: without conversion the 2000 Hz would sound at
    // about 4354 Hz.
    auto high = Clip::Create(Tone(2000, 22050, 0.1), 22050);
    auto source = Source(low);
    source->Play();
    source->PlayOnce(high, 0.5f);
    auto heard = Produce(0.1);
    EXPECT_NEAR(Strength(heard, 500, 48000), 0.5, 0.01);
    // Peak 0.5 times the volume 0.5.
    EXPECT_NEAR(Strength(heard, 2000, 48000), 0.25, 0.01);
    Produce(0.01);
    EXPECT_FALSE(source->Playing());

    source->loop = true;
    source->Play(2400); // half of it
    source->Play(2400); // in place of the first
    heard = Produce(1);
    // Ten rounds of the clip in one second. Had the second Play added a voice instead of replacing
    // the first, the strength would be near 1.
    EXPECT_NEAR(Strength(heard, 500, 48000), 0.5, 0.01);
    EXPECT_TRUE(source->Playing());
    source->object->SetActive(false);
    EXPECT_FALSE(source->Playing());

    float around[4];
    auto three = Clip::Create({1, 2, 3}, 8000);
    // Reading wraps at both ends: -1 is the last sample, and after the third comes the first
    // again.
    three->Read(-1, around);
    EXPECT_EQ(std::vector<float>(around, around + 4), (std::vector<float>{3, 1, 2, 3}));
    DestroyNow(source->object);
    for (auto clip : {low, high, three})
        DestroyNow(clip);
}

TEST(Sound, AnOutputIsNeverCalledAfterItsEnd)
{
    std::atomic<bool> stop = false;
    auto audio = StartThread("audio", [&] {
        std::vector<float> block(256);
        while (!stop)
            TheMixer().Produce(block);
    });
    int late = 0;
    for (int i = 0; i < 300; ++i) {
        auto source = Source();
        auto hum = source->object->Add<Hum>();
        source->Play();
        // A plain reference, because the counters are read after the component has been destroyed.
        auto& itself = *hum;
        // The end must hit an output that the audio thread already uses.
        while (!itself.filled)
            std::this_thread::yield();
        i % 3 == 0   ? DestroyNow(hum)
        : i % 3 == 1 ? DestroyNow(source->object)
                     : hum->SetEnabled(false);
        // Cleared after the end, so a later true value can come from nothing but a call that was
        // too late.
        itself.filled = false;
        std::this_thread::yield();
        late += itself.late + itself.filled; // its memory stays until the frame ends
        if (source)
            DestroyNow(source->object);
        // Lets the frame end free what was destroyed; this round's counters have been read by
        // then.
        if (i % 50 == 0)
            Frame::Step(0);
    }
    stop = true;
    audio.join();
    EXPECT_EQ(late, 0);
}

TEST(Sound, RefusesWhatIsNoWav)
{
    TestFolder folder;
    auto name = (folder.path / "a.wav").string();
    WavWriter(name, 8000, 1).Write(Tone(100, 8000, 0.01));
    auto file = ReadFile(name);
    EXPECT_EQ(ReadWav(file).samples.size(), 80u);
    // 20 bytes are ten samples of 16 bits, so a file with its tail cut off gives what is there.
    // The cuts below fall into the header and must throw.
    EXPECT_EQ(ReadWav(std::span(file).first(file.size() - 20)).samples.size(), 70u);
    for (size_t length : {0, 3, 11, 20, 40})
        EXPECT_THROW(ReadWav(std::span(file).first(length)), BadRecord) << length;
    file[22] = 0; // no channel
    EXPECT_THROW(ReadWav(file), BadRecord);

    Settings::Put("microphone", (folder.path / "missing.wav").string());
    EXPECT_FALSE(Microphone::Start(1, 8000));
    Settings::Put("microphone", name);
    // The file exists now, so the refusal comes from the permission alone.
    Settings::Put("microphone_allowed", "0");
    EXPECT_FALSE(Microphone::Start(1, 8000));
    Settings::Put("microphone_allowed", "1");
    Settings::Put("microphone", "");
}
