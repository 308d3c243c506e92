#pragma once
// Facts about the device, and its picture gallery.

#include <cstdint>
#include <optional>
#include <span>
#include <string>

namespace engine {

std::optional<std::string> AddToGallery(std::span<const uint8_t> picture, std::string title,
                                        std::string description); // its address
struct DeviceFacts {
    std::string system, model, name, id, processor, battery_state, orientation, locale;
    int64_t memory = 0;
    float battery = -1;
    bool online = false;
};
const DeviceFacts& Facts();

} // namespace engine
