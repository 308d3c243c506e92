#include "navigation/NavigationTest.h"

#include "core/MessageBox.h"
#include "model/DisplayOptions.h"
#include "navigation/IClickableComponents.h"
#include "navigation/IScan.h"
#include "render/DrawnModel.h"
#include "render/SkyboxPicker.h"

using namespace engine;

ENGINE_SCENE("Scene 1", BuildSnapTestScene)

// Whatever was begun in one model leaves the next one alone.
TEST_F(NavigationTest, AClearEndsAllThatWasBegun)
{
    Load(peers::MakeBox());
    const struct {
        const char* what;
        std::function<void()> begin;
    } cases[] = {
        {"queued transitions",
         [] {
             for (int i = 0; i < 3; i++) {
                 auto there = std::make_shared<TeleportingRegular>();
                 there->destination_position = {float(i), 0, 7};
                 there->Start();
             }
         }},
        {"a walk",
         [] {
             T_Teleport::SetRunParameters({0.5f, 10});
             ToolBase::FindTool<T_Teleport>()->StartTeleportingTo({0, 0, 9});
         }},
        {"a tilt", [] { ScalerRotater::ApplyTilting({1, 0, 0}, {0, 1, 0}); }},
        {"a scene that waits for the desktop",
         [&] {
             Root().all_layers[0]->self_visible = true;
             Model::Scene scene;
             scene.hidden_layers = {0};
             Navigation::DelayedUpdateOfTeleportCommand(scene);
         }},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.what);
        PlaceModel(1);
        one.begin();
        Frames(5);
        const Matrix4x4 before = Root().transform->LocalToWorld();
        TeleportingBase::ClearAllTeleports();
        Frames(200);
        EXPECT_EQ(Root().transform->LocalToWorld(), before);
        EXPECT_TRUE(GripsWork());
        EXPECT_TRUE(Root().all_layers[0]->self_visible);
        EXPECT_TRUE(TeleportingBase::IsQueueEmpty());
    }
}

TEST_F(NavigationTest, GoingBackLeadsToWhereOneStoodBeforeTheLastTeleport)
{
    Load(peers::MakeBox());
    TableauChanger::UpdateTableau(TableauChanger::Outside);
    auto go = [&](Vector3 place) {
        auto there = std::make_shared<TeleportingRegular>();
        there->destination_position = place;
        there->Start();
        Frames(40);
    };
    go({1, 0, 0});
    const Vector3 first = RootAt();
    go({5, 0, 0});
    EXPECT_NE(RootAt(), first);
    TeleportingTurnInPlace::TurnModel(90); // of no account
    auto back = std::exchange(TeleportingBase::location_before_most_recent_teleport(), nullptr);
    ASSERT_TRUE(back);
    back->Start();
    Frames(40);
    EXPECT_TRUE(NearlyEqual(RootAt(), first));
    EXPECT_EQ(TeleportingBase::location_before_most_recent_teleport(), nullptr);
}

TEST_F(NavigationTest, FiguresFaceThePersonInAModelThatIsNeverInTheRoom)
{
    for (const bool has_its_scale : {true, false}) { // or stands in the real room
        peers::ModelWriter writer;
        writer.clear_values = {0, 0, has_its_scale ? 1.0 : 0.0, 0};
        auto& top = writer.AddDefinition("top").content;
        auto& figure = writer.AddDefinition("figure");
        figure.flags = ComponentDefinition::CF_ALWAYS_FACING_CAMERA;
        figure.content.AddPolygon({{{0, 0, 0}, {1, 0, 0}, {1, 0, 2}, {0, 0, 2}}});
        top.AddGroup(figure.id, peers::Placement::At({0, 0, 0}));
        Load(writer.Finish());
        if (!has_its_scale)
            SkyboxPicker::SetDefaultSkybox(SkyboxPicker::PASSTHROUGH);
        auto behind_it = std::make_shared<TeleportingRegular>();
        behind_it->destination_position = {0, 0, 5};
        behind_it->destination_scale = 0.5f;
        behind_it->Start();
        SettledFrames(40);
        EXPECT_NEAR(std::abs(Root().geometry->topggeom->children.at(0)->Angle()), M_PI, 1e-5)
            << has_its_scale;
    }
}

