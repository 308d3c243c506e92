#pragma once
// The selection of one edit in a local model: what its pick records name, and what its commands
// leave selected. An entry that is there already comes again; only edges, which each of their faces
// names, are there once.

#include <vector>

#include "core/OrderedSet.h"
#include "standalone/DefinitionRefs.h"

class ContentEdit;

class CSelection {
public:
    enum class ESide { BothSides = 0, OnlyFront = 1, OnlyBack = 2 };

    // Copies: the selection may change while a caller walks over them.
    std::vector<SymEdge> SymEdges() const { return {_sel_edges.begin(), _sel_edges.end()}; }
    std::vector<FaceRef> Faces() const { return _sel_faces; }
    std::vector<GroupRef> Groups() const { return _sel_groups; }
    std::vector<Vector3d> Vertices() const { return _sel_vertices; }

    void Clear();
    void ClearFaces(); // edges, groups and vertices stay
    void Add(const SymEdge& edge) { _sel_edges.insert(edge); }
    void Add(FaceRef fdef) { _sel_faces.push_back(std::move(fdef)); }
    void Add(GroupRef gdef) { _sel_groups.push_back(std::move(gdef)); }
    void Add(const Vector3d& vertex) { _sel_vertices.push_back(vertex); }

    // A face inside a subgroup, with the content edit of that subgroup's definition.
    void AddSubface(const FaceRef& fdef, ContentEdit& cedit);
    ContentEdit* TryGetFaceDefinitionOrigin(const FaceRef& fdef) const; // null: not a subface

    // The faces picked so far were picked from the back.
    void PutMarkerBackFront() { marker_back_front = _sel_faces.size(); }
    // Which side of each selected face is meant.
    OrderedMap<FaceRef, ESide> FacesWithSideMarker() const;

private:
    OrderedSet<SymEdge> _sel_edges;
    std::vector<FaceRef> _sel_faces;
    std::vector<GroupRef> _sel_groups;
    std::vector<Vector3d> _sel_vertices;
    size_t marker_back_front = 0;
    OrderedMap<FaceRef, ContentEdit*> subfaces_origins; // owned by the editor of this edit
};
