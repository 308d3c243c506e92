#pragma once
// A sign that floats before the eyes for a few seconds: one at a time, it follows the head.

#include "engine/scene/Template.h"

class MuteIndicator : public engine::Component {
public:
    void OnCreated() override;
    void OnLateFrame() override;

private:
    bool moving = false;
};
BOOST_DESCRIBE_STRUCT(MuteIndicator, (engine::Component), ())
