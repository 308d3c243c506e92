#pragma once
// Speech between people: captured, coded, sent through a transport and played.

#include <array>
#include <memory>
#include <string>

#include "engine/audio/Audio.h"

namespace engine {

class VoiceTransport { // the cloud implements it
public:
    virtual ~VoiceTransport() = default;
    virtual void Connect() = 0;
    virtual void ReadMessages() = 0; // each frame, main thread
    virtual void SendReliable(std::span<const uint8_t> packet) = 0;
    virtual void SendUnreliable(std::span<const uint8_t> packet) = 0;
};
class Voice : public Component { // captures, detects speech, codes, plays each other person
public:
    static constexpr std::array<uint8_t, 2> MAGIC{0x56, 0xC7}; // begin each packet

    Voice();
    ~Voice() override;
    void Join(std::unique_ptr<VoiceTransport> transport,
              std::string my_name); // leaves when disabled
    // The transport calls these, from its ReadMessages or later.
    void Connected();
    void Received(std::span<const uint8_t> packet);
    bool sending = true;
    bool Speaking() const;
    float Amplitude() const; // 0 to 1
    static Ref<Clip> Capture();
    static bool TakeCaptureChanged(); // none: not capturing; true once after each start or end

    void OnFrame() override;
    void OnDisabled() override;

private:
    struct Talk;
    std::shared_ptr<Talk> talk; // none: not in a room
};

} // namespace engine
