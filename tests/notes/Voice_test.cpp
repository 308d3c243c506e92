// The pages of voices, and who may use the microphone.

#include <gmock/gmock.h>

#include "core/RunTest.h"
#include "engine/TestFolder.h"
#include "engine/audio/Wav.h"
#include "engine/frame/Steps.h"
#include "notes/AudioClipReader.h"
#include "notes/AudioClipWriter.h"

using namespace engine;

namespace {

TEST(VoicePages, GiveBackTheirPackets)
{
    const std::vector<int> sizes{1, 254, 255, 256, 510, 700};
    std::vector<uint8_t> packets;
    for (int size : sizes)
        packets.insert(packets.end(), size_t(size), uint8_t(size));
    const RawBytes page = VoicePage::Write(packets, sizes);
    EXPECT_EQ(page.size() % 4, 0u);
    VoicePage::Reader reader(page);
    for (int size : sizes) {
        const auto packet = reader.Next();
        ASSERT_EQ(packet.size(), size_t(size));
        EXPECT_EQ(packet.back(), uint8_t(size));
    }
    EXPECT_TRUE(reader.Next().empty());
    EXPECT_FALSE(reader.IsBad());
}

TEST(VoicePages, ThatAreDamagedAreRefused)
{
    for (const std::vector<uint8_t>& bytes : {std::vector<uint8_t>{0, 1, 2, 3},
                                              {4, 1, 1, 1},
                                              {1, 9, 0, 0},
                                              {2, 255, 255, 0},
                                              {1, 0, 0, 0}}) {
        VoicePage::Reader reader{RawBytes(bytes)};
        EXPECT_TRUE(reader.Next().empty());
        EXPECT_TRUE(reader.IsBad());
    }
}

class Voices : public RunTest {
protected:
    Ref<SceneObject> object = SceneObject::Create("Voice");
    ~Voices() override { DestroyNow(object); }
};

TEST_F(Voices, WaitInSilenceForAPageAndEndAtABadOne)
{
    auto reader = object->Add<AudioClipReader>();
    reader->StartPlaying(0, 2);
    std::array<float, 960> heard;
    heard.fill(1);
    reader->Fill(heard, 2);
    EXPECT_THAT(heard, testing::Each(0.0f));
    EXPECT_FALSE(reader->Finished());
    reader->AddPage(5, RawBytes(std::vector<uint8_t>{1, 1, 0, 0}));
    EXPECT_TRUE(reader->ShouldAskForPage(0));
    // 120 ms in one packet: more than a page's packet may hold.
    reader->AddPage(0, RawBytes(std::vector<uint8_t>{1, 2, 0x7B, 0x06, 0, 0, 0, 0}));
    EXPECT_FALSE(reader->ShouldAskForPage(0));
    reader->Fill(heard, 2);
    EXPECT_TRUE(reader->Finished());
}

TEST_F(Voices, LeaveTheMicrophoneToWhoeverHasIt)
{
    TestFolder folder;
    const std::string spoken = (folder.path / "spoken.wav").string();
    inner::WavWriter(spoken, 16000, 1).Write(std::vector<float>(16000));
    Settings::Put("microphone", spoken);
    RunHooks(Hook::Shutdown); // so that the setting counts
    auto others = Owned(Microphone::Start(2, 16000));
    ASSERT_TRUE(others.Get());
    {
        AudioMicrophoneCapture capture([](std::span<const float>, int) {});
        capture.StartCapture();
        EXPECT_FALSE(capture.IsRecording());
    }
    EXPECT_TRUE(Microphone::Recording());
    Microphone::Stop();
    Settings::Put("microphone", "");
}

} // namespace
