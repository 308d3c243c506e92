// Strokes as they come, go and are found; and the pen's laser in a turned model.

#include <gmock/gmock.h>

#include "engine/platform/ByteReader.h"
#include "notes/NotesTest.h"
#include "notes/T_Note.h"

using namespace engine;

static void BuildScene()
{
    BuildSnapTestScene();
    for (auto& loader : FindAll<SceneLoader>(true))
        loader->resourcePaths.push_back("notes");
}
ENGINE_SCENE("Scene 1", BuildScene)

namespace {

class StrokesTest : public NotesTest<T_Note> {
protected:
    void Prepare(T_Note& tool) override
    {
        tool.baseMat = selection().looks.replayMaterial;
        tool.allColors = {{0, 0, 0, 0}, {1, 0, 0, 1}};
    }
    static QNoteLine Stroke(int key, std::vector<Vector3> points, std::string tag = {})
    {
        return {key, 255, std::move(tag), 1, 0, std::move(points)};
    }
    bool IsFoundAt(Vector3d place) { return Strokes().HoverOverNodeLine(place, 0.05).has_value(); }
};

TEST_F(StrokesTest, OneThatComesAgainTakesThePlaceOfTheOld)
{
    Strokes().SetNoteLines({Stroke(1, {{0, 0, 0}, {1, 0, 0}}), Stroke(2, {{0, 5, 0}, {1, 5, 0}}),
                            Stroke(1, {{0, 1, 0}, {1, 1, 0}})});
    EXPECT_FALSE(IsFoundAt({0.5, 0, 0}));
    EXPECT_TRUE(IsFoundAt({0.5, 1, 0}));
    EXPECT_TRUE(IsFoundAt({0.5, 5, 0}));

    QCommand removes;
    removes.id_list = {1, 77};
    Strokes().SetNoteLinesDelta(removes);
    EXPECT_FALSE(IsFoundAt({0.5, 1, 0}));
    EXPECT_TRUE(IsFoundAt({0.5, 5, 0}));
    EXPECT_EQ(Strokes().Strokes().size(), 1u);
}

TEST_F(StrokesTest, TakeTheTagOfTheOneBefore)
{
    auto hidden = std::make_shared<Model::Layer>();
    hidden->name = "hidden";
    hidden->self_visible = false;
    Root().all_layers.push_back(hidden);
    Strokes().SetNoteLines({Stroke(1, {{0, 0, 0}, {1, 0, 0}}),
                            Stroke(2, {{0, 1, 0}, {1, 1, 0}}, "hidden"),
                            Stroke(3, {{0, 2, 0}, {1, 2, 0}})});
    EXPECT_TRUE(IsFoundAt({0.5, 0, 0}));
    EXPECT_FALSE(IsFoundAt({0.5, 1, 0}));
    EXPECT_FALSE(IsFoundAt({0.5, 2, 0}));
    EXPECT_EQ(Strokes().FetchQNoteLine(3)->newlayer, "hidden");
    EXPECT_EQ(Strokes().Strokes().size(), 3u);
}

TEST_F(StrokesTest, ThatAreDamagedAreRefusedOrNotDrawn)
{
    const RawBytes one_point(std::vector<uint8_t>(12));
    for (int n : {-3, 6, std::numeric_limits<int>::max()}) {
        QNoteLine damaged = Stroke(5, {});
        damaged.n = n;
        Strokes().SetNoteLines({Stroke(1, {{0, 0, 0}, {1, 0, 0}})});
        EXPECT_THROW(Strokes().SetNoteLines({Stroke(4, {}), damaged}, one_point), BadRecord) << n;
        EXPECT_TRUE(Strokes().Strokes().empty());
        EXPECT_EQ(Strokes().FetchQNoteLine(4), nullptr);
    }
    const float nan = std::numeric_limits<float>::quiet_NaN();
    Strokes().SetNoteLines({Stroke(6, {{0, 0, 0}, {nan, 0, 0}, {1, 0, 0}})});
    EXPECT_FALSE(IsFoundAt({0, 0, 0}));
    EXPECT_NE(Strokes().FetchQNoteLine(6), nullptr);
}

TEST_F(StrokesTest, FollowTheLaserInATurnedModel)
{
    Load(peers::MakeBox());
    Root().transform->SetLocalRotation(Euler({0, 90, 0})); // the box now reaches from z = -1 to 0
    SnappingTool::ChangedTopLevelScalePositionRotation(false);
    T_Note::SetLaserMode(true);
    Hold({0.5, 0.5, -1.5}, 5);
    ASSERT_EQ(Hint(), "draw note on plane");
    Trigger(true);
    SettledFrames(40);
    Trigger(false);
    SettledFrames(2);
    Frames(2);
    const auto strokes = FindAll<MeshHolder>();
    Ref<Mesh> drawn;
    for (auto& holder : strokes)
        if (holder->object->transform->Parent() &&
            holder->transform->Parent()->object->name == "Notes")
            drawn = holder->mesh;
    ASSERT_TRUE(drawn); // sent to a desktop that takes it
    for (const Vector3& point : drawn->vertices)
        EXPECT_LT(glm::distance(Root().transform->PointToWorld(point), Vector3(0.5f, 0.5f, -1)),
                  0.02f);
}

} // namespace
