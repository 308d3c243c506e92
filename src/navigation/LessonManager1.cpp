#include "navigation/LessonManager1.h"

#include "engine/frame/Log.h"
#include "engine/platform/Numbers.h"
#include "link/EditRecords.h"
#include "link/InboundCommands.h"
#include "link/NetworkConn.h"
#include "navigation/TutorialStand.h"

using namespace engine;

namespace QuorvaneTutorial {

ENGINE_COMPONENT(LessonManager1)

void LessonManager1::Start()
{
    InboundCommands::Fill("start_tutorial", [self = Ref(this)](const Inbound& in) {
        self->StartTutorial(in.record.id);
    });
    InboundCommands::Fill("start_tutorial_video", [self = Ref(this)](const Inbound& in) {
        self->StartTutorialVideo(in.record.rawdata);
    });
}

void LessonManager1::StartTutorial(int id)
{
    if (!Has(id)) {
        Log::Error("There is no lesson number " + NumberText(id));
        return;
    }
    StopTutorial();
    tutorialStand = Instantiate(tutorialStandPrefab);
    tutorialStand->SetLesson(lessons[size_t(id)], !Has(id - 1), !Has(id + 1));
    lesson_id = id;
}

void LessonManager1::StartTutorialVideo(const RawBytes& session)
{
    if (tutorialStand)
        tutorialStand->SetVideo(session);
}

void LessonManager1::StopTutorial()
{
    if (tutorialStand)
        Destroy(tutorialStand->object);
    tutorialStand = nullptr;
}

void LessonManager1::JumpLesson(int target_id)
{
    if (!Has(target_id))
        return;
    auto record = NewRecord<KTutorial>();
    record->index = target_id;
    SceneLoader::Get<NetworkConn>()->ExecuteOperations({record}, true);
}

} // namespace QuorvaneTutorial
