#pragma once
// What the geometry thread has prepared for the GPU. A job keeps its bytes as they were, while the
// lists that they come from go on changing. The target is behind an interface: the renderer's
// buffers, or plain arrays.
//
// Large batches take several frames. Meanwhile the old picture stays: what is written then lies in
// new buffers, or behind what is drawn.

#include <chrono>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "core/BBox.h"
#include "core/Pieces.h"

enum class MeshBuffer {
    Vertices,  // faces: CompactVertex; edges: EdgeSegment
    Normals,   // faces: normal words
    TexCoords, // faces: Vector3x2
    Triangles, // faces: indices, then border bytes
    EdgeWords, // edges: colour and animation, two bytes each
};

// Triangles or edges of one mesh, one run after another: what a camera draws or leaves out at a
// time. Shorter ones leave out more, and take longer to look through.
struct MeshRun {
    static constexpr int MOST = 1024;
    int count = 0;
    BBox bounds;        // at rest
    bool moves = false; // some of it, by animations
    bool empty = false; // all of it is hidden or gone
};

class IMeshBuffers {
public:
    virtual ~IMeshBuffers() = default;
    // Room for so many, empty. What was there is drawn until Show; writes go to the new ones.
    virtual void AllocateVertices(int capacity) = 0;
    virtual void AllocateTexCoords(int capacity) = 0; // until vertices are allocated again
    virtual void AllocateTriangles(int capacity) = 0;
    virtual void AllocateEdges(int capacity) = 0;
    virtual bool HasMemory() = 0; // false: writes would have to wait for that of new buffers
    virtual void Write(MeshBuffer buffer, size_t first_byte, std::span<const uint8_t> bytes) = 0;
    virtual void SetTriangles(const std::vector<MeshRun>& runs) = 0; // all that is drawn
    virtual void SetEdges(const std::vector<MeshRun>& runs) = 0;     // likewise
    virtual void Show() = 0; // new buffers take the place of the old ones
};

struct UploadJob {
    enum class Kind {
        AllocateVertices,
        AllocateTexCoords,
        AllocateTriangles,
        AllocateEdges,
        Write,
        Triangles,
        Edges
    };
    Kind kind = Kind::Write;
    int count = 0;             // Allocate…
    std::vector<MeshRun> runs; // Triangles, Edges
    MeshBuffer buffer = MeshBuffer::Vertices;
    size_t first_byte = 0, size = 0;
    std::shared_ptr<const uint8_t> bytes;

    void Run(IMeshBuffers& buffers) const;
};

// What one frame may spend on uploads: as much as a few milliseconds take, but some megabytes in
// any case, so that a small change never waits.
class UploadBudget {
public:
    bool Spend(size_t bytes); // false: not in this frame

private:
    // Of real time, since tests turn the program's clock as they like.
    using Clock = std::chrono::steady_clock;
    const Clock::time_point end = Clock::now() + std::chrono::milliseconds(4);
    size_t in_any_case = 8 << 20;
};

// The jobs of one or more calls of Done, in order, with what they lead to.
class PendingUploads {
public:
    struct Batch { // built on the geometry thread
        std::deque<UploadJob> jobs;
        bool nonempty = false;
        BBox bounds;
        bool beside = false; // touches nothing that is drawn, but for the counts at its end
        bool whole = false;  // allocates and fills all buffers: what came before is in vain

        void Do(UploadJob::Kind kind, int count);
        void Draw(UploadJob::Kind kind, std::vector<MeshRun> runs); // Triangles or Edges
        void Write(MeshBuffer buffer, size_t first_byte, size_t size,
                   std::shared_ptr<const uint8_t> bytes);
        // Returns new bytes, to fill in before the batch is added.
        uint8_t* Write(MeshBuffer buffer, size_t first_byte, size_t size);
    };
    void Add(Batch batch);
    // Writes what can be written beside the old picture, until `budget` is used up. True: Run may
    // follow, and has no more to do than one frame bears.
    bool Prepare(IMeshBuffers& buffers, UploadBudget& budget);
    void Run(IMeshBuffers& buffers, bool& nonempty, BBox& bounds);

private:
    void TakeArrived();

    std::mutex lock;
    std::deque<Batch> arrived; // under the lock
    std::deque<Batch> running; // main thread; a batch that threw waits here, less what was done
};
