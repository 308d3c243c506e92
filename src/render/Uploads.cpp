#include "render/Uploads.h"

void UploadJob::Run(IMeshBuffers& buffers) const
{
    switch (kind) {
    case Kind::AllocateVertices:
        return buffers.AllocateVertices(count);
    case Kind::AllocateTexCoords:
        return buffers.AllocateTexCoords(count);
    case Kind::AllocateTriangles:
        return buffers.AllocateTriangles(count);
    case Kind::AllocateEdges:
        return buffers.AllocateEdges(count);
    case Kind::Write:
        return buffers.Write(buffer, first_byte, {bytes.get(), size});
    case Kind::Triangles:
        return buffers.SetTriangles(runs);
    case Kind::Edges:
        return buffers.SetEdges(runs);
    }
}

void PendingUploads::Batch::Do(UploadJob::Kind kind, int count)
{
    UploadJob job;
    job.kind = kind;
    job.count = count;
    jobs.push_back(std::move(job));
}

void PendingUploads::Batch::Draw(UploadJob::Kind kind, std::vector<MeshRun> runs)
{
    UploadJob job;
    job.kind = kind;
    job.runs = std::move(runs);
    jobs.push_back(std::move(job));
}

void PendingUploads::Batch::Write(MeshBuffer buffer, size_t first_byte, size_t size,
                                  std::shared_ptr<const uint8_t> bytes)
{
    UploadJob job;
    job.buffer = buffer;
    job.first_byte = first_byte;
    job.size = size;
    job.bytes = std::move(bytes);
    jobs.push_back(std::move(job));
}

uint8_t* PendingUploads::Batch::Write(MeshBuffer buffer, size_t first_byte, size_t size)
{
    std::shared_ptr<uint8_t> bytes(static_cast<uint8_t*>(Pieces::Allocate(size)),
                                   [](uint8_t* memory) { Pieces::Free(memory); });
    Write(buffer, first_byte, size, bytes);
    return bytes.get();
}

void PendingUploads::Add(Batch batch)
{
    std::lock_guard hold(lock);
    arrived.push_back(std::move(batch));
}

void PendingUploads::TakeArrived()
{
    std::lock_guard hold(lock);
    for (Batch& batch : arrived) {
        if (batch.whole)
            running.clear();
        running.push_back(std::move(batch));
    }
    arrived.clear();
}

bool UploadBudget::Spend(size_t bytes)
{
    if (bytes > in_any_case)
        return Clock::now() < end;
    in_any_case -= bytes;
    return true;
}

bool PendingUploads::Prepare(IMeshBuffers& buffers, UploadBudget& budget)
{
    TakeArrived();
    for (Batch& batch : running) {
        if (!batch.beside)
            return true;                // all at once, then
        while (batch.jobs.size() > 1) { // the last one says how much is drawn
            const size_t size = batch.jobs.front().size;
            if ((size > 0 && !buffers.HasMemory()) || !budget.Spend(size))
                return false;
            batch.jobs.front().Run(buffers);
            batch.jobs.pop_front(); // its bytes are the larger part of what a load needs
        }
    }
    return true;
}

void PendingUploads::Run(IMeshBuffers& buffers, bool& nonempty, BBox& bounds)
{
    TakeArrived();
    const bool any = !running.empty();
    while (!running.empty()) {
        Batch& batch = running.front();
        while (!batch.jobs.empty()) {
            batch.jobs.front().Run(buffers);
            batch.jobs.pop_front();
        }
        nonempty = batch.nonempty;
        bounds = batch.bounds;
        running.pop_front();
    }
    if (any)
        buffers.Show();
}
