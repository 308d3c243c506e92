/*
 * Checks who hears a hand: trackers tied to a collider and global ones, when two listeners or two
 * hands compete, and when callbacks throw. Each test makes listeners, subscribes them under short
 * labels, changes the raw state of a hand and steps. What was heard since the last Take is then
 * compared as one string, so the order of events counts as much as their presence. Raw changes
 * have no effect until the next step.
 */
#include "HandsTest.h"

using namespace engine;

ENGINE_COMPONENT(Listener)

namespace {

class TrackersTest : public HandsTest {
protected:
    ~TrackersTest() override
    {
        // Some tests destroy their objects themselves; those references are empty by now and are
        // skipped.
        for (auto& object : made)
            if (object)
                DestroyNow(object);
    }
    // A sphere of 10 cm at that place, or nothing to touch.
    Ref<Listener> Make(std::optional<Vector3> place = {})
    {
        auto object = SceneObject::Create("Listener");
        made.push_back(object);
        if (place) {
            object->transform->SetPosition(*place);
            object->Add<SphereCollider>()->radius = 0.1f;
        }
        return object->Add<Listener>();
    }
    // Subscribes the listener to the three trigger events of one tracker, under the labels that
    // the expected strings use.
    static void HearTrigger(IGlobalControllerTracker& tracker, Ref<Listener> listener)
    {
        listener->Hear(tracker.onTriggerDown, "down");
        listener->Hear(tracker.onTriggerDrag, "drag");
        listener->Hear(tracker.onTriggerUp, "up");
    }
    std::vector<Ref<SceneObject>> made;
};

} // namespace

TEST_F(TrackersTest, APressBelongsToWhoTookIt)
{
    // The box can be touched; the other has no collider and listens globally.
    auto box = Make(Vector3(0, 1, 0)), other = Make();
    IControllerTracker& tracker = Controller::HoverTracker(box);
    HearTrigger(tracker, box);
    box->Hear(tracker.onEnter, "enter");
    box->Hear(tracker.onMoveOver, "over");
    box->Hear(tracker.onLeave, "leave");
    HearTrigger(Controller::GlobalTracker(other), other);

    MoveTo({0, 1, 0});
    Step();
    EXPECT_EQ(box->Take(), "enter over");
    right().raw.trigger_pressed = true;
    Step();
    // Far outside the sphere of 0.1, yet the box goes on hearing the drag, since the press began
    // on it.
    MoveTo({0, 5, 0});
    Step();
    // The step of the press brings both "down" and the first "drag"; the step after the move
    // brings the second. No "over" or "leave" comes while the trigger is held.
    EXPECT_EQ(box->Take(), "down drag drag");
    right().raw.trigger_pressed = false;
    Step();
    // The leave that was due since the move arrives only now, after the release.
    EXPECT_EQ(box->Take(), "up leave");
    EXPECT_EQ(other->Take(), "");
    right().raw.trigger_pressed = true;
    Step();
    // The hand is still at height 5, off the box, so this press falls to the global listener.
    EXPECT_EQ(other->Take(), "down drag");
}

TEST_F(TrackersTest, ATapArrivesWholeWhereItBegan)
{
    auto listener = Make();
    auto& tracker = Controller::GlobalTracker(listener);
    listener->Hear(tracker.onTouchPressDown, "press");
    listener->Hear(tracker.onTouchDown, "down");
    listener->Hear(tracker.onTouchDrag, "drag");
    listener->Hear(tracker.onTouchUp, "up");
    std::vector<float> scrolled;
    tracker.onTouchScroll.Add([&](Controller&, Vector2 delta) { scrolled.push_back(delta.x); });

    MoveTo({0, 1, 0});
    Step();
    right().raw.touchpad_touched = true;
    Step();
    MoveTo({0.05f, 1, 0});
    Step(0.1);
    // Nothing is told while the finger rests, even after 0.1 s and a move of the hand, because it
    // could still become something else.
    EXPECT_EQ(listener->Take(), "");
    right().raw.touchpad_touched = false;
    Step();
    EXPECT_EQ(listener->Take(), "down drag up");
    // All three events report the place where the touch began, not x = 0.05 where the hand was at
    // the release.
    for (Vector3 place : listener->places)
        EXPECT_EQ(place, Vector3(0, 1, 0));

    right().raw.touchpad_touched = true;
    Step();
    right().pulses.clear();
    // Scrolling reports differences: 0.3 from the middle, then 0.05, then 0.41 - 0.35 = 0.06.
    // Three scrolls give only two pulses, so not each move of the thumb is felt.
    for (float thumb : {0.3f, 0.35f, 0.41f}) {
        right().raw.touchpad_or_joystick_position = {thumb, 0};
        Step();
    }
    ASSERT_EQ(scrolled.size(), 3u);
    EXPECT_NEAR(scrolled[0], 0.3f, 1e-6f);
    EXPECT_NEAR(scrolled[2], 0.06f, 1e-6f);
    EXPECT_EQ(right().pulses, (std::vector{200, 200}));
}

