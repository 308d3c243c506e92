#pragma once
// The two hands of TestManager.h, and components that write down what they hear of them.

#include "core/RunTest.h"
#include "engine/frame/Frame.h"
#include "engine/physics/Physics.h"
#include "vrui/TestManager.h"

class HandsTest : public RunTest {
protected:
    HandsTest()
    {
        auto made = std::make_unique<TestManager>();
        manager = made.get();
        Pelmora::_UseManager(std::move(made));
        left().tracked = false;
        Step(); // a first tracked frame has no presses
    }
    ~HandsTest() override
    {
        for (auto& object :
             {manager->objects[0], manager->objects[1], manager->head_transform->object})
            engine::DestroyNow(object);
    }

    TestHand& left() { return manager->hands[0]; }
    TestHand& right() { return manager->hands[1]; }
    Controller& Hand(int index) { return *Controller::GetController(index); }
    void MoveTo(engine::Vector3 place, int index = 1)
    {
        manager->objects[index]->transform->SetPosition(place);
    }
    void Step(double seconds = 1.0 / 64)
    {
        engine::Frame::Step(seconds);
        Pelmora::_OnNewPosesApplied();
    }

    TestManager* manager;
};

// A component that writes down what it hears.
struct Listener : engine::Component {
    std::vector<std::string> heard;
    std::vector<engine::Vector3> places;

    void Hear(ControllerEvent& event, std::string name)
    {
        event.Add([this, name](Controller& hand) {
            heard.push_back(name);
            places.push_back(hand.position());
        });
    }
    std::string Take()
    {
        std::string all;
        for (auto& one : heard)
            all += (all.empty() ? "" : " ") + one;
        heard.clear();
        return all;
    }
};
BOOST_DESCRIBE_STRUCT(Listener, (engine::Component), ())
