/*
 * Checks the start of the program and the queue of actions posted to the main thread. Small
 * templates, folders and scenes are registered below; loading a scene makes its SceneLoader create
 * what the folders list and call the Steps offered here, which note each call in one string. Tests
 * advance frame by frame and compare that string, the resulting scene tree and the number of
 * logged errors. Every test, and each case of the stone test, begins with BeginRun, which unloads
 * all scenes.
 */
#include "core/SceneLoader.h"

#include <thread>

#include "core/BkgndThread.h"
#include "core/Offered.h"
#include "core/RunTest.h"
#include "core/StartupSteps.h"
#include "engine/frame/Frame.h"
#include "engine/frame/Log.h"
#include "engine/scene/Template.h"
#include "engine/xr/ScriptedDevice.h"

using namespace engine;

namespace {

std::string calls; // in the order in which the start made them

struct Root : Component {};
struct Lamp : Component {
    int brightness = 0;
};
// Derived from Lamp to show that lookups go by exact class.
struct BigLamp : Lamp {};
struct Finisher : Component, IResourceWithStart {
    void Start() override { calls += "finish "; }
};
struct Palette : DataAsset {};
BOOST_DESCRIBE_STRUCT(Root, (Component), ())
BOOST_DESCRIBE_STRUCT(Lamp, (Component), (brightness))
BOOST_DESCRIBE_STRUCT(BigLamp, (Lamp), ())
BOOST_DESCRIBE_STRUCT(Finisher, (Component), ())
BOOST_DESCRIBE_STRUCT(Palette, (), ())
ENGINE_COMPONENT(Root)
ENGINE_COMPONENT(Lamp)
ENGINE_COMPONENT(BigLamp)
ENGINE_COMPONENT(Finisher)
ENGINE_ASSET("Palette", [](Palette&) {})
ENGINE_TEMPLATE("Root", [](SceneObject& root) { root.Add<Root>(); })
ENGINE_TEMPLATE("Tests/EditorOnly_A", [](SceneObject&) {})
ENGINE_TEMPLATE("Tests/Model_B", [](SceneObject& root) {
    // Moved on purpose, so that the test can tell that the loader puts models at the origin.
    root.transform->SetLocalPosition({1, 2, 3});
    root.Add<Lamp>()->brightness = 1;
})
ENGINE_TEMPLATE("Tests/Studio_C", [](SceneObject& root) { root.Add<Lamp>()->brightness = 2; })
ENGINE_TEMPLATE("Tests/D", [](SceneObject& root) { root.Add<Finisher>(); })
ENGINE_FOLDER("tests first", {"Root", "Palette"})
ENGINE_FOLDER("tests second", {"Tests/EditorOnly_A", "Tests/Model_B", "Tests/Studio_C", "Tests/D"})

ENGINE_SCENE("Test loader", [] {
    // This loader lists no folders; it shows the stone and then moves on to the main scene.
    SceneObject::Create("SceneLoader")->Add<SceneLoader>();
    SceneObject::Create("dodecahedron");
})
ENGINE_SCENE("Scene 1", [] {
    SceneObject::Create("SceneLoader")->Add<SceneLoader>()->resourcePaths = {"tests first",
                                                                             "tests second"};
    SceneObject::Create("Studio", SceneObject::Create("Static Geometry")->transform);
})

class Steps : public IStartupSteps {
public:
    Ref<Transform> head;

    Ref<Transform> HeadTransform() override { return head; }
    Ref<SceneObject> InitializeWarehouse() override
    {
        return SceneLoader::FindObjectByName("Static Geometry");
    }
    void RegisterPrefabs(Ref<Object>, const std::string& name) override { calls += name + " "; }
    void RegisterDone() override { calls += "| "; }
    Ref<Transform> ModelRoot() override { return SceneLoader::Get<Root>()->transform; }
    void ShowOnlyInWarehouse(Ref<SceneObject>) override { calls += "warehouse "; }
    void InitializeTools() override { calls += "tools "; }
    void EnterWarehouse() override { calls += "enter"; }
};

class SceneLoaderTest : public RunTest {
protected:
    SceneLoaderTest() { BeginRun(); }
    ~SceneLoaderTest() override
    {
        // Unloads the scenes while the steps and the log listener still exist; the members go only
        // after this body.
        BeginRun();
        // The listener captures this object and must not outlive it.
        Log::Unlisten(token);
    }

    void BeginRun()
    {
        // Counting down keeps the remaining indices valid while scenes disappear.
        for (int i = Scenes::Count(); i-- > 0;)
            Scenes::Unload(Scenes::At(i));
        EndRun();
        // Cleared after unloading and ending the old run, so that nothing they note reaches the
        // next one.
        calls.clear();
        Offer<IStartupSteps>(&steps);
    }

    static void RunFrames(int count)
    {
        for (int i = 0; i < count; ++i)
            Frame::Step(1 / 72.0);
    }

    Steps steps;
    // Declared before the token, so that it is set before the listener can count.
    int errors = 0;

private:
    uint64_t token = Log::Listen([this](const LogLine& line) {
        errors += line.level >= LogLevel::Error; // logged on this thread in these tests
    });
};

} // namespace

