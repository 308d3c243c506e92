#pragma once
// What the person has hidden of a cloud and shown again: boxes, of which the newest that contains a
// point decides over it.

#include <vector>

#include "core/NotAlignedBounds.h"

struct ShowInsn {
    NotAlignedBounds nabounds;
    bool visible = false; // shows the points inside, or hides them
};

class ShowInsns {
public:
    static constexpr size_t ARRAY_MAX = 1000;

    bool PointsAreVisibleByDefault() const { return visible_outside_any_insn; }
    const std::vector<ShowInsn>& All() const { return show_insns; } // oldest first

    // The boxes whose points may change: the new one, and another that it has driven out. None: the
    // points inside are hidden already.
    std::vector<NotAlignedBounds> Hide(const NotAlignedBounds& box);
    void ShowAll();
    void Invert();

    // The part that matters to the points of one box.
    struct Relevant {
        std::vector<ShowInsn> newest_first;
        bool visible_by_default = true;
    };
    Relevant For(const engine::Bounds& bounds) const;

private:
    std::vector<ShowInsn> show_insns;
    bool visible_outside_any_insn = true;
};
