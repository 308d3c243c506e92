#pragma once
// The stand of a lesson: what to do, the controllers with the buttons for it, a replay of somebody
// who does it, and buttons to the lessons before and after. Main thread.

#include "core/Timed.h"
#include "engine/ui/Text.h"
#include "navigation/LessonManager1.h"
#include "navigation/StaticController.h"

namespace QuorvaneTutorial {

class TutorialStand : public engine::Component {
public:
    // ── Set in the template ──
    engine::Ref<engine::Text> display;
    std::vector<engine::Ref<engine::Transform>> videoLocations;
    std::vector<engine::Ref<CtrlStand>> ctrlStands; // one for each make
    engine::Ref<engine::SceneObject> prevBtn, nextBtn;

    void SetLesson(const Lesson1& lesson, bool is_first, bool is_last);
    void SetVideo(const RawBytes& bytes); // plays from the next fixed step on, again and again
    static void HideTutorialStand();      // the person has gone away

    void OnStart() override;
    void OnFixedStep() override;

private:
    void ShowCustomParts() const;
    void ConfigureControllerStand();
    engine::Ref<engine::Transform> Anchor() const;
    void OpenVideo();
    void Replay();
    void UpdateBtn(int index, int old_buttons, int new_buttons);

    Lesson1 lesson;
    std::optional<RawBytes> vrvideo; // the recorded session; none, or it couldn't be played
    std::unique_ptr<IRecordedSession> video;
    engine::Ref<engine::Transform> video_transform;
    Timed::Time wait_for_replay;
};
BOOST_DESCRIBE_STRUCT(TutorialStand, (engine::Component),
                      (display, videoLocations, ctrlStands, prevBtn, nextBtn))

} // namespace QuorvaneTutorial
