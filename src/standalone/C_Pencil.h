#pragma once
// Draws one straight edge, as everybody expects it of a modeller: it is cut where it meets corners
// and other edges, and cuts these; what is there already isn't drawn twice; it divides the faces
// that it runs across, and what it closes becomes a face.
//
// All commands that need edges draw them with this one.

#include "standalone/C_Base.h"

class C_Pencil : public C_Base {
public:
    enum Mode {
        EdgesOnly = 0,
        AddFace = 1,    // loops that it closes become faces
        SingleEdge = 2, // draws nothing unless it touches nothing between its ends
    };
    // What it draws is added to the selection, if there is one.
    C_Pencil(const Vector3d& p1, const Vector3d& p2, Mode mode, CSelection* csel1 = nullptr);
    void UpdateGeometry(ContentEdit& cedit);

    // Afterwards: the corners that the edge goes through, its ends included. Fewer than two: it is
    // too short, or wasn't drawn.
    std::vector<Vector3d> corners;
    bool added_any_face = false; // also by dividing one

    static void AddEdgeOnly(ContentEdit& cedit, const Vector3d& p1, const Vector3d& p2,
                            CSelection* csel1 = nullptr);
    static void TryAddSingleEdge(ContentEdit& cedit, const Vector3d& p1, const Vector3d& p2);

    // ── Faces along an edge ──
    // Nothing else meets the edge between its ends.

    // Divides each face that the edge runs across, together with the edges that it continues, or
    // joins two of its loops. Returns how many faces have changed.
    static int SplitFacesAroundEdge(ContentEdit& cedit, const Vector3d& s1, const Vector3d& s2);
    // Makes a face of each flat loop that the edge closes, in any plane. A plane in which the edge
    // bounds a face already gets no other.
    static void AddNewFaces(ContentEdit& cedit, const Vector3d& s1, const Vector3d& s2);
    // Free-standing edges on its sides are now the face's own.
    static void AddFaceDefinitionRemovingAdjacentEdges(ContentEdit& cedit, const FaceRef& fdef);

private:
    std::vector<Vector3d> FindSplitPoints(const ContentEdit& cedit, const Vector3d& from,
                                          const Vector3d& to) const;
    void SplitGeometryAtPoints(ContentEdit& cedit);
    static void DrawSubsegment(ContentEdit& cedit, const Vector3d& s1, const Vector3d& s2);

    const Vector3d p1, p2;
    const Mode mode;
    CSelection* const csel1;
};
