// What people leave in a model: strokes, cuts, measurements, labels, voices.

#include "engine/KeepPicture.h"
#include "engine/TestFolder.h"
#include "engine/platform/Files.h"
#include "stage/HandTest.h"

using namespace engine;

namespace {

constexpr double INCHES = 39.37007874015748; // in a metre

class NotesTest : public HandTest {
protected:
    using HandTest::HandTest;

    Image Seen(const char* name, const Place& from, const Place& rotation = {0, 0, 0})
    {
        const Path file = folder.path / "seen.png";
        stage.Do(Json{{"do", "picture"},
                      {"file", file.string()},
                      {"size", {641, 481}},
                      {"from", {{"position", from}, {"rotation", rotation}}}}
                     .dump());
        const Image picture = DecodeImage(engine::ReadFile(file)).value();
        KeepPicture(picture, name);
        return picture;
    }
    using Pixel = std::array<int, 3>;
    static Pixel At(const Image& picture, int x, int from_top)
    {
        const size_t row = size_t(picture.height - 1 - from_top);
        const uint8_t* p = &picture.pixels[4 * (row * size_t(picture.width) + size_t(x))];
        return {p[0], p[1], p[2]};
    }

    struct Stroke {
        int key;
        std::vector<Place> points; // metres
    };
    void SendNotes(const std::vector<Stroke>& strokes)
    {
        Json record{{"cmd", "notes"}, {"notes", Json::array()}};
        std::vector<uint8_t> raw;
        for (const Stroke& stroke : strokes) {
            record["notes"].push_back({{"key", stroke.key},
                                       {"color", 255},
                                       {"scale", 1},
                                       {"n", 3 * stroke.points.size()}});
            for (const Place& point : stroke.points)
                for (size_t axis : {0, 2, 1}) {
                    const float inches = float(point[axis] * INCHES);
                    const auto* bytes = reinterpret_cast<const uint8_t*>(&inches);
                    raw.insert(raw.end(), bytes, bytes + sizeof inches);
                }
        }
        record["rawlength"] = raw.size();
        peer.Send({record, raw});
        peer.Flush();
    }
    // Notes go without feedback: up to the record that closes them.
    std::vector<Json> NoteEdit()
    {
        std::vector<Json> edit;
        EXPECT_TRUE(FramesUntil([&] {
            for (const auto& frame : peer.Received()) {
                const std::string cmd = frame.record.at("cmd");
                EXPECT_NE(cmd, "feedback");
                if (cmd.starts_with("edit_") || cmd == "apply")
                    edit.push_back(frame.record);
            }
            return !edit.empty() && edit.back()["cmd"] == "apply";
        }));
        return edit;
    }

    TestFolder folder;
};

class Notes : public NotesTest {
protected:
    explicit Notes(std::vector<std::string> arguments = {}) : NotesTest(std::move(arguments))
    {
        Load(peers::MakeBox());
    }
};

} // namespace

TEST_F(Notes, AnEraserLeavesWhatItHasntTouchedOfAStroke)
{
    SendNotes({{7, {{-1, 1, 0}, {-0.8, 1, 0}, {-0.6, 1, 0}, {-0.4, 1, 0}, {-0.2, 1, 0}}}});
    ASSERT_TRUE(FramesUntil([&] {
        return stage.Ask(R"({"do":"tree","root":"Model/Notes"})").find("MeshRenderer") !=
               std::string::npos;
    }));
    Frames(2);
    const auto [red, green, blue] = At(Seen("stroke", {-0.6, 1, -0.5}), 320, 240);
    EXPECT_TRUE(red > 200 && green < 60 && blue < 60) << red << ' ' << green << ' ' << blue;

    Take("T_Note");
    Hand({{"stick", {0, -1}}});
    Frames(5);
    Hand({{"stick", {0, 0}}});
    EXPECT_EQ(Hint(), "erase notes");
    Tip({-0.5, 1.005, 0.003});
    Click();
    const std::vector<Json> edit = NoteEdit();
    ASSERT_EQ(edit.size(), 4u);
    EXPECT_EQ(edit[0]["key"], 7);
    EXPECT_EQ(edit[0]["erase"], 1);
    auto ends = [&](size_t i) {
        const auto points = edit[i]["pts"].get<std::vector<double>>();
        return std::tuple(points.size() / 3, points.front(), points[points.size() - 3]);
    };
    using testing::DoubleNear;
    using testing::FieldsAre;
    EXPECT_THAT(ends(1), FieldsAre(3u, DoubleNear(-39.370079, 1e-4), DoubleNear(-23.622047, 1e-4)));
    EXPECT_THAT(ends(2), FieldsAre(2u, DoubleNear(-15.748031, 1e-4), DoubleNear(-7.874016, 1e-4)));
    EXPECT_EQ(edit[3]["op_name"], "Erase note");

    Click(); // there is nothing any more
    Frames(20);
    for (const auto& frame : peer.Received())
        EXPECT_NE(frame.record.at("cmd"), "edit_set_note");
}

