#pragma once
// The log as a window in the room: the newest lines, each with an icon for its level. It stands on
// a Dialog and hears every thread, also while it is hidden.

#include <deque>

#include "engine/frame/Log.h"
#include "engine/ui/Text.h"

class ConsoleViewer : public engine::Component {
public:
    engine::Ref<engine::Texture> logSprite, warningSprite, errorSprite;

    void HandleLog(engine::LogLevel type, const std::string& text); // main thread

    void OnCreated() override;
    void OnDestroyed() override;

private:
    struct Line {
        engine::Ref<engine::RectTransform> place;
        engine::Ref<engine::Picture> background, icon;
        engine::Ref<engine::Text> text;
    };
    struct Inbox; // what other threads have logged
    void HandleAll(std::vector<engine::LogLine> lines);
    Line& NextLine();
    void Redraw();
    void Arrange();

    std::deque<Line> items; // oldest first
    int total_entries = 0;
    bool building = false, redrawing = false;
    uint64_t listening = 0;
};
BOOST_DESCRIBE_STRUCT(ConsoleViewer, (engine::Component), (logSprite, warningSprite, errorSprite))
