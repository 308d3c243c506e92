// What a hand has begun ends with it, and nothing comes of it. The desktop's end matters to none.

#include "navigation/NavigationTest.h"
#include "navigation/PhotoDragCamera.h"

using namespace engine;

namespace {

class ALostHand : public NavigationTest {
protected:
    void AddTools(SceneObject& icon) override
    {
        NavigationTest::AddTools(icon);
        auto photo = SceneObject::Create("Photo", icon.transform)->Add<T_Photo>();
        photo->imageFramePrefab = Resource<O_Pointer>("Navigation/Photo Frame");
        photo->cameraIconPrefab = Resource<O_Pointer>("Navigation/Camera Icon");
    }
    void Begin(Vector3d place)
    {
        Load(peers::MakeYard());
        Camera::Main()->SetEnabled(false); // nobody looks
        MoveTo(place);
        SettledFrames(3);
    }
    void StandCamera(Vector3d place) // the left hand's
    {
        T_Photo::SetMode(T_Photo::Fixed);
        T_Photo::SavePosition(Hand(0), {place, {1, 0, 0, 0}});
        auto icon = Instantiate(Resource<O_Pointer>("Navigation/Camera Icon"));
        icon->transform->SetPosition(Vector3(place));
        icon->object->Get<PhotoDragCamera>()->SetInitialControllerAndHighlight(Hand(0), {});
        SettledFrames(3);
    }
    Vector3 CameraAt() { return Vector3(T_Photo::FetchSavedPosition(Hand(0)).position); }
    void LoseTheLink()
    {
        peer.Close();
        ASSERT_TRUE(FramesUntil([&] { return !Hub().IsConnectedForEdits(); }));
        SettledFrames(3);
    }
    // It comes back elsewhere, still pressed, and lets go there.
    void LoseTheHand()
    {
        right().tracked = false;
        SettledFrames(3);
        MoveTo({-7, 1.5, 2});
        SettledFrames(3);
        right().tracked = true;
        SettledFrames(3);
        Trigger(false);
        Grip(false, 1);
        SettledFrames(60);
    }
};

class AFastHand : public ALostHand {}; // ahead of what it carries

} // namespace

TEST_F(ALostHand, TeleportsNobody)
{
    Begin({-5, 1, 0});
    Trigger(true);
    SettledFrames(5);
    LoseTheLink();
    const Teleporter& teleporter = *SceneLoader::Get<Teleporter>();
    ASSERT_TRUE(teleporter.GetDestinationPosRot());
    right().tracked = false;
    SettledFrames(3);
    EXPECT_FALSE(teleporter.GetDestinationPosRot());
    EXPECT_FALSE(teleporter.TryCurrentArcIfActive());
    SettledFrames(60);
    EXPECT_EQ(RootAt(), Vector3(0));
}

TEST_F(ALostHand, LeavesTheModelWhereItHeldIt)
{
    Begin({0, 1, 0});
    Grip(true, 1);
    SettledFrames(3);
    LoseTheLink();
    MoveTo({0.5, 1, 0});
    SettledFrames(3);
    const Vector3 held = RootAt();
    ASSERT_TRUE(NearlyEqual(held, {0.5f, 0, 0}));
    LoseTheHand();
    EXPECT_TRUE(NearlyEqual(RootAt(), held));
    EXPECT_FALSE(ScalerRotater::CurrentlyGripping());
}

TEST_F(ALostHand, PutsTheCameraBack)
{
    left().tracked = true;
    const Vector3d place(0, 1, 0);
    Begin(place);
    StandCamera(place);
    Trigger(true);
    SettledFrames(3);
    LoseTheLink();
    MoveTo({0.5, 1, 0});
    SettledFrames(3);
    ASSERT_TRUE(NearlyEqual(CameraAt(), {0.5f, 1, 0}));
    LoseTheHand();
    EXPECT_TRUE(NearlyEqual(CameraAt(), Vector3(place)));
}

TEST_F(AFastHand, CarriesTheCameraAndNotTheModel)
{
    left().tracked = true;
    Begin({0, 1, 0});
    StandCamera({0, 1, 0});
    Grip(true, 1);
    SettledFrames(3);
    for (double x : {0.2, 0.4, 0.6}) {
        MoveTo({x, 1, 0});
        SettledFrames(1);
    }
    EXPECT_TRUE(NearlyEqual(CameraAt(), {0.6f, 1, 0}));
    EXPECT_EQ(RootAt(), Vector3(0)) << "the model stays";
}
