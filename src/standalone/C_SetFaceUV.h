#pragma once
// Lays the texture on one side of a face, by three of its points.

#include "standalone/C_Base.h"

class C_SetFaceUV : public C_Base {
public:
    const int face_id;
    bool on_front = true;
    // Where the texture has its corner, then one width and one height further.
    std::vector<Vector3d> pt_list;

    explicit C_SetFaceUV(int face_id) : C_Base("C_SetFaceUV"), face_id(face_id) {}
    // Nothing happens on a side without texture. std::invalid_argument: the points don't span a
    // plane, or there are fewer than three.
    void UpdateGeometry(ContentEdit& cedit) const;
};
