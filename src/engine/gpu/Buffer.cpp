#include "engine/gpu/Memory.h"
#include "engine/gpu/MemoryThread.h"
#include "engine/gpu/Store.h"

namespace engine {

BufferStore::~BufferStore()
{
    if (coming.valid()) // after the other thread has done with it
        gl::LookForMemory([name = name] { gl::Release(gl::Kind::Buffer, name); });
    else
        gl::Release(gl::Kind::Buffer, name);
    gl::Release(gl::Kind::Texture, view);
}

void BufferStore::Take(const void* content)
{
    glGenBuffers(1, &name);
    glBindBuffer(GL_COPY_WRITE_BUFFER, name);
    glBufferData(GL_COPY_WRITE_BUFFER, bytes, content, GL_DYNAMIC_DRAW);
    try {
        gl::Check("making a buffer");
    } catch (...) {
        gl::Release(gl::Kind::Buffer, std::exchange(name, 0));
        throw;
    }
}

bool BufferStore::Ready()
{
    constexpr int64_t LARGE = 1 << 20; // bytes; less is found at once
    if (!name && uncleared && bytes >= LARGE) {
        gl::Use();
        glGenBuffers(1, &name);
        glBindBuffer(GL_COPY_WRITE_BUFFER, name); // this makes it
        coming = gl::LookForMemory([name = name, bytes = bytes] {
            glBindBuffer(GL_COPY_WRITE_BUFFER, name);
            glBufferData(GL_COPY_WRITE_BUFFER, bytes, nullptr, GL_DYNAMIC_DRAW);
            glBindBuffer(GL_COPY_WRITE_BUFFER, 0);
        });
    }
    if (coming.valid() && coming.wait_for(std::chrono::seconds(0)) != std::future_status::ready)
        return false;
    Allocate();
    return true;
}

void BufferStore::Allocate()
{
    if (coming.valid()) {
        try {
            coming.get();
        } catch (...) {
            gl::Release(gl::Kind::Buffer, std::exchange(name, 0));
            throw;
        }
    }
    if (name)
        return;
    Take(nullptr);
    if (uncleared)
        return;
    if (void* memory = glMapBufferRange(GL_COPY_WRITE_BUFFER, 0, bytes,
                                        GL_MAP_WRITE_BIT | GL_MAP_INVALIDATE_BUFFER_BIT)) {
        std::memset(memory, 0, bytes);
        glUnmapBuffer(GL_COPY_WRITE_BUFFER);
    }
}

bool HasMemory(GpuBuffer& buffer)
{
    return GpuAccess::Store(buffer).Ready();
}

GpuBuffer::GpuBuffer() : store(std::make_unique<BufferStore>()) {}
GpuBuffer::~GpuBuffer() = default;

Ref<GpuBuffer> GpuBuffer::Create(int count, int stride, unsigned uses)
{
    gl::Use();
    if (count <= 0 || stride <= 0)
        throw std::invalid_argument("a GPU buffer needs at least one element of one byte");
    if ((uses & STORAGE) && stride % 4)
        throw std::invalid_argument("shaders read elements of whole 4 bytes, not " +
                                    std::to_string(stride));
    auto* buffer = GpuAccess::Make<GpuBuffer>();
    buffer->count = count;
    buffer->stride = stride;
    buffer->store->bytes = int64_t{count} * stride;
    buffer->store->uncleared = uses & UNCLEARED;
    return buffer;
}

namespace {

void CheckRange(const GpuBuffer& buffer, int first, int count)
{
    if (first < 0 || count < 0 || int64_t{first} + count > buffer.Count())
        throw std::out_of_range("elements " + std::to_string(first) + " to " +
                                std::to_string(int64_t{first} + count) + " of a GPU buffer of " +
                                std::to_string(buffer.Count()));
}

} // namespace

void GpuBuffer::Write(const void* source, int first, int count)
{
    gl::Use();
    CheckRange(*this, first, count);
    if (!count)
        return;
    gl::Barrier();
    const int64_t bytes = int64_t{count} * stride;
    if (count == this->count && !store->name) { // no need to zero it first
        store->Take(source);
    } else {
        store->Allocate();
        glBindBuffer(GL_COPY_WRITE_BUFFER, store->name);
        glBufferSubData(GL_COPY_WRITE_BUFFER, int64_t{first} * stride, bytes, source);
    }
    gl::TheCounters().uploaded += bytes;
    gl::CheckDraw("writing to a buffer", name);
}

void GpuBuffer::Read(void* target, int first, int count)
{
    gl::Use();
    CheckRange(*this, first, count);
    if (!count)
        return;
    gl::Barrier();
    store->Allocate();
    glBindBuffer(GL_COPY_READ_BUFFER, store->name);
    const int64_t bytes = int64_t{count} * stride;
    const void* memory =
        glMapBufferRange(GL_COPY_READ_BUFFER, int64_t{first} * stride, bytes, GL_MAP_READ_BIT);
    if (!memory) {
        gl::Check("reading a buffer", name);
        throw std::runtime_error("the GPU refused to show a buffer's memory");
    }
    std::memcpy(target, memory, bytes);
    glUnmapBuffer(GL_COPY_READ_BUFFER);
    gl::TheCounters().read_back += bytes;
}

} // namespace engine
