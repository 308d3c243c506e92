// What the tutorial teaches. Desktops name the lessons by their places: the order stays.

#include "engine/scene/Template.h"
#include "navigation/TutorialStand.h"

using namespace engine;
using namespace QuorvaneTutorial;

namespace {

// Builds the list of lessons and hands it to the LessonManager1 asset together with the stand that
// shows them. This helper fills in what every lesson has: the title, the instructions and three
// permissions that come from one rising level. Lessons() then sets on each what is its own, the
// hint to light and for some the tool to hold, and returns them in the order in which they are
// taught.
Lesson1 Teach(const char* title, const char* instructions, int allowed)
{
    Lesson1 lesson;
    lesson.title = title;
    lesson.instructions = instructions;
    lesson.allowTeleporting = allowed >= 1;
    lesson.allowGrip = allowed >= 2;
    lesson.allowEditing = allowed >= 3;
    return lesson;
}
// Teach compares with >=, so the numbers must keep rising: AND_GRIPS is 2, which passes the tests
// for 1 and 2 but not for 3, and so allows teleporting and grips but no editing.
constexpr int TELEPORTING = 1, AND_GRIPS = 2, AND_TOOLS = 3; // each allows the ones before it

// The lessons build on each other: the permissions never shrink from one to the next, so what was
// learnt stays usable. A new lesson needs a level no lower than that of the one before it.
std::vector<Lesson1> Lessons()
{
    Lesson1 teleport = Teach("Teleport",
                             "Hold the trigger: a beam appears.\n"
                             "Point it at the floor.\n"
                             "Release the trigger, and you are there.",
                             TELEPORTING);
    teleport.showTriggerRightHint = true;

    Lesson1 turn = Teach("Turn and walk",
                         "Flick the stick left or right to turn.\n"
                         "The menu button shows more ways to move.\n"
                         "Choose \"walk\", then teleport once more.",
                         TELEPORTING);
    turn.showScrollRightHint = true;

    Lesson1 grab = Teach("Grab the model",
                         "Squeeze the grip with your hand.\n"
                         "Move your hand: the model follows it.\n"
                         "Release the grip to leave it there.",
                         AND_GRIPS);
    grab.showGripLeftHint = true;

    Lesson1 scale = Teach("Make it large or small",
                          "Hold the grips of both hands.\n"
                          "Move your hands apart: the model grows.\n"
                          "Turn both hands, and it turns with them.",
                          AND_GRIPS);
    // The stand has a grip hint on its left controller only, so this lesson lights that one
    // although it asks for both hands.
    scale.showGripLeftHint = true;

    Lesson1 toolbox = Teach("Choose a tool",
                            "Press and hold the lower button.\n"
                            "Move your hand to a tool.\n"
                            "Release the button: your hand holds it.",
                            AND_TOOLS);
    // On the stand this hint points at the toolbox button and says "hold".
    toolbox.showTouchpadRightHint = true;

    Lesson1 line = Teach("Draw a line",
                         "Your hand holds the pencil.\n"
                         "Hold the trigger where the line begins.\n"
                         "Release it where the line ends.\n"
                         "Lines that close a shape make a face.",
                         AND_TOOLS);
    line.showTriggerRightHint = true;
    // The instructions say that the hand already holds the pencil, so the lesson has to name the
    // tool; the lessons before it leave this field alone.
    line.allowSingleOrInitialTool = Resource<O_Pointer>("Tools/Line Pointer");

    Lesson1 push_pull = Teach("Push and pull",
                              "Touch a face with the tip of your hand.\n"
                              "Hold the trigger, and pull the face out.\n"
                              "Release it, and the shape is solid.",
                              AND_TOOLS);
    push_pull.showTriggerRightHint = true;
    push_pull.allowSingleOrInitialTool = Resource<O_Pointer>("Tools/Push Pull Pointer");

    return {teleport, turn, grab, scale, toolbox, line, push_pull};
}

} // namespace

// The prefab and the tools are looked up by name when this runs, so a template that gets a new
// name needs the same change here.
ENGINE_ASSET("LessonManager1", [](LessonManager1& manager) {
    manager.tutorialStandPrefab = Resource<TutorialStand>("Tutorial/Stand");
    manager.lessons = Lessons();
})
