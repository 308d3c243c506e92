#include "tools/selecting/PickedItems.h"
#include "tools/selecting/SelectTest.h"
#include "tools/selecting/SelectionDispatcher.h"
#include "tools/selecting/SelectionWalks.h"

using namespace engine;

namespace {

constexpr Vector3d EMPTY{-0.3, 0.6, -0.3}, FRONT{0.3, 0.6, -0.005};

class Clicks : public SelectTest {
protected:
    int Count() { return selection().currently_selected.Count(); }
    PickedItems Selected() { return PickedItems::Of(selection().currently_selected.ToArray()); }
    bool AllOfTheModelOfNow()
    {
        auto access = Root().geometry->WaitReadAccess();
        const FaceEdgeList& now = access->CurrentCDef()->FacesEdges();
        const PickedItems selected = Selected();
        return std::all_of(selected.faces.begin(), selected.faces.end(), [&](const auto& face) {
            return std::find(now.begin(), now.end(), face) != now.end();
        });
    }
    void BeginBox(Vector3d from, Vector3d to)
    {
        Hold(from);
        Trigger(true);
        SettledFrames(2);
        Hold(to);
    }
};

} // namespace

// ── The model changes in between ──

TEST_F(Clicks, DontReachGeometryThatAnUpdateHasReplaced)
{
    Load(peers::MakeBox());
    Hold(FRONT);
    Click();
    ASSERT_EQ(Count(), 1);
    Update(peers::MakeBox(1.3));
    EXPECT_EQ(Count(), 0);
    Trigger(true); // at once: it still is a double click
    Frame::Step(1e-4);
    Pelmora::_OnNewPosesApplied();
    Trigger(false);
    SettledFrames(3);
    EXPECT_TRUE(AllOfTheModelOfNow());
    EXPECT_LE(Count(), 1) << "what was next to the old face";
}

TEST_F(Clicks, GoOnWithABoxThroughAnUpdate)
{
    Load(peers::MakeBox());
    Hold(FRONT);
    Click();
    BeginBox({-0.1, 0.5, -0.1}, {1.1, 1.4, 1.1}); // catches the top
    ASSERT_EQ(Selected().faces.size(), 2u);
    Update(peers::MakeBox(1.3));
    SettledFrames(4);
    Trigger(false);
    SettledFrames(2);
    EXPECT_EQ(Selected().faces.size(), 1u) << "nothing was selected before it";
    EXPECT_TRUE(AllOfTheModelOfNow());

    BeginBox({-0.1, 0.5, -0.1}, {1.1, 1.4, 1.1});
    Update(peers::MakeBox());
    tool->Cancel();
    EXPECT_EQ(Count(), 0) << "a cancel brings nothing back that is gone";
}

TEST_F(Clicks, LetGoOfAModelThatEnds)
{
    Load(peers::MakeBox());
    Hold(FRONT);
    Click();
    Hold(EMPTY);
    Rest();
    Click(); // can be selected again
    Hold(FRONT);
    Rest();
    Click(); // could become a double click
    BeginBox({-0.1, -0.1, -0.1}, {1.1, 1.1, 1.1});
    EXPECT_EQ(Count(), 12 + 6);

    const std::weak_ptr<Geometry> old = Root().geometry;
    peer.SendModel(peers::MakeSquare(), "start_update");
    ASSERT_TRUE(FramesUntil([&] { return Root().geometry != old.lock(); }));
    SettledFrames(5);
    EXPECT_TRUE(old.expired());
}

// ── Walks through the model, while it is busy ──

TEST_F(Clicks, SelectNothingMoreOnceSomethingElseHappens)
{
    Load(peers::MakeBox());
    const struct {
        const char* what;
        std::function<void()> happens;
        int selected;
    } cases[] = {
        {"nothing", [] {}, 6 + 12},
        {"the selection changes", [&] { selection().ClearSelection(); }, 0},
        {"a box begins",
         [&] {
             Trigger(true);
             Frames(2);
         },
         1},
        {"the tool is cancelled", [&] { tool->Cancel(); }, 1},
        {"the model has changed", [&] { tool->DeactivateLocalSelection(); }, 1},
    };
    for (const auto& one : cases) {
        Hold(EMPTY);
        Rest();
        selection().ClearSelection();
        selection().EnsureSelection(PickAt(FRONT));
        {
            const BusyModel busy(*Root().geometry);
            SelectionWalks::SelectAdjacents(selection().currently_selected.ToArray(), true);
            one.happens();
        }
        SettledFrames(2);
        EXPECT_EQ(Count(), one.selected) << one.what;
        Trigger(false);
        SettledFrames(2);
    }
}

