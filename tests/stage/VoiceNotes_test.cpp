// A voice that somebody leaves at a label: recorded, kept by the desktop, and heard again.

#include <numeric>

#include "engine/TestFolder.h"
#include "engine/audio/Wav.h"
#include "engine/platform/Files.h"
#include "stage/HandTest.h"

namespace {

constexpr int RATE = 48000;

struct SoundFiles {
    SoundFiles()
    {
        std::vector<float> tone(RATE); // whole waves: it repeats without a click
        for (size_t i = 0; i < tone.size(); ++i)
            tone[i] = float(0.5 * std::sin(2 * std::numbers::pi * 440 * double(i) / RATE));
        engine::inner::WavWriter(spoken, RATE, 1).Write(tone);
    }
    double SecondsHeard() const
    {
        constexpr float LOUD = 0.1f;
        const auto wav = engine::inner::ReadWav(engine::ReadFile(heard));
        const auto loud = std::ranges::count_if(
            wav.samples, [](float sample) { return std::abs(sample) > LOUD; });
        return double(loud) / wav.rate;
    }
    TestFolder folder;
    const std::string spoken = folder.path / "spoken.wav", heard = folder.path / "heard.wav";
};

class VoiceNotes : protected SoundFiles, public HandTest {
protected:
    VoiceNotes() : HandTest({"--set", "microphone=" + spoken, "--set", "loudspeaker=" + heard}) {}

    static peers::Model Kitchen(bool has_voice)
    {
        peers::BoxLook look;
        look.texts = {
            {{0, 1.2, 0.5}, {0, 1.35, 0.5}, U"kitchen", peers::Entities::Leader::Plain, has_voice}};
        return peers::MakeBox(look);
    }
    void Press(const Place& place)
    {
        Tip(place);
        Click();
        Frames(10);
    }
    void PressButton(const std::string& name)
    {
        const auto place = FindButton(name);
        ASSERT_TRUE(place) << name;
        Press(*place);
    }

    // What a desktop does with voices, for what has come by now.
    void KeepAndPlay()
    {
        for (const auto& frame : peer.Received()) {
            const Json& record = frame.record;
            if (record.value("cmd", "") == "edit_move_text")
                attached = record.at("record") == 1;
            if (record.value("cmd", "") != "audio")
                continue;
            const std::string what = record.value("subcmd", "page");
            if (what == "rec") {
                pages.push_back(frame.raw);
            } else if (what == "play") {
                const Json header{record.at("text_id"), 4711, 1, pages.size()};
                peer.Send({{{"cmd", "recdata"}, {"v", header}}, {}});
            } else {
                const size_t page = record.at("p");
                peer.Send({{{"cmd", "recdata"}, {"id", page}}, pages.at(page)});
            }
        }
    }

    std::vector<peers::Bytes> pages;
    bool attached = false;
};

} // namespace

TEST_F(VoiceNotes, AreHeardAsTheyWereSpoken)
{
    Load(Kitchen(false));
    Take("T_Text");
    ASSERT_TRUE(FramesUntil([&] { return FindText("kitchen").has_value(); }));
    Tip(*FindText("kitchen"));
    Menu();
    ASSERT_TRUE(FindText("tape player"));
    Press(*FindText("tape player"));
    PressButton("Record");
    EXPECT_TRUE(FindText("recording..."));
    Frames(3 * 72);
    PressButton("Record");
    ASSERT_TRUE(FramesUntil([&] {
        KeepAndPlay();
        return attached;
    }));
    EXPECT_GE(pages.size(), 4u); // of 0.66 s each

    peer.SendModel(Kitchen(true), {}, {}, true);
    ASSERT_TRUE(FramesUntil([&] {
        KeepAndPlay();
        return FindText("✖").has_value(); // there is one to erase
    }));
    EXPECT_LT(SecondsHeard(), 0.1);
    PressButton("Play");
    EXPECT_TRUE(FramesUntil([&] {
        KeepAndPlay();
        return SecondsHeard() > 2;
    }));
}
