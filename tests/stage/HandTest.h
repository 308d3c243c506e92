#pragma once
// The program with a desktop beside it, and two hands that work: they take tools out of the
// toolbox, point, press and read what stands at them. Hands aren't turned; places are those of
// their tips, in the room, which for `box` is the model, too.
//
//     class Pencil : public HandTest {};
//     TEST_F(Pencil, DrawsALine)
//     {
//         Load(peers::MakeBox());
//         Take("T_Pencil");
//         Tip({0, 0, 0});
//         EXPECT_EQ(Hint(), "line from vertex");
//         Drag({-0.5, 0, 0});
//         EXPECT_EQ(Edit().at(0)["cmd"], "edit_add_edge");
//     }

#include <functional>

#include "stage/StageTest.h"

class HandTest : public StageTest {
protected:
    using Place = std::array<double, 3>;
    static constexpr const char *LEFT = "left", *RIGHT = "right";

    explicit HandTest(std::vector<std::string> arguments = {})
        : StageTest(With(std::move(arguments)))
    {
        Frames(200);
        peer.Connect("127.0.0.1", stage.Port());
    }
    struct Alone {}; // before the first screen, with no model yet
    HandTest(Alone, std::vector<std::string> arguments) : StageTest(With(std::move(arguments)))
    {
        Frames(60);
    }
    struct WithoutDesktop {};
    explicit HandTest(WithoutDesktop) : StageTest(With({"--set", "local_model=new"}))
    {
        Frames(200);
        is_edited_here = true;
    }
    void TearDown() override
    {
        if (is_edited_here) {
            EXPECT_THAT(Logged("An edit has harmed the model"), testing::IsEmpty());
        }
    }

    // ── Hands ──
    void Tip(const Place& to, const char* hand = RIGHT)
    {
        Hand({{"tracked", true}, {"position", {to[0], to[1] + 0.006, to[2] - 0.062}}}, hand);
        Frames(5);
    }
    void Trigger(bool down, const char* hand = RIGHT)
    {
        Hand({{"trigger", down ? 1 : 0}}, hand);
        Frames(2);
    }
    void Click(const char* hand = RIGHT)
    {
        Trigger(true, hand);
        Trigger(false, hand);
    }
    void Drag(const Place& to, const char* hand = RIGHT) // from where it is
    {
        constexpr int NO_CLICK = 60; // frames
        Trigger(true, hand);
        Tip(to, hand);
        Frames(NO_CLICK);
        Trigger(false, hand);
    }
    void Menu(const char* hand = RIGHT) // the tool's, in and out
    {
        Hand({{"secondary", true}}, hand);
        Frames(2);
        Hand({{"secondary", false}}, hand);
        Frames(5);
    }
    // Opens the toolbox round the hand, goes to the icon with that tool or name, and lets go there.
    void Take(const std::string& tool, const char* hand = RIGHT)
    {
        const Place from{0.3, 1.3, 0.4};
        Tip(from, hand);
        Hand({{"primary", true}}, hand);
        Frames(5);
        std::optional<Place> to;
        InTree(R"({"do":"tree","root":"ToolSelectionUI"})", [&](const engine::JsonValue& icon) {
            for (const auto& component : icon.At("components").List()) {
                const std::string& type = component.At("type").Text();
                if (type == tool || (type == "GrayTool" && icon.At("name").Text() == tool))
                    to = PlaceOf(icon);
            }
        });
        ASSERT_TRUE(to) << "no icon has " << tool;
        constexpr int STEPS = 40; // fast hands get further
        for (int i = 1; i <= STEPS; ++i) {
            const double t = double(i) / STEPS;
            Place between;
            for (size_t axis = 0; axis < 3; ++axis)
                between[axis] = from[axis] + t * ((*to)[axis] - from[axis]);
            Tip(between, hand);
        }
        Hand({{"primary", false}}, hand);
        Frames(5);
    }

    // Opens the toolbox round the hand and goes to the command with that label.
    void HoldCommand(const std::string& name, size_t which = 0)
    {
        const Place from{0, 1.3, 0.45};
        Tip(from);
        Hand({{"primary", true}});
        Frames(20);
        Place to = from;
        for (size_t i = 0; i <= which; ++i) { // lower ones appear when the one above is hovered
            std::vector<Place> places;
            InTree(R"({"do":"tree","root":"ToolSelectionUI"})",
                   [&](const engine::JsonValue& object) {
                       if (object.At("name").Text() == name)
                           places.push_back(PlaceOf(object));
                   });
            ASSERT_GT(places.size(), i) << name;
            const Place start = to;
            for (int step = 1; step <= 40; ++step) {
                Place between;
                for (size_t axis = 0; axis < 3; ++axis)
                    between[axis] = start[axis] + step / 40.0 * (places[i][axis] - start[axis]);
                Tip(between);
            }
            to = places[i];
            Frames(30);
        }
    }

