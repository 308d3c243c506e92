// People hear each other, also over a line that loses packets.

#include "engine/audio/Wav.h"
#include "stage/SessionsTest.h"

namespace {

using peers::Json;

constexpr int RATE = 48000, WINDOW = RATE / 50; // 20 ms

// Whether a tone of 440 Hz fills each window.
std::vector<bool> Tones(const std::string& file)
{
    const auto samples = engine::inner::ReadWav(engine::ReadFile(file)).samples;
    std::vector<bool> tones;
    for (size_t at = 0; at + WINDOW <= samples.size(); at += WINDOW) {
        double real = 0, imaginary = 0;
        for (size_t i = 0; i < WINDOW; ++i) {
            const double turn = 2 * std::numbers::pi * 440 * double(i) / RATE;
            real += samples[at + i] * std::cos(turn);
            imaginary += samples[at + i] * std::sin(turn);
        }
        constexpr double LOUD = 0.1;
        tones.push_back(2 * std::hypot(real, imaginary) / WINDOW > LOUD);
    }
    return tones;
}

double Share(const std::vector<bool>& tones, size_t from)
{
    const auto begin = tones.begin() + ptrdiff_t(std::min(from, tones.size()));
    return double(std::count(begin, tones.end(), true)) /
           double(std::max<ptrdiff_t>(tones.end() - begin, 1));
}

class SessionsVoice : public testing::Test {
protected:
    SessionsVoice()
    {
        std::vector<float> tone(RATE); // whole waves: it repeats without a click
        for (size_t i = 0; i < tone.size(); ++i)
            tone[i] = float(0.5 * std::sin(2 * std::numbers::pi * 440 * double(i) / RATE));
        engine::inner::WavWriter(spoken, RATE, 1).Write(tone);
    }
    bool BenHearsAnna()
    {
        return Together({&anna, &ben}, [&] {
            const auto tones = Tones(heard);
            return std::count(tones.begin(), tones.end(), true) > 5;
        });
    }
    double BenHears(int seconds) // the share of these, from now on, in which something is said
    {
        const size_t from = Tones(heard).size();
        Together({&anna, &ben}, seconds * 72);
        return Share(Tones(heard), from);
    }

    TestFolder folder;
    const std::string spoken = (folder.path / "spoken.wav").string(),
                      heard = (folder.path / "heard.wav").string();
    peers::Cloud cloud;
    Person anna{cloud, {"--set", "microphone=" + spoken, "--set", "unity_toolbox_fixed=1"}},
        ben{cloud, {"--set", "loudspeaker=" + heard}};
};

} // namespace

TEST_F(SessionsVoice, IsHeardUntilSomebodyIsMuted)
{
    cloud.Do({{"do", "lose"}, {"percent", 5}});
    anna.Join();
    anna.Speak();
    ben.Join();
    ASSERT_TRUE(BenHearsAnna());
    Together({&anna, &ben}, 20);
    EXPECT_GT(BenHears(5), 0.95);

    anna.Tell({{"cmd", "force_mute"}, {"flags", 1}});
    ASSERT_TRUE(anna.Comes({{"text", {{"cmd", "rename_player"}}}}));
    bool silent = false; // what was said before may still be on its way
    for (int seconds = 0; seconds < 4 && !silent; seconds++)
        silent = BenHears(1) == 0;
    EXPECT_TRUE(silent);
}

TEST_F(SessionsVoice, IsHeardAtOnceWhenTheListenersProgramHasStoodStill)
{
    anna.Join();
    anna.Speak();
    ben.Join();
    ASSERT_TRUE(BenHearsAnna());
    for (const int seconds : {7, 2}) {
        anna.Frames(seconds * 72);
        BenHears(1);
        EXPECT_GT(BenHears(3), 0.95) << "after " << seconds << " s";
    }
    anna.SwitchMute();
    BenHears(1);
    EXPECT_EQ(BenHears(2), 0) << "what was said before comes late";
}

TEST_F(SessionsVoice, StaysMutedWhenOneJoinsAnew)
{
    ben.Join();
    anna.Join();
    anna.Speak();
    anna.JoinByHand();
    EXPECT_EQ(anna.flags, Person::HEARD);
    EXPECT_TRUE(BenHearsAnna());
    anna.SwitchMute();
    anna.JoinByHand();
    EXPECT_EQ(anna.flags, Person::MUTED);
    EXPECT_TRUE(anna.FramesUntil([&] { return bool(anna.FindText("You are muted")); }));
    BenHears(1);
    EXPECT_EQ(BenHears(3), 0);
}

TEST_F(SessionsVoice, IsHeardOfWhoeverJoinsWhileTestingTheMicrophone)
{
    ben.Join();
    anna.Load(peers::MakeBox());
    anna.Take("Settings");
    anna.Frames(10);
    anna.Tip(*anna.FindText("Microphone"));
    anna.Click();
    ASSERT_TRUE(anna.FramesUntil([&] { return anna.FindText("you should hear").has_value(); }));
    anna.Join();
    anna.Speak();
    EXPECT_TRUE(BenHearsAnna());
}
