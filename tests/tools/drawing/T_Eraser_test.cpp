/*
 * Moves a simulated hand over small models and checks the eraser by the hint it shows and the
 * commands it sends to the desktop. A test loads a model, holds the hand near a target or in empty
 * air, works the trigger and lets frames run in between, because the tool reacts while frames
 * pass. The edit that results is read back as one string. Notes takes the place of the strokes and
 * labels and writes down which calls reach it.
 */
#include "tools/drawing/T_Eraser.h"

#include "core/Offered.h"
#include "tools/drawing/DrawingTest.h"
#include "tools/snapping/FakeSectionPlane.h"

using namespace engine;
using peers::Json;

namespace {

class EraserTest : public DrawingTest<T_Eraser> {
protected:
    // Joins the commands in the order they were sent, with the id after those that have one, as in
    // "edit_pick_face 22 edit_delete apply ". A space follows the last word too, so an expected
    // string must end in one.
    std::string Commands()
    {
        std::string commands;
        for (const Json& record : Edit(60)) {
            commands += record["cmd"].get<std::string>() + " ";
            if (record.contains("id"))
                commands += std::to_string(record["id"].get<int>()) + " ";
        }
        return commands;
    }
    bool Choose(const std::string& menu_line) // false: it is greyed
    {
        // A line that isn't in the menu gives false as well, just like a greyed one.
        for (const PopupMenuItem& item : tool->ToolMenuCommands(Hand()))
            if (item.text == menu_line && item.on_click) {
                item.on_click(0);
                return true;
            }
        return false;
    }
};

// Remembers what the eraser asks of it.
struct Notes : IErasableNotes {
    // Writes into the string of its Notes, which must outlive it. A drag assigns and the end
    // appends, so many frames of dragging and then Accept() still read "rubbed gone".
    struct Strokes : Erasure {
        std::string& done;
        explicit Strokes(std::string& done) : done(done) {}
        void HandleDrag(Controller&) override { done = "rubbed"; }
        void Accept() override { done += " gone"; }
        void Cancel() override { done += " back"; }
    };
    std::string done;
    std::optional<Label> label;

    // The offer lasts as long as the object, so a test that keeps it on the stack leaves nothing
    // behind for the next one.
    Notes() { Offer<IErasableNotes>(this); }
    ~Notes() override { TakeBack<IErasableNotes>(this); }
    std::optional<Vector3d> HoverOverNodeLine(const Vector3d& position, double) const override
    {
        // It hits wherever the hand is, so even empty air has a note to erase.
        return position;
    }
    std::unique_ptr<Erasure> StartErasing() override { return std::make_unique<Strokes>(done); }
    std::optional<Label> PickTextEntity(Vector3) const override { return label; }
    void HighlightForErase(const Label&) override {}
    void Erase(const Label&) override { done = "label gone"; }
};

} // namespace

TEST_F(EraserTest, AnUpdateDuringASweepLeavesOnlyWhatWasTouchedSince)
{
    Load(peers::MakeBox());
    Hold({0.3, 1.004, 0.5});
    Trigger(true);
    SettledFrames(3);
    ASSERT_EQ(selection().currently_selected.Count(), 1);

    const auto before = selection().currently_selected.Version();
    peer.SendModel(peers::MakeBox(), {}, {}, true);
    ASSERT_TRUE(FramesUntil([&] { return selection().currently_selected.Version() != before; }));
    SettledFrames(5);
    EXPECT_EQ(selection().currently_selected.Count(), 1) << "a click isn't lost";
    // The desktop changes the selection to face 21 in mid-sweep. The hand then touches the top,
    // face 22, once more. So 21 is picked as the old selection, and 22 alone is deleted.
    peer.Send({{{"cmd", "selection"}, {"id", 0}, {"id_list", {21}}, {"v", Json::array()}}, {}});
    Hold({0.5, 2, 0.5}, 30); // nothing is there
    Hold({0.7, 1.004, 0.5});
    Trigger(false);
    EXPECT_EQ(Commands(),
              "edit_pick_face 21 edit_save_old_selection edit_pick_face 22 edit_delete apply ");
}

TEST_F(EraserTest, ALockedGroupStaysAndSoDoesTheSelection)
{
    Load(BoxWithGroup(true));
    selection().AddToSelection({0, 0, 0}, {1, 0, 0});
    Hold({3, 2.004, 1});
    Trigger(true);
    SettledFrames(3);
    Trigger(false);
    EXPECT_EQ(Commands(), "");
    ASSERT_EQ(selection().currently_selected.Count(), 1);
    // The count alone wouldn't show whether the selected edge had been swapped for the group.
    EXPECT_TRUE(
        std::dynamic_pointer_cast<Selection::SelectAlongEdge>(selection().currently_selected[0]));
}

