#pragma once
// The flat parts that labels, bubbles and buttons are made of.

#include "engine/ui/Text.h"

// A rectangle with round corners.
class RoundedPanel : public engine::Graphic {
public:
    float radius = 6; // canvas units
    engine::CanvasShape Build() override;

private:
    engine::Owned<engine::Mesh> shape;
};

// Keeps its rectangle as large as the first text below it, with a margin around. The text stretches
// over the rectangle. It grows away from the pivot.
class FitToText : public engine::Component, public engine::SelfSizing {
public:
    engine::Vector2 margin{10, 6};
    float longest_line = 400; // then the text wraps
    void SizeAlong(int axis) override;
};
BOOST_DESCRIBE_STRUCT(RoundedPanel, (engine::Graphic), (radius))
BOOST_DESCRIBE_STRUCT(FitToText, (engine::Component), (margin, longest_line))
