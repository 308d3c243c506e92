#pragma once
// The main scene as far up as the tools, two hands whose every reading a test sets, and a scripted
// desktop at the other end of a socket pair. The model stands at the world's origin in its own
// size, so the room's and the model's coordinates agree.

#include <chrono>

#include <sys/socket.h>

#include "Patience.h"
#include "core/Offered.h"
#include "engine/frame/Drive.h"
#include "engine/frame/Frame.h"
#include "engine/gpu/Camera.h"
#include "engine/platform/Net.h"
#include "geometry/GeomBkgndThread.h"
#include "geometry/ModelTest.h"
#include "link/IUserSide.h"
#include "link/NetworkConn.h"
#include "model/TestSteps.h"
#include "peers/Models.h"
#include "peers/Peer.h"
#include "tools/framework/ToolDriver.h"
#include "tools/framework/ToolRoom.h"
#include "tools/framework/ToolSelectionUI.h"
#include "tools/snapping/SnappingTool.h"
#include "vrui/HandsTest.h"
#include "wire/SocketBinaryConnection.h"

// A test program says once: ENGINE_SCENE("Scene 1", BuildSnapTestScene)
inline void BuildSnapTestScene()
{
    BuildTestScene({"model", "core", "render", "link", "vrui", "tools/overlays", "tools/snapping"},
                   1.6f);
}

// A cube of one metre as a group with the id 7, beside the usual one: at x = 2, and twice as large.
inline peers::Model BoxWithGroup(bool locked = false,
                                 const peers::Placement& place = peers::Placement::At({2, 0, 0}, 0,
                                                                                      2))
{
    peers::ModelWriter writer;
    writer.clear_values = {0, 0, 1, 0};
    auto& top = writer.AddDefinition("top").content;
    auto& inner = writer.AddDefinition("inner");
    const peers::Point a{0, 0, 0}, b{1, 0, 0}, c{1, 1, 0}, d{0, 1, 0};
    const peers::Point e{0, 0, 1}, f{1, 0, 1}, g{1, 1, 1}, h{0, 1, 1};
    for (const peers::Loop& side :
         {peers::Loop{d, c, b, a}, peers::Loop{e, f, g, h}, peers::Loop{a, b, f, e},
          peers::Loop{b, c, g, f}, peers::Loop{c, d, h, g}, peers::Loop{d, a, e, h}})
        inner.content.AddPolygon({side});
    top.next_id = 7;
    peers::GroupLook look;
    look.locked = locked;
    top.AddGroup(inner.id, place, look);
    top.next_id = 30;
    top.AddEdge({0, 0, 0}, {0, 0, 0}); // without length
    return writer.Finish();
}

// The same group turned, after it was made twice as long along its own X; or before, along the
// model's X: then it stands askew.
inline peers::Placement Stretched(bool askew)
{
    auto place = peers::Placement::At({2, 0, 0}, 30);
    for (const int i : askew ? std::array{0, 4, 8} : std::array{0, 1, 2})
        place.m.at(size_t(i)) *= 2;
    return place;
}

struct SnapTestRooms : IUserSide, TestSteps {
    std::function<void()> make_toolbox;
    std::vector<MessageBoxRequest> boxes; // shown to the person

    engine::Ref<engine::Transform> Head() const override
    {
        return SceneLoader::FindObjectByName("Head")->transform;
    }
    std::vector<UserHand> Hands() const override { return {}; }
    void OpenMessageBox(const MessageBoxRequest& box) override { boxes.push_back(box); }
    bool IsMessageBoxVisible() const override { return false; }
    void ShowTouchDialogHint(bool) override {}
    void RefreshSettingsDialog() override {}
    void RefreshSettingsAfterModelUpdate() override {}
    void CloseCloudModelDialog() override {}
    void AutoShowCloudModel() override {}

    void InitializeTools() override { make_toolbox(); }
};

class SnapTest : public RunTest {
protected:
    void SetUp() override // so that the toolbox gets the tools of a derived fixture
    {
        using namespace engine;
        rooms.make_toolbox = [this] { MakeToolbox(); };
        Offer<IUserSide>(&rooms);
        Offer<IStartupSteps>(&rooms);
        Settings::Put("port", std::to_string(TcpListener::OpenEarly(0)));
        Display::SetSize(64, 64); // nobody looks, and pixels take most of a frame's time
        Scenes::Load("Scene 1");
        Frames(4);
    }
    // Whoever plans an exception, such as a refused record, overrides this.
    void TearDown() override { EXPECT_EQ(log.Exceptions(), std::vector<std::string>()); }
    ~SnapTest() override
    {
        using namespace engine;
        for (int i = Scenes::Count(); i-- > 0;)
            Scenes::Unload(Scenes::At(i));
        Frame::Step(0);
        TakeBack<IUserSide>(&rooms); // the run's last posted actions come after them
        TakeBack<IStartupSteps>(&rooms);
    }

