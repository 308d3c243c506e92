#pragma once
// One of the select tools in the right hand, and a desktop that notes what it is told.

#include <future>
#include <thread>

#include "tools/framework/TextOnController.h"
#include "tools/framework/ToolDriver.h"
#include "tools/selecting/T_LaserSelect.h"
#include "tools/selecting/T_Select.h"
#include "tools/snapping/SnapTest.h"

class SelectTest : public SnapTest {
protected:
    using Json = peers::Json;

    void SetUp() override
    {
        SnapTest::SetUp();
        Offer<IUserSide>(&rooms); // in place of the scene's own
        engine::Instantiate(engine::Resource<TextOnController>("TextOnController"));
    }
    void TearDown() override
    {
        if (expected_exceptions == 0)
            SnapTest::TearDown();
        EXPECT_EQ(log.Exceptions().size(), expected_exceptions);
    }
    void AddTools(engine::SceneObject& icon) override
    {
        using namespace engine;
        tool = icon.Add<T_Select>();
        tool->selectPointerPlus = tool->selectPointerMinus = tool->selectPointerPlusMinus =
            tool->selectPointerRedo = Resource<O_Pointer>("Selecting/Add");
        tool->selectBox1 = tool->selectBox2 = Resource<Material>("Selecting/Whole Box");
        tool->selectBoxPointer = Resource<O_PointerWithColor>("Selecting/Box Start");
    }

    void Hold(Vector3d place, int frames = 3) // so that the searches have answered
    {
        MoveTo(place);
        SettledFrames(frames);
    }
    void Click(int index = 1)
    {
        Trigger(true, index);
        SettledFrames(2);
        Trigger(false, index);
        SettledFrames(2);
    }
    void DoubleClick()
    {
        Click();
        Click();
    }
    void Rest() // so that the next press is no double click
    {
        Frames(80);
    }

    // The desktop sends other content for the same model. No time passes that a double click would
    // notice.
    void Update(const peers::Model& model)
    {
        auto first = [&] {
            auto access = Root().geometry->WaitReadAccess();
            return access->CurrentCDef()->FacesEdges().at(0);
        };
        const auto before = first();
        peer.SendModel(model, {}, {}, true);
        peer.Flush();
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(60);
        do {
            ASSERT_LT(std::chrono::steady_clock::now(), end);
            ASSERT_TRUE(engine::inner::WaitUntilIdle(60));
            engine::Frame::Step(0.005); // records are taken every few frames
            Pelmora::_OnNewPosesApplied();
        } while (Hub().model_is_updating != false || first() == before);
    }

    // What the desktop was told since the last time, without what it is told anyway.
    std::vector<Json> Told(int milliseconds = 60)
    {
        std::vector<Json> told;
        for (int i = 0; i < milliseconds; ++i) {
            Frames(1);
            for (const auto& frame : peer.Received()) {
                const std::string cmd = frame.record.at("cmd");
                if (cmd != "pos" && cmd != "stat" && cmd != "selection" && cmd != "fcache" &&
                    cmd != "feedback" && cmd != "my_window")
                    told.push_back(frame.record);
            }
            std::this_thread::sleep_for(std::chrono::milliseconds(1)); // it is on its way
        }
        return told;
    }

    engine::Ref<T_Select> tool;
    size_t expected_exceptions = 0;
};

// Another thread changes the model for as long as this lives.
class BusyModel {
public:
    explicit BusyModel(Geometry& geometry)
        : thread([this, &geometry] {
              const std::scoped_lock hold(geometry.bvhtree_rwlock, geometry.updates_rwlock);
              begun.set_value();
              end.get_future().wait();
          })
    {
        begun.get_future().wait();
    }
    ~BusyModel()
    {
        end.set_value();
        thread.join();
    }

private:
    std::promise<void> begun, end;
    std::thread thread;
};