TEST_F(EraserTest, FromEmptyAirItTakesTheWholeSelection)
{
    Load(BoxWithGroup());
    selection().AddToSelection({0, 0, 0}, {1, 0, 0});
    selection().AddToSelection({0, 0, 0}, {0, 1, 0});
    Hold({0.5, 2, 0.5}, 5);
    EXPECT_EQ(Hint(), "erase selection");
    Trigger(true);
    SettledFrames(3);
    Trigger(false);
    // The picks before edit_save_old_selection are the old selection, those after it are what gets
    // deleted. Here they are the same two edges.
    EXPECT_EQ(Commands(), "edit_pick_edge edit_pick_edge edit_save_old_selection edit_pick_edge "
                          "edit_pick_edge edit_delete apply ");
    EXPECT_FALSE(selection().HasSelection());
}

TEST_F(EraserTest, StrokesAreRubbedOutAndLabelsGoAtOnce)
{
    Load(peers::MakeBox());
    Notes notes;
    Hold({0.5, 2, 0.5}, 5);
    EXPECT_EQ(Hint(), "erase note");
    Trigger(true);
    SettledFrames(3);
    Trigger(false);
    SettledFrames(2);
    EXPECT_EQ(notes.done, "rubbed gone");

    notes.label = {.group = Root().geometry->WaitReadAccess()->CurrentGroup()};
    SettledFrames(2);
    EXPECT_EQ(Hint(), "remove text");
    Trigger(true);
    SettledFrames(2);
    // The trigger is still down at this point: a label goes with the press, while the strokes
    // above were accepted after the release.
    EXPECT_EQ(notes.done, "label gone");
    EXPECT_FALSE(InUse());
}

TEST_F(EraserTest, TheMenuCutsPastesAndHidesWhatIsSelected)
{
    Load(peers::MakeBox());
    for (const char* line : {"cut", "paste in place", "hide selection"})
        EXPECT_FALSE(Choose(line)) << line; // nothing is selected, nothing was cut
    auto select = [&] { selection().AddToSelection({0, 0, 0}, {1, 0, 0}); };
    select();
    EXPECT_TRUE(Choose("cut"));
    EXPECT_TRUE(Commands().ends_with("edit_pick_edge edit_clipboard_cut apply "));
    selection().ClearSelection();
    EXPECT_TRUE(Choose("paste in place"));
    EXPECT_EQ(Commands(), "edit_clipboard_paste_in_place apply ");
    select();
    EXPECT_TRUE(Choose("hide selection"));
    EXPECT_TRUE(Commands().ends_with("edit_pick_edge edit_hide apply "));
    EXPECT_FALSE(selection().HasSelection());
}

TEST_F(EraserTest, AnOldExtensionCannotCut)
{
    Load(peers::MakeBox({.extension = 100100}));
    selection().AddToSelection({0, 0, 0}, {1, 0, 0});
    // The line isn't greyed, yet choosing it sends nothing to an extension with this number.
    EXPECT_TRUE(Choose("cut"));
    EXPECT_EQ(Commands(), "");
}

TEST_F(EraserTest, TheGuideComesBeforeTheModelAndTheSectionPlaneGoesAtOnce)
{
    Load(peers::MakeBox());
    auto& guide = SnappingTool::explicit_guide_point();
    guide = std::make_shared<InputPoint>();
    // The guide runs along x at height 1, so the hand is 4 mm from it and from the top face alike,
    // and the hint tells which one wins.
    guide->SetPositionWithForcedLineDirection({0, 1, 0.5}, {2, 0, 0});
    Hold({0.3, 1.004, 0.5});
    EXPECT_EQ(Hint(), "remove guide point/line");
    Trigger(true);
    SettledFrames(2);
    EXPECT_FALSE(guide || InUse());
    Trigger(false);

    // The plane is y = 2, and the hand is held 3 mm above it.
    const FakeSectionPlane section(AffineSpace::Plane(Vector3d::up, -2));
    Hold({0.5, 2.003, 0.5}, 5);
    EXPECT_EQ(Hint(), "remove section plane");
    Trigger(true);
    SettledFrames(2);
    EXPECT_FALSE(section.plane || InUse());
}
