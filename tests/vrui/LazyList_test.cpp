/*
 * Checks which lines a lazy list builds, keeps and destroys as its view scrolls, using the counted
 * lines of the rig. Changes to the list show after a draw, and destruction is checked after a
 * frame step.
 */
#include "core/RunTest.h"
#include "engine/frame/Frame.h"
#include "vrui/LazyListTest.h"
#include "vrui/ListLine.h"

using namespace engine;

namespace {
class LazyListTest : public RunTest, protected LazyListRig {
protected:
    // At least one line must exist, as the first and last entries are read unchecked.
    std::pair<int, int> Built() const // the first and the last line that exist
    {
        auto lines = list->EnumCurrentlyRealizedGameObjects();
        return {lines.front().first, lines.back().first};
    }
};
} // namespace

TEST_F(LazyListTest, BuildsWhatShowsAndKeepsWhatIsNear)
{
    AddLines(10000, 50);
    Draw();
    EXPECT_EQ(Built(), (std::pair{0, 12}));
    EXPECT_EQ(content->Area().height, 10000 * 50 + 250);
    ScrollTo(500);
    EXPECT_EQ(Built(), (std::pair{0, 22}));
    ScrollTo(1500);
    EXPECT_EQ(Built(), (std::pair{9, 42}));
    EXPECT_EQ(builds, 43);
    ScrollTo(500); // all of it is still there
    EXPECT_EQ(builds, 43);
    ScrollTo(400000);
    // A far jump builds nothing on the way: 14 lines from 7999 to 8012 raise the count from 43 to
    // 57.
    EXPECT_EQ(Built(), (std::pair{7999, 8012}));
    EXPECT_EQ(builds, 57);
}

TEST_F(LazyListTest, BringsALineIntoViewTheShortestWay)
{
    SetHeight(300);
    AddLines(100, 40);
    Draw();
    list->ScrollToBringItemIntoView(20);
    EXPECT_NEAR(Scrolled(), 540, 0.01f);
    list->ScrollToBringItemIntoView(5);
    EXPECT_NEAR(Scrolled(), 200, 0.01f);
    list->ScrollToBringItemIntoView(6);
    list->ScrollToBringItemIntoView(100);
    EXPECT_NEAR(Scrolled(), 200, 0.01f);
}

TEST_F(LazyListTest, ALineInUseOutlivesItsPlace)
{
    AddLines(100, 40);
    Draw();
    const Ref<SceneObject> dragged = list->TryGetGameObject(3), other = list->TryGetGameObject(4);
    list->DontDestroy(dragged);
    list->ClearItemsList();
    Frame::Step(0.01);
    EXPECT_TRUE(dragged);
    EXPECT_FALSE(other);
    // Naming no object gives up the protection, and the line, which has no item any more, goes
    // too.
    list->DontDestroy({});
    Frame::Step(0.01);
    EXPECT_FALSE(dragged);
}

TEST_F(LazyListTest, ALineThatCannotBeBuiltIsTriedAgain)
{
    bool works = false;
    AddLines(2, 40);
    list->AddItem(80, 120, [&](Ref<RectTransform> parent, float, float) {
        if (!works)
            throw std::runtime_error("no line");
        return RectTransform::Create("Late", parent);
    });
    // Lies at 80 to 120 like the failing item, and shows that a builder that throws doesn't stop
    // the items after it.
    AddLines(1, 40);
    Draw();
    EXPECT_TRUE(list->TryGetGameObject(3));
    EXPECT_FALSE(list->TryGetGameObject(2));
    works = true;
    list->RebuildItem(0);
    Draw();
    EXPECT_TRUE(list->TryGetGameObject(2));
    EXPECT_EQ(builds, 4);
}

TEST_F(LazyListTest, CopiesASampleForEachLine)
{
    auto sample = RectTransform::Create("Sample", content);
    sample->transform.As<RectTransform>()->SetOffsets({0, 0}, {0, 40});
    sample->SetActive(false);
    auto line = sample->Add<ListLine>();
    line->resting.a = 0.5f;
    auto named = [](std::string name) {
        return [name](ListLine& line) { line.object->name = name; };
    };
    list->AddGap(10);
    list->AddLine<ListLine>(line, named("first"));
    list->AddGap(20);
    list->AddLine<ListLine>(line, named("second"), 30);
    Draw();
    auto second = list->TryGetGameObject(1);
    ASSERT_TRUE(second);
    EXPECT_EQ(second->name, "second");
    EXPECT_TRUE(second->Active());
    EXPECT_EQ(second->Get<ListLine>()->color.a, 0.5f);
    auto place = second->transform.As<RectTransform>();
    // The gaps take no index. The first line covers 10 to 50, a gap of 20 follows, so the second
    // covers 70 to 110, with its left side moved in by 30.
    EXPECT_EQ(place->OffsetMin(), Vector2(30, -110));
    EXPECT_EQ(place->OffsetMax(), Vector2(0, -70));
    EXPECT_EQ(place->Area().width, content->Area().width - 30);
}