    // ── What one reads ──
    // At the trigger, once the hand has rested; empty: nothing.
    std::string Hint(const char* hand = RIGHT)
    {
        constexpr int RESTED = 80; // frames
        Frames(RESTED);
        const std::string label =
            std::string_view(hand) == RIGHT ? "HintRightTrigger" : "HintLeftTrigger";
        std::string hint;
        InTree(R"({"do":"tree"})", [&](const engine::JsonValue& object) {
            if (object.At("name").Text().starts_with(label))
                Below(object, [&](const engine::JsonValue& below) {
                    if (const auto text = TextOf(below))
                        hint = *text;
                });
        });
        return hint;
    }
    // Where these words show, as a part of a text or the whole; none: nowhere.
    std::optional<Place> FindText(const std::string& words)
    {
        std::optional<Place> found;
        InTree(R"({"do":"tree"})", [&](const engine::JsonValue& object) {
            const auto text = TextOf(object);
            if (!found && text && text->find(words) != text->npos && object.At("shown").Bool())
                found = PlaceOf(object);
        });
        return found;
    }

    // Where the button of that object shows; none: nowhere.
    std::optional<Place> FindButton(const std::string& name)
    {
        std::optional<Place> found;
        InTree(R"({"do":"tree"})", [&](const engine::JsonValue& object) {
            if (object.At("name").Text() == name && object.At("shown").Bool() &&
                object.Find("center"))
                found = PlaceOf(object);
        });
        return found;
    }

    // ── The desktop ──
    // The records of the next edit; without the feedback that ends it, whose number stays in
    // `edit_id`. Empty when none comes.
    std::vector<Json> Edit()
    {
        std::vector<Json> edit;
        edit_id = 0;
        FramesUntil([&] {
            for (const auto& frame : peer.Received()) {
                const std::string cmd = frame.record.at("cmd");
                if (cmd == "feedback" && !edit.empty()) // else of what came before
                    edit_id = frame.record.at("id");
                else if (cmd.starts_with("edit_") || cmd == "apply")
                    edit.push_back(frame.record);
            }
            return edit_id != 0;
        });
        return edit;
    }
    // Streams the model as it is after that edit, whose overlays then stop blinking.
    void Answer(const peers::Model& model)
    {
        peer.SendModel(model, {}, {}, true);
        peer.Send({{{"cmd", "cancelwait"}, {"id", edit_id}}, {}});
        peer.Flush();
        EXPECT_TRUE(FramesUntil([&] { return !IsBlinking(); }));
        Frames(10);
    }
    bool IsBlinking()
    {
        return stage.Ask(R"({"do":"tree","root":"Model"})").find("\"ExecuteOp\"") !=
               std::string::npos;
    }
    int edit_id = 0;

    // ── Objects ──
    using See = std::function<void(const engine::JsonValue& object)>;
    void InTree(std::string_view request, const See& see) // all that the answer shows
    {
        const engine::JsonValue answer = stage.Do(request);
        for (const auto& root : answer.At("tree").List())
            Below(root, see);
    }
    static void Below(const engine::JsonValue& object, const See& see) // it, and all below
    {
        see(object);
        for (const auto& child : object.At("children").List())
            Below(child, see);
    }
    static std::optional<std::string> TextOf(const engine::JsonValue& object)
    {
        for (const auto& component : object.At("components").List())
            if (const auto* text = component.Find("text"))
                return text->Text();
        return std::nullopt;
    }
    static Place PlaceOf(const engine::JsonValue& object)
    {
        const auto* center = object.Find("center"); // of a text or a button: where one presses it
        const auto& numbers = (center ? *center : object.At("position")).List();
        Place place;
        for (size_t axis = 0; axis < 3; ++axis)
            place[axis] = numbers.at(axis).Number();
        return place;
    }

private:
    bool is_edited_here = false;
    static std::vector<std::string> With(std::vector<std::string> arguments)
    {
        for (const char* one :
             {"--set", "unity_continuous_movement=0", "--set", "unity_toolbox_fixed=1"})
            arguments.push_back(one);
        return arguments;
    }
};
