#pragma once
// Turns the payload of one "setentities" or "addentities" record into the content of a definition.
// It reads all of it first, into values of its own. Only then does the definition change, so a
// record that breaks off half-way changes nothing, and several can be read at once.
//
// Faces name their edges by id, and edges may stand anywhere in the stream: they are collected
// first.

#include <optional>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "geometry/ComponentDefinition.h"
#include "geometry/FaceDefinition.h"
#include "geometry/GeomBkgndThread.h"
#include "geometry/SourceEdges.h"
#include "wire/QCommand.h"
#include "wire/QEntity.h"

struct DefinitionRecord {
    int cdef_id;
    RawBytes rawdata;
    std::vector<Vector3d> bounds_estimate;
    std::optional<int> flags; // none: "addentities", which changes a part and keeps the flags
    std::string name;
    std::vector<QDynComp> dyncomps;
    std::shared_ptr<const GeomBkgndThread::MaterialTable> materials; // that its indices mean
};

class DefinitionBuilder {
public:
    // Both must outlive it. For "addentities" only in the record's turn.
    DefinitionBuilder(GeomBkgndThread& thread, const DefinitionRecord& record);
    // Any thread; changes nothing. BadRecord when lengths and counts contradict the payload.
    void Read();
    // While earlier records are still being applied. Throws InTurnOnly when they decide what this
    // one means: then it takes another builder.
    void ReadAhead();
    struct InTurnOnly {};
    std::size_t Position() const { return position; } // in bytes: the entity that was read last
    // The rest, in the record's turn and under the write lock.
    void Apply();

private:
    // A group or picture that the stream places, before its definition is looked up.
    struct Placement {
        int entity_id;
        int flags;
        int child_id; // of a group
        bool is_image;
        std::shared_ptr<SourceMaterial> material;
        Matrix4x4d matrix;
        std::shared_ptr<const GroupDefinition::Animation> animation;
        int layer = -1, more = 0;
    };

    const std::shared_ptr<SourceMaterial>& Material(int index);
    void ReadEdges(std::size_t rawpos);
    struct Edge {
        int flags;
        Vector3d pos1, pos2;
        engine::Vector3 normal1{0}, normal2{0}; // of a smooth one
        std::int64_t extra_flag = 0;
        bool IsFinite() const;
    };
    static Edge ReadEdge(const QEntity& qent);
    Edge EdgeAt(std::size_t rawpos) const;
    void ReadGroup(const QEntity& qent);
    void ReadImage(const QEntity& qent);
    std::shared_ptr<const GroupDefinition::Animation> ReadAnimation(const QEntity& qent,
                                                                    int& next_index);
    void ReadLayer(const QEntity& qent, int index, Placement& placement);
    void ReadFace(QEntity& qent);
    std::optional<FaceDefinition::Loop> ExtractLoop(const std::vector<int>& edges);
    std::unique_ptr<FaceDefinition::CustomMesh> ReadCustomMesh(const QEntity& qent, int index,
                                                               bool& valid);
    void ReadText(const QEntity& qent);
    void ReadMesh(const QEntity& qent);
    void ReadPolyline(const QEntity& qent);
    void AddStandaloneEdges();
    std::uint8_t EdgeColorOrDashIndex(std::int64_t extra_flag);

    void TakeTurn(const ComponentDefinition& cdef);
    std::vector<int> RemoveReplaced(ComponentDefinition& cdef);
    // `gdef`: the entry that had this id before, or none.
    void ApplyGroup(ComponentDefinition& cdef, const Placement& placement,
                    std::shared_ptr<GroupDefinition> gdef);
    void ApplyImage(ComponentDefinition& cdef, const Placement& placement,
                    std::shared_ptr<GroupDefinition> gdef);
    void AddSkippedContentFrame(ComponentDefinition& cdef);

    GeomBkgndThread& thread;
    const DefinitionRecord& record;
    const bool incremental;
    const bool skipped_content;
    bool ahead = false;

    std::size_t position = 0;
    SourceEdges source_edges;
    std::unordered_set<int> removed_ids;  // the listed ones
    std::unordered_set<int> replaced_ids; // those, and all that come again
    FaceEdgeList faces_edges;
    std::vector<std::shared_ptr<TextDefinition>> texts;
    std::vector<Placement> placements;
    std::unordered_map<int, std::shared_ptr<const DynCompAttrs>> dyn_comp_attrs;
    int read_faces = 0, read_edges = 0;

    // For its turn.
    struct MeshFaces { // in `faces_edges`
        std::size_t begin, end;
    };
    std::vector<MeshFaces> meshes;
    std::vector<unsigned> material_uses; // by place in the table

    // Kept from face to face.
    std::vector<Vector3d> vertices;
    std::vector<std::uint16_t> edge_flags;
    std::vector<std::uint32_t> normals;
};