TEST_F(Notes, AStrokeFollowsTheHandInEvenSteps)
{
    Take("T_Note");
    Tip({-1, 1.3, 0});
    Trigger(true);
    Hand({{"velocity", {0.5, 0, 0}}});
    Frames(72);
    Hand({{"velocity", {0, 0, 0}}});
    Trigger(false);
    const std::vector<Json> edit = NoteEdit();
    ASSERT_EQ(edit.size(), 2u);
    EXPECT_EQ(edit[0]["color"], 255);
    EXPECT_EQ(edit[0]["scale"], 1);
    EXPECT_EQ(edit[1]["op_name"], "Draw note");
    const auto points = edit[0]["pts"].get<std::vector<double>>();
    ASSERT_GT(points.size() / 3, 60u);
    for (size_t i = 0; i < 60; ++i) {
        EXPECT_NEAR(points[3 * i], -39.370079 + double(i) * 0.5 / 72 * INCHES, 1e-3);
        EXPECT_NEAR(points[3 * i + 1], 0, 1e-4);
        EXPECT_NEAR(points[3 * i + 2], 51.181102, 1e-4);
    }
}

TEST_F(Notes, ASectionPlaneOpensTheModelUntilItIsClicked)
{
    auto top = [&](const char* name) {
        return At(Seen(name, {0.5, 2.2, 0.5}, {90, 0, 0}), 165, 240);
    };
    const Pixel whole = top("box");
    Take("T_SectionPlane");
    Tip({-0.3, 0.7, 0.5});
    Drag({-0.302, 1.104, 0.503});
    EXPECT_NE(top("box cut open"), whole);
    Tip({-0.3, 0.7, 0.5});
    EXPECT_EQ(Hint(), "move/remove section plane");
    Click();
    Frames(2);
    EXPECT_EQ(top("box closed again"), whole);
}

TEST_F(Notes, TheLaserPointerSaysADistanceOnlyWhereItHits)
{
    auto at_hand = [&] {
        bool shown = false;
        InTree(R"({"do":"tree"})", [&](const JsonValue& object) {
            shown |=
                object.At("name").Text().starts_with("Text At Hand") && object.At("shown").Bool();
        });
        return shown;
    };
    Take("T_TapeMeasure");
    Tip({0.5, 0.2, -0.1});
    Trigger(true);
    Frames(5);
    EXPECT_TRUE(at_hand());
    Tip({0.5, 1.5, -0.1});
    EXPECT_FALSE(at_hand());
    Tip({0.5, 0.2, -0.1});
    EXPECT_TRUE(at_hand());
}

namespace {

class Measuring : public NotesTest {
protected:
    Measuring() : NotesTest({"--set", "unity_tape_measure=touch"})
    {
        const peers::Point corner{-2, -1.6, 0};
        Load(peers::MakeBox(1, {{{corner, {-1.8, -1.5, 0}}}, {{corner, {-2.1, -1.4, 0}}}}));
    }
};

} // namespace

TEST_F(Measuring, ALengthIsFollowedByTheAngleToTheHand)
{
    Take("T_TapeMeasure");
    Tip({-1.796, 0.003, -1.502});
    Frames(10);
    Drag({-2.003, 0.004, -1.598});
    EXPECT_TRUE(FindText("~ 224 mm"));
    Tip({-2.096, 0.003, -1.403});
    Frames(10);
    EXPECT_TRUE(FindText("90°"));
    EXPECT_FALSE(FindText("~ 90"));
}

