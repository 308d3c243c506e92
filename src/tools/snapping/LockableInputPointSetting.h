#pragma once
// Keeps the point that a hand drags on one of its guides, even when the hand moves away. The other
// hand clicks on a guide to lock it, or the menu does. Far from the lock, a virtual laser of the
// hand finds the point. There is one lock in the program.
//
// In each frame: Start, then the guides, then SetFinalPosition; in between, the lock reads as
// inactive. In the model's coordinates. Main thread.

#include "core/OrderedMap.h"
#include "tools/snapping/InputPoint.h"
#include "vrui/Controller.h"
#include "vrui/PopupMenuItem.h"

class Selection;

struct LockableInputPointSetting {
    enum class LockResult { None = 0, Unlocked = 1, Locked = 2, LockedWithoutIcon = 3 };

    // The pick that a lock puts in place of another one.
    class SelectLocked final : public Picks::Select {
    public:
        Vector3d position;
        Subspace subspace;
        const Picks::Pick original;
        bool intersection_with_plane = false; // where the lock goes through the picked face
        bool laser_finder = false;            // the virtual laser found it
        Vector3d laser_origin;

        explicit SelectLocked(Picks::Pick original);
        bool AcceptLaserFinder(const Controller& ctrl);
        void FlashFinalPosition() const; // how it relates to the real pick

        Vector3d GetPoint() const override { return position; }
        Subspace GetSubspace() const override { return subspace; }
        void Adjust(const Vector3d& target) override
        {
            position = subspace->ProjectPointInside(target);
        }
        std::string _GetText(const std::string& prefix) const override;
        bool SameAs(const Select& other) const override;
        bool CanRoundToCmScale() const override;
    };

    static void Reset(); // unlocks
    static void Clear(); // forgets the guides; the lock stays
    static void Start(InputPointRef default_input_point, engine::Ref<Controller> follow_ctrl);
    static void Add(const InputPointRef& ip, const AffineSubspace& subspace);
    static bool TryAdd(const InputPointRef& ip, const Subspace& subspace); // false: not lockable
    static void SetFinalPosition(const Picks::Select& closest_final_position);

    static bool CurrentlyLocked();
    static bool CurrentlyLocked(Subspace& locked_subspace); // or all of space
    static bool CurrentlyLockedAndShowingIcon();
    // The other hand over the guides. A click locks the guide there, or releases the lock.
    static LockResult HoverOverAlignmentGuide(const std::optional<Vector3d>& other_ctrl_position,
                                              const Selection& selection,
                                              const InputPointRef& initial_ip,
                                              Vector3d& lock_position, bool click);

    // Empty: there is nothing to lock.
    static std::string GetDefaultLockMenuText(PopupMenuItem::ECheckbox& checkbox);
    static void LockMenuSelected();

private:
    struct State;
    static State& Now();
    static LockResult MakeLockResult();
    static bool HoverOverAG(const Vector3d& other_ctrl_position, const Selection& selection,
                            const InputPointRef& ip, Vector3d& lock_position, bool click);
};
