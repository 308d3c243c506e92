#include "engine/audio/Audio.h"

#include <SDL2/SDL.h>

#include "engine/audio/Mixer.h"
#include "engine/audio/Wav.h"
#include "engine/frame/Drive.h"
#include "engine/frame/Frame.h"
#include "engine/frame/Steps.h"
#include "engine/platform/Files.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Life.h"
#include "engine/scene/Template.h"

namespace engine {

using namespace inner;

namespace {

std::atomic<bool> devices_changed = false;

int WatchDevices(void*, SDL_Event* event)
{
    if (event->type == SDL_AUDIODEVICEADDED || event->type == SDL_AUDIODEVICEREMOVED)
        devices_changed = true;
    return 1;
}

bool StartSdl()
{
    static const bool started = [] {
        if (SDL_InitSubSystem(SDL_INIT_AUDIO) != 0) {
            Log::Info(std::string("No sound device: ") + SDL_GetError());
            return false;
        }
        SDL_AddEventWatch(WatchDevices, nullptr);
        return true;
    }();
    return started;
}

class SdlDevice { // closed at the end; none when it can't be opened
public:
    SdlDevice() = default;
    SdlDevice(bool capture, int rate, int channels, SDL_AudioCallback callback, void* user)
    {
        SDL_AudioSpec wanted{};
        wanted.freq = rate;
        wanted.format = AUDIO_F32SYS;
        wanted.channels = static_cast<uint8_t>(channels);
        wanted.samples = 512;
        wanted.callback = callback;
        wanted.userdata = user;
        device = SDL_OpenAudioDevice(nullptr, capture, &wanted, nullptr, 0);
        if (device)
            SDL_PauseAudioDevice(device, 0);
        else
            Log::Warning(std::string(capture ? "Failed to start microphone capture: "
                                             : "Failed to open the loudspeaker: ") +
                         SDL_GetError());
    }
    SdlDevice& operator=(SdlDevice&& other)
    {
        std::swap(device, other.device);
        return *this;
    }
    ~SdlDevice()
    {
        if (device)
            SDL_CloseAudioDevice(device); // waits for its thread
    }
    explicit operator bool() const { return device != 0; }

private:
    SDL_AudioDeviceID device = 0;
};

// ── The loudspeaker ──

struct Loudspeaker {
    std::unique_ptr<WavWriter> file;
    SdlDevice device;
    bool looked = false;  // for the setting
    int64_t produced = 0; // frames of sound since the start, while the program's frames drive it

    // A device of its own only makes sense while time runs by itself.
    void Open()
    {
        if (device || file || !ClockRuns() || !StartSdl())
            return;
        device = SdlDevice(
            false, Mixer::RATE, Mixer::CHANNELS,
            [](void*, uint8_t* bytes, int size) {
                std::span into(reinterpret_cast<float*>(bytes), size / sizeof(float));
                TheMixer().Produce(into);
            },
            nullptr);
    }

    void Advance()
    {
        if (!std::exchange(looked, true))
            if (auto name = Settings::Get("loudspeaker"); !name.empty())
                file = std::make_unique<WavWriter>(name, Mixer::RATE, Mixer::CHANNELS);
        auto until = static_cast<int64_t>(Clock::FrameTime() * Mixer::RATE + 0.5);
        if (device || (!file && TheMixer().Silent())) {
            produced = until;
            return;
        }
        std::vector<float> block;
        while (produced < until) {
            auto count = std::min<int64_t>(until - produced, Mixer::RATE);
            block.resize(count * Mixer::CHANNELS);
            TheMixer().Produce(block);
            produced += count;
            if (file && !Guarded([&] { file->Write(block); }))
                file = nullptr;
        }
    }
};
Loudspeaker& TheLoudspeaker()
{
    static auto* loudspeaker = new Loudspeaker;
    return *loudspeaker;
}

// Which component fills may change at any time: the main thread looks once a frame.
void FindOutputs()
{
    for (auto source : TheMixer().WithoutClip()) {
        AudioOutput* found = nullptr;
        for (auto output : source->object->GetAll<AudioOutput>())
            if (!found && output.As<Component>()->Running())
                found = &*output;
        TheMixer().SetOutput(source, found);
    }
}

// ── The microphone ──

struct Capture {
    std::shared_ptr<Samples> ring;
    std::atomic<int64_t> written = 0;
    std::vector<float> file; // at the ring's rate
    double since = 0;
    SdlDevice device;

