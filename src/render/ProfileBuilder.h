#pragma once
// Finds the outlines of a placed group. Edges of one face, and folds, are always outlines; others
// are when the eye sees one of their faces from the front and another from behind, which the GPU
// decides for each camera. Edges whose faces open by half a turn or more never are.

#include "render/ProfileBlocks.h"

class ProfileBuilder {
public:
    void Start();
    // In place of all edges only some: name them, then add those of all faces.
    void Name(engine::Vector3 v1, engine::Vector3 v2);
    // One edge of a face, in the direction of its loop, with the face's normal.
    void AddEdge(engine::Vector3 v1, engine::Vector3 v2, engine::Vector3 normal,
                 uint32_t edge_anim_mat);
    // Registers what was found; 0: nothing.
    int Finish(ProfileBlocks& blocks);
    ProfileBlocks::EdgesBlock Collect() const;
    // What was found of named edges takes the place of what is registered of them.
    void Renew(ProfileBlocks& blocks, int number) const;
    void Clear(); // gives back its memory

private:
    struct Edge {
        engine::Vector3 v1, v2;
        bool operator==(const Edge&) const = default;
    };
    static uint32_t Hash(const Edge& edge);
    // States in place of an angle.
    static constexpr float NO_VECTOR = 10, ONE_VECTOR = 11, TWO_VECTORS = 12, ANGLE_OVERFLOW = 13;
    struct EdgeInfo {
        engine::Vector3 normal1{0}, normal2{0};
        float angle = NO_VECTOR;    // between the two, or one of the states
        uint32_t edge_anim_mat = 0; // of the first face
    };
    EdgeInfo* Info(const Edge& edge, bool may_add);

    std::vector<std::pair<Edge, EdgeInfo>> edges; // in the order in which they came
    bool only_named = false;
    // Where they are: open addressing, at most half full, a power of two. Each group has a table of
    // its own size, for wiping one as large as the largest needs takes far longer than most groups.
    struct Place {
        uint32_t hash;
        int edge; // NOWHERE: none
    };
    static constexpr int NOWHERE = -1;
    std::vector<Place> places;

    Place& Find(const Edge& edge, uint32_t hash);
    void DoublePlaces();
};
