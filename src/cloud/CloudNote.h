#pragma once
// Freehand strokes in a cloud model. They aren't part of it: each segment is told to everybody who
// views it now. One collection for each colour shows its segments and finds them again. Positions
// are in the model. Main thread.

#include <memory>
#include <vector>

#include "core/BVH.h"
#include "engine/gpu/Mesh.h"
#include "tools/framework/INoteRecorder.h"
#include "wire/KBase.h"

struct SCommand;

struct CNote : KBase {
    std::string cmd;      // "note" or "note_del"
    uint32_t col = 0;     // red | green << 8 | blue << 16
    std::vector<float> f; // both ends with Z up; of a new one also its width
};
BOOST_DESCRIBE_STRUCT(CNote, (KBase), (cmd, col, f))

class NoteEdgeCollection : public engine::Component { // of one colour
public:
    struct RecEdge {
        engine::Vector3 p1{0}, p2{0};
        float scale_adj = 0; // of its width
    };
    engine::Color color;

    void AddEdge(const RecEdge& edge);
    void RemoveEdge(engine::Vector3 p1, engine::Vector3 p2); // in this order; nothing without one
    std::vector<RecEdge> RemoveEdges(engine::Vector3 position, double distance_max);
    void Clear();
    std::shared_ptr<CNote> Tell(const RecEdge& edge, bool deleted) const;

    void OnLateFrame() override; // shows what has changed
    void OnDestroyed() override;

private:
    struct NoteEdge;

    std::unique_ptr<BVH> bvh_tree = std::make_unique<BVH>();
    engine::Owned<engine::Mesh> edgesMesh;
    bool recomputeMesh = false;
};
BOOST_DESCRIBE_STRUCT(NoteEdgeCollection, (engine::Component), ())

struct CloudNote : ICloudNotes {
    static engine::Ref<NoteEdgeCollection> GetInstancedEdges(engine::Color color);
    static void ClearAllNotes(); // another model begins
    static void MessageNote(const SCommand& command);
    std::unique_ptr<INoteRecorder> NewRecorder(bool eraser) override;
};
