#pragma once
// The lines of the outliner: the model, and below it its groups, as far as their branches are open.
// What is open stays open over updates of the model. Main thread, under the geometry's read lock.

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "geometry/Geometry.h"

class OutlinerTree {
public:
    using Group = std::shared_ptr<GroupGeometry>;

    struct GroupState {
        Group ggeom;
        std::string name, rich_name;
        // What a click does. Above 0: closes so many opened groups. 0: the opened group holds it,
        // so it is selected. Below 0: one of those holds it, and is opened.
        int simple_click_closes = 0;
        std::optional<std::vector<std::shared_ptr<GroupState>>> opened; // none: a closed branch
    };
    using State = std::shared_ptr<GroupState>;

    struct Line {
        State state;
        int depth = 0; // 0: the model and its own groups
        bool has_children = false, is_open = false;
        bool in_reach = false;   // in the opened group, or around it
        bool is_current = false; // the opened group
        bool on_path = false;    // the opened group or one around it: it can't be moved
        bool operator==(const Line&) const = default;
    };

    bool Update(const Geometry::ReadAccess& access, const Group& top); // true: some line is new
    const std::vector<Line>& Lines() const { return lines; }
    bool IsTop(const GroupState& state) const { return &state == top_state.get(); }
    // The line below the opened group that holds this one.
    const Line* InCurrentGroup(size_t line) const;
    void Clear() { *this = {}; }

private:
    bool UpdateChildren(GroupState& parent); // true: one has another name

    State top_state;
    std::vector<Line> lines;
};
