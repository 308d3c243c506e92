#pragma once
// Turns the payload of one "setentities" or "addentities" record into the content of a definition.
// It reads all of it first, into values of its own. Only then does the definition change, so a
// record that breaks off half-way changes nothing, and several can be read at once.

#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "geometry/ComponentDefinition.h"
#include "geometry/EntityReader.h"

class DefinitionBuilder {
public:
    using Turn = EntityReader::Turn;
    // Both must outlive it. "addentities" can't be read before its turn.
    DefinitionBuilder(GeomBkgndThread& thread, const DefinitionRecord& record, Turn turn);
    // Any thread; changes nothing. BadRecord when lengths and counts contradict the payload.
    void Read();
    // The rest, in the record's turn and under the write lock.
    void Apply();

private:
    using Placement = EntityReader::Placement;

    void TakeTurn(const ComponentDefinition& cdef);
    std::vector<int> RemoveReplaced(ComponentDefinition& cdef);
    // `gdef`: the entry that had this id before, or none.
    void ApplyGroup(ComponentDefinition& cdef, const Placement& placement,
                    std::shared_ptr<GroupDefinition> gdef);
    void ApplyImage(ComponentDefinition& cdef, const Placement& placement,
                    std::shared_ptr<GroupDefinition> gdef);
    void AddSkippedContentFrame(ComponentDefinition& cdef);

    GeomBkgndThread& thread;
    const DefinitionRecord& record;
    const Turn turn;
    const bool incremental;
    const bool skipped_content;

    SourceEdges source_edges;
    EntityReader content;
    std::unordered_set<int> removed_ids;  // the listed ones
    std::unordered_set<int> replaced_ids; // those, and all that come again
    std::unordered_map<int, std::shared_ptr<const DynCompAttrs>> dyn_comp_attrs;
};
