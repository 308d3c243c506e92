#pragma once
// Facts about the device, and its picture gallery.

#include <cstdint>
#include <optional>
#include <span>
#include <string>

namespace engine {

// Adds a PNG or JPEG under a name of its own; its address, or none when it couldn't be stored.
std::optional<std::string> AddToGallery(std::span<const uint8_t> picture, std::string title,
                                        std::string description);

struct DeviceFacts {
    std::string system, model, name;
    std::string type; // Desktop, Handheld
    std::string id;   // the same in every run, and of use to this program alone
    std::string processor;
    std::string battery_state; // Unknown, Charging, Discharging, NotCharging, Full
    std::string orientation;   // LandscapeLeft
    std::string locale;        // en-US
    int64_t memory = 0;        // bytes
    float battery = -1;        // 0 to 1; -1: none
    bool online = false;       // is there a way to other machines?
};
const DeviceFacts& Facts(); // as they were when first asked for; any thread

} // namespace engine
