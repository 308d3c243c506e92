// What of this folder isn't written yet. Weak, so that the real functions simply take their place.

#include "engine/NotBuilt.h"
#include "engine/platform/Device.h"
#include "engine/platform/Net.h"

namespace engine {

[[gnu::weak]] std::optional<std::string> AddToGallery(std::span<const uint8_t>, std::string,
                                                      std::string)
{
    throw NotBuilt("AddToGallery");
}

[[gnu::weak]] HttpReply Fetch(const HttpRequest&, double)
{
    throw NotBuilt("Fetch");
}

} // namespace engine