TEST_F(NavigationTest, AModelOnItsSideStaysThereHoweverOftenItTurns)
{
    Load(peers::MakeBox());
    ScalerRotater::TiltOrUntiltModel({0, 1, 0});
    Frames(40);
    ASSERT_FALSE(ScalerRotater::ModelIsStraightUp());
    auto corner = [&] { return Root().transform->PointToWorld({1, 1, 1}); };
    const Vector3 before = corner();
    TeleportingTurnInPlace::TurnModel(90);
    EXPECT_GT(glm::distance(corner(), before), 0.1f);
    EXPECT_NEAR(corner().y, before.y, 1e-5);
    for (int i = 1; i < 4000; i++)
        TeleportingTurnInPlace::TurnModel(90);
    EXPECT_LT(glm::distance(corner(), before), 1e-3f);
}

TEST_F(NavigationTest, TheSunOfTheRoomStaysWhereItIsWhenTheStickTurnsTheModel)
{
    Load(peers::MakeBox());
    TableauChanger::UpdateTableau(TableauChanger::Warehouse);
    Root().SetShadowInfo();
    auto sun = [&] {
        return Root().transform->VectorToWorld(Root().huge_sketch->Inside().light_direction);
    };
    const Vector3 before = sun();
    TeleportingTurnInPlace::TurnModel(90);
    EXPECT_LT(glm::distance(sun(), before), 1e-3f);
}

TEST_F(NavigationTest, OfManyDestinationsAtOnceOnlyTheLastOnesArePlayed)
{
    Load(peers::MakeBox());
    TableauChanger::UpdateTableau(TableauChanger::Outside);
    for (int i = 0; i < 200; i++) {
        auto there = std::make_shared<TeleportingRegular>();
        there->destination_position = {float(i), 0, 0};
        if (i == 150) {
            QCommand sunset;
            sunset.v = {1, 0, 0}; // in the desktop's axes: towards the sun
            there->change_shadow_info = std::make_shared<const QCommand>(sunset);
        }
        there->Start();
        if (i == 100) {
            auto turn = std::make_shared<TeleportingTurnInPlace>(Vector3(0));
            turn->angle_degrees = 90;
            turn->Start();
        }
    }
    EXPECT_TRUE(FramesUntil([] { return TeleportingBase::IsQueueEmpty(); }));
    EXPECT_EQ(manager->fades.size(), 8u) << "the first two, the turn and the last one";
    EXPECT_LT(glm::distance(Root().transform->PointToLocal(Vector3(0)), Vector3(199, 0, 0)), 1e-3f);
    EXPECT_NEAR(EulerDegrees(Root().transform->LocalRotation()).y, 90, 1e-3);
    const Vector3 light = DisplayOptions::Current().option_sun_direction * Vector3(0, 0, 1);
    EXPECT_LT(glm::distance(light, Vector3(-1, 0, 0)), 1e-3f) << "of one that wasn't played";
}

TEST_F(NavigationTest, AFlippedModelShowsItsTopToThePersonHoweverItStood)
{
    Load(peers::MakeBox());
    for (const float yaw : {0.0f, 90.0f, 180.0f, 270.0f}) {
        Root().transform->SetRotation(Euler({0, yaw, 0}));
        ScalerRotater::TiltOrUntiltModel({0, 1, 0});
        Frames(40);
        EXPECT_LT(glm::distance(Root().transform->Up(), {0, 0, -1}), 1e-3f) << yaw;
    }
}

