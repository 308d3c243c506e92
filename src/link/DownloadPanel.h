#pragma once
// A line that says how fast the network is, while a connection exists.

#include "engine/frame/Task.h"
#include "engine/ui/Text.h"

class DownloadPanel : public engine::Component {
public:
    engine::Ref<engine::Text> text; // none: the first one below

    static std::string GetUpDownText(float up, float down); // bytes a second

    void OnStart() override;

private:
    static engine::Task ShowSpeed(engine::Ref<engine::Text> text);
};
BOOST_DESCRIBE_STRUCT(DownloadPanel, (engine::Component), (text))
