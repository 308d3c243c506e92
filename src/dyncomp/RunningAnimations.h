#pragma once
// What moves while the animation tool is in use: a group with a simple animation, which plays by
// itself or follows the hand, or all groups that the formulas of a click move. Main thread.

#include "dyncomp/AnimationContext.h"
#include "dyncomp/Animator.h"

class Controller;

class IAnimationParams {
public:
    virtual ~IAnimationParams() = default;
    virtual bool HandleDrag(Controller& ctrl) = 0; // each frame; false: it has ended
    virtual void Accept() = 0;                     // all stays where it is
    virtual void Cancel() = 0;                     // all goes back to where it began
    virtual bool AlwaysStopAfterTriggerRelease() const = 0;
};

// One coordinate or angle of the group moves between two bounds, or through a sequence of values.
// `at_distance`: it moves by itself to the next one. Else it follows the hand.
std::unique_ptr<IAnimationParams> SimpleAnimation(engine::Ref<Animator> animator, bool at_distance);
std::unique_ptr<IAnimationParams> ComplexAnimation(engine::Ref<Animator> clicked,
                                                   AnimationContext& context,
                                                   AnimationContext::Report report);
// For a message box: its beginning. More than fits would stop the picture while it is laid out.
std::string ShortenedForBox(const std::string& text);