// ── Boxes ──

TEST_F(Clicks, SelectAndDeselectEachEdgeOfABoxOnce)
{
    Load(peers::MakeBox());
    BeginBox({-0.1, -0.1, -0.1}, {1.1, 1.1, 1.1});
    Trigger(false);
    SettledFrames(2);
    EXPECT_EQ(Count(), 12 + 6);
    Rest();
    Hold({0.3, -0.008, -0.006}); // one of the edges
    Click();
    EXPECT_EQ(Selected().edges.size(), 11u);
}

TEST_F(Clicks, CloseAGroupWhateverTheOtherHandIsAt)
{
    Load(peers::MakeBox());
    left().tracked = true;
    MoveTo({0.5, 1.004, 0.5}, 0);
    Hold({-1, 1, -1});
    DoubleClick();
    const auto told = Told();
    ASSERT_EQ(told.size(), 1u);
    EXPECT_EQ(told[0], (Json{{"cmd", "open_close_group"}, {"id", 0}, {"close_group", 1}}));
}

TEST_F(Clicks, KeepWhatWasSelectedWhenABoxIsCancelled)
{
    Load(peers::MakeBox());
    Hold(FRONT);
    Click();
    Told();
    BeginBox({-0.1, -0.1, -0.1}, {1.1, 1.1, 1.1});
    ASSERT_EQ(Count(), 12 + 6);
    tool->Cancel();
    EXPECT_EQ(Count(), 1);
    EXPECT_EQ(selection().version_selection_in_sketchup, selection().currently_selected.Version())
        << "the desktop needn't hear of it";
}

TEST_F(Clicks, AtAChangeOfModeDropWhatTheBoxHadCaught)
{
    Load(peers::MakeBox());
    BeginBox({-0.1, 0.5, -0.1}, {1.1, 1.1, 1.1});
    ASSERT_EQ(Count(), 5);
    tool->MoveScrollWheel(Hand(), true); // the bubble, far from the box
    MoveTo({3, 3, 3});
    SettledFrames(50);
    EXPECT_EQ(Count(), 0);
    MoveTo({1.1, 1.1, 1.1});
    SettledFrames(2);
    tool->MoveScrollWheel(Hand(), true);
    SettledFrames(3);
    EXPECT_EQ(Count(), 5 + 8) << "by touch";
}

TEST_F(Clicks, SelectAlongTheModelsAxes)
{
    Load(peers::MakeBox());
    Root().SetAxesTransform(Matrix4x4d::GetTranslationRotationMatrix(
        {5, 0, 0}, Quaterniond::AngleAxis(45, Vector3d::up)));
    BeginBox({0.5, -0.1, -0.6}, {0.5, 1.1, 1.6}); // flat along our axes, a cube along theirs
    EXPECT_EQ(Count(), 12 + 6);
}

TEST_F(Clicks, CarryTheCornerOfABoxWithTheOtherHand)
{
    Load(peers::MakeBox());
    left().tracked = true;
    MoveTo({-0.1, 0.5, -0.1}, 0);
    BeginBox({-0.1, 0.5, -0.1}, {1.1, 1.1, 1.1});
    ASSERT_EQ(Count(), 5);
    Trigger(true, 0);
    SettledFrames(2);
    MoveTo({-0.1, -0.1, -0.1}, 0);
    SettledFrames(3);
    EXPECT_EQ(Count(), 12 + 6);
    Trigger(false, 0);
    SettledFrames(2);
    MoveTo({-0.1, 0.5, -0.1}, 0);
    SettledFrames(3);
    EXPECT_EQ(Count(), 12 + 6) << "it has let go";
}

TEST_F(Clicks, SearchAgainAfterASearchThatFailed)
{
    Load(peers::MakeBox());
    SelectionDispatcher dispatcher;
    int runs = 0;
    auto search = [&](const auto&) {
        if (++runs == 1)
            throw std::runtime_error("this search fails");
        return PickedItems();
    };
    for (int i = 0; i < 3; ++i) {
        dispatcher.Schedule(Root().geometry, {{0, 0, 0}, {1, 1, 1}, {}}, search);
        SettledFrames(20); // the worker rests after a failure
    }
    EXPECT_EQ(runs, 2) << "the same box needs no third one";
    EXPECT_TRUE(dispatcher.Latest());
    expected_exceptions = 1;
}