    // ── The scene ──
    virtual void AddTools(engine::SceneObject&) {} // on the one icon of the toolbox
    Selection& selection() { return Selection::Current(); }
    Model& Root() { return *SceneLoader::Get<Model>(); }
    NetworkConn& Hub() { return *SceneLoader::Get<NetworkConn>(); }

    void Frames(int count)
    {
        for (int i = 0; i < count; i++) {
            engine::Frame::Step(1 / 72.0);
            Pelmora::_OnNewPosesApplied();
        }
    }
    // Also waits for the searches, so that the next frame has their answer.
    void SettledFrames(int count)
    {
        for (int i = 0; i < count; i++) {
            Frames(1);
            ASSERT_TRUE(engine::inner::WaitUntilIdle(60));
        }
    }
    bool FramesUntil(const std::function<bool()>& holds)
    {
        const auto end = std::chrono::steady_clock::now() + PATIENCE;
        while (!holds()) {
            if (std::chrono::steady_clock::now() > end)
                return false;
            Frames(1);
        }
        return true;
    }

    // ── The desktop ──
    void Load(const peers::Model& model)
    {
        if (!connected) {
            int ends[2];
            ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
            peer.Use(ends[0]);
            Hub().AcceptedCloudConnection(
                std::make_shared<SocketBinaryConnection>(
                    std::make_unique<engine::TcpSocket>(engine::SocketHandle(ends[1]))),
                nullptr, true);
            connected = true;
        }
        const auto before = Root().geometry;
        peer.SendModel(model);
        ASSERT_TRUE(FramesUntil([&] {
            return Root().geometry != before && Root().geometry->textures_complete &&
                   Hub().model_is_updating == false;
        }));
        PlaceModel(1);
        SettledFrames(2);
    }
    void PlaceModel(float scale)
    {
        Root().transform->SetLocalPosition({0, 0, 0});
        Root().transform->SetLocalRotation({1, 0, 0, 0});
        Root().transform->SetLocalScale(engine::Vector3(scale));
        SnappingTool::ChangedTopLevelScalePositionRotation(false);
    }

    void OpenGroup() // the first one, here
    {
        const auto group = Root().geometry->topggeom->children.at(0);
        Root().geometry->bkgnd_thread->RNativeOpenGroup(group);
        ASSERT_TRUE(FramesUntil([&] { return Root().geometry->current_ggeom() == group; }));
        SettledFrames(2);
    }

    // ── The hands ──
    TestHand& left() { return manager->hands[0]; }
    TestHand& right() { return manager->hands[1]; }
    Controller& Hand(int index = 1) { return *Controller::GetController(index); }
    void MoveTo(Vector3d place, int index = 1) // its tip
    {
        manager->objects[index]->transform->SetPosition(engine::Vector3(place));
    }
    void Trigger(bool pressed, int index = 1)
    {
        manager->hands[index].raw.trigger_pressed = pressed;
        manager->hands[index].raw.trigger_variable_pressure = pressed;
    }
    Selection::Pick PickAt(Vector3d place, int ignore = 0x50) // the search's answer
    {
        SnappingTool::FindClosest(Hand(), ignore, place);
        EXPECT_TRUE(engine::inner::WaitUntilIdle(60));
        return SnappingTool::FindClosest(Hand(), ignore, place);
    }

    LogNotes log;
    TestManager* manager = nullptr;
    SnapTestRooms rooms;
    peers::Peer peer;

private:
    void MakeToolbox()
    {
        auto made = std::make_unique<TestManager>();
        manager = made.get();
        Pelmora::_UseManager(std::move(made));
        left().tracked = false;
        auto toolbox = engine::SceneObject::Create("Toolbox");
        auto icon = engine::SceneObject::Create("Icon", toolbox->transform);
        icon->Add<GrayTool>()->toolPrefab = selection().tinySpherePrefab;
        AddTools(*icon);
        SceneLoader::Register(toolbox->Add<ToolSelectionUI>());
        OfferToolRoom();
        ToolDriver::InitializeAfterLoading();
    }
    bool connected = false;
};
