/*
 * Codes what the local microphone records into Opus packets and plays the packets of others. All
 * state of one stay in a room lives in a Talk, which Join makes and the next Join or OnDisabled
 * drops. In each OnFrame the transport reads its messages, and its calls of Received go through
 * Hear to the Speaker kept for that sender. Then senders unheard for too long are dropped, the
 * rest play, and Listen codes the new samples. The clip being recorded is also shared by the whole
 * program through TheVoiceCapture.
 */
#include "engine/audio/Voice.h"

#include <cmath>
#include <cstring>
#include <random>

#include <opus/opus.h>

#include "engine/audio/Speaker.h"
#include "engine/frame/Frame.h"
#include "engine/scene/Template.h"

namespace engine {

using namespace inner;

namespace {

// Two fixed bytes, the kind, a number that the speaker drew, a running number; then one Opus frame.
constexpr uint8_t SPEECH = 1;
struct Header {
    uint32_t speaker = 0, number = 0;
    static constexpr size_t SIZE = 2 + 1 + 4 + 4;
};
constexpr size_t LARGEST_FRAME = 1275; // bytes, of Opus

constexpr size_t MOST_SPEAKERS = 64;
constexpr double FORGOTTEN_AFTER = 60, TRY_AGAIN = 1; // seconds
constexpr int RING = 2;                               // seconds of the microphone
constexpr float QUIET = 0.01f;                        // strength of what is no speech
constexpr int HANGS_ON = 25;                          // frames of 20 ms after the last loud one
constexpr int BITS = 32000, EXPECTED_LOSS = 10;       // a second, percent

struct CaptureState { // of this program: there is one microphone
    Ref<Clip> clip;
    // Stays up until TakeCaptureChanged reads it, so a stop and a start between two looks show as
    // one change.
    bool changed = false;

    void Set(Ref<Clip> now)
    {
        clip = now;
        changed = true;
    }
};
CaptureState& TheVoiceCapture()
{
    static CaptureState state;
    return state;
}

} // namespace

struct Voice::Talk {
    std::unique_ptr<VoiceTransport> transport;
    Header mine;
    std::unique_ptr<OpusEncoder, void (*)(OpusEncoder*)> encoder{
        opus_encoder_create(VOICE_RATE, 1, OPUS_APPLICATION_VOIP, nullptr), opus_encoder_destroy};
    Owned<Clip> microphone; // none: somebody else has it
    double try_again = 0;
    int read = 0;       // sample of the ring
    int loud_until = 0; // frames that still count as speech
    float amplitude = 0;
    std::map<uint32_t, std::unique_ptr<Speaker>> speakers;

    Talk()
    {
        opus_encoder_ctl(encoder.get(), OPUS_SET_BITRATE(BITS));
        // Opus spends bits on this repair data only if it expects losses, so it needs the
        // percentage set below.
        opus_encoder_ctl(encoder.get(), OPUS_SET_INBAND_FEC(1));
        opus_encoder_ctl(encoder.get(), OPUS_SET_PACKET_LOSS_PERC(EXPECTED_LOSS));
        // Receivers tell senders apart by this number alone. Each Talk draws a new one, so whoever
        // joins again is a new speaker to the others.
        mine.speaker = std::random_device()();
    }
    ~Talk()
    {
        // Only the Talk that got the microphone may stop it, since an empty one means that
        // somebody else is recording.
        if (microphone) {
            Microphone::Stop();
            TheVoiceCapture().Set({});
        }
    }

    void TakeMicrophone()
    {
        if (microphone || Clock::FrameTime() < try_again)
            return;
        // Set before the attempt, so that a refused microphone is asked for once a second and not
        // in each frame.
        try_again = Clock::FrameTime() + TRY_AGAIN;
        if (auto clip = Microphone::Start(RING, VOICE_RATE)) {
            microphone = Owned(clip);
            read = 0;
            TheVoiceCapture().Set(clip);
        }
    }

