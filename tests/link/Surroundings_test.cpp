// The model in its surroundings: sun, fog, the room that it fits into, and where it was last seen.
#include "engine/gpu/Shader.h"
#include "engine/platform/Numbers.h"
#include "link/LinkTest.h"
#include "model/INavigationSide.h"
#include "render/TableauChanger.h"

using namespace engine;
using peers::Peer;

namespace {

struct Navigation : INavigationSide {
    Teleports marker = Teleports::NotYet;
    std::vector<std::string> moves;
    bool is_flipped = false;

    Navigation() { Offer<INavigationSide>(this); }
    ~Navigation() { TakeBack<INavigationSide>(this); }
    std::optional<std::pair<Vector3, Quaternion>> TeleportDestination() const override
    {
        return {};
    }
    void ClearAllTeleports() override { marker = Teleports::NotYet; }
    Teleports TeleportsSinceLastClear() const override { return marker; }
    void SetTeleportsSinceLastClear(Teleports next) override { marker = next; }
    void TeleportTo(const Model::Scene& scene) override { moves.push_back(scene.name); }
    void TeleportOutOfWarehouse(float seconds) override { moves.push_back("out " + Text(seconds)); }
    void TeleportRegular(Vector3 p, float yaw, float scale) override
    {
        moves.push_back(Text(p.x) + " " + Text(p.z) + " " + Text(yaw) + " " + Text(scale));
    }
    void TeleportBackToWarehouse() override {}
    std::function<void()> WayBack() const override { return {}; }
    void TeleportOutOfWarehouseNow() override {}
    void TiltOrUntiltModel(Vector3) override {}
    bool ModelIsStraightUp() const override { return !is_flipped; }
    bool AnyGripButtonPressed() const override { return false; }
    static std::string Text(float number) { return NumberText(number); }
};

class InItsSurroundings : public LinkTest {
protected:
    InItsSurroundings() { TableauChanger::UpdateTableau(TableauChanger::Warehouse); }
    void SendAndWait(Peer& peer, peers::Json record)
    {
        LogLines log;
        peer.Send({std::move(record), {}});
        peer.Send({{{"cmd", "debug"}, {"name", "behind it"}}, {}});
        ASSERT_TRUE(FramesUntil([&] { return log.Has("behind it"); }));
    }
};

} // namespace

TEST_F(InItsSurroundings, FogKeepsItsPlaceInTheModel)
{
    Peer peer;
    Connect(peer);
    ASSERT_TRUE(Load(peer, peers::MakeSquare()));
    Root().transform->SetLocalScale(Vector3(2));
    SendAndWait(peer, {{"cmd", "shadow_info"}, {"transform", {3, 12615744, 100, 400}}});
    const Surroundings& around = TheSurroundings();
    EXPECT_EQ(around.fog, Surroundings::FogMode::Linear);
    EXPECT_NEAR(around.fog_start, 5.08f, 1e-5f);
    EXPECT_NEAR(around.fog_end, 20.32f, 1e-5f);
    Root().transform->SetLocalScale(Vector3(0.5f));
    Root().MovedOrScaled(true, true);
    EXPECT_NEAR(around.fog_end, 10.16f, 1e-5f) << "or it would hide the room";
    SendAndWait(peer, {{"cmd", "shadow_info"}, {"transform", {3, 0}}}); // half a fog: ignored
    EXPECT_NEAR(around.fog_end, 10.16f, 1e-5f);
    SendAndWait(peer, {{"cmd", "shadow_info"}, {"transform", {0}}});
    EXPECT_EQ(around.fog, Surroundings::FogMode::Off);
}

TEST_F(InItsSurroundings, TheSunOutsideIsTheDesktops)
{
    Peer peer;
    Connect(peer);
    ASSERT_TRUE(Load(peer, peers::MakeSquare()));
    auto sun = Root().SunLightTransform();
    const Vector3 inside = sun->Forward();
    // A sun straight overhead has no direction on the compass.
    for (auto direction : {std::array{0.0, 0.0, 1.0}, std::array{1.0, 0.0, 1.0}}) {
        SendAndWait(peer, {{"cmd", "shadow_info"}, {"v", direction}});
        EXPECT_LT(glm::distance(sun->Forward(), inside), 1e-5f);
        TableauChanger::UpdateTableau(TableauChanger::Outside);
        Root().SetShadowInfo();
        const Vector3 wanted = -glm::normalize(Vector3(direction[0], direction[2], direction[1]));
        EXPECT_LT(glm::distance(sun->Forward(), wanted), 1e-3f);
        TableauChanger::UpdateTableau(TableauChanger::Warehouse);
        Root().SetShadowInfo();
    }
}

