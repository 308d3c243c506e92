#pragma once
// Moves a face along its normal and builds walls behind it. What the moved face or a wall covers
// there, looking the other way, is inside the body now: both go. So walls become shorter when a
// face is pushed down, and a face that is pushed through to the other side leaves an opening. What
// stays is the ground below a body that grows, and the wall of a neighbour beside one that shrinks.

#include "standalone/C_Base.h"

class C_PushPull : public C_Base {
public:
    const int face_id;
    double distance = 0; // metres along the normal
    bool copy = false;   // the face stays, and a closed body grows on it

    explicit C_PushPull(int face_id) : C_Base("C_PushPull"), face_id(face_id) {}
    FaceRef TryGetFace(const ContentEdit& cedit) const; // or none, and a warning in the log
    void UpdateGeometry(ContentEdit& cedit) const;

private:
    Vector3d Way(const FaceDefinition& face) const { return face.plane.normal * distance; }
    void Move(ContentEdit& cedit, const FaceRef& face, const FaceRef& moved) const;
    void Copy(ContentEdit& cedit, const FaceRef& face, const FaceRef& moved) const;
    void Cancel(ContentEdit& cedit, const std::vector<FaceRef>& parts, const Vector3d& way) const;
};
