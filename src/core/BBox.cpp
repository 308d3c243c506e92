/*
 * Computes resized copies of a box, and its text form.
 */
#include "core/BBox.h"

#include "core/Vector3d.h"

BBox BBox::Shrink(float delta) const
{
    BBox small(min + delta, max - delta);
    // From 0 to 1, a delta of 0.7 crosses the limits (0.7 and 0.3), so both become 0.5.
    for (int i = 0; i < 3; ++i)
        if (small.max[i] < small.min[i])
            small.min[i] = small.max[i] = (min[i] + max[i]) / 2;
    return small;
}

BBox BBox::WithMovementIncluded(engine::Vector3 step, float extra) const
{
    // Against zero, a step of -2 stretches min alone.
    const engine::Vector3 none(0);
    return {min - extra + glm::min(step, none), max + extra + glm::max(step, none)};
}

std::string BBox::ToString() const
{
    return "<BVH.BBox " + Vector3d(min).ToString() + " " + Vector3d(max).ToString() + ">";
}