TEST_F(TrackersTest, OneHandGivesWayToTheOther)
{
    auto box = Make(Vector3(0, 1, 0));
    IControllerTracker& tracker = Controller::HoverTracker(box);
    // Both hands write into one string, so it shows the order between them: L or R, then + for
    // enter, - for leave, u for trigger up.
    std::string heard;
    tracker.onEnter.Add([&](Controller& hand) { heard += hand.index() == 0 ? "L+" : "R+"; });
    tracker.onLeave.Add([&](Controller& hand) { heard += hand.index() == 0 ? "L-" : "R-"; });
    tracker.onTriggerUp.Add([&](Controller& hand) { heard += hand.index() == 0 ? "Lu" : "Ru"; });
    HearTrigger(tracker, box);
    left().tracked = true;
    MoveTo({0, 1, 0}, 0);
    MoveTo({5, 1, 0}, 1);
    Step();
    left().raw.trigger_pressed = true;
    Step();
    MoveTo({0, 1, 0}, 1); // nearer or not, the hand that presses stays
    Step();
    EXPECT_EQ(heard, "L+");
    left().raw.trigger_pressed = false;
    right().raw.trigger_pressed = true;
    Step();
    // Release and press fall into one step. The left hand is let go completely, "Lu" then "L-",
    // before the right one enters.
    EXPECT_EQ(heard, "L+LuL-R+");
    tracker.SetConcurrent(true);
    Step();
    // With concurrent hands the left one, which never moved away, enters again while the right one
    // stays.
    EXPECT_EQ(heard, "L+LuL-R+L+");
}

TEST_F(TrackersTest, WhatFailsDoesNotStopTheHands)
{
    // Both spheres lie at the same place, so the one whose priority throws competes with the one
    // that works.
    auto broken = Make(Vector3(0, 1, 0)), works = Make(Vector3(0, 1, 0));
    Controller::HoverTracker(broken).computePriority = [](Controller&) -> float {
        throw std::runtime_error("no priority");
    };
    IControllerTracker& tracker = Controller::HoverTracker(works);
    tracker.onTriggerDown.Add([](Controller&) { throw std::runtime_error("no press"); });
    works->Hear(tracker.onTriggerUp, "up");
    works->Hear(tracker.onEnter, "enter");
    int after = 0;
    Controller::AfterControllersUpdate(
        [](const Controllers&) { throw std::runtime_error("no end"); });
    Controller::AfterControllersUpdate([&](const Controllers&) { ++after; });
    MoveTo({0, 1, 0});
    Step();
    right().raw.trigger_pressed = true;
    Step();
    right().raw.trigger_pressed = false;
    Step();
    // "down" is missing because its only callback throws and writes nothing; the release still
    // arrives.
    EXPECT_EQ(works->Take(), "enter up");
    // Three steps were made, yet the callback ran once: it is dropped after its first run. The one
    // that threw before it did not keep it from running.
    EXPECT_EQ(after, 1);
    DestroyNow(broken->object); // its colliders were remembered
    DestroyNow(works->object);
    // This step must get by without the colliders that were just destroyed.
    Step();
}

TEST_F(TrackersTest, TheLaterOfEqualsTakesAPressAndKeepsItFromTheOtherHand)
{
    auto first = Make(), second = Make();
    HearTrigger(Controller::GlobalTracker(first), first);
    HearTrigger(Controller::GlobalTracker(second), second);
    left().tracked = true;
    Step();
    left().raw.trigger_pressed = true;
    Step();
    right().raw.trigger_pressed = true;
    Step();
    // One "down" and two drags, all from the left hand. The right hand pressed in the last step,
    // and its press would have shown as another "down" here or in the first listener.
    EXPECT_EQ(second->Take(), "down drag drag");
    EXPECT_EQ(first->Take(), "");
}
