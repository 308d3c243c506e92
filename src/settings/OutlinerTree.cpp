#include "settings/OutlinerTree.h"

#include <algorithm>
#include <unordered_map>

#include "engine/platform/Text.h"
#include "settings/EntityTexts.h"

bool OutlinerTree::Update(const Geometry::ReadAccess& access, const Group& top)
{
    if (!top_state || top_state->ggeom != top) {
        top_state = std::make_shared<GroupState>();
        top_state->ggeom = top;
    }
    const Group current = access.CurrentGroup();
    std::vector<Group> path; // what is opened, the outermost last
    for (Group group = current; group && group != top; group = group->Parent())
        path.push_back(group);

    top_state->simple_click_closes = int(path.size()) + 1;
    bool renamed = UpdateChildren(*top_state);
    std::vector<Line> now;
    now.reserve(lines.size());
    now.push_back({.state = top_state,
                   .has_children = top_state->opened.has_value(),
                   .is_open = true,
                   .in_reach = current != top,
                   .is_current = current == top,
                   .on_path = true});

    struct Level {
        const std::vector<State>* states;
        size_t next = 0;
    };
    std::vector<Level> levels;
    if (top_state->opened)
        levels.push_back({&*top_state->opened});
    while (!levels.empty()) {
        Level& level = levels.back();
        if (level.next == level.states->size()) {
            levels.pop_back();
            continue;
        }
        const State& state = (*level.states)[level.next++];
        const Group& group = state->ggeom;
        Line line{.state = state,
                  .depth = int(levels.size()) - 1,
                  .has_children = !group->children.empty(),
                  .is_current = group == current};
        if (!line.has_children)
            state->opened.reset();
        if (!path.empty() && group == path.back()) {
            path.pop_back();
            state->simple_click_closes = int(path.size()) + 1;
            line.on_path = line.in_reach = true;
        } else if (path.empty() && group->Parent() == current) {
            state->simple_click_closes = 0;
            line.in_reach = true;
        }
        if (line.on_path || state->opened)
            renamed |= UpdateChildren(*state);
        line.is_open = state->opened.has_value();
        now.push_back(line);
        if (line.is_open)
            levels.push_back({&*state->opened});
    }
    const bool is_new = renamed || now != lines;
    lines = std::move(now);
    return is_new;
}

// Known ones come in the order they had, which is mostly still the right one.
bool OutlinerTree::UpdateChildren(GroupState& parent)
{
    std::unordered_map<int, Group> found;
    for (const Group& child : parent.ggeom->children)
        if (!child->gdef->cdef->is_image)
            found.emplace(child->gdef->group_id, child);
    std::vector<State> states;
    states.reserve(found.size());
    bool renamed = false;
    auto take = [&](const State& state, Group group) {
        state->ggeom = std::move(group);
        std::string name = EntityTexts::GroupName(*state->ggeom->gdef);
        if (name != state->name) {
            state->name = std::move(name);
            state->rich_name = EntityTexts::GroupNameToRichText(*state->ggeom->gdef);
            renamed = true;
        }
        // A neighbour of an opened group closes as much as a click on the group around both.
        const int closes = parent.simple_click_closes;
        state->simple_click_closes = closes > 0 ? closes : closes - 1;
        states.push_back(state);
    };
    if (parent.opened)
        for (const State& state : *parent.opened)
            if (auto still_there = found.extract(state->ggeom->gdef->group_id))
                take(state, std::move(still_there.mapped()));
    for (auto& [id, group] : found) {
        take(std::make_shared<GroupState>(), group);
        renamed = true; // also one without a name
    }
    if (renamed)
        std::sort(states.begin(), states.end(), [](const State& a, const State& b) {
            const int order = engine::CompareText(a->name, b->name);
            return order != 0 ? order < 0 : a->ggeom->gdef->group_id < b->ggeom->gdef->group_id;
        });
    if (states.empty())
        parent.opened.reset();
    else
        parent.opened = std::move(states);
    return renamed;
}

const OutlinerTree::Line* OutlinerTree::InCurrentGroup(size_t line) const
{
    for (size_t i = line; i-- > 0;)
        if (lines[i].state->simple_click_closes == 0)
            return &lines[i];
    return nullptr;
}
