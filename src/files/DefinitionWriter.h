#pragma once
// Turns the content of a definition into the payload of "setentities", which DefinitionBuilder
// reads. Opened groups are written as they are when they are closed. One object writes one
// definition after another and keeps its memory.
//
// Geometry thread, or under the read lock.

#include <cstdint>
#include <unordered_map>
#include <vector>

#include <boost/unordered/unordered_flat_map.hpp>

#include "geometry/FaceDefinition.h"
#include "geometry/GroupDefinition.h"
#include "wire/QCommand.h"

class TextDefinition;

class DefinitionWriter {
public:
    // What a file knows of its materials; all others count as the default one.
    struct StoredMaterial {
        int index = -1;              // in the list of names
        float width = 1, height = 1; // inches of its texture; 1 without one
    };
    using StoredMaterials = std::unordered_map<const SourceMaterial*, StoredMaterial>;
    explicit DefinitionWriter(StoredMaterials materials) : materials(std::move(materials)) {}

    void Write(const ComponentDefinition& cdef);

    // ── What the last one has become ──

    std::vector<double> payload;
    std::vector<QDynComp> dyncomps; // attributes of groups, by their ids in the payload
    struct Placed {
        std::shared_ptr<ComponentDefinition> cdef;
        Matrix4x4d matrix;
    };
    std::vector<Placed> placed; // without pictures, whose content belongs to the payload

private:
    using Loop = FaceDefinition::Loop;
    // An edge is written once, however many faces it has.
    struct EdgeInfo {
        SymEdge edge; // as it was first met
        int id = 0;
        bool soft = true; // no face draws it
        bool standalone = false;
        uint32_t normal1 = 0, normal2 = 0; // packed; 0: none
    };
    void WriteFace(const FaceDefinition& face);
    void WriteLoop(const Loop& loop);
    void WriteEdge(const EdgeInfo& info);
    void WriteGroup(const GroupDefinition& group, const Matrix4x4d& matrix);
    void WriteAnimation(const GroupDefinition::Animation& animation);
    void WriteImage(const GroupDefinition& image, const Matrix4x4d& matrix);
    void WriteText(const TextDefinition& text);
    bool WriteTexturePosition(const FaceUV* uv, const SourceMaterial* material); // false: none
    int WriteLayerAndShadows(const GroupDefinition& placement);                  // their flags

    EdgeInfo& Info(const SymEdge& edge);
    StoredMaterial Stored(const SourceMaterial* material) const;
    size_t BeginEntity(int id);             // where it begins
    void EndEntity(size_t begin, int kind); // `kind` with its flags
    void AddPoint(const Vector3d& point);
    void AddMatrix(const Matrix4x4d& matrix);

    const StoredMaterials materials;
    int next_id = 1;
    std::vector<EdgeInfo> edges; // in the order of their ids
    boost::unordered_flat_map<SymEdge, size_t, std::hash<SymEdge>> edge_places;
};
