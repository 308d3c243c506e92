// What hands do with each kind of controller.

#include "headset/HeadsetTest.h"

namespace {

// An edit is judged by the messages that the program sends to its peer, not by a picture.
class Hands : public HeadsetTest {
protected:
    using HeadsetTest::HeadsetTest;
    void ExpectLine()
    {
        const std::vector<Json> line = Edit();
        ASSERT_GE(line.size(), 2u);
        EXPECT_EQ(line.back(), (Json{{"cmd", "apply"}, {"op_name", "Line"}, {"selected", 0}}));
        // The value is -0.5 m in inches: -0.5 / 0.0254. The tests end their lines at -0.503, so
        // the tolerance of 1e-9 also proves that the end was caught and not taken as it came.
        EXPECT_NEAR(line[line.size() - 2]["v2"][0].get<double>(), -19.68503937007874, 1e-9);
    }
};

class OtherHands : public Hands, public testing::WithParamInterface<HeadsetTest::Controllers> {
protected:
    // googletest sets the parameter before it builds the fixture, so GetParam() may be used for a
    // base.
    OtherHands() : Hands(Json::object(), GetParam()) {}
    double Scale()
    {
        const auto model = stage.Do(R"({"do":"tree","root":"Model"})");
        return model.At("tree").List().at(0).At("scale").List().at(0).Number();
    }
};

} // namespace

TEST_F(Hands, HoldTheDrawnControllerInTheirPalm)
{
    // This goes straight to the headset, since Hand() can only hold a controller unturned.
    Say({{"left", {{"at", {-0.25, 1.1, -0.35}}, {"turn", {-40, 10}}}}});
    Frames(2);
    std::optional<Place> hand, spot;
    InTree(R"({"do":"tree","root":"XR Rig"})", [&](const engine::JsonValue& object) {
        if (object.At("name").Text() != "Left Hand")
            return;
        hand = PlaceOf(object);
        Below(object, [&](const engine::JsonValue& below) {
            if (below.At("name").Text() == "HotSpot")
                spot = PlaceOf(below);
        });
    });
    using testing::DoubleNear, testing::Pointwise;
    // Both stay empty if the tree lacks such an object, and they are dereferenced below.
    ASSERT_TRUE(hand && spot);
    EXPECT_THAT(*hand, Pointwise(DoubleNear(1e-4), Place{-0.2411, 1.1481, 0.3606}));
    EXPECT_THAT(*spot, Pointwise(DoubleNear(1e-4), Place{-0.2012, 1.1530, 0.4082}));
}

TEST_F(Hands, DrawALine)
{
    Load(peers::MakeBox());
    Take("T_Pencil");
    // The tip is put some millimetres beside its target, and the hint tells which point has caught
    // it.
    Tip({0.5, -0.008, -0.006});
    EXPECT_EQ(Hint(), "line from midpoint");
    Tip({0.005, 0.003, -0.004});
    EXPECT_EQ(Hint(), "line from vertex");
    Drag({-0.503, 0.002, 0.001});
    ExpectLine();
    const std::vector<Json> pulses = Reported("pulse");
    ASSERT_FALSE(pulses.empty());
    EXPECT_EQ(pulses[0]["pulse"], "right");
    EXPECT_NEAR(pulses[0]["seconds"], 1 / 36.0, 1e-6);
}

TEST_P(OtherHands, OpenTheToolboxDrawAndHoldTheModel)
{
    Load(peers::MakeBox());
    Take("T_Pencil");
    Tip({0.005, 0.003, -0.004});
    Click();
    const Place end{-0.503, 0.002, 0.001};
    Tip(end);
    // A controller without a second button on the right cannot open the toolbox, so this part is
    // left out for it.
    if (GetParam().secondary[1]) {
        Menu();
        EXPECT_TRUE(FindText("set length..."));
        Tip({-0.8, 0.5, -0.5}); // beside it, or the press would choose a line
        Menu();
        Tip(end);
    }
    Click();
    ExpectLine();
    // Scaling takes a grip in both hands, and Hand() fails the test for an input that the
    // controller lacks.
    if (!GetParam().grip)
        return;
    stage.Do(R"({"do":"preference","key":"unity_continuous_movement","value":"1"})");
    const double before = Scale();
    // Both hands move before each frame. They part evenly, from 0.4 m between them to 0.78 m, and
    // the model has to grow with that.
    for (int i = 0; i < 20; i++) {
        for (auto [hand, side] : {std::pair(LEFT, -1), {RIGHT, 1}})
            Hand({{"tracked", true},
                  {"position", {side * (0.2 + 0.01 * i), 1.0, 0.4}},
                  {"grip", true}},
                 hand);
        Frames(1);
    }
    EXPECT_GT(Scale(), before);
}

// In each pair the left hand comes first. A nullptr or an empty pair means that the controller has
// no such input.
constexpr HeadsetTest::Controllers OTHERS[] = {
    {"valve/index_controller",
     "trigger/value",
     "squeeze/force",
     {"a/click", "a/click"},
     {"b/click", "b/click"}},
    {"htc/vive_controller",
     "trigger/value",
     "squeeze/click",
     {"trackpad/click", "trackpad/click"},
     {"menu/click", "menu/click"}},
    {"microsoft/motion_controller",
     "trigger/value",
     "squeeze/click",
     {"trackpad/click", "trackpad/click"},
     {"menu/click", "menu/click"}},
    {"khr/simple_controller", "select/click", nullptr, {"menu/click", "menu/click"}, {}},
};
INSTANTIATE_TEST_SUITE_P(Profiles, OtherHands, testing::ValuesIn(OTHERS), [](const auto& one) {
    const std::string name = one.param.profile;
    // Test names may not contain a slash, so only the part before it is kept:
    // "valve/index_controller" becomes "valve". These parts must differ from each other.
    return name.substr(0, name.find('/'));
});
