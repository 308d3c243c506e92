#include "navigation/TutorialStand.h"

#include "core/Offered.h"
#include "engine/frame/Log.h"
#include "model/Model.h"
#include "vrui/Controller.h"

using namespace engine;

namespace QuorvaneTutorial {

ENGINE_COMPONENT(TutorialStand)

namespace {

std::string Replaced(std::string text, std::string_view what, std::string_view by)
{
    for (size_t at = 0; (at = text.find(what, at)) != text.npos; at += by.size())
        text.replace(at, what.size(), by);
    return text;
}

// A little air behind each line; an empty line stays one.
std::string WithSpacers(const std::string& instructions)
{
    const std::string spacer = "\n<size=30>\n</size>";
    return Replaced(Replaced(instructions, "\n", spacer), spacer + spacer, "\n\n");
}

} // namespace

void TutorialStand::SetLesson(const Lesson1& next, bool is_first, bool is_last)
{
    lesson = next;
    vrvideo.reset();
    display->text = "<b>" + lesson.title + "</b>\n\n" + WithSpacers(lesson.instructions);
    prevBtn->SetActive(!is_first);
    nextBtn->SetActive(!is_last);
    ShowCustomParts();
}

void TutorialStand::ShowCustomParts() const
{
    for (auto& stand : ctrlStands)
        stand->SetHints(lesson.showTriggerRightHint, lesson.showTouchpadRightHint,
                        lesson.showGripLeftHint, lesson.showScrollRightHint);
    std::vector<double> allowed(Model::_AA_COUNT);
    allowed[Model::AA_TELEPORTING] = lesson.allowTeleporting;
    allowed[Model::AA_MOVE_ROTATE] = lesson.allowGrip;
    allowed[Model::AA_EDITING] = lesson.allowEditing;
    SceneLoader::Get<Model>()->SetConfig("allowed_actions", allowed,
                                         lesson.allowSingleOrInitialTool, false);
}

void TutorialStand::HideTutorialStand()
{
    for (auto& stand : FindAll<TutorialStand>())
        stand->object->SetActive(false);
}

void TutorialStand::ConfigureControllerStand()
{
    using Make = Controller::Model;
    bool touch_family = false;
    for (auto& ctrl : Controller::GetControllers()) {
        const Make make = ctrl->controllerModel();
        touch_family |= make == Make::OculusTouch || make == Make::PicoNeo3 || make == Make::Other;
    }
    for (auto& stand : ctrlStands)
        stand->object->SetActive((stand->model == int(Make::OculusTouch)) == touch_family);
}

void TutorialStand::OnStart()
{
    ConfigureControllerStand();
}

// ── The replay ──

void TutorialStand::SetVideo(const RawBytes& bytes)
{
    vrvideo = bytes;
}

void TutorialStand::OnFixedStep()
{
    ConfigureControllerStand();
    if (!vrvideo || (!video && Timed::time() < wait_for_replay))
        return;
    try {
        if (!video)
            OpenVideo();
        if (video)
            Replay();
    } catch (const std::exception& failure) {
        Log::Error("The replay of \"" + lesson.title + "\" can't be played: " + failure.what());
        video = nullptr;
        vrvideo.reset(); // or the next step would fail again
    }
}

Ref<Transform> TutorialStand::Anchor() const
{
    const auto location = videoLocations.at(size_t(lesson.videoLocationIndex));
    if (const int children = location->ChildCount(); children > 0)
        if (auto last = location->Child(children - 1); last->object->name == "video")
            return last;
    return SceneObject::Create("video", location)->transform;
}

void TutorialStand::OpenVideo()
{
    auto sessions = Offered<IRecordedSessions>();
    if (!sessions)
        return;
    video_transform = Anchor();
    video = sessions->Open(lesson.title, *vrvideo, video_transform);
}

void TutorialStand::Replay()
{
    constexpr double PAUSE = 0.5; // seconds
    const auto before = video->ctrl_buttons();
    video->DoFixedUpdate();
    if (lesson.videoFollowPositionScale) {
        const auto model = video->current();
        video_transform->SetLocalPosition(model.position);
        video_transform->SetLocalRotation(model.rotation);
        video_transform->SetLocalScale(Vector3(model.scale));
    }
    if (video->ReplayFinished()) {
        video = nullptr;
        wait_for_replay = Timed::time() + PAUSE;
    }
    if (!before)
        return;
    const auto now = (video ? video->ctrl_buttons() : std::nullopt).value_or(std::array<int, 2>{});
    for (const int index : {0, 1})
        UpdateBtn(index, before->at(size_t(index)), now.at(size_t(index)));
}

void TutorialStand::UpdateBtn(int index, int old_buttons, int new_buttons)
{
    using Session = IRecordedSession;
    using Action = StaticController::Action;
    for (const int button : {Session::Trigger, Session::Touchpad, Session::Grip, Session::Menu}) {
        const bool was = old_buttons & button, is = new_buttons & button;
        if (was == is)
            continue;
        for (auto& stand : ctrlStands)
            stand->GetStaticController(lesson.swapLeftRight ? 1 - index : index)
                ->ButtonAction(button, is ? Action::Press : Action::Release);
    }
}

} // namespace QuorvaneTutorial
