/*
 * Replaces faces by changed copies, since a definition in the edit is exchanged and not altered in
 * place. Showing or hiding works on the sides that match a selected edge, in the outer loop and in
 * holes; reversing works on the selected faces and selects the results.
 */
#include "standalone/C_SelectMisc.h"

using Loop = FaceDefinition::Loop;

// The loop with those of its sides that are this edge shown or hidden. None: they are already.
static std::optional<Loop> WithEdge(const Loop& loop, const SymEdge& edge, bool set_visible)
{
    constexpr uint16_t HIDDEN = Loop::EDGE_NOT_DRAWN | Loop::EDGE_SMOOTH;

    std::vector<uint16_t> flags;
    for (int i = 0; i < loop.Length(); i++) {
        // Skips sides that are already as wanted, so a loop without a real change yields none and
        // its face isn't replaced.
        if (loop.EdgeHidden(i) != set_visible ||
            !VertexBVH::AlmostSameEdge({loop[i], loop[(i + 1) % loop.Length()]}, edge))
            continue;
        if (flags.empty())
            flags = loop.EdgeFlagsCopy();
        flags[i] = set_visible ? flags[i] & ~HIDDEN : flags[i] | HIDDEN;
    }
    if (flags.empty())
        return std::nullopt;
    return Loop::LoopWithUpdatedHiddenFlags(loop, flags);
}

void C_SelectMisc::SetEdgeVisible(ContentEdit& cedit, bool set_visible)
{
    // From the face in the edit to its copy. The tree knows the old face until the end, so a face
    // with two selected edges comes up twice, and the second time must go on from the copy or the
    // first change would be lost.
    OrderedMap<FaceRef, FaceRef> changed;
    for (const SymEdge& edge : cedit.SelectedSymEdges())
        for (const FaceRef& face :
             cedit.bvh_vertex_tree().GetFedefsAroundEdge<FaceDefinition>(edge.v1, edge.v2)) {
            const auto found = changed.find(face);
            const FaceDefinition& now = found == changed.end() ? *face : *found->second;
            auto loop = WithEdge(now.loop, edge, set_visible);
            std::vector<std::optional<Loop>> holes;
            bool any = loop.has_value();
            for (const Loop& hole : now.holes)
                any |= holes.emplace_back(WithEdge(hole, edge, set_visible)).has_value();
            if (!any)
                continue;
            FaceRef& copy = changed[face];
            if (!copy)
                copy = ContentEdit::Duplicate(*face);
            if (loop)
                copy->loop = *std::move(loop);
            for (size_t i = 0; i < holes.size(); i++)
                if (holes[i])
                    copy->holes[i] = *std::move(holes[i]);
        }
    // Exchanged only now, as the searches above rely on the old faces.
    for (auto& [face, copy] : changed) {
        cedit.RemoveFaceEdgeDefinition(face);
        cedit.AddFaceEdgeDefinition(copy);
    }
}

void C_SelectMisc::ReverseFaces(ContentEdit& cedit)
{
    const std::vector<FaceRef> faces = cedit.SelectedFaces().Collect();
    cedit.csel->ClearFaces();
    for (const FaceRef& face : faces) {
        const FaceRef reversed = ContentEdit::Reverse(*face);
        cedit.RemoveFaceEdgeDefinition(face);
        cedit.AddFaceEdgeDefinition(reversed);
        cedit.csel->Add(reversed);
    }
}