TEST_F(InItsSurroundings, AModelThatComesWithItsScaleIsNeverInTheRoom)
{
    Peer peer;
    Connect(peer);
    peers::Model square = peers::MakeSquare();
    constexpr int SCALE = 3; // among the values of "clearmodel"
    square.frames.at(0).record["v"][SCALE] = 1;
    ASSERT_TRUE(Load(peer, square));
    EXPECT_EQ(TableauChanger::currentTableau(), TableauChanger::Outside);
}

TEST_F(InItsSurroundings, AModelThatOutgrowsTheRoomLeavesIt)
{
    Navigation navigation;
    Peer peer;
    Connect(peer);
    ASSERT_TRUE(Load(peer, peers::MakeSquare()));
    EXPECT_FALSE(Root().HighlyOutOfBounds());
    Root().transform->SetPosition({2.2f, 0, 0}); // reaches 3.2 m
    Root().WarehouseDisappearsIfHighlyOutOfBounds();
    EXPECT_EQ(navigation.moves, std::vector<std::string>{"out 0.5"});
}

TEST_F(InItsSurroundings, TheFloorOpensWhereTheModelReachesBelowIt)
{
    Peer peer;
    Connect(peer);
    ASSERT_TRUE(Load(peer, peers::MakeSquare()));
    auto hole = [&] {
        Root().ChangeHoleInGround();
        return *GlobalProperties().Get<Vector4>("CustomHoleInFloor");
    };
    Root().transform->SetPosition({0, 0.1f, 0});
    EXPECT_EQ(hole(), Vector4(0));
    Root().transform->SetPosition({0, -1, 0}); // from (0, 0) to (1, 1), and a metre wider
    EXPECT_LT(glm::distance(hole(), Vector4(1 / 3.0f, 1 / 3.0f, 1 / 3.0f, 1 / 3.0f)), 1e-5f);
}

TEST_F(InItsSurroundings, AReopenedModelIsWhereItWasLastSeen)
{
    Preferences::Set("unity_remember_location", "1");
    Navigation navigation;
    Peer peer;
    Connect(peer);
    ASSERT_TRUE(Load(peer, peers::MakeSquare()));
    const peers::Json name{{"cmd", "model_filename"}, {"name", "a!b.skp"}, {"names", {"g1"}}};
    SendAndWait(peer, name);
    TableauChanger::UpdateTableau(TableauChanger::Outside);
    Root().transform->SetPosition({1, 0, 3});
    Root().transform->SetRotation(Quaternion(1, 0, 0, 0));
    Root().transform->SetLocalScale(Vector3(0.5f));
    Root().SavePositionInExistingModel();
    EXPECT_EQ(Preferences::Get("unity_recent_locations"), "g1a?b.skp!1!0!3!0!0.5");

    navigation.marker = INavigationSide::Teleports::NotYet;
    SendAndWait(peer, name);
    Frames(3);
    EXPECT_TRUE(navigation.moves.empty()); // not placed yet
    navigation.marker = INavigationSide::Teleports::None;
    Frames(2);
    EXPECT_EQ(navigation.moves, std::vector<std::string>{"1 3 0 0.5"});

    navigation.is_flipped = true;
    Root().SavePositionInExistingModel();
    EXPECT_EQ(Preferences::Get("unity_recent_locations"), "") << "it would hang in the air";

    navigation.is_flipped = false;
    Root().SavePositionInExistingModel();
    TableauChanger::UpdateTableau(TableauChanger::Warehouse);
    Root().SavePositionInExistingModel();
    EXPECT_EQ(Preferences::Get("unity_recent_locations"), "");
}

TEST_F(InItsSurroundings, AScenesLayersHideAndTheOthersShow)
{
    std::vector<std::shared_ptr<Model::Layer>> layers, folders;
    for (int i = 0; i < 4; i++)
        layers.push_back(std::make_shared<Model::Layer>());
    for (int id : {7, 8}) {
        folders.push_back(std::make_shared<Model::Layer>());
        folders.back()->entity_id = id;
    }
    layers[3]->self_visible = folders[1]->self_visible = false;
    Root().all_layers = layers;
    Root().all_layer_folders = folders;
    EXPECT_TRUE(Root().ChangeLayerVisibilityForScene(std::vector{0, 2, -7, 1}));
    std::string shown;
    for (auto* list : {&layers, &folders})
        for (auto& layer : *list)
            shown += layer->self_visible ? '1' : '0';
    EXPECT_EQ(shown, "010101");
    EXPECT_FALSE(Root().ChangeLayerVisibilityForScene(std::vector{0, 2, -7, 1}));
    EXPECT_FALSE(Root().ChangeLayerVisibilityForScene({})); // it says nothing about them
    EXPECT_TRUE(Root().ChangeLayerVisibilityForScene(std::vector<int>())); // it hides none
    EXPECT_TRUE(layers[0]->self_visible && layers[2]->self_visible);
}
