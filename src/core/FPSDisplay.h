#pragma once

#include <boost/describe/class.hpp>

#include "core/Timed.h"
#include "engine/ui/Text.h"

// Counts the frames of each second, for the rendering page.
class FPSDisplay : public engine::Component {
public:
    engine::Ref<engine::Text> text;

    // Of the last second; "---" when it had hardly any. Empty before the first second is over.
    static const std::string& CurrentFps();

    void OnStart() override; // hides its own canvas: only the figure is wanted
    void OnFrame() override;

private:
    int ticks = 0;
    Timed::Time next_time;
};
BOOST_DESCRIBE_STRUCT(FPSDisplay, (engine::Component), (text))
