#pragma once
// The buffers behind one big mesh, as the renderer sees them. The geometry thread changes them and
// closes its changes with Done; the main thread brings the GPU up to date with MainThreadFlush.

#include <string>
#include <vector>

#include "engine/scene/Value.h"
#include "render/Uploads.h"

class IAdder {
public:
    virtual ~IAdder() = default;

    // Geometry thread. The number is what adding the face or edge returned.
    virtual void Remove(int number) = 0;
    virtual void HideTemporarily(int number) = 0; // until UnhideAll
    virtual void UnhideAll() = 0;
    virtual void SetAnimation(int number, uint8_t animation) = 0;

    // Main thread: sends a part of that, beside the old picture; see PendingUploads::Prepare.
    virtual bool PrepareUploads(IMeshBuffers& buffers, UploadBudget& budget) = 0;
    // Main thread: sends what the calls of Done have prepared, the oldest first. `nonempty` and
    // `bounds` stay as they were when nothing has been prepared. What throws keeps its uploads, and
    // the next call goes on there.
    virtual void MainThreadFlush(IMeshBuffers& buffers, bool& nonempty, BBox& bounds) = 0;

    // Geometry thread again.
    virtual void Done() = 0;
    // Appends the points of one face or edge, the triangles of a face, the lines of an edge.
    virtual void ExtractMeshMinimal(int number, std::vector<engine::Vector3>& out_vectors,
                                    std::vector<int>& out_triangles,
                                    std::vector<int>& out_stems) const = 0;
    virtual bool TooFull(int limit) const = 0; // holds `limit` vertices or more

    // One line about the buffers as they were last sent; adds to the triangle count. Main thread.
    virtual std::string DebugAdderInfo(int& nb_triangles) const = 0;
};
