// Objects that create, copy, move, switch off and end each other in every callback. Run it under
// the address checker: what was freed too early shows there.
#include <random>

#include <gtest/gtest.h>

#include "engine/frame/Frame.h"
#include "engine/frame/Task.h"
#include "engine/scene/Template.h"

using namespace engine;

namespace random_lives {

// Seeded anew for each round, so a seed that fails can be run again by its number.
std::mt19937 dice;
// Gives 0 to sides - 1. The sides must be above 0, as a remainder by zero is undefined; Any()
// therefore looks for an empty list before it rolls.
int Roll(int sides)
{
    return int(dice() % unsigned(sides));
}

constexpr int MOST = 60; // at a time
int actors = 0;
int actions = 0; // that the present scene may still take

void ActAtRandom(Ref<SceneObject> self);

class Actor : public Component {
public:
    Actor() { actors++; }
    void OnCreated() override { Act(); }
    void OnEnabled() override { Act(); }
    void OnStart() override { Act(); }
    void OnFixedStep() override { Act(); }
    void OnFrame() override { Act(); }
    void OnLateFrame() override { Act(); }
    void OnDisabled() override { Act(); }
    void OnDestroyed() override
    {
        // The exchange yields the old value, so a second end of the same actor fails here.
        EXPECT_FALSE(std::exchange(destroyed, true));
        Act();
    }
    ~Actor() override
    {
        actors--;
        // An actor whose callbacks have run must have been told of its end before it is freed. One
        // that never acted may go without.
        EXPECT_TRUE(destroyed || !acted);
    }

private:
    void Act()
    {
        acted = true;
        for (int i = Roll(3); i > 0; i--)
            ActAtRandom(object);
    }
    bool acted = false, destroyed = false;
};
BOOST_DESCRIBE_STRUCT(Actor, (Component), ())
ENGINE_COMPONENT(Actor)

Task Wait(Ref<Actor> host)
{
    // Holds the host by Ref and asks it before each use, since the host may have ended between two
    // checks.
    auto done = [host] {
        if (host)
            ActAtRandom(host->object); // may end the host, and with it this task
        return Roll(3) == 0;
    };
    co_await Until(done);
    if (host)
        ActAtRandom(host->object);
}

Ref<SceneObject> Any() // a random one of all that live, none among none
{
    auto all = FindAll<Actor>(true);
    return all.empty() ? nullptr : all[size_t(Roll(int(all.size())))]->object;
}
Ref<Transform> AnyParent()
{
    // One roll in four gives no parent, which makes a root out of what is created, copied or
    // moved.
    auto any = Roll(4) ? Any() : nullptr;
    return any ? any->transform : nullptr;
}

void ActAtRandom(Ref<SceneObject> self)
{
    // Actions set off callbacks, and callbacks take actions, so this budget is what ends the
    // recursion. It is counted down even when self is already gone.
    if (actions-- <= 0 || !self)
        return;
    Ref<SceneObject> other = Roll(2) ? self : Any();
    if (Roll(3) == 0 && other && other->transform->Parent())
        other = other->transform->Parent()->object;
    if (!other)
        return;
    bool room = actors < MOST;
    if (auto* scene = Scenes::Find("Random lives"); scene && Roll(200) == 0)
        return Scenes::Unload(*scene);
    switch (Roll(9)) {
    case 0:
    case 1:
        if (room)
            SceneObject::Create("o", Roll(2) ? other->transform : AnyParent())->Add<Actor>();
        break;
    case 2:
        // Only small trees are copied: a tree copied below itself grows with each copy, and the
        // limit on actors is looked at just once, before the copy.
        if (room && other->Below<Actor>(true).size() < 8)
            Instantiate(other, AnyParent());
        break;
    case 3:
        try {
            other->transform->SetParent(AnyParent());
        } catch (const std::logic_error&) { // below itself, or already ending
        }
        break;
    case 4:
        other->SetActive(Roll(3) != 0);
        break;
    case 5:
        if (auto actor = other->Get<Actor>())
            actor->SetEnabled(Roll(2));
        break;
    case 6:
        DestroyNow(other);
        break;
    case 7:
        Roll(2) ? Destroy(other) : Destroy(other->Get<Actor>());
        break;
    case 8:
        if (auto actor = other->Get<Actor>(); actor && other->Active())
            StartTask(actor, Wait(actor));
        break;
    }
}

ENGINE_SCENE("Random lives", [](Scene&) { SceneObject::Create("o")->Add<Actor>(); })

TEST(RandomLives, LeaveNothingBehind)
{
    // Clears what earlier tests left to be ended, so that it isn't counted in the number to come
    // back to.
    Frame::Step(0);
    const int before = LiveCount<Object>();
    for (unsigned seed = 1; seed <= 300; seed++) {
        dice.seed(seed);
        actions = 300;
        Scenes::LoadAdditive("Random lives");
        if (auto* scene = Scenes::Find("Random lives")) // else its objects have unloaded it already
            Scenes::SetActive(*scene);
        for (int frame = 0; frame < 6; frame++) {
            auto parent = AnyParent();
            SceneObject::Create("o", parent)->Add<Actor>();
            Frame::Step(Frame::FIXED_STEP);
        }
        if (auto* scene = Scenes::Find("Random lives"))
            Scenes::Unload(*scene);
        // The first round may still have actions left, so ending objects can create new ones.
        // After it the budget is 0, and the later rounds only clear away.
        for (int round = 0; round < 3; round++) { // the last ends may make others
            // The list is made beforehand, and ending one object may end others in it, so each is
            // asked whether it still lives.
            for (auto& object : FindAll<SceneObject>(true))
                if (object && object->name == "o")
                    DestroyNow(object);
            Frame::Step(0);
            actions = 0;
        }
        ASSERT_EQ(LiveCount<Object>(), before) << "seed " << seed;
    }
}

} // namespace random_lives
