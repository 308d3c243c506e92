// Stands in for sound until it is built.

#include <mutex>

#include "engine/audio/Audio.h"
#include "engine/frame/Log.h"

namespace engine {

[[gnu::weak]] int Microphone::Count()
{
    static std::once_flag said;
    std::call_once(said, [] { Log::Info("Sound isn't built yet: there are no microphones"); });
    return 0;
}

} // namespace engine
