/*
 * Registers small templates, an asset, a folder and scenes, then checks what comes out when they
 * are built, copied or loaded. A template is built by its function, fetched by path with Resource,
 * and turned into living objects by Instantiate. Copying goes by the described members: references
 * into the copied tree must point into the copy, those to the outside must stay. Panel writes its
 * callbacks into the shared list calls, which the fixture empties before each of its tests, so the
 * list shows what came to life and in which order.
 */
#include "engine/scene/Template.h"

#include <gmock/gmock.h>

#include "engine/frame/Frame.h"
#include "engine/scene/Life.h"

using namespace engine;
using testing::HasSubstr;

namespace templates {

struct Named { // an interface
    virtual ~Named() = default;
    virtual std::string Say() = 0;
};
struct Row {
    std::string text;
    Ref<SceneObject> target;
};
BOOST_DESCRIBE_STRUCT(Row, (), (text, target))

class Base : public Component {
public:
    // Described in the base class, so copying and ForEachReference must reach inherited members
    // too; they come before those of Panel.
    Ref<SceneObject> inner, outer;
};
BOOST_DESCRIBE_STRUCT(Base, (Component), (inner, outer))
ENGINE_COMPONENT(Base)

std::vector<std::string> calls;
// Has a reference in each kind of place that a copy must look into: a list of described structs, a
// map, an optional, an interface and an event's bound calls.
class Panel : public Base, public Named {
public:
    int number = 0;
    std::vector<Row> rows;
    std::map<std::string, Ref<Component>> by_name;
    std::optional<Ref<Transform>> maybe;
    Ref<Named> interface;
    Event<int> on_press;
    std::vector<int> run_time; // not described: starts fresh
    void OnCreated() override { calls.push_back("created " + std::to_string(number)); }
    void OnEnabled() override { calls.push_back("enabled " + object->name); }
    std::string Say() override { return object->name; }
    void Add(int i) { number += i; }
};
BOOST_DESCRIBE_STRUCT(Panel, (Base), (number, rows, by_name, maybe, interface, on_press))
ENGINE_COMPONENT(Panel)
class Unknown : public Component {};

ENGINE_TEMPLATE("Test/Dialog", [](SceneObject& root) {
    auto child = SceneObject::Create("Child", root.transform);
    auto hidden = SceneObject::Create("Hidden", root.transform);
    hidden->SetActive(false);
    hidden->transform->SetLocalPosition({0, 1, 0});
    auto panel = root.Add<Panel>();
    panel->number = 5;
    panel->inner = child;
    // This panel sits on an object that is switched off and keeps number 0. It refers to the
    // root's panel, and the root's event refers to it, so a copy has links to redirect both ways.
    auto below = hidden->Add<Panel>();
    below->interface = panel;
    panel->on_press.Bind(below, [](Panel& p, int i) { p.Add(i); });
});
// Each of the two asks for the other while it is being built, so neither could ever be finished.
ENGINE_TEMPLATE("Test/RingA", [](SceneObject&) { Resource<SceneObject>("Test/RingB"); });
ENGINE_TEMPLATE("Test/RingB", [](SceneObject&) { Resource<SceneObject>("Test/RingA"); });
ENGINE_TEMPLATE("Test/Left", [](SceneObject& root) {
    root.Add<Panel>()->outer = Resource<SceneObject>("Test/Right");
});
ENGINE_TEMPLATE("Test/Right", [](SceneObject& root) { root.Add<Panel>(); });
// Left needs Right while it is built, so the way back is set only once the templates are there.
// That closes the ring without either builder waiting for the other.
ENGINE_AFTER_TEMPLATES([] {
    Resource<Panel>("Test/Right")->outer = Resource<SceneObject>("Test/Left");
});
// Makes an object that isn't below the root it was given, which is refused when the template is
// asked for.
ENGINE_TEMPLATE("Test/Loose", [](SceneObject&) { SceneObject::Create("forgotten"); });

class Palette : public DataAsset {
public:
    int colors = 0;
};
ENGINE_ASSET("Palette", [](Palette& palette) { palette.colors = 3; })
ENGINE_FOLDER("TestFolder", {"Test/Right", "Palette", "Test/Dialog"})
ENGINE_SCENE("TestScene", [] {
    auto copy = Instantiate(Resource<SceneObject>("Test/Dialog"));
    copy->Get<Panel>()->number = 7; // set before it comes to life
})

struct Templates : testing::Test {
    void SetUp() override { calls.clear(); }
};

TEST_F(Templates, ACopyPointsIntoItselfAndStartsFresh)
{
    auto outside = SceneObject::Create("outside");
    auto source = Instantiate(Resource<SceneObject>("Test/Dialog"));
    // Only the root's panel is heard: the one on Hidden is switched off, so it is neither created
    // nor enabled.
    EXPECT_EQ(calls, (std::vector<std::string>{"created 5", "enabled Dialog"}));
    auto panel = source->Get<Panel>();
    auto child = source->transform->Find("Child")->object;
    EXPECT_EQ(panel->inner, child);
    panel->outer = outside;
    // One target inside the tree, one outside and one empty: the three cases a copied reference
    // can meet.
    panel->rows = {{"in", child}, {"out", outside}, {"none", nullptr}};
    panel->by_name = {{"self", panel}};
    panel->maybe = child->transform;
    panel->run_time = {1, 2};
    int heard = 0;
    panel->on_press.Add([&](int) { heard++; });
    source->transform->SetLocalPosition({1, 2, 3});
    source->layer = 4;
    source->tag = "t";

    auto copy = Instantiate(source);
    auto twin = copy->Get<Panel>();
    auto twin_child = copy->transform->Find("Child")->object;
    auto hidden = copy->transform->Find("Hidden")->object;
    EXPECT_NE(twin_child, child);
    EXPECT_EQ(twin->inner, twin_child);
    EXPECT_EQ(twin->outer, outside);
    ASSERT_EQ(twin->rows.size(), 3);
    EXPECT_EQ(twin->rows[0].target, twin_child);
    EXPECT_EQ(twin->rows[1].target, outside);
    EXPECT_EQ(twin->rows[2].text, "none");
    EXPECT_EQ(twin->by_name.at("self"), twin);
    EXPECT_EQ(*twin->maybe, twin_child->transform);
    EXPECT_EQ(hidden->Get<Panel>()->interface->Say(), "Dialog");
    // The two Refs have different types, Named and Panel, so their ids are compared.
    EXPECT_EQ(hidden->Get<Panel>()->interface.Id(), twin.Id());
    EXPECT_TRUE(twin->run_time.empty());
    EXPECT_FALSE(hidden->ActiveSelf());
    EXPECT_EQ(copy->transform->LocalPosition(), Vector3(1, 2, 3));
    // The root's (1, 2, 3) plus Hidden's own (0, 1, 0).
    EXPECT_EQ(hidden->transform->Position(), Vector3(1, 3, 3));
    EXPECT_EQ(copy->layer, 4);
    EXPECT_EQ(copy->tag, "t");

    twin->on_press(2); // bound calls follow into the copy, added ones don't
    EXPECT_EQ(heard, 0);
    EXPECT_EQ(hidden->Get<Panel>()->number, 2);
    EXPECT_EQ(source->transform->Find("Hidden")->object->Get<Panel>()->number, 0);

    // Copying by a component copies its object and gives back the matching component. It doesn't
    // run, because the object copied is switched off.
    auto by_component = Instantiate(hidden->Get<Panel>(), outside->transform);
    EXPECT_EQ(by_component->object->transform->Parent(), outside->transform);
    EXPECT_FALSE(by_component->Running());

    std::vector<std::string> seen;
    ForEachReference(*twin, [&](Ref<Object> one) {
        seen.push_back(one.As<SceneObject>() ? one->name : TypeOf(*one).name);
    });
    // In the order of description, base first: inner, outer, the targets of two rows, by_name,
    // maybe, and last the panel bound to on_press. The empty ones, the third row's target and
    // interface, are passed over.
    EXPECT_EQ(seen, (std::vector<std::string>{"Child", "outside", "Child", "outside", "Panel",
                                              "Transform", "Panel"}));
    for (auto& object : {source, copy, outside})
        DestroyNow(object);
}

TEST_F(Templates, NeverLiveAndAreNeverFound)
{
    auto source = Resource<SceneObject>("Test/Dialog");
    EXPECT_EQ(source->name, "Dialog");
    // Asked for as a component, a path gives the one on the template's root.
    EXPECT_EQ(Resource<Panel>("Test/Dialog")->number, 5);
    EXPECT_EQ(SceneObject::Find("Dialog"), nullptr);
    EXPECT_TRUE(FindAll<Panel>(true).empty());
    Frame::Step(0);
    EXPECT_TRUE(calls.empty());
    EXPECT_EQ(Resource<SceneObject>("Test/None"), nullptr);
}

TEST_F(Templates, RingsAreNamedOrClosedAfterwards)
{
    try {
        Resource<SceneObject>("Test/RingA");
        FAIL();
    } catch (const std::logic_error& error) {
        // The message must name the whole way round, so that the builders at fault can be found.
        EXPECT_THAT(error.what(), HasSubstr("Test/RingA > Test/RingB > Test/RingA"));
    }
    auto left = Resource<Panel>("Test/Left"), right = Resource<Panel>("Test/Right");
    EXPECT_EQ(left->outer, right->object);
    EXPECT_EQ(right->outer, left->object);
}

TEST_F(Templates, MistakesAreRefused)
{
    EXPECT_THROW(Resource<SceneObject>("Test/Loose"), std::logic_error);
    auto object = SceneObject::Create("o");
    object->Add<Unknown>();
    // Counted before the attempt, to see that a copy that fails halfway leaves no objects behind.
    // Unknown is refused because it was never registered.
    int count = LiveCount<SceneObject>();
    EXPECT_THROW(Instantiate(object), std::logic_error);
    EXPECT_EQ(LiveCount<SceneObject>(), count);
    EXPECT_THROW(TypeOf(*object->Get<Unknown>()), std::logic_error);
    DestroyNow(object);
}

TEST_F(Templates, FoldersKeepTheirOrder)
{
    auto& folder = GetFolder("TestFolder");
    // The folder names a template, an asset and a template. They are sorted into two lists, each
    // in the order in which it was written.
    ASSERT_EQ(folder.templates.size(), 2);
    EXPECT_EQ(folder.templates[0]->name, "Right");
    EXPECT_EQ(folder.templates[1]->name, "Dialog");
    ASSERT_EQ(folder.assets.size(), 1);
    EXPECT_EQ(Resource<Palette>("Palette")->colors, 3);
    EXPECT_EQ(folder.assets[0], Resource<Palette>("Palette"));
}

TEST_F(Templates, ASceneComesToLifeWhenItsBuilderHasReturned)
{
    auto lasting = SceneObject::Create("lasting"), old = SceneObject::Create("old");
    Scenes::MakeLasting(lasting);
    Scenes::Load("TestScene");
    // Load only takes note; the old scene goes and the new one comes in the next frame.
    EXPECT_TRUE(old);
    Frame::Step(0);
    EXPECT_FALSE(old);
    EXPECT_TRUE(lasting);
    // The 7 shows that OnCreated ran after the builder had set the number; otherwise it would say
    // 5, from the template.
    EXPECT_EQ(calls, (std::vector<std::string>{"created 7", "enabled Dialog"}));
    ASSERT_EQ(Scenes::Count(), 1);
    // The lasting object appears neither as a root here nor in a scene that is counted.
    EXPECT_EQ(Scenes::At(0).Roots().size(), 1);
    // Unlike Load, this is done at once: the second scene is counted without a frame in between.
    Scene& more = Scenes::LoadAdditive("TestScene");
    EXPECT_EQ(Scenes::Count(), 2);
    auto moved = more.Roots().at(0);
    Scenes::Merge(more, Scenes::At(0));
    EXPECT_EQ(Scenes::Count(), 1);
    // Merging puts the moved root behind those already there and removes the emptied scene from
    // the count.
    EXPECT_EQ(Scenes::At(0).Roots().at(1), moved);
    EXPECT_EQ(SceneObject::Find("lasting"), lasting);
    EXPECT_THROW(Scenes::Load("nowhere"), std::runtime_error);
    Scenes::Unload(Scenes::At(0));
    EXPECT_FALSE(moved);
    // Unloading the scene doesn't end what was made lasting, so the test must do it.
    DestroyNow(lasting);
}

TEST(Registered, EveryTemplateBuilds)
{
    for (auto& name : inner::TemplateNames())
        if (!name.starts_with("Test/")) {
            EXPECT_TRUE(Resource<SceneObject>(name)) << name;
        }
}

} // namespace templates
