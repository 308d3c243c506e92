#pragma once
// What the page about the selection says: how many of what, how long, how large. Main thread, under
// the geometry's read lock.

#include <unordered_map>

#include "tools/snapping/Picks.h"

// Numbers of faces and edges that are known. What is missing has to be counted first.
class ContentCounts {
public:
    using Definition = std::shared_ptr<ComponentDefinition>;
    using CDefInfo = ComponentDefinition::CDefInfo;

    CDefInfo Of(const Definition& cdef);
    std::vector<Definition> missing;
    // Also of those that can't keep theirs, since they are placed inside themselves.
    std::unordered_map<Definition, CDefInfo> counted;
};

struct EntityTexts {
    std::string title, text;
    std::shared_ptr<GroupDefinition> group; // the one that is selected, if it is one

    // `text_size`: of plain words in the descriptions that components bring.
    static EntityTexts Of(const std::vector<Picks::Pick>& selected,
                          const ContentCounts::Definition& opened, bool is_model,
                          ContentCounts& counts, int text_size);

    static std::string GroupName(const GroupDefinition& gdef);
    static std::string GroupNameToRichText(const GroupDefinition& gdef);
};
