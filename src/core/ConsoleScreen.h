#pragma once
// Starts the error reports once a run, and shows the last reported error in the window.

#include <boost/describe/class.hpp>

#include "engine/scene/Object.h"

class ConsoleScreen : public engine::Component {
public:
    // Both scenes call it; only the first call acts. The endpoint is the setting "report_endpoint".
    static void InitializeSentry();

    void OnGui(engine::ScreenGui& gui) override;
};
BOOST_DESCRIBE_STRUCT(ConsoleScreen, (engine::Component), ())
