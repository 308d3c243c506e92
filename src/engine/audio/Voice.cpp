#include "engine/audio/Voice.h"

#include "engine/NotBuilt.h"
#include "engine/scene/Template.h"

namespace engine {

void Voice::Join(std::unique_ptr<VoiceTransport>, std::string)
{
    throw NotBuilt("Voice::Join");
}
void Voice::Connected()
{
    throw NotBuilt("Voice::Connected");
}
void Voice::Received(std::span<const uint8_t>)
{
    throw NotBuilt("Voice::Received");
}
bool Voice::Speaking() const
{
    throw NotBuilt("Voice::Speaking");
}
float Voice::Amplitude() const
{
    throw NotBuilt("Voice::Amplitude");
}
Ref<Clip> Voice::Capture()
{
    throw NotBuilt("Voice::Capture");
}
bool Voice::TakeCaptureChanged()
{
    throw NotBuilt("Voice::TakeCaptureChanged");
}

BOOST_DESCRIBE_STRUCT(Voice, (Component), (sending))
ENGINE_COMPONENT(Voice)

} // namespace engine
