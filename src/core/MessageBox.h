#pragma once
// Choices that the program stores, as text under keys. (Boxes on the screen are MessageBoxes.) Each
// key belongs to the room that writes it, begins with "unity_", and holds "1" or "0", whole
// numbers, or decimals with a fixed number of digits. Main thread only.

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

struct MessageBox {
    // Doesn't see what is still to be written lazily.
    static std::optional<std::string> ReadRegistry(std::string_view key_name);
    static std::string ReadRegistry(std::string_view key_name, std::string_view default_value);
    // At once; the disk follows in the next frame, once for all writes of this one. Drops what was
    // to be written lazily under the same key.
    static void WriteRegistry(const std::string& key_name, const std::string& value);
    // For sliders and the like: when the key has been left alone for 20 frames, or at the latest
    // when the program pauses or ends.
    static void WriteRegistryLazy(const std::string& key_name, const std::string& value);

    // Adds a PNG or JPEG to the device's pictures. The address of the new entry; none: refused.
    static std::optional<std::string> SaveImageToGallery(std::span<const uint8_t> picture,
                                                         const std::string& title,
                                                         const std::string& description);
};
