#pragma once
// A raw picture with round corners. Its material may draw a border: it gets each point's distance
// from the middle, and half the size, in canvas units.

#include "engine/ui/Canvas.h"

class RoundedPicture : public engine::RawPicture {
public:
    float radius = 8; // canvas units

protected:
    void Paint(engine::Painting& into) override;
};
BOOST_DESCRIBE_STRUCT(RoundedPicture, (engine::RawPicture), (radius))
