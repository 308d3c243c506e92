#include "tools/transform/T_Smoove.h"

#include "core/EndRun.h"
#include "core/MessageBox.h"
#include "engine/KeepPicture.h"
#include "engine/scene/Template.h"
#include "tools/transform/TransformTest.h"

using namespace engine;
using peers::Json;

namespace {

constexpr double METRE = 39.37007874015748; // inches

class SculptTest : public TransformTest<T_Smoove> {
protected:
    static constexpr Vector3d TOP{0.5, 1.005, 0.5};

    void SetUp() override
    {
        TransformTest::SetUp();
        T_Smoove::SetAutoSplitFraction(0.5);
    }
    struct Sculpted {
        std::vector<double> places;
        std::vector<int> edges;

        std::vector<double> Moves() const // of all that move, in inches upwards
        {
            std::vector<double> moves;
            for (size_t i = 0; i < places.size(); i += 6)
                if (!std::equal(&places[i], &places[i] + 3, &places[i] + 3))
                    moves.push_back(places[i + 5] - places[i + 2]);
            return moves;
        }
    };
    Sculpted Sent(int frames = 200)
    {
        for (const Json& record : Edit(frames))
            if (record["cmd"] == "edit_sculpt")
                return {Numbers(record["vv"]), record["edges"].get<std::vector<int>>()};
        return {};
    }
};

} // namespace

TEST(SculptPreferences, OddTextsGiveTheDefaults)
{
    const struct {
        const char* text;
        double split;
        bool on;
    } cases[] = {{"", 1.0 / 3, false},    {"clay", 1.0 / 3, false}, {"nan", 1.0 / 3, false},
                 {"inf", 1.0 / 3, false}, {"-2", 0, false},         {"1", 1, true}};
    for (const auto& one : cases) {
        SCOPED_TRACE(one.text);
        for (const char* key : {"unity_sculpt_split", "unity_sculpt_rot", "unity_sculpt_smooth2"})
            MessageBox::WriteRegistry(key, one.text);
        EXPECT_DOUBLE_EQ(T_Smoove::GetAutoSplitFraction(), one.split);
        EXPECT_EQ(T_Smoove::GetSpaceTwist(), one.on);
        EXPECT_EQ(T_Smoove::GetSmoothMode(), one.on);
        EndRun(); // they are read once a run
    }
}

TEST_F(SculptTest, AllDotsShowOnDevicesThatReachFewAtATime)
{
    const auto target = RenderTexture::Create({.width = 256, .height = 256, .depth_bits = 24});
    Ref<Camera> camera = SceneObject::Create("Camera")->Add<Camera>();
    camera->target = target;
    camera->clear = Clear::Color;
    camera->transform->SetPosition({0, 100, 0}); // above all else
    std::vector<WeightPoints::Point> points;
    for (int i = 0; i < 100; ++i)
        points.push_back({Vector3(i % 10 - 4.5f, 100 + i / 10 - 4.5f, 10 + i % 7), float(i) / 100});
    WeightPoints dots;
    auto picture = [&](size_t count, int texels) {
        const int all = std::exchange(Gpu().max_buffer_texels, texels);
        dots.Draw(std::span(points).first(count), Resource<Material>("Transform/Sculpt dots"));
        camera->Render();
        Gpu().max_buffer_texels = all;
        const Image image = ReadTexture(target, Format::RGBA32);
        KeepPicture(image, "dots");
        SettledFrames(1); // they are gone
        return image.pixels;
    };
    const int all = Gpu().max_buffer_texels;
    EXPECT_TRUE(picture(100, 16) == picture(100, all));
    EXPECT_FALSE(picture(99, all) == picture(100, all));
}

