#include "notes/AudioClipWriter.h"

#include <opus.h>

#include "core/SceneLoader.h"
#include "engine/scene/Template.h"
#include "link/NetworkConn.h"

using namespace engine;

ENGINE_COMPONENT(AudioClipWriter)

// ── The microphone ──

void AudioMicrophoneCapture::StartCapture()
{
    constexpr int BUFFER = 10, PIECES = 50; // seconds; a second
    if (Microphone::Count() == 0) {
        NetworkConn::SetErrorTextOnController("No mic");
        return;
    }
    const auto [lowest, highest] = Microphone::Rates();
    int rate = VoicePage::RATE;
    if (lowest > rate)
        rate = lowest;
    else if (highest > 0)
        rate = std::min(rate, highest);
    clip = Owned(Microphone::Start(BUFFER, rate));
    if (!clip.Get()) {
        NetworkConn::SetErrorTextOnController("Mic error");
        return;
    }
    piece.resize(size_t(clip->Rate() / PIECES));
}

void AudioMicrophoneCapture::StopCapture()
{
    if (!clip.Get())
        return; // what records now belongs to somebody else
    Microphone::Stop();
    clip = {};
}

void AudioMicrophoneCapture::UpdateSubscribers()
{
    if (!clip.Get())
        return;
    const int size = clip->Samples(), length = int(piece.size());
    if (size == 0) {
        Log::Warning("Unknown microphone capture error (zero length clip)");
        return;
    }
    const int position = Microphone::Position();
    if (!started && position <= 0)
        return;
    started = true;
    for (int available = (position + size - read_head) % size; available >= length;
         available -= length) {
        clip->Read(read_head, piece);
        read_head = (read_head + length) % size;
        receive(piece, clip->Rate());
    }
}

// ── The recording ──

void AudioClipWriter::OnStart()
{
    constexpr int BITS_A_SECOND = 24000;
    int error = 0;
    encoder.reset(opus_encoder_create(VoicePage::RATE, 1, OPUS_APPLICATION_AUDIO, &error),
                  opus_encoder_destroy);
    if (error != OPUS_OK)
        throw std::runtime_error(opus_strerror(error));
    opus_encoder_ctl(encoder.get(), OPUS_SET_INBAND_FEC(0));
    opus_encoder_ctl(encoder.get(), OPUS_SET_BITRATE(BITS_A_SECOND));
    send = SceneLoader::Get<NetworkConn>()->GetThreadedOperationExecuter();
    capture = std::make_unique<AudioMicrophoneCapture>(
        [this](std::span<const float> samples, int rate) { ReceiveMicrophoneData(samples, rate); });
    capture->StartCapture();
}
void AudioClipWriter::OnFrame()
{
    capture->UpdateSubscribers();
}
void AudioClipWriter::OnDestroyed()
{
    StopWriting();
}

bool AudioClipWriter::StopWriting()
{
    if (!send)
        return false;
    if (!packet_sizes.empty())
        SendPage();
    const bool still_there = std::exchange(send, nullptr)(nullptr);
    if (capture)
        capture->StopCapture();
    const bool lost = lost_page || (sent_pages > 0 && !still_there);
    if (lost)
        NetworkConn::SetErrorTextOnController("Lost\nSkUp");
    return sent_pages > 0 && !lost;
}

float AudioClipWriter::GetAmplitude(std::span<const float> samples)
{
    float sum = 0;
    for (float sample : samples)
        sum += std::abs(sample);
    return std::clamp(std::pow(sum / float(std::max<size_t>(samples.size(), 1)), 0.175f), 0.0f,
                      1.0f);
}

void AudioClipWriter::ReceiveMicrophoneData(std::span<const float> samples, int sample_rate)
{
    if (!resampler || resampler->SourceRate != sample_rate)
        resampler = std::make_unique<AudioClipResampler>(sample_rate, VoicePage::RATE);
    for (float sample : resampler->PushData(samples)) {
        frame.push_back(sample);
        if (frame.size() == VoicePage::SAMPLES)
            EncodeFrame();
    }
}

void AudioClipWriter::EncodeFrame()
{
    constexpr int LARGEST = 4000; // bytes of a packet, as Opus advises
    amplitude = GetAmplitude(frame);
    const size_t begin = packets.size();
    packets.resize(begin + LARGEST);
    const int size = opus_encode_float(encoder.get(), frame.data(), VoicePage::SAMPLES,
                                       packets.data() + begin, LARGEST);
    frame.clear();
    packets.resize(begin + size_t(std::max(size, 0)));
    if (size <= 0)
        throw std::runtime_error(opus_strerror(size));
    packet_sizes.push_back(size);
    if (packet_sizes.size() == VoicePage::PACKETS)
        SendPage();
}

void AudioClipWriter::SendPage()
{
    auto page = NewRecord<KAudioSubcmdRec>();
    page->rawdata = VoicePage::Write(packets, packet_sizes);
    page->rawlength = int(page->rawdata.size());
    packets.clear();
    packet_sizes.clear();
    if (send(page))
        ++sent_pages;
    else
        lost_page = true;
}
