#pragma once
// Makes a point a corner of whatever passes through it: free-standing edges and the sides of faces
// are cut in two there. New edges then meet the old ones end to end.

#include "standalone/C_Base.h"

class C_Vertex : public C_Base {
public:
    const Vector3d point;

    explicit C_Vertex(const Vector3d& point) : C_Base("C_Vertex"), point(point) {}
    void UpdateGeometry(ContentEdit& cedit) const;

private:
    bool CutEdge(const Vector3d& v1, const Vector3d& v2) const; // whether it is to be cut
    std::optional<FaceDefinition::Loop> SplitLoop(const FaceDefinition::Loop& loop) const;
    bool PassesTwice(const FaceDefinition& face) const; // through the point
};