TEST_F(NavigationTest, WhoStandsInAModelKeepsTheirPlaceWhenItsOrientationIsReset)
{
    const auto box = peers::MakeBox(), floor = peers::MakeSquare();
    const struct {
        const char* what;
        const peers::Model& model;
        float size;
        Vector3 at; // turned round, so the person is at this point of it
        bool stands_in_it;
        std::optional<Bounds> scan = {}; // around it
    } cases[] = {
        {"a hall", box, 10, {9, 0, 8}, true},
        {"a small room", box, 2.5f, {2.2f, 0, 2}, true},
        {"a floor without walls", floor, 4, {3, 0.01f, 3}, true},
        {"a model on a table, under the head", box, 1, {0.9f, 0.7f, 0.8f}, false},
        {"one beside", box, 1, {0, 0, 1.8f}, false},
        {"one beside, in a scan", box, 1, {0, 0, 1.8f}, true, Bounds{{0, 1, 0}, {4, 4, 4}}},
    };
    struct Scan : IScan {
        std::optional<Bounds> box;
        std::optional<Bounds> Box() const override { return box; }
    } scan;
    Offer<IScan>(&scan);
    const Vector3 page(0.2f, 1.3f, 0.4f), head(0, 1.7f, 0);
    for (const auto& one : cases) {
        Load(one.model);
        scan.box = one.scan;
        Transform& root = *Root().transform;
        for (const auto tableau : {TableauChanger::Warehouse, TableauChanger::Outside})
            for (const bool tipped : {false, true}) {
                SCOPED_TRACE(std::string(one.what) + (tipped ? ", tipped" : ""));
                root.SetLocalScale(Vector3(one.size));
                root.SetRotation(Euler({0, 180, 0}));
                root.SetPosition(one.at);
                const bool person_stays = one.stands_in_it && tableau == TableauChanger::Outside;
                const Vector3 fixed =
                    person_stays ? head : Root().GetWorldBoundsIncludingY0().center;
                const Vector3 held = root.PointToLocal(fixed);
                if (tipped) {
                    auto tip = std::make_shared<TeleportingWarehouseAppearsOrDisappears>();
                    tip->target_model_rotation = Euler({90, 0, 0}) * root.Rotation();
                    tip->fix_point = page;
                    tip->fadeout_time = 0;
                    tip->Start();
                }
                TableauChanger::UpdateTableau(tableau);
                auto reset = std::make_shared<TeleportingTurnInPlace>(page);
                reset->fadeout_time = 0;
                reset->Start();
                EXPECT_LT(glm::distance(root.Forward(), {0, 0, 1}), 1e-5f);
                EXPECT_LT(glm::distance(root.PointToWorld(held), fixed), 1e-3f);
            }
    }
    TakeBack<IScan>(&scan);
}

TEST_F(NavigationTest, AFailureBehindTheBlackBringsTheViewBack)
{
    struct Fails : TeleportingContinuousMovementDone {
        void ChangeLocation(Model&) override { throw std::runtime_error("as planned"); }
    };
    Load(peers::MakeBox());
    std::make_shared<Fails>()->Start();
    Frames(60);
    ASSERT_EQ(manager->fades.size(), 2u);
    EXPECT_EQ(manager->fades.back().a, 0);
    EXPECT_TRUE(TeleportingBase::IsQueueEmpty());
    planned_failures = 1;
}

TEST_F(NavigationTest, WithoutAPossiblePlaceASceneStillHidesItsLayers)
{
    Load(peers::MakeBox());
    for (const std::vector<double>& place :
         {std::vector<double>{1e300, 0, 0}, {NAN, 0, 0}, {0, 0}, {}}) {
        Root().all_layers[0]->self_visible = true;
        Navigation::TeleportCommand(place, std::vector{0}, nullptr);
        Frames(40);
        EXPECT_FALSE(Root().all_layers[0]->self_visible);
        EXPECT_EQ(RootAt(), Vector3(0));
    }
}

TEST_F(NavigationTest, NothingIsOfferedOnATiltedModel)
{
    Load(peers::MakeBox());
    MoveTo({0, 1, -1});
    for (const auto& [pitch, hint] :
         {std::pair(0.0f, "teleport"), {60.0f, "model is tilted, can't teleport"}}) {
        Root().transform->SetRotation(Euler({pitch, 0, 0}));
        Frames(2);
        EXPECT_EQ(ToolDriver::CurrentHints(Hand()).hint, hint);
        EXPECT_EQ(Root().object->Below<O_Pointer>().empty(), pitch != 0) << "the ring";
    }
}

TEST(Walks, NeedAStrideThatCanBeRead)
{
    for (const auto& [stride, walks] :
         {std::pair("0.75", true), {"", false}, {"words", false}, {"inf", false}, {"nan", false}}) {
        MessageBox::WriteRegistry("unity_running_stride", stride);
        MessageBox::WriteRegistry("unity_running_frequency", "2");
        EXPECT_EQ(T_Teleport::GetRunParameters().Walks(), walks) << stride;
        EndRun();
    }
}

