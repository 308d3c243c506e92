#pragma once
// The placed groups of one definition, in order of insertion. Each group remembers its place here,
// so adding and removing cost the same for three places as for a hundred thousand.

#include <cstddef>
#include <memory>
#include <vector>

class GroupGeometry;

class RenderedGroups {
public:
    void Add(const std::shared_ptr<GroupGeometry>& ggeom); // nothing happens if it is in here
    void Remove(GroupGeometry& ggeom);                     // nor here, if it isn't
    void Clear();
    size_t size() const { return count; }
    bool empty() const { return count == 0; }
    std::vector<std::shared_ptr<GroupGeometry>> All() const;

    bool Contains(const GroupGeometry& ggeom) const;

private:
    std::vector<std::weak_ptr<GroupGeometry>> places; // those left are expired
    size_t count = 0;
};
