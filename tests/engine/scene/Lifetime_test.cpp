// Who lives, who ends, and which callbacks run meanwhile.
#include <gtest/gtest.h>

#include "engine/frame/Frame.h"
#include "engine/scene/Template.h"

using namespace engine;

namespace lifetime {

// The log that all Tellers share, in the order in which things happened; the tests compare it as a
// whole.
std::vector<std::string> calls;
// Writes its name and the callback into calls, then lets act interfere. "destroyed" is the
// callback at the end of its life, "freed" the destructor, which runs later, when the memory goes.
class Teller : public Component {
public:
    std::function<void(Teller&, std::string_view)> act; // run inside each callback
    void OnCreated() override { Tell("created"); }
    void OnEnabled() override { Tell("enabled"); }
    void OnStart() override { Tell("start"); }
    void OnFrame() override { Tell("frame"); }
    void OnDisabled() override { Tell("disabled"); }
    void OnDestroyed() override { Tell("destroyed"); }
    ~Teller() override { calls.push_back(name + " freed"); }
    void Tell(const std::string& what)
    {
        // Logged before act runs, because act may end this very object.
        calls.push_back(name + " " + what);
        if (act)
            act(*this, what);
    }
};
BOOST_DESCRIBE_STRUCT(Teller, (Component), (name))
ENGINE_COMPONENT(Teller)

using Calls = std::vector<std::string>;
Calls Take()
{
    return std::exchange(calls, {});
}
Ref<Teller> Add(std::string name, Ref<SceneObject> object)
{
    // Remembered so that an object which was inactive stays so.
    bool active = object->ActiveSelf();
    object->SetActive(false); // so that the name is there when the first callback runs
    auto teller = object->Add<Teller>();
    teller->name = name;
    object->SetActive(active);
    return teller;
}
Ref<Teller> Make(std::string name, Ref<Transform> parent = {})
{
    return Add(name, SceneObject::Create(name, parent));
}

struct Lifetime : testing::Test {
    int before = LiveCount<Object>();
    // Throws away what the test before has left, such as the "freed" entries from its last step.
    void SetUp() override { Take(); }
    void TearDown() override
    {
        // Objects ended by the test keep their memory until a step, so the count is right only
        // after one.
        Frame::Step(0);
        EXPECT_EQ(LiveCount<Object>(), before);
    }
};

TEST_F(Lifetime, ActivationGoesFromParentsToChildren)
{
    auto root = SceneObject::Create("root");
    root->SetActive(false);
    auto a = root->Add<Teller>(), b = root->Add<Teller>();
    a->name = "a";
    b->name = "b";
    Make("c", root->transform);
    auto off = Make("off", root->transform);
    // Only the component is switched off, not its object: it is still created, but never enabled,
    // and deep below it isn't affected.
    off->SetEnabled(false);
    auto deep = Make("deep", off->transform);
    // Nothing is called, not even "created", as long as the root is inactive.
    EXPECT_EQ(Take(), Calls{});
    root->SetActive(true);
    EXPECT_EQ(Take(), (Calls{"a created", "a enabled", "b created", "b enabled", "c created",
                             "c enabled", "off created", "deep created", "deep enabled"}));
    // Start waits for the first step, and all starts come before the first frame callback.
    Frame::Step(0);
    EXPECT_EQ(Take(), (Calls{"a start", "b start", "c start", "deep start", "a frame", "b frame",
                             "c frame", "deep frame"}));
    root->SetActive(false);
    EXPECT_EQ(Take(), (Calls{"a disabled", "b disabled", "c disabled", "deep disabled"}));
    // "created" doesn't come a second time, and the next step has nobody left to start.
    root->SetActive(true);
    EXPECT_EQ(Take(), (Calls{"a enabled", "b enabled", "c enabled", "deep enabled"}));
    // The whole tree is disabled before the first "destroyed", so that callback never meets a
    // neighbour that is still enabled. off was never enabled and so isn't disabled.
    DestroyNow(root);
    EXPECT_EQ(Take(),
              (Calls{"a disabled", "b disabled", "c disabled", "deep disabled", "a destroyed",
                     "b destroyed", "c destroyed", "off destroyed", "deep destroyed"}));
    // The reference is empty at once, though the memory stays until the step below.
    EXPECT_FALSE(deep);
    Frame::Step(0);
    EXPECT_EQ(Take(), (Calls{"a freed", "b freed", "c freed", "off freed", "deep freed"}));
}

TEST_F(Lifetime, AnObjectMayEndInsideAnyOfItsCallbacks)
{
    for (std::string where : {"created", "enabled", "start", "frame", "disabled", "destroyed"}) {
        auto object = SceneObject::Create("o");
        auto child = SceneObject::Create("child", object->transform);
        object->SetActive(false);
        auto teller = object->Add<Teller>();
        teller->name = "x";
        teller->act = [&](Teller& self, std::string_view what) {
            if (what != where)
                return;
            DestroyNow(self.object);
            EXPECT_EQ(self.name, "x"); // its memory stays until the end of the step
            // In these two cases an end is already under way and DestroyNow is called from within
            // it, so the state in between isn't checked.
            if (where != "disabled" && where != "destroyed") {
                EXPECT_FALSE(object);
                EXPECT_FALSE(child);
                EXPECT_THROW(object->SetActive(true), DeadReference);
            }
        };
        object->SetActive(true);
        Frame::Step(0);
        // Sets off the last two cases; in the others the object has already ended and the call
        // must do no harm.
        DestroyNow(object);
        Frame::Step(0);
        auto told = Take();
        // However the end came about, and even if it was asked for twice, "destroyed" is told
        // once.
        EXPECT_EQ(std::count(told.begin(), told.end(), "x destroyed"), 1) << where;
        EXPECT_EQ(told.back(), "x freed") << where;
    }
}

TEST_F(Lifetime, WhatAnEndCreatesBelowItselfEndsToo)
{
    auto outer = Make("outer");
    Ref<Teller> late;
    outer->act = [&](Teller& self, std::string_view what) {
        // The new child comes to life below an object that is just ending, so the same DestroyNow
        // has to find it and end it too.
        if (what == "destroyed")
            late = Make("late", self.transform);
        if (what == "disabled")
            self.object->Add<Teller>()->name = "too late"; // never comes to life
    };
    Take();
    DestroyNow(outer->object);
    EXPECT_FALSE(late);
    // No "freed" yet: that comes with the step in TearDown.
    EXPECT_EQ(Take(), (Calls{"outer disabled", "outer destroyed", "late created", "late enabled",
                             "late disabled", "late destroyed"}));
}

TEST_F(Lifetime, DestroyWaitsForItsStepAndItsTime)
{
    auto now = SceneObject::Create("now"), later = SceneObject::Create("later");
    Destroy(now);
    Destroy(later, 1);
    Destroy(nullptr);
    // Until the step, the object is alive and can still be found by name.
    EXPECT_TRUE(now && SceneObject::Find("now") == now);
    Frame::Step(0.5);
    EXPECT_FALSE(now);
    EXPECT_TRUE(later);
    // 0.5 + 0.6 = 1.1 seconds, past the 1 that was asked for; after the first step only half of it
    // was over.
    Frame::Step(0.6);
    EXPECT_FALSE(later);
}

TEST_F(Lifetime, ReferencesAndOwnersOnOtherThreads)
{
    struct Thing : Object {};
    Ref<Thing> kept = new Thing, dropped = new Thing;
    uint64_t id = dropped.Id();
    // The thread gets the only owner, and mutable lets it move that owner out of the lambda.
    std::thread([&, owner = Owned(dropped)]() mutable {
        EXPECT_TRUE(dropped);
        {
            // The owner ends here, on the other thread, and the main thread's next step must have
            // let go of the object.
            auto gone = std::move(owner);
        }
        EXPECT_THROW(SceneObject::Create("elsewhere"), WrongThread);
    }).join();
    Frame::Step(0);
    EXPECT_FALSE(dropped);
    // The number outlives the object, which is how a reference can tell its own object from a
    // later one in the same memory.
    EXPECT_EQ(dropped.Id(), id);
    EXPECT_TRUE(kept);
    Ref<Thing> next = new Thing; // likely in the place of the dropped one
    EXPECT_FALSE(dropped);
    std::atomic<bool> seen = false;
    // Has its own copy of the reference and spins until it turns empty, so an end on the main
    // thread must become visible here.
    std::thread watcher([&, kept] {
        while (kept)
            std::this_thread::yield();
        seen = true;
    });
    DestroyNow(kept);
    watcher.join();
    EXPECT_TRUE(seen);
    DestroyNow(next);
}

TEST_F(Lifetime, DeepTreesEndWithoutRecursion)
{
    auto root = SceneObject::Create("root");
    auto last = root->transform;
    // A walk that called itself for each level would run out of stack at this depth. Switching,
    // moving, copying and ending all have to get through.
    for (int i = 0; i < 200'000; i++)
        last = SceneObject::Create("o", last)->transform;
    root->SetActive(false);
    root->SetActive(true);
    EXPECT_EQ(last->Position(), Vector3(0));
    root->transform->SetLocalPosition({1, 2, 3});
    // Moving the root has to reach the lowest object, although its position was already asked for
    // once.
    EXPECT_EQ(last->Position(), Vector3(1, 2, 3));
    auto copy = Instantiate(root);
    // The copied root counts as well: 200,000 + 1.
    EXPECT_EQ(copy->Below<Transform>().size(), 200'001);
    DestroyNow(copy);
    DestroyNow(root);
}

} // namespace lifetime