TEST(RoundScales, HoldWhatIsNearThem)
{
    const struct {
        float scale, round;
    } cases[] = {{1, 1},        {1.06f, 1},       {1.1f, 0},    {2.1f, 2},
                 {0.51f, 0.5f}, {5.3f, 5},        {7.5f, 0},    {9.5f, 10},
                 {0.0267f, 0},  {0.0205f, 0.02f}, {480, 500},   {1e-9f, 1e-5f},
                 {1e9f, 1e4f},  {-1, 1e-5f},      {NAN, 1e-5f}, {INFINITY, 1e4f}};
    for (const auto& one : cases)
        EXPECT_FLOAT_EQ(ScalerRotater::DoSnap(one.scale, 0.07f), one.round) << one.scale;
}

// While groups open and close, their corners move: the search waits outside.
TEST_F(NavigationTest, ABusyModelKeepsTheLastAnswerForAMoment)
{
    Load(peers::MakeYard());
    MoveTo({0, 1, 0});
    Frames(2);
    Teleporter& teleporter = *SceneLoader::Get<Teleporter>();
    auto aims = [&](int frames) {
        Teleporter::TeleportAnim none;
        for (int i = 0; i < frames; i++) {
            Frames(1);
            teleporter.TeleportDrag(Hand(), none);
            EXPECT_TRUE(inner::WaitUntilIdle(60));
        }
        return bool(teleporter.GetDestinationPosRot());
    };
    teleporter.TeleportDown();
    EXPECT_TRUE(aims(3));
    {
        std::unique_lock changes(Root().geometry->updates_rwlock);
        EXPECT_TRUE(aims(10));
        EXPECT_FALSE(aims(50)) << "0.7 s later it may be wrong";
    }
    EXPECT_TRUE(aims(3));
    teleporter.CancelArc();
}

TEST_F(NavigationTest, APictureOfTheSkyTurnsAlongWhileHandsTurnTheModel)
{
    Load(peers::MakeBox());
    const Path file = DocumentsFolder() / "sky.png";
    std::filesystem::create_directories(file.parent_path());
    SaveFile(file, EncodePng({16, 8, Format::RGB24, std::vector<uint8_t>(16 * 8 * 3)}));
    ASSERT_TRUE(SkyboxPicker::SetCustomSkybox(file));
    left().tracked = true;
    MoveTo({-0.2, 1, 0.3}, 0);
    Camera::Main()->SetEnabled(false);
    for (int i = 0; i < 10; i++) {
        MoveTo({0.2, 1, 0.3 + 0.04 * i}, 1);
        Grip(true, 0);
        Grip(true, 1);
        SceneLoader::Get<ScalerRotater>()->DoTracking(Pelmora::GetControllers());
        Frames(1);
    }
    EXPECT_GT(SkyboxPicker::GetCustomSkyboxOrientation(false).yaw, 10);
    EXPECT_NEAR(SkyboxPicker::GetCustomSkyboxOrientation(true).yaw, 0, 1e-3) << "in the model";
}

TEST_F(NavigationTest, AimingGlidingAndGrippingMakeNothingNew)
{
    Load(peers::MakeYard());
    left().tracked = true;
    MoveTo({-0.2, 1, 0.3}, 0);
    MoveTo({0.2, 1, 0.3}, 1);
    Teleporter& teleporter = *SceneLoader::Get<Teleporter>();
    auto act = [&](int frames) {
        Teleporter::TeleportAnim none;
        for (int i = 0; i < frames; i++) {
            const bool grips = i % 100 < 50;
            Grip(grips, 0);
            Grip(grips, 1);
            MoveTo({0.2 + 0.001 * (i % 50), 1, 0.3}, 1);
            right().raw.touchpad_or_joystick_position = {0, grips ? 0 : 1};
            float sensitivity = 1;
            ToolBase::FindTool<T_Teleport>()->HandleCustomJoystick(Hand(), true, sensitivity);
            SceneLoader::Get<ScalerRotater>()->DoTracking(Pelmora::GetControllers());
            teleporter.TeleportDrag(Hand(), none);
            Frames(1);
        }
        return std::array{LiveCount<SceneObject>(), LiveCount<Material>(), LiveCount<Mesh>()};
    };
    Camera::Main()->SetEnabled(false);
    teleporter.TeleportDown();
    const auto before = act(400); // labels at the hands come later
    const auto after = act(1000);
    constexpr int WITH_COLLIDERS = 10; // which come in the background, when they are ready
    for (size_t kind = 0; kind < before.size(); kind++)
        EXPECT_LT(after[kind] - before[kind], WITH_COLLIDERS) << kind;
}
