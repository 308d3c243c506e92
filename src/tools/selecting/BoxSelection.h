#pragma once
// A drag from empty space: it selects with a box along the model's axes, or with a bubble that
// follows the hand. What was selected before stays selected.
//
// The searches run in the background. So the box that is drawn is the last one that was searched,
// and what is selected is what lies in it. Main thread.

#include "tools/overlays/O_Pointer.h"
#include "tools/selecting/SelectionDispatcher.h"

class Controller;

enum class EBoxSelectMode {
    WholeBox = 0, // what lies in the box as a whole
    ByTouch = 1,  // also what the box touches
    Bubble = 2    // what the bubble touches on its way
};

class BoxSelection {
public:
    struct Looks {
        engine::Ref<engine::Material> whole_box, by_touch; // the fill of the box
        engine::Ref<O_PointerWithColor> start;             // an arrow along Z
    };

    BoxSelection(const TrAxes& axes, const Vector3d& start);

    void Drag(EBoxSelectMode mode, Controller& follow_ctrl, engine::Ref<Controller> other_ctrl,
              const Looks& looks);
    void Cancel();       // what was selected before is selected again
    void ModelChanged(); // goes on in the new model, with nothing selected before

    bool got_any_geometry = false; // it has selected something, maybe not for long

private:
    void BeginMode(EBoxSelectMode mode);
    void DragBox(bool by_touch, Controller& follow_ctrl, engine::Ref<Controller> other_ctrl,
                 const Looks& looks);
    void DragBubble(Controller& follow_ctrl);
    void MoveStart(engine::Ref<Controller> other_ctrl);
    void ShowBox(bool by_touch, engine::Color color, const Looks& looks) const;
    void ShowStart(engine::Color color, engine::Ref<Controller> other_ctrl, const Looks& looks);
    void ApplyBox(const SelectionDispatcher::Found& found);
    static void Select(std::vector<Picks::Pick> picks); // and nothing else

    TrAxes axes;
    Vector3d source_position_ref;                   // the corner at which the drag began
    std::optional<engine::Vector3> held_at;         // by the other hand: in its own coordinates
    std::shared_ptr<const SelectedBefore> original; // never none
    IdentityToken original_version;

    std::optional<EBoxSelectMode> searched_mode;
    SelectionDispatcher search; // another one for each mode
    SelectionBox drawn_box;
    // Of the opened group; worked out and read by the searches alone.
    std::shared_ptr<std::optional<SelectionSearch::ChildBounds>> children;
    // The last answer that was applied. For a box that is all that it has added; none: not known.
    std::shared_ptr<const PickedItems> shown;
    O_SnapDistance::DynamicBubbleTracker bubble;
    PickedItems bubbled; // what the bubble has added, with what was selected before
};
