#pragma once
// With which bits a tool says what its hand may snap to, and by which numbers the icons of snapped
// points are found. Selection inherits them.

struct SnapCodes {
    // Icons.
    static constexpr int SN_VOID = 0, SN_VERTEX = 1, SN_EDGE = 2, SN_MIDPOINT = 3, SN_FACE = 4,
                         SN_FACE_CENTER = 5, SN_INTERSECT = 6;
    static constexpr int _SN_IN_GROUP = 64; // added when it lies in a group

    // What is left out.
    static constexpr int IGN_VERTEX = 1; // also middles, centres and the points on the axes
    static constexpr int IGN_EDGE = 2, IGN_FACE = 4;
    static constexpr int IGN_MIDPOINT = 8; // also centres of faces
    static constexpr int ONLY_VERTEX = IGN_EDGE | IGN_FACE, ONLY_EDGE = IGN_VERTEX | IGN_FACE,
                         ONLY_FACE = IGN_VERTEX | IGN_EDGE;
    static constexpr int IGN_VERTEX_ALONE = 0x100; // middles and centres stay
    static constexpr int IGN_EDGE_MARKED_AS_HIDDEN =
        0x400; // nor the centres of faces that have one
    static constexpr int IGN_FACE_IN_CURRENT_GROUP = 0x800; // with ACCEPT_SUBGROUP

    // What is let in. Without one of these: the opened group's own faces and edges.
    static constexpr int ACCEPT_REFERENTIAL = 0x10; // points on the axes, when nothing else is near
    static constexpr int ACCEPT_SUBGROUP = 0x20;    // groups inside the opened one
    static constexpr int ACCEPT_ANYGROUP = 0x40;    // the whole model; and where two things meet
    static constexpr int ACCEPT_SECTIONPLANE = 0x80; // when nothing else is near
    static constexpr int _ACCEPT_SUBGROUP_FRAME = 0x200;
    static constexpr int PREFER_NEARBY_EDGES = 0x1000;
    // What the tool in use has marked, in any group.
    static constexpr int ACCEPT_MARKED_GEOMETRY_ANYWHERE = 0x2000 | ACCEPT_ANYGROUP;
};