TEST_F(SculptTest, AFaceIsDividedUntilItCanBend)
{
    T_Smoove::SetSmoothMode(true);
    Load(peers::MakeBox());
    Hold(TOP);
    Type("set radius...", "0.000001"); // too small
    Type("set radius...", "0.4");
    Carry(TOP, {0.502, 1.203, 0.499});
    const Sculpted sent = Sent();
    EXPECT_EQ(sent.places.size(), 73 * 6u);
    EXPECT_EQ(sent.edges.size(), 261 * 2u);
    EXPECT_EQ(std::count_if(sent.edges.begin(), sent.edges.end(), [](int to) { return to < 0; }),
              168);
    auto lies_on_a_side = [&](int from, int to) {
        for (size_t axis : {0, 1})
            for (double side : {0.0, METRE})
                if (std::abs(sent.places[size_t(from) * 6 + axis] - side) < 1e-6 &&
                    std::abs(sent.places[size_t(to) * 6 + axis] - side) < 1e-6)
                    return true;
        return false;
    };
    for (size_t i = 0; i < sent.edges.size(); i += 2)
        if (sent.edges[i + 1] < 0)
            EXPECT_FALSE(lies_on_a_side(sent.edges[i], ~sent.edges[i + 1]));
}

TEST_F(SculptTest, AnUnturnedHandPullsPlainlyThoughTheSpaceCouldTwist)
{
    Load(peers::MakeBox());
    std::vector<Sculpted> sent;
    for (bool twist : {false, true}) {
        T_Smoove::SetSpaceTwist(twist);
        Carry(TOP, {0.502, 1.203, 0.499});
        sent.push_back(Sent());
        SettledFrames(3);
    }
    EXPECT_FALSE(sent[0].Moves().empty());
    ExpectNear(sent[1].places, sent[0].places, 0.1); // the guide snaps a little otherwise
    EXPECT_EQ(sent[1].edges, sent[0].edges);
}

TEST_F(SculptTest, ATurnedHandTwists)
{
    T_Smoove::SetSpaceTwist(true);
    Load(peers::MakeBox());
    Carry(TOP, {0.5, 1.505, 0.5}, [&] {
        manager->objects[1]->transform->SetRotation(glm::angleAxis(0.8f, Vector3(0, 1, 0)));
        SettledFrames(5);
    });
    const Sculpted sent = Sent();
    int turned = 0;
    for (size_t i = 0; i < sent.places.size(); i += 6)
        turned += std::hypot(sent.places[i] - sent.places[i + 3],
                             sent.places[i + 1] - sent.places[i + 4]) > 0.5;
    EXPECT_GT(turned, 4);
}

TEST_F(SculptTest, TheSelectionMovesWholeAndUndivided)
{
    Load(peers::MakeBox());
    selection().SetSelection({22}, {});
    Hold({0.5, 1.3, 0.5});
    EXPECT_EQ(Hint(), "move & sculpt");
    Carry({0.5, 1.3, 0.5}, {0.5, 1.5, 0.5});
    const Sculpted sent = Sent();
    int corners = 0;
    for (size_t i = 0; i < sent.places.size(); i += 6) {
        const double x = sent.places[i], y = sent.places[i + 1];
        const bool at_x = x < 1e-6 || x > METRE - 1e-6, at_y = y < 1e-6 || y > METRE - 1e-6;
        EXPECT_TRUE(at_x || at_y) << "the selected face itself isn't divided";
        if (at_x && at_y && sent.places[i + 2] > 1) {
            ++corners;
            EXPECT_NEAR(sent.places[i + 5] - sent.places[i + 2], 0.2 * METRE, 1e-3);
        }
    }
    EXPECT_GE(corners, 4);
}

TEST_F(SculptTest, AnUpdateDuringThePullLosesNothing)
{
    const auto model = peers::MakeBox();
    Load(model);
    Carry(TOP, {0.502, 1.203, 0.499});
    const Sculpted undisturbed = Sent();
    SettledFrames(3);
    Carry(TOP, {0.502, 1.203, 0.499}, [&] {
        const auto before = Root().geometry->current_ggeom()->RenderedGeometries();
        for (auto& frame : model.AsUpdate(0))
            peer.Send(frame);
        EXPECT_TRUE(FramesUntil([&] {
            return Root().geometry->current_ggeom()->RenderedGeometries() != before &&
                   Hub().model_is_updating == false;
        }));
        SettledFrames(10);
    });
    const Sculpted sent = Sent();
    EXPECT_EQ(sent.places.size(), undisturbed.places.size());
    EXPECT_EQ(sent.edges.size(), undisturbed.edges.size());
    EXPECT_EQ(sent.Moves().size(), undisturbed.Moves().size());
}

