#pragma once
// Both hands hold one tool, and a desktop notes the edits.

#include <thread>

#include "tools/framework/ToolDriver.h"
#include "tools/snapping/SnapTest.h"
#include "vrui/PopupDialogsContainer.h"

// A wall of 2 x 2 m that begins at the origin and stands askew to the axes, or as it is told.
struct AskewWall {
    const double turned = 0.5; // radians from the red axis
    const Vector3d along{std::cos(turned), 0, std::sin(turned)}, normal{-along.z, 0, along.x};

    Vector3d At(double right, double up, double in_front = 0) const
    {
        return along * right + Vector3d::up * up + normal * in_front;
    }
    peers::Model Model() const
    {
        peers::ModelWriter writer;
        writer.clear_values = {0, 0, 1, 0};
        peers::Loop border;
        for (const Vector3d& p : {At(0, 0), At(2, 0), At(2, 2), At(0, 2)})
            border.push_back({p.x, p.z, p.y});
        writer.AddDefinition("wall").content.AddPolygon({border});
        return writer.Finish();
    }
};

template <class Tool>
class DrawingTest : public SnapTest {
protected:
    void AddTools(engine::SceneObject& icon) override
    {
        tool = icon.Add<Tool>();
        using Fields = boost::describe::describe_members<Tool, boost::describe::mod_public>;
        boost::mp11::mp_for_each<Fields>([&](auto field) { Fill((*tool).*field.pointer); });
        Prepare(*tool);
    }
    virtual void Prepare(Tool&) {}

    // The hint at the right hand's trigger.
    std::string Hint() { return ToolDriver::CurrentHints(Hand()).hint; }
    void Hold(Vector3d place, int frames = 3) // so that the searches have answered
    {
        MoveTo(place);
        SettledFrames(frames);
    }
    void Click()
    {
        Trigger(true);
        SettledFrames(2);
        Trigger(false);
        SettledFrames(2);
    }
    // Metres, into the keypad that this line of the tool's menu opens.
    void Type(const std::string& menu_line, const std::string& metres)
    {
        for (const PopupMenuItem& item : tool->ToolMenuCommands(Hand()))
            if (item.text == menu_line)
                item.on_click(0);
        SettledFrames(3);
        auto keypad = PopupDialogsContainer::GetDialog<DistanceKeypad>();
        ASSERT_TRUE(keypad);
        keypad->inputField->Set(metres);
        keypad->ClickM();
        SettledFrames(3);
    }
    bool InUse() { return ToolBase::CurrentlyUsingSomeTool(); }

    // The records of the next edit, without the feedback that ends it; empty when none comes.
    std::vector<peers::Json> Edit(int frames = 200)
    {
        std::vector<peers::Json> edit;
        for (int i = 0; i < frames; ++i) {
            Frames(1);
            for (const auto& frame : peer.Received()) {
                const std::string cmd = frame.record.at("cmd");
                if (cmd == "feedback")
                    return edit;
                if (cmd != "pos" && cmd != "stat" && cmd != "selection" && cmd != "fcache")
                    edit.push_back(frame.record);
            }
            std::this_thread::sleep_for(std::chrono::milliseconds(1)); // it is on its way
        }
        return {};
    }

    engine::Ref<Tool> tool;

private:
    void Fill(engine::Ref<engine::Material>& field) { field = selection().looks.unlitMaterial; }
    void Fill(engine::Ref<O_Pointer>& field) { field = selection().tinySpherePrefab; }
    void Fill(auto&) {}
};