    void Listen(bool sending)
    {
        TakeMicrophone();
        if (!microphone)
            return;
        const int size = microphone->Samples();
        std::array<float, VOICE_FRAME> samples;
        // Adding the size keeps the difference positive once the position has wrapped: in a ring
        // of 100 samples, position 10 and read 90 give (10 - 90 + 100) % 100 = 20 new ones. Less
        // than a whole frame stays for the next call.
        while ((Microphone::Position() - read + size) % size >= VOICE_FRAME) {
            microphone->Read(read, samples);
            read = (read + VOICE_FRAME) % size;
            float power = 0;
            for (const float sample : samples)
                power += sample * sample;
            const float strength = std::sqrt(power / VOICE_FRAME);
            // A loud frame sets 25, the first quiet one after it leaves 24, and the 25th reaches 0
            // and is no longer sent. Soft ends of words and short pauses thus get through.
            loud_until = strength > QUIET ? HANGS_ON : std::max(loud_until - 1, 0);
            amplitude = std::min(strength, 1.0f);
            // Frames are read and measured even when nothing is sent, so the amplitude stays
            // current and no old sound waits in the ring.
            if (sending && loud_until > 0)
                Send(samples);
        }
    }

    void Send(std::span<const float> samples)
    {
        std::array<uint8_t, Header::SIZE + LARGEST_FRAME> packet{MAGIC[0], MAGIC[1], SPEECH};
        // Bytes 3 to 6 hold the speaker and 7 to 10 the number, in the machine's byte order; Hear
        // must read the same places.
        std::memcpy(&packet[3], &mine.speaker, 4);
        std::memcpy(&packet[7], &mine.number, 4);
        // Counts on even if the coding below fails, which receivers then see as a gap.
        ++mine.number;
        const int bytes = opus_encode_float(encoder.get(), samples.data(), VOICE_FRAME,
                                            &packet[Header::SIZE], LARGEST_FRAME);
        if (bytes > 0)
            transport->SendUnreliable(std::span(packet).first(Header::SIZE + size_t(bytes)));
    }

    void Hear(std::span<const uint8_t> packet, Ref<Transform> below)
    {
        // A packet with a header and nothing behind it is refused too, so the Opus part below has
        // at least one byte.
        if (packet.size() <= Header::SIZE || packet[0] != MAGIC[0] || packet[1] != MAGIC[1] ||
            packet[2] != SPEECH)
            return;
        Header header;
        std::memcpy(&header.speaker, &packet[3], 4);
        std::memcpy(&header.number, &packet[7], 4);
        const auto opus = packet.subspan(Header::SIZE);
        // Opus returns a negative number for a malformed packet, so this refuses those as well as
        // frames of another length.
        if (opus_packet_get_nb_samples(opus.data(), int(opus.size()), VOICE_RATE) != VOICE_FRAME)
            return;
        auto speaker = speakers.find(header.speaker);
        if (speaker == speakers.end()) {
            // Known speakers still get through when the table is full; a new one has to wait until
            // OnFrame forgets somebody.
            if (speakers.size() >= MOST_SPEAKERS)
                return;
            speaker = speakers.emplace(header.speaker, std::make_unique<Speaker>(below)).first;
        }
        speaker->second->Add(header.number, opus);
    }
};

Voice::Voice() = default;
Voice::~Voice() = default;

void Voice::Join(std::unique_ptr<VoiceTransport> transport, std::string)
{
    talk = nullptr; // gives the microphone back first
    talk = std::make_shared<Talk>();
    // In place before Connect, so a transport that calls back at once finds a complete Talk.
    talk->transport = std::move(transport);
    talk->transport->Connect();
}

void Voice::Connected()
{
    Log::Info("Others can be heard");
}

void Voice::Received(std::span<const uint8_t> packet)
{
    if (talk)
        talk->Hear(packet, transform);
}

bool Voice::Speaking() const
{
    return talk && sending && talk->loud_until > 0;
}
float Voice::Amplitude() const
{
    return talk ? talk->amplitude : 0;
}

Ref<Clip> Voice::Capture()
{
    return TheVoiceCapture().clip;
}
bool Voice::TakeCaptureChanged()
{
    return std::exchange(TheVoiceCapture().changed, false);
}

void Voice::OnFrame()
{
    if (!talk)
        return;
    // Comes before the clearing and the playing, so packets that arrive now count for both in this
    // frame.
    talk->transport->ReadMessages();
    std::erase_if(talk->speakers, [](const auto& one) {
        return Clock::FrameTime() - one.second->last_heard > FORGOTTEN_AFTER;
    });
    for (auto& [id, speaker] : talk->speakers)
        speaker->Play();
    talk->Listen(sending);
}

void Voice::OnDisabled()
{
    talk = nullptr;
}

BOOST_DESCRIBE_STRUCT(Voice, (Component), (sending))
ENGINE_COMPONENT(Voice)

} // namespace engine
