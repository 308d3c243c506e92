#pragma once
// How many copies a tool makes of what it carries: the wheel and the menu say so, both hands show
// it. Each one stands a step beyond the one before it.
//
//     struct Movement { Copies copies; … };            // of one use
//     copies.step = matrix;                            // in each frame
//     copies.Draw(moved, groups, *brushes.thick, [&](const Matrix4x4d& place) { … });
//     copies.BlinkUntilDone(moved, groups, material, [&](auto& edges, auto& place) { … });
//
// Positions are in the model. Main thread.

#include "core/FunctionRef.h"
#include "tools/transform/MovedGeometry.h"
#include "tools/transform/MovedGroups.h"

struct Copies {
    static constexpr int MOST = 100;

    // 0: none, the thing itself moves; n: so many, the first one at the hand; −n: so many up to it.
    int number = 0;
    Matrix4x4d step = Matrix4x4d::identity; // from the thing to the first, from there to the next

    explicit operator bool() const { return number != 0; }
    int Steps() const { return std::max(1, -number); } // from the thing to the hand
    Matrix4x4d PlaceAtHand() const;
    int AfterWheel(bool up) const { return std::clamp(number + (up ? 1 : -1), -MOST, MOST); }
    std::string Text(const std::string& without_copies) const; // for both hands

    // ── What people see ──
    // `draw` draws the faces and edges of one copy. Beyond what a frame can draw (MovedGeometry) a
    // box stands in for them.
    void Draw(const MovedGeometry& shown, MovedGroups& groups, O_InstancedEdgesBase& boxes,
              FunctionRef<void(const Matrix4x4d& place)> draw) const;
    // Before the edit is sent.
    void BlinkUntilDone(
        const MovedGeometry& shown, const MovedGroups& groups, engine::Ref<engine::Material> mat,
        FunctionRef<void(O_InstancedEdgesBase& edges, const Matrix4x4d& place)> add_outlines) const;

    // ── Menus ──
    struct Words {                     // of one tool
        std::vector<int> last_numbers; // the third row of those to choose from
        std::string divide, divide_hint = {}, copy_hint = {}, move, move_hint = {};
    };
    using Change = std::function<int(int now)>; // of the number, when a line is clicked
    void AddMenuLines(std::vector<PopupMenuItem>& items, const Words& words, bool can_copy,
                      std::function<void(const Change&)> on_changed) const;
    // Between two uses: whether the next one begins with a copy.
    static void AddStartLines(std::vector<PopupMenuItem>& items, const Words& words,
                              bool starts_with_copy, std::function<void(bool)> on_chosen);

private:
    // The thing itself counts as one.
    size_t Count() const { return size_t(std::max(1, std::abs(number))); }
    void ForEach(FunctionRef<void(size_t copy, const Matrix4x4d& place)> see) const; // from 1
};
