#pragma once
// Records a voice while it exists, and sends its pages to the desktop as soon as they are full.
// What becomes of them there is up to who made it. Main thread.

#include <functional>

#include <boost/describe/class.hpp>

#include "engine/audio/Audio.h"
#include "engine/scene/SceneObject.h"
#include "notes/AudioClipResampler.h"
#include "notes/VoicePage.h"
#include "wire/KBase.h"

struct OpusEncoder;

// The default microphone, in pieces of 20 ms. Others may use it as well: this one looks at its own
// buffer only.
class AudioMicrophoneCapture {
public:
    using OnReceiveData = std::function<void(std::span<const float> samples, int sample_rate)>;

    explicit AudioMicrophoneCapture(OnReceiveData receive) : receive(std::move(receive)) {}
    ~AudioMicrophoneCapture() { StopCapture(); }
    AudioMicrophoneCapture(const AudioMicrophoneCapture&) = delete;

    void StartCapture(); // if that fails, the person reads it at the controller
    void StopCapture();
    void UpdateSubscribers(); // each frame
    bool IsRecording() const { return clip.Get() && engine::Microphone::Recording(); }

private:
    OnReceiveData receive;
    engine::Owned<engine::Clip> clip;
    std::vector<float> piece;
    int read_head = 0;
    bool started = false;
};

class AudioClipWriter : public engine::Component {
public:
    struct KAudioSubcmdRec : KBase { // the next page of the recording
        std::string cmd = "audio", subcmd = "rec";
        int rawlength = 0;
        RawBytes rawdata;
        std::span<const uint8_t> GetRawData() const override { return rawdata; }
    };

    float Amplitude() const { return amplitude; } // of the last 60 ms, 0 to 1
    bool Finished() const { return !capture || !capture->IsRecording(); }
    // Sends what is left. True: there is a recording, and the desktop has got all of it.
    bool StopWriting();
    static float GetAmplitude(std::span<const float> samples);

    void OnStart() override;
    void OnFrame() override;
    void OnDestroyed() override;

private:
    void ReceiveMicrophoneData(std::span<const float> samples, int sample_rate);
    void EncodeFrame();
    void SendPage();

    std::unique_ptr<AudioMicrophoneCapture> capture;
    std::shared_ptr<OpusEncoder> encoder;
    std::unique_ptr<AudioClipResampler> resampler;
    std::vector<float> frame;     // being filled
    std::vector<uint8_t> packets; // of the page that is being filled
    std::vector<int> packet_sizes;
    std::function<bool(Record)> send; // over the link on which the recording began
    int sent_pages = 0;
    bool lost_page = false;
    float amplitude = 0;
};
BOOST_DESCRIBE_STRUCT(AudioClipWriter::KAudioSubcmdRec, (KBase), (cmd, subcmd, rawlength))
BOOST_DESCRIBE_STRUCT(AudioClipWriter, (engine::Component), ())
