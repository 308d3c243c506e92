#pragma once
// On which side a new face has its front. The lines that close it don't tell, so its neighbours do.
// What comes first here counts:
//
//     it closes a body             it looks as most of them
//     one lies in its plane        as that one
//     it is a floor                up
//     it is a wall or a slope      as those round its corners, and away from the floor on whose
//                                  border it stands
//     otherwise                    up, or as it was drawn if it is upright
//
// Faces that are there keep their side. Only what was drawn before its body is turned with it: a
// floor looks up until walls stand all around it. If it stayed so, pushing it would leave a rest of
// the walls behind.

#include "standalone/ContentEdit.h"

// The face needn't be in the index yet.
bool ShowsItsBack(const VertexBVH& tree, const FaceDefinition& new_face);
// Turns those at its edges that are part of a body now, and look into it.
void TurnOutwards(ContentEdit& cedit, const FaceDefinition& new_face);
