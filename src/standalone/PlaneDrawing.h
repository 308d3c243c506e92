#pragma once
// Loops and edges of one plane, gathered from faces, and the faces that they bound, as loops again.
// Corners count as one when the vertex index would hold them in one vertex.
//
//     PlaneDrawing drawing(face.plane.normal);     // divides a face along an edge
//     drawing.AddLoops(face);
//     drawing.AddBothWays(edge);
//     for (auto& part : drawing.Faces())
//         cedit.AddFaceEdgeDefinition(part.Of(face));

#include <unordered_map>

#include "standalone/FaceRegions.h"
#include "standalone/VertexBVH.h"

class PlaneDrawing {
public:
    using Loop = FaceDefinition::Loop;

    explicit PlaneDrawing(const Vector3d& normal) : normal(normal) {}

    // The face's inside is inside, whichever way it looks.
    void AddLoops(const FaceDefinition& face) { AddLoops(face, false); }
    // The face's inside is outside: what is around it gets a hole. Edges that two such faces share
    // bound nothing.
    void CutOut(const FaceDefinition& face) { AddLoops(face, true); }
    // What lies in this loop becomes one with all that is joined beside it.
    void Join(const Loop& loop) { AddLoop(loop, false, true); }
    // Both sides are inside. Nothing happens when the edge is there.
    void AddBothWays(const SymEdge& edge);
    void Remove(const SymEdge& edge); // in both directions

    bool HasCorner(const Vector3d& point) const;
    bool HasEdge(const SymEdge& edge); // in either direction

    // All edges of the plane that lie inside a face whose loops are in here.
    std::vector<SymEdge> EdgesInside(const VertexBVH& tree, const FaceDefinition& face);

    struct Face {
        Loop loop;
        std::vector<Loop> holes;
        double area; // of the outer loop, m²

        // A part of that face, with its materials and textures; it looks the same way.
        FaceRef Of(const FaceDefinition& whole) const;
    };
    std::vector<Face> Faces();
    // After Faces: whether the edge lies on one of their loops.
    bool IsBound(const SymEdge& edge);

private:
    struct Edge {
        int from, to; // corners
        bool not_drawn;
        bool is_in = true;
        bool bounds = false;
    };
    void AddLoops(const FaceDefinition& face, bool cut_out);
    void AddLoop(const Loop& loop, bool backwards, bool cancel_shared);
    void Add(int from, int to, bool not_drawn);
    Edge* TryGetEdge(int from, int to); // null: none leads there
    int Corner(const Vector3d& point);
    int TryGetCorner(const Vector3d& point) const; // -1: none
    Loop LoopOf(const std::vector<int>& walk);

    const Vector3d normal;
    std::vector<Vector3d> corners;
    std::unordered_map<Vector3d, int> places; // most corners are met again at the very same place
    VertexBVH vertices;
    std::unordered_map<const BVHVertex*, int> numbers;
    std::vector<Edge> edges;
    std::unordered_map<uint64_t, int> edge_places; // by both corners
};

// Whether all its corners do.
bool LiesInPlane(const FaceDefinition& face, const AffineSpace::Plane& plane);
// For the questions of FaceRegions.h.
PlaneLoops LoopsOf(const FaceDefinition& face);
