#pragma once
// The place of a new face: its sides are drawn as edges, which cut and divide what they cross, so
// that whatever was there lies wholly inside or outside. Who adds the face then decides what
// becomes of the faces that lie in its place.

#include "standalone/C_Base.h"

struct FaceSite {
    // What is drawn is added to the selection, if there is one.
    FaceSite(ContentEdit& cedit, const FaceDefinition& new_fdef, CSelection* csel1 = nullptr);

    // What the edges inside make of the new face, or itself if they don't divide it. All go through
    // the corners on their sides. None: it has no area, only its edges are left.
    std::vector<FaceRef> parts;
    std::vector<FaceRef> covered; // faces of its plane that lie in its place
};
