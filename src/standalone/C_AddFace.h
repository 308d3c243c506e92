#pragma once
// Adds a face where other faces and edges may be already. Its sides are drawn as edges, what lies
// inside in its plane makes way and divides it, and there is never one face on another.

#include "standalone/C_MoveBase.h"

class C_AddFace : public C_MoveBase {
public:
    std::vector<Vector3d> v_list; // its corners in order

    C_AddFace() : C_MoveBase("C_AddFace") {}
    // A polygon without area becomes edges, one that isn't flat is folded. Leaves nothing selected.
    void UpdateGeometry(ContentEdit& cedit);

    // Puts a ready face in. What has all of its place already stays, with its materials, unless
    // that is several faces, and the new one is painted. What has its place afterwards, and its
    // sides, are added to the selection, if there is one. Returns the new faces: more than one if
    // edges inside divide it.
    static std::vector<FaceRef> InsertNewFace(ContentEdit& cedit, const FaceRef& new_fdef,
                                              CSelection* csel1);

private:
    void InsertFolded(ContentEdit& cedit, FaceDefinition& face);
};
