#pragma once
// The renderer's name for a face or edge that it draws.

#include <cstdint>

// Packed, since each face and edge of a model has one: what follows in them fits behind its 6
// bytes.
struct [[gnu::packed]] DrawnName {
    int number = 0;    // inside its big mesh; 0: it isn't drawn
    uint16_t mesh = 0; // 0: that of the standalone edges

    explicit operator bool() const { return number != 0; }
};
