#pragma once
// On which side a new face has its front. The lines that close it don't tell, so its neighbours do.
// What comes first here counts:
//
//     others meet it all around    as most of them
//     it is a floor                up
//     one lies in its plane        as that one
//     it is a wall or a slope      as those round its corners, and away from the floor on whose
//                                  border it stands
//     otherwise                    up, or as it was drawn if it is upright
//
// That holds until a body is closed: then all that it shows outside looks outwards. If its floor
// still looked up, pushing it would leave a rest of the walls behind.

#include "standalone/ContentEdit.h"

// The face needn't be in the index yet.
bool ShowsItsBack(const VertexBVH& tree, const FaceDefinition& new_face);

// What lies before a face, to where it looks.
enum class Space {
    Open, // outside, or there is a way round the face
    Room, // closed, but not the inside of a body
    Body, // the inside of one, as of a thick wall or a plain box
};
Space SpaceBefore(const VertexBVH& tree, const FaceRef& face);

constexpr double LEVEL = 0.999; // how far the normals of floors rise: 3° off level
bool LooksUp(const FaceRef& face);
// Level, with nothing under it, unlike a roof.
bool IsGround(const VertexBVH& tree, const FaceRef& face);

// If the face closes a body, turns what this one shows outside, but nothing of its neighbours.
void TurnOutwards(ContentEdit& cedit, const FaceRef& new_face);
