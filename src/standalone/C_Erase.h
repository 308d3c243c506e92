#pragma once
// Erases what is selected. A face leaves its edges behind. An edge takes the faces along that it
// bounds, unless two of them lie in one plane: these become one.

#include "standalone/C_Base.h"

class C_Erase : public C_Base {
public:
    C_Erase() : C_Base("C_Erase") {}
    void UpdateGeometry(ContentEdit& cedit) const; // leaves nothing selected

    static void EraseFace(ContentEdit& cedit, const FaceRef& fdef);
    // `lst`: all faces and edges that have the edge.
    static void EraseEdgeAround(ContentEdit& cedit, const SymEdge& edge,
                                const std::vector<FaceEdgeRef>& lst);

    // ── What faces become without an edge; the edit doesn't change ──

    // The one face that two make, with the materials of the larger or the first one. None: they
    // don't meet there in one plane.
    static FaceRef TryMergeFaces(const FaceDefinition& fdef1, const FaceDefinition& fdef2,
                                 const SymEdge& edge, bool prefer_fdef1);
    // The face that has the edge on both sides. None: it hasn't.
    static FaceRef TryMergeDoubleEdgeInFace(const FaceDefinition& fdef, const SymEdge& edge);
};
