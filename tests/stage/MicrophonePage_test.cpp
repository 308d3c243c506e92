// The settings page on which one tries one's microphone.

#include "engine/TestFolder.h"
#include "engine/audio/Wav.h"
#include "engine/platform/Files.h"
#include "stage/CloudPageTest.h"

namespace {

constexpr int RATE = 48000, CLICK_EVERY = 3; // samples, seconds

struct SoundFiles {
    SoundFiles()
    {
        std::vector<float> samples(size_t(RATE * CLICK_EVERY));
        std::fill_n(samples.begin(), RATE / 100, 0.8f);
        engine::inner::WavWriter(microphone, RATE, 1).Write(samples);
    }
    // When the loudspeaker began to be loud, in seconds since the start.
    std::vector<double> Clicks() const
    {
        constexpr int QUIET_BEFORE = RATE / 2;
        const auto wav = engine::inner::ReadWav(engine::ReadFile(loudspeaker));
        std::vector<double> clicks;
        int64_t loud = -QUIET_BEFORE;
        for (int64_t i = 0; i < int64_t(wav.samples.size()); ++i)
            if (std::abs(wav.samples[size_t(i)]) > 0.2f) {
                if (i - loud >= QUIET_BEFORE)
                    clicks.push_back(double(i) / wav.rate);
                loud = i;
            }
        return clicks;
    }
    TestFolder folder;
    const std::string microphone = folder.path / "in.wav", loudspeaker = folder.path / "out.wav";
};

class MicrophonePage : protected SoundFiles, public CloudPageTest {
protected:
    MicrophonePage()
        : CloudPageTest(
              {"--set", "microphone=" + microphone, "--set", "loudspeaker=" + loudspeaker})
    {
    }
    double FramesUntilLogged(const std::string& line) // when that was; 0: never
    {
        double time = 0;
        const bool logged = FramesUntil([&] {
            time = stage.Do(R"({"do":"frames"})").At("time").Number();
            return !Logged(line).empty();
        });
        return logged ? time : 0;
    }
};

} // namespace

TEST_F(MicrophonePage, LetsOneHearOneselfAMomentLater)
{
    constexpr double LATER = 1.44, EXACT = 0.03; // seconds
    Load(peers::MakeBox());
    Take("Settings");
    Tip(*FindText("Microphone"));
    Trigger(true);
    Hand({{"trigger", 0}});
    const double begun = FramesUntilLogged("The microphone test has opened the microphone");
    ASSERT_GT(begun, 0);
    EXPECT_TRUE(FindText("you should hear"));
    Frames(72 * 10);
    stage.Quit();
    std::vector<double> expected;
    for (double recorded = begun; recorded + LATER < begun + 10; recorded += CLICK_EVERY)
        expected.push_back(recorded + LATER);
    EXPECT_THAT(Clicks(), testing::Pointwise(testing::DoubleNear(EXACT), expected));
}

TEST_F(MicrophonePage, LeavesTheMicrophoneToASessionThatStarts)
{
    Load(peers::MakeBox());
    OpenPage("Microphone");
    ASSERT_GT(FramesUntilLogged("The microphone test has opened the microphone"), 0);
    JoinSession();
    const Json ben{{"cmd", "connected"}, {"id", 2}, {"v", "Ben"}, {"flags", 10}};
    cloud.Do({{"do", "text"}, {"to", 1}, {"text", ben}});
    EXPECT_GT(FramesUntilLogged("The microphone test listens to the session's microphone"), 0);
}
