/*
 * Checks that fed input appears in Inputs after the next frame step, is gone one step later, and
 * that the key name "any" is refused.
 */
#include "engine/gpu/Window.h"

#include <gtest/gtest.h>

#include "engine/frame/Frame.h"

using namespace engine;

TEST(Window, InputsLastOneFrame)
{
    Window::Feed({.kind = WindowInput::KeyDown, .key = "keypad 8"});
    EXPECT_TRUE(Window::Inputs().empty());
    Frame::Step(0);
    ASSERT_EQ(Window::Inputs().size(), 1u);
    EXPECT_EQ(Window::Inputs()[0].key, "keypad 8");
    Frame::Step(0);
    EXPECT_TRUE(Window::Inputs().empty());
    EXPECT_THROW(Window::Feed({.kind = WindowInput::KeyDown, .key = "any"}), std::invalid_argument);
}
