#include "navigation/PrevNextBtn.h"

#include "navigation/LessonManager1.h"

using namespace engine;

namespace QuorvaneTutorial {

ENGINE_COMPONENT(PrevNextBtn)

void PrevNextBtn::OnStart()
{
    constexpr double REST = 0.75; // seconds
    rend = object->Above<Renderer>().at(0);
    original_mat = rend->materials.at(0);
    Show(false, original_mat);
    button_locked = true;
    starting_time = Timed::time() + REST;
}

void PrevNextBtn::Show(bool label, Ref<Material> material)
{
    textGO->SetActive(label);
    dotdotdotGO->SetActive(!label);
    rend->materials.at(0) = material;
}

bool PrevNextBtn::HandleHover(Controller& ctrl)
{
    if (button_locked || !rend)
        return false;
    button_active = 2;
    const bool pressed = PressDown(ctrl);
    Show(true, pressed ? buttonPressedMat : buttonHighlightMat);
    return pressed;
}

void PrevNextBtn::HandleDrag(Controller&, Ref<Controller>)
{
    button_active = 2;
}

void PrevNextBtn::HandleAccept()
{
    if (button_locked)
        return;
    Show(false, original_mat);
    SceneLoader::Get<LessonManager1>()->MoveLesson(deltaLesson);
    button_locked = true;
    starting_time = Timed::Time::PositiveInfinity; // the next lesson brings another stand
}

void PrevNextBtn::OnFrame()
{
    if (button_active > 0 && --button_active == 0 && !button_locked)
        Show(true, original_mat);
    if (button_locked && Timed::time() >= starting_time) {
        button_locked = false;
        Show(true, original_mat);
    }
}

} // namespace QuorvaneTutorial
