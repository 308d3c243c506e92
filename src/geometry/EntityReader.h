#pragma once
// Turns the entities of one record into faces, edges, texts and placements, and changes nothing
// else. A large record is read in parts, at once on several threads, which Append puts together.
//
// Faces name their edges by id, and edges may stand anywhere in the stream: they are collected
// first.

#include <optional>
#include <span>
#include <string>
#include <unordered_set>
#include <vector>

#include "geometry/FaceDefinition.h"
#include "geometry/GeomBkgndThread.h"
#include "geometry/GroupDefinition.h"
#include "geometry/SourceEdges.h"
#include "wire/QCommand.h"
#include "wire/QEntity.h"

class TextDefinition;

struct DefinitionRecord {
    int cdef_id;
    RawBytes rawdata;
    std::vector<Vector3d> bounds_estimate;
    std::optional<int> flags; // none: "addentities", which changes a part and keeps the flags
    std::string name;
    std::vector<QDynComp> dyncomps;
    std::shared_ptr<const GeomBkgndThread::MaterialTable> materials; // that its indices mean

    std::span<const uint8_t> Payload() const { return {rawdata.data(), rawdata.size()}; }
};

class EntityReader {
public:
    // Whether earlier records are still being applied. If they decide what this one means, reading
    // ahead throws InTurnOnly.
    enum class Turn { Now, Later };
    struct InTurnOnly {};
    // All must outlive it.
    EntityReader(GeomBkgndThread& thread, const DefinitionRecord& record, SourceEdges& edges,
                 Turn turn);

    // First of all. Gives where parts begin, some megabytes apart, and the end.
    std::vector<size_t> CollectEdges(size_t begin, std::unordered_set<int>* all_ids);
    void Read(size_t begin, size_t end);
    void Append(std::vector<EntityReader> parts); // what was read behind this one
    void AddStandaloneEdges();                    // those that no part has used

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
    struct MeshFaces { // in `faces_edges`: they have a depth offset in common
        size_t begin, end;
    };
    FaceEdgeList faces_edges;
    std::vector<MeshFaces> meshes;
    std::vector<std::shared_ptr<TextDefinition>> texts;
    std::vector<Placement> placements;
    std::vector<unsigned> material_uses; // by place in the table
    int read_faces = 0, read_edges = 0;

private:
    // BadRecord names the byte at which its entity begins.
    template <class F>
    void ForEachEntity(size_t begin, size_t end, F see)
    {
        QEntity entity(record.Payload());
        for (size_t at = begin, next = begin; at < end && !thread.IsShutdown(); at = next)
            try {
                const int kind = entity.ParseNext(next);
                see(kind, entity, at);
            } catch (const engine::BadRecord& bad) {
                throw engine::BadRecord(std::string(bad.what()) + " (at byte " +
                                        std::to_string(at) + ")");
            }
    }

    struct Edge {
        int flags;
        Vector3d pos1, pos2;
        engine::Vector3 normal1{0}, normal2{0}; // of a smooth one
        int64_t extra_flag = 0;
        bool IsFinite() const;
    };
    static std::optional<SourceEdges::Place> PlaceOf(const QEntity& edge, size_t rawpos);
    static Edge ReadEdge(const QEntity& entity);
    Edge EdgeAt(size_t rawpos) const;
    const std::shared_ptr<SourceMaterial>& Material(int index);
    void ReadGroup(const QEntity& qent);
    void ReadImage(const QEntity& qent);
    std::shared_ptr<const GroupDefinition::Animation> ReadAnimation(const QEntity& qent,
                                                                    int& next_index);
    void ReadLayer(const QEntity& qent, int index, Placement& placement);
    void ReadFace(QEntity& qent);
    std::optional<FaceDefinition::Loop> ExtractLoop(const std::vector<int>& loop);
    std::unique_ptr<FaceDefinition::CustomMesh> ReadCustomMesh(const QEntity& qent, int index,
                                                               bool& valid);
    void ReadText(const QEntity& qent);
    void ReadMesh(const QEntity& qent);
    void ReadPolyline(const QEntity& qent);
    uint8_t EdgeColorOrDashIndex(int64_t extra_flag);

    GeomBkgndThread& thread;
    const DefinitionRecord& record;
    SourceEdges& edges;
    const Turn turn;

    // Each face owns its materials. If several threads counted the owners of one in the same place,
    // they would wait for each other, so each reader has a place of its own. By place in the table.
    std::vector<std::shared_ptr<SourceMaterial>> shares;

    // Kept from face to face.
    std::vector<Vector3d> vertices;
    std::vector<uint16_t> edge_flags;
    std::vector<uint32_t> normals;
};
