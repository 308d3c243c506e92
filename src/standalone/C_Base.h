#pragma once
// What all editing commands share: looking up what a record names, and where exactly a new corner
// stands. A command is made from one edit record, or by another command, and changes the content
// edit when its UpdateGeometry runs.

#include <string_view>

#include "standalone/ContentEdit.h"

class C_Base {
public:
    static constexpr double EPSILON = POINT_EPSILON; // metres
    static constexpr double EPSILON2 = POINT_EPSILON2;

    // The exact place of the vertex that holds the point, so that edges end where others do; the
    // point itself when there is none.
    static Vector3d Place(const ContentEdit& cedit, const Vector3d& point);
    // One vertex would hold both.
    static bool AreOneVertex(const Vector3d& a, const Vector3d& b);

protected:
    explicit C_Base(std::string_view name) : name(name) {} // as warnings say it

    // None, and a warning in the log: there is no such thing. By id they find what the definition
    // held before this edit, even if it has been removed since. By its ends they find what is there
    // now.
    FaceRef TryGetFace(const ContentEdit& cedit, int face_id) const;
    // The face as an earlier record of this edit has left it, or none when it is gone.
    FaceRef TryGetCurrentFace(const ContentEdit& cedit, int face_id) const;
    FaceEdgeRef TryGetFaceOrEdge(const ContentEdit& cedit, int entity_id) const;
    GroupRef TryGetGroup(const ContentEdit& cedit, int group_id) const;
    std::vector<FaceEdgeRef> TryGetEdges(const ContentEdit& cedit, const SymEdge& edge) const;
    EdgeRef TryGetStandaloneEdge(const ContentEdit& cedit, const SymEdge& edge) const;
    void Warn(const std::string& problem) const;

private:
    const std::string_view name;
};