TEST_F(SceneLoaderTest, MainSceneHoldsWhatItsFoldersList)
{
    Scenes::Load("Scene 1");
    RunFrames(2);
    // Each folder ends with a bar. Palette comes before Root although the folder lists it second,
    // and EditorOnly_A is not registered at all. Finisher's Start runs after the tools are ready
    // and before the warehouse is entered.
    EXPECT_EQ(calls, "Palette Root | Model_B Studio_C D | warehouse tools finish enter");
    EXPECT_FALSE(SceneObject::Find("EditorOnly_A"));
    // The prefix of a name decides the parent and is cut off: Model_B becomes B below the model
    // root, Studio_C becomes C below Studio, and D, without a prefix, stays at the top.
    ASSERT_TRUE(SceneObject::Find("Root/B"));
    EXPECT_EQ(SceneObject::Find("Root/B")->transform->Position(), Vector3(0));
    EXPECT_TRUE(SceneObject::Find("Static Geometry/Studio/C"));
    EXPECT_FALSE(SceneObject::Find("D")->transform->Parent());
    // B brings a lamp of brightness 1 and C one of 2; C is registered later and wins.
    EXPECT_EQ(SceneLoader::Get<Lamp>()->brightness, 2) << "the later one of a class";
    EXPECT_TRUE(SceneLoader::Get<Palette>());
    EXPECT_EQ(errors, 0);
}

TEST_F(SceneLoaderTest, LooksUpExactClassesAndKeepsItsFirstAnswer)
{
    auto object = SceneObject::Create("Lamps");
    SceneLoader::Register(object->Add<BigLamp>());
    EXPECT_THROW(SceneLoader::Get<Lamp>(), std::out_of_range) << "only a derived one is there";
    SceneLoader::Register(object->Add<Lamp>());
    // The failed lookup above counts as the first answer, so registering a Lamp afterwards no
    // longer helps. Register before anyone asks.
    EXPECT_THROW(SceneLoader::Get<Lamp>(), std::out_of_range) << "asked too early";

    const auto first = SceneLoader::Get<BigLamp>();
    SceneLoader::Register(object->Add<BigLamp>());
    EXPECT_EQ(SceneLoader::Get<BigLamp>(), first);
}

TEST_F(SceneLoaderTest, LoaderSceneShowsItsStoneAndGoesOn)
{
    UseDevice(std::make_unique<ScriptedDevice>()); // a headset takes a moment to find its place
    struct Case {
        const char* looks;
        Vector3 forward, expected;
    };
    // Looking ahead puts the stone 3 in front. Looking straight up gives no horizontal direction,
    // so it stays above the origin; the height is the same in both cases.
    for (const auto& [looks, forward, expected] :
         {Case{"ahead", {0, 0, 1}, {0, 1.02f, 3}}, Case{"up", {0, 1, 0}, {0, 1.02f, 0}}}) {
        auto head = SceneObject::Create("Head");
        // Loading a scene would otherwise remove the head, which must last through both scenes.
        Scenes::MakeLasting(head);
        steps.head = head->transform;
        head->transform->SetLocalPosition({0, 1.7f, 0});
        head->transform->SetLocalRotation(Look(forward, {0, 0, -1}));
        Scenes::Load("Test loader");
        RunFrames(2);
        // The stone stays hidden in the first frames, until the device has had time to report the
        // head's place.
        EXPECT_FALSE(SceneObject::Find("dodecahedron")) << looks;
        RunFrames(8);
        auto stone = SceneObject::Find("dodecahedron");
        ASSERT_TRUE(stone) << looks;
        EXPECT_LT(glm::distance(stone->transform->Position(), expected), 1e-5) << looks;
        RunFrames(30);
        // This object belongs to Scene 1, so finding it proves that the loader went on. The stone
        // went with its own scene.
        EXPECT_TRUE(SceneObject::Find("Static Geometry")) << looks;
        EXPECT_FALSE(stone);
        // A lasting object is not removed with the scenes, so the next case would find two heads.
        DestroyNow(head);
        BeginRun();
    }
    EXPECT_EQ(errors, 0);
}

TEST_F(SceneLoaderTest, PostedActionsRunOnceAFrameAndSurviveEachOther)
{
    SceneObject::Create("SceneLoader")->Add<SceneLoader>()->SetEnabled(true);
    steps.head = SceneObject::Create("Head")->transform;
    SceneObject::Create("dodecahedron");
    RunFrames(1);
    std::string ran;
    SceneLoader::OneShotEvent([&] { ran += "1"; });
    // A throwing action is logged as one error and must not keep those behind it from running.
    SceneLoader::OneShotEvent([] { throw std::runtime_error("as the test wants it"); });
    SceneLoader::OneShotEvent([&] {
        ran += "3";
        // Posted while the queue is being run, so it waits for the next frame: 13 first, then 134.
        // An action that posts itself again thus can't hold up a frame.
        SceneLoader::OneShotEvent([&] { ran += "4"; });
    });
    RunFrames(1);
    EXPECT_EQ(ran, "13");
    EXPECT_EQ(errors, 1);
    RunFrames(1);
    EXPECT_EQ(ran, "134");
}

TEST_F(SceneLoaderTest, MainThreadMayWaitForPostedActions)
{
    // With nothing posted, the call gives up after the given time and returns false.
    EXPECT_FALSE(SceneLoader::WaitForAndRunOneShotEvents(0.01));
    bool ran = false;
    std::thread poster([&] { SceneLoader::OneShotEvent([&] { ran = true; }); });
    // Without a time limit it waits for the other thread's post. The action runs on this thread
    // before the call returns, so the plain bool needs no lock.
    EXPECT_TRUE(SceneLoader::WaitForAndRunOneShotEvents());
    EXPECT_TRUE(ran);
    poster.join();
}
