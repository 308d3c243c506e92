#pragma once
// Small notes to the user without a dialog: an icon at a hand that fades by itself (work in
// progress, or not available now), and the two hints of the first screen.

#include <deque>
#include <vector>

#include "core/Timed.h"
#include "engine/scene/Template.h"
#include "engine/ui/Text.h"

class Controller;

// Shows an icon for a while, then lets it fade and destroys it.
class FadeOut : public engine::Component {
public:
    void Start(float delay); // seconds; again: from the beginning
    void OnFixedStep() override;

private:
    void Apply();
    bool started = false;
    Timed::Time start_time;
    engine::Ref<engine::Picture> image;
    engine::Ref<engine::Text> text;
    engine::Color image_color, text_color; // as they were at the first start
};
BOOST_DESCRIBE_STRUCT(FadeOut, (engine::Component), ())

class InProgress : public engine::DataAsset {
public:
    enum Kind { IN_PROGRESS = 0 };
    std::vector<engine::Ref<engine::SceneObject>> inProgressPrefabs; // by kind
    engine::Ref<engine::SceneObject> touchDialogPrefab, useTriggerPrefab;

    // Shows the icon or keeps it: may be called in every frame.
    static void MARK(Controller& ctrl, bool longer = false, int kind = IN_PROGRESS);
    static void MARKALL(bool longer = false, int kind = IN_PROGRESS);

    static void TouchDialogIndicator();
    static void TouchDialogWithTrigger();
    static void TouchDialogIndicatorDone();

private:
    struct WorkInProgress {
        engine::Ref<engine::SceneObject> instance;
        int instance_kind = 0;
        engine::Ref<FadeOut> fadeout;
    };
    void _Mark(Controller& ctrl, bool longer, int kind);
    std::deque<WorkInProgress> work_in_progress;
};
BOOST_DESCRIBE_STRUCT(InProgress, (), (inProgressPrefabs, touchDialogPrefab, useTriggerPrefab))