    void Write(std::span<const float> samples)
    {
        std::lock_guard guard(ring->lock);
        for (float value : samples)
            ring->values[written++ % ring->values.size()] = value;
    }
    void Advance() // the file only
    {
        auto until = static_cast<int64_t>((Clock::FrameTime() - since) * ring->rate + 0.5);
        while (!file.empty() && written < until) {
            size_t from = written % file.size();
            size_t count = std::min<int64_t>(file.size() - from, until - written);
            Write(std::span(file).subspan(from, count));
        }
    }
};
std::unique_ptr<Capture>& TheCapture()
{
    static auto* capture = new std::unique_ptr<Capture>;
    return *capture;
}

const bool HOOKED = [] {
    about_to_stop = [](Component& component) {
        if (auto output = dynamic_cast<AudioOutput*>(&component))
            TheMixer().Forget(output);
    };
    AddHook(Hook::Begin, [] {
        if (devices_changed.exchange(false)) {
            TheLoudspeaker().device = {};
            if (!TheMixer().Silent())
                TheLoudspeaker().Open();
            Audio::on_device_changed();
        }
        if (auto& capture = TheCapture())
            capture->Advance();
    });
    AddHook(Hook::End, [] {
        FindOutputs();
        TheLoudspeaker().Advance();
    });
    AddHook(Hook::Shutdown, [] {
        Microphone::Stop();
        TheLoudspeaker() = {};
    });
    return true;
}();

} // namespace

// ── Clips and sources ──

Clip::Clip(std::shared_ptr<inner::Samples> samples) : samples(std::move(samples)) {}

Ref<Clip> Clip::Create(std::vector<float> samples, int rate)
{
    if (rate < 1)
        throw std::invalid_argument("a clip needs a rate");
    auto shared = std::make_shared<inner::Samples>();
    shared->values = std::move(samples);
    shared->rate = rate;
    return new Clip(std::move(shared));
}

int Clip::Samples() const
{
    return static_cast<int>(samples->values.size());
}

int Clip::Rate() const
{
    return samples->rate;
}

void Clip::Read(int from, std::span<float> into) const
{
    std::lock_guard guard(samples->lock);
    const auto& values = samples->values;
    int64_t size = values.size();
    if (size == 0) {
        std::ranges::fill(into, 0.0f);
        return;
    }
    size_t at = (from % size + size) % size;
    for (auto& value : into) {
        value = values[at];
        at = at + 1 == values.size() ? 0 : at + 1;
    }
}

void AudioSource::Play(int from_sample)
{
    Stop();
    Sound sound;
    sound.source = this;
    sound.loop = loop;
    if (clip) {
        sound.samples = clip->samples;
        int size = std::max(clip->Samples(), 1);
        sound.position = (from_sample % size + size) % size;
    }
    TheMixer().Play(std::move(sound));
    FindOutputs();
    TheLoudspeaker().Open();
}

void AudioSource::PlayOnce(Ref<Clip> what, float volume)
{
    Sound sound;
    sound.source = this;
    sound.volume = volume;
    sound.samples = what->samples;
    TheMixer().Play(std::move(sound));
    TheLoudspeaker().Open();
}

void AudioSource::Stop()
{
    TheMixer().Stop(*this);
}

bool AudioSource::Playing() const
{
    return TheMixer().Plays(*this);
}

void AudioSource::OnDisabled()
{
    Stop();
}

int Audio::OutputRate()
{
    return Mixer::RATE;
}

int Microphone::Count()
{
    if (!Settings::Get("microphone").empty())
        return 1;
    return ClockRuns() && StartSdl() ? std::max(SDL_GetNumAudioDevices(1), 0) : 0;
}

std::pair<int, int> Microphone::Rates()
{
    return {0, 0};
}

Ref<Clip> Microphone::Start(int seconds, int rate)
{
    RequireMainThread("Microphone");
    if (Recording() || !Allowed() || Count() == 0 || seconds < 1 || rate < 1)
        return {};
    auto capture = std::make_unique<Capture>();
    capture->ring = std::make_shared<Samples>();
    capture->ring->values.resize(size_t{1} * seconds * rate);
    capture->ring->rate = rate;
    capture->since = Clock::FrameTime();
    if (auto name = Settings::Get("microphone"); !name.empty()) {
        try {
            auto wav = ReadWav(ReadFile(name));
            capture->file = Resampled(wav.samples, wav.rate, rate);
        } catch (const std::exception& error) {
            Log::Error("Failed to start microphone capture: " + std::string(error.what()));
            return {};
        }
    } else {
        capture->device = SdlDevice(
            true, rate, 1,
            [](void* user, uint8_t* bytes, int size) {
                std::span from(reinterpret_cast<const float*>(bytes), size / sizeof(float));
                static_cast<Capture*>(user)->Write(from);
            },
            capture.get());
        if (!capture->device)
            return {};
    }
    TheCapture() = std::move(capture);
    return new Clip(TheCapture()->ring);
}

int Microphone::Position()
{
    auto& capture = TheCapture();
    return capture ? static_cast<int>(capture->written % capture->ring->values.size()) : 0;
}

bool Microphone::Recording()
{
    return TheCapture() != nullptr;
}

void Microphone::Stop()
{
    TheCapture() = nullptr;
}

bool Microphone::Allowed()
{
    return Settings::Get("microphone_allowed", "1") != "0";
}

void Microphone::AskPermission() {} // here nobody has to be asked, and the setting has its answer

BOOST_DESCRIBE_STRUCT(AudioSource, (Component), (clip, loop))
ENGINE_COMPONENT(AudioSource)

} // namespace engine
