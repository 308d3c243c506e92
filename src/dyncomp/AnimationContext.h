#pragma once
// From a click on a dynamic component to what moves. Its "onclick" formula says which attributes
// change; all formulas that depend on them follow, in their order, and some of those place groups.
//
//     if (auto context = AnimationContext::IsComplexAnimation(ggeom, report)) {
//         auto play = context->ExtractAnimation(times_clicked);
//         play.activate_time(seconds);                       // each frame, up to play.end_time
//         Move(play.animated_geometry_cells);
//     }
//
// Errors of formulas come as texts to `report`, also while the play runs. Main thread, and under
// the geometry's read lock up to ExtractAnimation. The questions on a definition are for any
// thread.

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "dyncomp/Cell.h"

class AnimationContext {
public:
    // ── Questions on a definition ──
    static bool GroupIsClickable(const GroupDefinition& gdef); // moves, or has a formula for it
    static bool HasGotOnClick(const GroupDefinition& gdef);
    static bool CanBeAnimated(const GroupDefinition& gdef); // an attribute places it
    static std::string GetAttr(const GroupDefinition& gdef, const std::string& key); // or empty

    // ── One click ──
    using Report = std::function<void(const std::string& error)>;
    // None: formulas have nothing to play. The group's simple animation plays, if it has one.
    static std::unique_ptr<AnimationContext>
    IsComplexAnimation(const std::shared_ptr<GroupGeometry>& anim_ggeom, Report report);

    struct Play {
        std::function<void(double seconds)> activate_time; // writes into the cells
        double end_time = 0;
        // "x", "y", "z", "rotx", "roty" and "rotz" of what may move, with the desktop's axes.
        std::vector<std::shared_ptr<Cell>> animated_geometry_cells;
        std::vector<ComputedString> alerts; // to be shown; computing one may fail
    };
    // `action_number`: how many times this group has been played.
    Play ExtractAnimation(int action_number);

    ~AnimationContext();

private:
    struct State;
    explicit AnimationContext(std::unique_ptr<State> state);
    std::unique_ptr<State> state;
};
