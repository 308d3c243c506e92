#pragma once
// The main scene with model, renderer and link, and a scripted desktop at the other end of a socket
// pair. Frames are stepped, threads are not: tests run frames until something holds.

#include <chrono>
#include <functional>

#include <sys/socket.h>

#include "core/Offered.h"
#include "core/RunTest.h"
#include "engine/frame/Frame.h"
#include "engine/gpu/Camera.h"
#include "engine/platform/Net.h"
#include "geometry/GeomBkgndThread.h"
#include "geometry/Geometry.h"
#include "link/ExecuteOp.h"
#include "link/ISelectionSide.h"
#include "link/IStandaloneHandler.h"
#include "link/IToolSide.h"
#include "link/IUserSide.h"
#include "link/LocalThreadConnection.h"
#include "link/NetworkConn.h"
#include "link/SplashScreen.h"
#include "link/WaitAnimation.h"
#include "model/TestSteps.h"
#include "peers/Peer.h"
#include "wire/LogLines.h"
#include "wire/SocketBinaryConnection.h"

// The rooms above, as far as the link calls them: they note what they are asked.
struct UpperRooms : IUserSide, IToolSide, ISelectionSide, TestSteps {
    std::vector<UserHand> hands;
    std::vector<std::string> boxes, texts; // in the order of showing
    bool box_is_open = false, hint_is_shown = false;
    int selected = 0;
    std::vector<int> selection;

    engine::Ref<engine::Transform> Head() const override
    {
        return engine::Camera::Main()->transform;
    }
    std::vector<UserHand> Hands() const override { return hands; }
    void OpenMessageBox(const MessageBoxRequest& box) override
    {
        boxes.push_back(box.title);
        if (box.title == "fails to open")
            throw std::runtime_error("no template");
        box_is_open = true;
    }
    bool IsMessageBoxVisible() const override { return box_is_open; }
    void ShowTouchDialogHint(bool show) override { hint_is_shown = show; }
    void RefreshSettingsDialog() override {}
    void RefreshSettingsAfterModelUpdate() override {}
    void CloseCloudModelDialog() override {}
    void AutoShowCloudModel() override {}

    void StartupActivate() override {}
    void StartCustomizing() override {}
    void SetTextOnController(const std::string& text, float) override { texts.push_back(text); }
    void SetSerializeHandler(std::function<void()>) override {}
    std::unique_ptr<IBlinkingOverlays> DuplicateToBlinkAfterAccept(ExecuteOp&,
                                                                   std::optional<bool>) override
    {
        return std::make_unique<IBlinkingOverlays>();
    }

    struct KPick : KBase {
        std::string cmd = "edit_pick";
    };
    bool IsEmpty() const override { return selected == 0; }
    RecordList PickMessages(const NativeTransform&) const override
    {
        RecordList picks;
        for (int i = 0; i < selected; i++)
            picks.push_back(NewRecord<KPick>());
        return picks;
    }
    void SetSelection(const std::vector<int>& ids, const std::vector<Vector3d>&) override
    {
        selection = ids;
    }
    void SetSelection(const std::vector<std::shared_ptr<FaceDefinition>>&,
                      const std::vector<SymEdge>&,
                      const std::vector<std::shared_ptr<GroupDefinition>>&) override
    {
    }
    void UpdateComplete(bool) override {}
    engine::Ref<engine::Material> BlinkMaterial(int) const override { return {}; }
};
BOOST_DESCRIBE_STRUCT(UpperRooms::KPick, (KBase), (cmd))

struct LocalEngine : IStandaloneHandler { // that always has something to save
    void ExecuteOperations(const RecordList&) override {}
    bool IssueAutoSave() override { return true; }
};

class LinkTest : public RunTest {
protected:
    LinkTest();
    ~LinkTest() override;

    NetworkConn& Hub() { return *SceneLoader::Get<NetworkConn>(); }
    Model& Root() { return *SceneLoader::Get<Model>(); }
    Geometry& Content() { return *Root().geometry; }

    // A new link over a socket pair. Early: as a desktop's begins.
    void Connect(peers::Peer& peer, bool early = true);
    static void Frames(int count);
    // Runs frames until it holds; false after ten seconds of real time.
    static bool FramesUntil(const std::function<bool()>& holds);
    bool Load(peers::Peer& peer, const peers::Model& model); // and waits for its end

    UpperRooms rooms;
};
