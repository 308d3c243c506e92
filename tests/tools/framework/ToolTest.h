#pragma once
// A tool in both hands, the driver that works it, and texts at the controllers, without a desktop.

#include "link/NetworkConn.h"
#include "tools/framework/TextOnController.h"
#include "tools/framework/ToolSelectionUI.h"
#include "vrui/DialogsTest.h"

class TestTool : public ToolBase { // writes down what it hears
public:
    std::vector<std::string> heard;
    bool stops = false, both_hands = false, goes_on = false, fails = false;
    bool fails_in_accept = false;
    struct Found {
        std::shared_ptr<int> face;
    };
    PerUse<Found> found{*this};
    std::weak_ptr<int> face; // that the last press has found

    Modes EditToolMode() const override { return {false, false}; }
    bool HandleHover(Controller& controller) override
    {
        if (!PressDown(controller))
            return false;
        heard.push_back("start");
        if (fails)
            throw std::runtime_error("a tool that fails");
        face = found.Begin({std::make_shared<int>(7)}).face;
        return true;
    }
    void HandleAccept() override
    {
        heard.push_back("accept");
        if (fails_in_accept)
            throw std::runtime_error("a tool that fails");
    }
    void HandleCancel() override
    {
        if (CurrentlyUsingSomeTool() || !heard.empty())
            heard.push_back("cancel");
    }
    bool AlwaysStopAfterTriggerRelease() override { return stops; }
    bool DragClickBothControllers() override { return both_hands; }
    bool ContinueDragAfterAccept(Controller&, engine::Ref<Controller>) override { return goes_on; }
    void MoveScrollWheel(Controller&, bool up) override { heard.push_back(up ? "up" : "down"); }
};
BOOST_DESCRIBE_STRUCT(TestTool, (ToolBase), ())

class ToolTest : public DialogsTest {
protected:
    static constexpr double FRAME = 1.0 / 64;
    static constexpr engine::Vector3 PLACE{0.2f, 1.2f, 0.4f};

    explicit ToolTest(bool all_icons = false) // the program's own, in place of the test's tool
    {
        using namespace engine;
        auto link = SceneObject::Create("Link");
        link->SetActive(false); // it is asked, but opens nothing
        SceneLoader::Register(link->Add<NetworkConn>());
        if (all_icons) {
            toolbox = Instantiate(Resource<ToolSelectionUI>("ToolSelectionUI"));
        } else {
            auto root = SceneObject::Create("Toolbox");
            auto icon = SceneObject::Create("Icon", root->transform);
            icon->Add<GrayTool>()->toolName = "test";
            tool = icon->Add<TestTool>();
            toolbox = root->Add<ToolSelectionUI>();
            toolbox->textHint = SceneObject::Create("Label", root->transform);
        }
        SceneLoader::Register(toolbox);
        texts = Instantiate(Resource<TextOnController>("TextOnController"));
        TipAt(PLACE, 1);
        TipAt(PLACE + Vector3(0.3f, 0, 0), 0);
        SceneLoader::Get<Model>()->SetupEmptyModel({{0, 0, 0}, {1, 1, 1}}, 0, false, false, "");
        Frames(3, FRAME);
        toolbox->ActivateTools();
        Frames(2, FRAME);
        if (tool)
            tool->heard.clear();
    }
    std::vector<std::string> Heard() { return std::exchange(tool->heard, {}); }

    engine::Ref<TestTool> tool;
    engine::Ref<ToolSelectionUI> toolbox;
    engine::Ref<TextOnController> texts;
};
