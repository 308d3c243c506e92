/*
 * Keeps the list of hiding and showing boxes short, and picks from it what matters to one region.
 * Later boxes overrule earlier ones, so both searches run from the newest back.
 */
#include "pointcloud/ShowInsns.h"

#include <ranges>

#include "engine/scene/Value.h"

using namespace engine;

namespace {
bool HasVolume(const NotAlignedBounds& box)
{
    // Tests against zero only, as the sign depends on the directions of the edges.
    return glm::dot(box.dx, glm::cross(box.dy, box.dz)) != 0;
}
} // namespace

std::vector<NotAlignedBounds> ShowInsns::Hide(const NotAlignedBounds& box)
{
    if (!HasVolume(box)) // a click without a movement
        return {};
    for (const ShowInsn& insn : show_insns | std::views::reverse) {
        // Hidden boxes older than this may be overruled by it, so they prove nothing.
        if (insn.visible)
            break;
        if (insn.nabounds.Contains(box))
            return {};
    }
    // The new box now decides for all points in these.
    std::erase_if(show_insns, [&](const ShowInsn& old) { return box.Contains(old.nabounds); });
    std::vector<NotAlignedBounds> changed{box};
    if (show_insns.size() >= ARRAY_MAX) {
        // Points in the box that is dropped may show again.
        changed.push_back(show_insns.front().nabounds);
        show_insns.erase(show_insns.begin());
    }
    show_insns.push_back({box, false});
    return changed;
}

void ShowInsns::ShowAll()
{
    *this = {};
}

void ShowInsns::Invert()
{
    for (ShowInsn& insn : show_insns)
        insn.visible = !insn.visible;
    visible_outside_any_insn = !visible_outside_any_insn;
}

ShowInsns::Relevant ShowInsns::For(const Bounds& bounds) const
{
    Relevant relevant{{}, visible_outside_any_insn};
    for (const ShowInsn& insn : show_insns | std::views::reverse) {
        if (!insn.nabounds.Intersects(bounds))
            continue;
        // This box decides for the whole region, so older ones can't matter.
        if (insn.nabounds.Contains(bounds)) {
            relevant.visible_by_default = insn.visible;
            break;
        }
        relevant.newest_first.push_back(insn);
    }
    return relevant;
}