TEST_F(SculptTest, GroupsAreRefused)
{
    Load(BoxWithGroup());
    selection().SetSelection({7}, {});
    Hold({3, 1, -0.005});
    EXPECT_EQ(Hint(), "can't sculpt group");
    Click();
    EXPECT_FALSE(InUse());
}

TEST_F(SculptTest, TheStickNeverTakesTheRadiusToNothing)
{
    Load(peers::MakeBox());
    Carry(TOP, {0.502, 1.203, 0.499}, [&] {
        right().raw.touchpad_or_joystick_position = {0, -1};
        Frames(1500);
    });
    const Sculpted sent = Sent();
    ASSERT_FALSE(sent.places.empty());
    EXPECT_EQ(sent.Moves().size(), 1u) << "the grip alone, and nothing round it";
}

// Far from the origin, places lie further apart than the shortest pieces would be long.
TEST_F(SculptTest, ADistantEdgeIsDividedAsFarAsItCanBe)
{
    Load(peers::MakeBox());
    const auto edge =
        std::make_shared<EdgeDefinition>(7, Vector3d(4000, 0, 0), Vector3d(4000.003, 0, 0));
    SculptSearch search(Root().geometry, {edge}, {});
    search.Th_Compute({.center = std::make_shared<CenterEdges>(std::vector{edge->AsEdge()}),
                       .radius = 1e-4f,
                       .longest = 5e-5f,
                       .across1 = {1, 0, 0},
                       .across2 = {0, 1, 0}});
    EXPECT_GT(search.Found()->vertices.size(), 2u);
}

// Also what the thread checker runs.
TEST_F(SculptTest, ATownIsSculptedWhileUpdatesStreamIn)
{
    const auto model = peers::MakeTown();
    Load(model);
    const auto camera = Camera::Main();
    camera->SetEnabled(false); // nobody looks, except at the end of an update
    Vector3d corner;
    {
        auto access = Root().geometry->WaitReadAccess();
        for (const auto& one : access->CurrentCDef()->FacesEdges())
            if (one->IfFace())
                corner = one->EnumVertices().at(0);
    }
    Hold(corner);
    Trigger(true);
    SettledFrames(2);
    for (int i = 0; i < 3; ++i) {
        for (auto& frame : model.AsUpdate(0))
            peer.Send(frame);
        for (int step = 0; step < 20; ++step) {
            MoveTo(corner + Vector3d(0, 0.3 + 0.01 * step, 0));
            Frames(1);
        }
    }
    camera->SetEnabled(true);
    EXPECT_TRUE(FramesUntil([&] { return Hub().model_is_updating == false; }));
    camera->SetEnabled(false);
    SettledFrames(10);
    Trigger(false);
    EXPECT_FALSE(Sent().Moves().empty());
    camera->SetEnabled(true);
}

TEST_F(SculptTest, NothingStaysAfterADrag)
{
    Load(peers::MakeBox());
    auto live = [] {
        return std::array{LiveCount<SceneObject>(), LiveCount<Mesh>(), LiveCount<Material>(),
                          LiveCount<GpuBuffer>()};
    };
    constexpr int DRAGS = 6;
    std::array<int, 4> before{};
    for (int i = 0; i < 2 * DRAGS; ++i) {
        if (i == DRAGS)
            before = live();
        Carry(TOP, {0.502, 1.203, 0.499});
        EXPECT_FALSE(Sent().Moves().empty());
        peer.Send({{{"cmd", "cancelwait"}, {"id", i + 1}}, {}});
        SettledFrames(10);
    }
    // The list of overlays keeps as many as its fullest frame had, and that one may have come late.
    const auto after = live();
    for (size_t kind = 0; kind < after.size(); ++kind)
        EXPECT_LT(after[kind] - before[kind], DRAGS) << kind;
}
