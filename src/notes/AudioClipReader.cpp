#include "notes/AudioClipReader.h"

#include <opus.h>

#include "engine/scene/Template.h"
#include "link/NetworkConn.h"
#include "notes/AudioClipResampler.h"
#include "notes/AudioClipWriter.h"

using namespace engine;

ENGINE_COMPONENT(AudioClipReader)

struct AudioClipReader::Player {
    std::unique_ptr<OpusDecoder, decltype(&opus_decoder_destroy)> decoder{nullptr,
                                                                          opus_decoder_destroy};
    AudioClipResampler resampler{VoicePage::RATE, Audio::OutputRate()};
    VoicePage::Reader page;
    std::array<float, VoicePage::SAMPLES> frame{};
    std::span<const float> left; // of the frame
};

void AudioClipReader::StartPlaying(int from_page, int num_pages)
{
    StopPlaying();
    // Made before the audio thread has to wait.
    auto next = std::make_shared<Player>();
    int error = 0;
    next->decoder.reset(opus_decoder_create(VoicePage::RATE, 1, &error));
    if (error != OPUS_OK)
        throw std::runtime_error(opus_strerror(error));
    bool is_there;
    {
        std::scoped_lock hold(player_lock, pages_lock);
        std::swap(player, next); // the old one goes after the lock
        current_page = from_page;
        amplitude = 0;
        finished = false;
        if (int(all_pages.size()) != num_pages)
            all_pages.assign(size_t(num_pages), {});
        is_there = all_pages.at(size_t(from_page)).has_value();
    }
    playing = true;
    if (is_there)
        StartNow();
}

void AudioClipReader::StartNow()
{
    auto source = object->Get<AudioSource>();
    if (!source)
        source = object->Add<AudioSource>();
    source->Play();
}
void AudioClipReader::StopPlaying()
{
    playing = false;
    if (auto source = object->Get<AudioSource>())
        source->Stop();
}

void AudioClipReader::AddPage(int page, RawBytes data)
{
    {
        std::lock_guard hold(pages_lock);
        if (page < 0 || page >= int(all_pages.size()) || data.empty())
            return;
        all_pages[size_t(page)] = std::move(data);
    }
    const auto source = object->Get<AudioSource>();
    if (playing && page == current_page && !(source && source->Playing()))
        StartNow(); // it has waited for its first page
}

bool AudioClipReader::ShouldAskForPage(int page) const
{
    std::lock_guard hold(pages_lock);
    return page >= 0 && page < int(all_pages.size()) && !all_pages[size_t(page)];
}

void AudioClipReader::OnFrame()
{
    if (bad_page.exchange(false))
        NetworkConn::SetErrorTextOnController("bad audio\ndata");
}

// ── The audio thread ──

void AudioClipReader::Fill(std::span<float> interleaved, int channels)
{
    if (channels <= 0)
        return;
    const size_t count = interleaved.size() / size_t(channels);
    {
        std::lock_guard hold(player_lock);
        if (player)
            ReadData(interleaved.first(count));
    }
    for (size_t k = count; k-- > 0;) // from the last one down, in place
        std::fill_n(interleaved.begin() + long(k) * channels, channels, interleaved[k]);
}

// What can't be had stays silent.
void AudioClipReader::ReadData(std::span<float> wanted)
{
    while (!wanted.empty()) {
        if (player->left.empty() && !DecodeNext()) {
            std::fill(wanted.begin(), wanted.end(), 0.0f);
            return;
        }
        player->resampler.Convert(player->left, wanted);
    }
}

bool AudioClipReader::DecodeNext()
{
    if (finished)
        return false;
    std::span<const uint8_t> packet = player->page.Next();
    if (packet.empty() && !player->page.IsBad()) {
        std::lock_guard hold(pages_lock);
        const int next = current_page;
        if (next >= int(all_pages.size())) {
            finished = true;
            return false;
        }
        if (!all_pages[size_t(next)])
            return false; // it is on its way
        player->page = VoicePage::Reader(*all_pages[size_t(next)]);
        current_page = next + 1;
        packet = player->page.Next();
    }
    const int samples =
        packet.empty() ? -1
                       : opus_decode_float(player->decoder.get(), packet.data(), int(packet.size()),
                                           player->frame.data(), VoicePage::SAMPLES, 0);
    if (samples < 0) {
        bad_page = finished = true;
        return false;
    }
    player->left = std::span(player->frame).first(size_t(samples));
    amplitude = AudioClipWriter::GetAmplitude(player->left);
    return true;
}