namespace {

class Guide : public NotesTest {
protected:
    Guide() : NotesTest({"--set", "unity_tape_measure=guide"}) { Load(peers::MakeBox()); }
};

} // namespace

TEST_F(Guide, GoesByTheMenuWhileTheOtherHandIsAboutToRemoveIt)
{
    Take("T_TapeMeasure");
    Tip({-0.5, 1.3, 0.5});
    Drag({-0.5, 1.3, 0.2});
    Trigger(true);
    Tip({-0.5, 1.3, -0.3}, LEFT);
    Menu(LEFT);
    const auto line = FindText("remove guide line");
    ASSERT_TRUE(line);
    Tip(*line, LEFT);
    Click(LEFT);
    Trigger(false);
    Menu(LEFT);
    EXPECT_TRUE(FindText("laser pointer"));
    EXPECT_FALSE(FindText("remove guide line"));
}

namespace {

class Labels : public NotesTest {
protected:
    struct Label {
        Place position, rotation;
    };
    std::vector<Label> Shown()
    {
        std::vector<Label> labels;
        InTree(R"({"do":"tree","root":"Model/TextNotes"})", [&](const JsonValue& object) {
            for (const auto& component : object.At("components").List())
                if (component.At("type").Text() == "TextNoteDisplay") {
                    const auto& turned = object.At("rotation").List();
                    labels.push_back(
                        {PlaceOf(object),
                         {turned.at(0).Number(), turned.at(1).Number(), turned.at(2).Number()}});
                }
        });
        return labels;
    }
    void LoadLabel(const peers::Model& box)
    {
        peer.SendModel(box);
        ASSERT_TRUE(FramesUntil([&] { return !Shown().empty(); }));
    }
    static peers::Model Hi()
    {
        peers::BoxLook look;
        look.texts = {{{-1, 1.5, 0.5}, {-0.5, 1.5, 1.2}, U"Hi", peers::Entities::Leader::Arrow}};
        return peers::MakeBox(look);
    }
};

} // namespace

TEST_F(Labels, StandBesideTheirFootAndTurnToWhoeverReadsThem)
{
    LoadLabel(Hi());
    const Label at_once = Shown().at(0);
    const Place expected{-0.3929, 1.2450, 1.5328};
    for (size_t axis = 0; axis < 3; ++axis)
        EXPECT_NEAR(at_once.position[axis], expected[axis], 1e-4);
    EXPECT_NEAR(at_once.rotation[1], 342.947, 1e-3);

    Seen("label from before", {-0.5, 1.3, 0.7});
    stage.Do(R"({"do":"head","position":[-0.5,1.6,3.5],"rotation":[0,180,0]})");
    Frames(100);
    Seen("label from behind", {-0.5, 1.3, 2.3}, {0, 180, 0});
    const Label from_behind = Shown().at(0);
    EXPECT_LT(from_behind.position[0], -0.3); // the leader is on the other side now
    EXPECT_NEAR(from_behind.rotation[1], 180, 10);
}

TEST_F(Notes, ANewLabelSaysWhatItPointsAt)
{
    Take("T_Text");
    Tip({0.3, -0.008, -0.006});
    EXPECT_EQ(Hint(), "attach text to edge");
    Drag({0.3, 0.4, -0.4});
    const std::vector<Json> edit = Edit();
    ASSERT_EQ(edit.size(), 2u);
    EXPECT_EQ(edit[0]["cmd"], "edit_add_text");
    EXPECT_EQ(edit[0]["text"], "1.00 m");
    const std::vector<double> end = edit[0]["arrowend"], foot = edit[0]["textpivot"];
    EXPECT_THAT(
        end, testing::Pointwise(testing::DoubleNear(1e-4), std::vector<double>{11.811024, 0, 0}));
    EXPECT_THAT(foot, testing::Pointwise(testing::DoubleNear(1e-4),
                                         std::vector<double>{11.811024, -15.748031, 15.748031}));
    EXPECT_EQ(edit[1]["op_name"], "Text");
}
