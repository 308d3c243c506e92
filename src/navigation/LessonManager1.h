#pragma once
// The tutorial: lessons that the desktop asks for by number, one after the other. Each has a stand
// in the room, and says what the person may do meanwhile. Main thread.

#include "core/SceneLoader.h"
#include "engine/scene/Template.h"
#include "tools/overlays/O_Pointer.h"
#include "wire/KBase.h"
#include "wire/RawBytes.h"

namespace QuorvaneTutorial {

class TutorialStand;

struct Lesson1 {
    std::string title, instructions; // lines end with "\n"
    // What the controllers on the stand point out.
    bool showTriggerRightHint = false, showTouchpadRightHint = false, showGripLeftHint = false,
         showScrollRightHint = false;
    bool swapLeftRight = false; // the replay's left hand shows on the right one
    bool allowTeleporting = false, allowGrip = false, allowEditing = false;
    engine::Ref<O_Pointer> allowSingleOrInitialTool; // the pointer of an imposed tool; or none
    int videoLocationIndex = 0;                      // where the stand shows the replay
    bool videoFollowPositionScale = false;           // as the recorded model moved
};

class LessonManager1 : public engine::DataAsset, public IResourceWithStart {
public:
    // ── Set in the asset ──
    engine::Ref<TutorialStand> tutorialStandPrefab;
    std::vector<Lesson1> lessons; // desktops know them by their places here

    void Start() override; // hears the desktop
    void StartTutorial(int id);
    void StartTutorialVideo(const RawBytes& session); // of the lesson that shows
    void StopTutorial();
    // Asks the desktop for a lesson; the stand changes when it answers.
    void JumpLesson(int target_id);
    void MoveLesson(int delta) { JumpLesson(lesson_id + delta); }

private:
    bool Has(int id) const { return id >= 0 && id < int(lessons.size()); }
    engine::Ref<TutorialStand> tutorialStand; // or none
    int lesson_id = 0;
};
BOOST_DESCRIBE_STRUCT(LessonManager1, (), (tutorialStandPrefab))

} // namespace QuorvaneTutorial
