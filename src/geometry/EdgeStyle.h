#pragma once
// How the model's edges are drawn: which kinds, how wide, and how they show through faces.

#include "engine/scene/Value.h"

struct EdgeStyle {
    enum EOpts : unsigned {
        DrawHQEdges = 1,
        DrawEdgesOnFaces = 2,
        ColoredEdges = 4,
        DrawStandaloneEdgesThicker = 8,
        DrawTransparencyStandaloneEdges = 16,
        DrawTransparencyHQEdges = 32,
        ComputeProfileEdges = 64,
        DrawThickProfiles = 128,
        DrawTransparencyProfiles = 256,
        FadeOutTransparency = 512,
        DrawHiddenAsDashedHQEdges = 1024,
    };

    unsigned opts = 0; // EOpts
    float regular_edge_width_on_face = 1.6f;
    float regular_edge_backface_alpha = 0;
    float regular_edge_backface_maxdist = 0;
    float section_plane_edge_width = 2.6f;

    // The four widths as the shaders get them.
    engine::Vector4 AsKey() const
    {
        return {regular_edge_width_on_face, section_plane_edge_width, regular_edge_backface_maxdist,
                regular_edge_backface_alpha};
    }
};
