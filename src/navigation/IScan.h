#pragma once
// A scan of a real place, in which one can stand as well. The room of point clouds offers this
// (core/Offered.h); without it there is none. Main thread.

#include <optional>

#include "engine/scene/Value.h"

class IScan {
public:
    virtual ~IScan() = default;
    virtual std::optional<engine::Bounds> Box() const = 0; // in the model; none: nothing shows yet
};
