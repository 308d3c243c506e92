#pragma once
// The program in the test headset, with a desktop beside it. Hands work as in tests/stage: what
// they do becomes poses and inputs of the controllers that the headset has.

#include "engine/KeepPicture.h"
#include "headset/TestHeadset.h"
#include "stage/HandTest.h"

class HeadsetTest : public TestHeadset, public HandTest {
public:
    struct Controllers { // what does it: on the left and on the right
        const char* profile;
        const char *trigger, *grip;
        std::array<const char*, 2> primary, secondary;
        friend void PrintTo(const Controllers& one, std::ostream* out) { *out << one.profile; }
    };

protected:
    using Json = TestHeadset::Json;
    static constexpr Controllers TOUCH{"oculus/touch_controller",
                                       "trigger/value",
                                       "squeeze/value",
                                       {"x/click", "a/click"},
                                       {"y/click", "b/click"}};

    explicit HeadsetTest(const Json& at_first = Json::object(), const Controllers& held = TOUCH,
                         std::vector<std::string> arguments = {})
        : TestHeadset(With(at_first, held)), HandTest(InHeadset(std::move(arguments))), held(held)
    {
    }

    // The drawn controller stands at this place, unturned.
    void Hand(Json change, const char* hand = RIGHT) override
    {
        const bool right = hand == std::string(RIGHT);
        Json& place = places[right];
        if (change.contains("position")) {
            const Json& p = change["position"];
            place["at"] = {p[0], double(p[1]) - 0.045, 0.022 - double(p[2])};
        }
        if (change.contains("tracked"))
            place["tracked"] = change["tracked"];
        Json inputs = Json::object();
        for (auto [name, input] : {std::pair("trigger", held.trigger),
                                   {"grip", held.grip},
                                   {"primary", held.primary[right]},
                                   {"secondary", held.secondary[right]}})
            if (change.contains(name)) {
                ASSERT_TRUE(input) << held.profile << " has nothing for " << name;
                const Json& value = change[name];
                inputs[std::string(hand) + "/" + input] =
                    value.is_boolean() ? int(value.get<bool>()) : value.get<double>();
            }
        Say({{hand, place}, {"inputs", inputs}});
    }

    std::array<engine::Image, 2> Look(const std::string& name) // what the next frame shows
    {
        Say({{"save", NameFor(name)}, {"render", true}});
        Frames(1);
        Say({{"render", false}}); // drawing takes most of the time here
        std::array<engine::Image, 2> eyes{Saved(name, LEFT), Saved(name, RIGHT)};
        KeepPicture(eyes[0], name + "-left");
        KeepPicture(eyes[1], name + "-right");
        return eyes;
    }

private:
    static std::vector<std::string> InHeadset(std::vector<std::string> arguments)
    {
        arguments.insert(arguments.end(), {"--set", "xr=openxr"});
        return arguments;
    }
    static Json With(Json at_first, const Controllers& held)
    {
        at_first["profile"] = held.profile;
        at_first["render"] = false;
        return at_first;
    }
    const Controllers held;
    std::array<Json, 2> places{Json::object(), Json::object()};
};
