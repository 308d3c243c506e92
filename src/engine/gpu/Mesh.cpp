/*
 * Holds a mesh's geometry and brings it to the GPU when it is next drawn. Changes only set stale
 * marks in the store; PrepareMesh, which the painter calls before it draws a mesh, uploads what is
 * marked and leaves the vertex array bound. The geometry comes from the mesh's lists or, after
 * UseBuffers, from outside buffers, which are described to the library and not copied. Either way
 * the store's ranges tell the painter what each sub-mesh draws.
 */
#include "engine/gpu/Mesh.h"

#include <glm/gtc/packing.hpp>

#include "engine/frame/Log.h"
#include "engine/gpu/Store.h"

namespace engine {

// Frees what was made for the lists; outside buffers belong to their GpuBuffer objects.
MeshStore::~MeshStore()
{
    gl::Release(gl::Kind::VertexArray, vao);
    gl::Release(gl::Kind::Buffer, vertices);
    gl::Release(gl::Kind::Buffer, indices);
}

Mesh::Mesh() : store(std::make_unique<MeshStore>()) {}
Mesh::~Mesh() = default;

Ref<Mesh> Mesh::Create(std::string name)
{
    inner::RequireMainThread("a mesh");
    Ref<Mesh> mesh = GpuAccess::Make<Mesh>();
    mesh->name = std::move(name);
    return mesh;
}

void Mesh::Changed()
{
    // Nothing is uploaded here, so several changes before a draw cost one upload.
    store->stale_vertices = store->stale_indices = true;
}

void Mesh::VerticesChanged()
{
    // PrepareMesh marks the indices, too, when the largest of them no longer fits the new
    // vertices.
    store->stale_vertices = true;
}

void Mesh::ComputeBounds()
{
    if (vertices.empty()) {
        bounds = {};
        return;
    }
    // Begins with a vertex and not with zero, which would pull the origin into the box: x from 2
    // to 4 must not become 0 to 4.
    Vector3 min = vertices[0], max = vertices[0];
    for (const Vector3& vertex : vertices) {
        min = glm::min(min, vertex);
        max = glm::max(max, vertex);
    }
    bounds = Bounds::FromMinMax(min, max);
}

void Mesh::ComputeNormals()
{
    normals.assign(vertices.size(), Vector3(0));
    // The cross product is twice the area: legs of 2 and 3 at a right angle add a normal of length
    // 6 to each corner. `at` throws when an index lies beyond the vertices.
    auto add = [&](uint32_t a, uint32_t b, uint32_t c) {
        // As long as the triangle is large, which weighs it.
        const Vector3 normal =
            glm::cross(vertices.at(b) - vertices.at(a), vertices.at(c) - vertices.at(a));
        for (uint32_t corner : {a, b, c})
            normals[corner] += normal;
    };
    // Lines and points add nothing, and indices left over at the end are passed over: 7 of them
    // make two triangles.
    for (const SubMesh& part : sub_meshes) {
        const std::vector<uint32_t>& i = part.indices;
        if (part.topology == Topology::Triangles)
            for (size_t k = 0; k + 2 < i.size(); k += 3)
                add(i[k], i[k + 1], i[k + 2]);
        else if (part.topology == Topology::Quads)
            for (size_t k = 0; k + 3 < i.size(); k += 4) {
                // Cut along the same diagonal as in UploadIndices, so that the normals fit the
                // triangles drawn.
                add(i[k], i[k + 1], i[k + 2]);
                add(i[k], i[k + 2], i[k + 3]);
            }
    }
    for (Vector3& normal : normals) {
        const float length = glm::length(normal); // tiny triangles have normals, too
        // A vertex without triangles, or whose normals cancel out, keeps zero; dividing would give
        // NaN.
        normal = length > 0 ? normal / length : Vector3(0);
    }
}

// Checks everything before it writes to the store, so a throw leaves the mesh as it was.
void Mesh::UseBuffers(Ref<GpuBuffer> vertices, std::vector<int> floats, Ref<GpuBuffer> indices)
{
    int sum = 0;
    for (int count : floats) {
        if (count < 1 || count > 4)
            throw std::invalid_argument("a texture coordinate has 1 to 4 numbers");
        sum += count;
    }
    if (floats.size() > 2)
        throw std::invalid_argument("a mesh has at most 2 texture coordinates");
    // Vertices must be packed without gaps: floats of {3, 2} need a stride of 20. A missing buffer
    // counts as 0 bytes and so goes with an empty list alone.
    if (const int stride = vertices.Id() ? vertices->Stride() : 0; sum * 4 != stride)
        throw std::invalid_argument("the vertices have " + std::to_string(stride) +
                                    " bytes, the texture coordinates " + std::to_string(sum * 4));
    if (indices->Stride() != 2 && indices->Stride() != 4)
        throw std::invalid_argument("indices have 2 or 4 bytes");
    store->outside_vertices = vertices;
    store->outside_indices = indices;
    store->floats = std::move(floats);
    store->stale_vertices = store->stale_indices = true;
}

void Mesh::SetRange(int first_index, int index_count)
{
    if (first_index < 0 || index_count < 0)
        throw std::invalid_argument("a range of indices can't be negative");
    store->first_index = first_index;
    store->index_count = index_count;
    // The range is cut to what there is in PrepareMesh, and there only while the indices are
    // stale.
    store->stale_indices = true;
}

namespace {

void Attribute(GLuint location, int count, GLenum type, GLsizei stride, size_t offset)
{
    // The vertex array remembers the buffer bound to GL_ARRAY_BUFFER at this moment, so bind that
    // first; the offset counts from its beginning.
    glEnableVertexAttribArray(location);
    glVertexAttribPointer(location, count, type, false, stride,
                          reinterpret_cast<const void*>(offset));
}

const std::array<uint16_t, 256>& LinearHalves()
{
    // Colours come as bytes, so 256 conversions, made once, serve all vertices. Half floats keep
    // the dark steps that linear bytes would merge.
    static const std::array<uint16_t, 256> table = [] {
        std::array<uint16_t, 256> made{};
        for (int i = 0; i < 256; i++)
            made[i] = glm::packHalf1x16(ToLinear(i / 255.0f));
        return made;
    }();
    return table;
}

// One after the other in one buffer, so that a mesh needn't have them all.
void UploadVertices(const Mesh& mesh, MeshStore& store)
{
    const size_t count = mesh.vertices.size();
    // A list shorter than the vertices is left out as a whole, and the painter's constant takes
    // its place; what a longer one has beyond them isn't uploaded.
    auto complete = [&](const auto& list) { return !list.empty() && list.size() >= count; };
    const bool normals = complete(mesh.normals), colors = complete(mesh.colors),
               uv = complete(mesh.uv);
    // A missing list counts as 0 and takes no room. 100 vertices with all lists have normals at
    // 1200, colours at 2400, uv at 3200 and 4800 bytes in all.
    const size_t normals_at = count * 12, colors_at = normals_at + normals * count * 12,
                 uv_at = colors_at + colors * count * 8, bytes = uv_at + uv * count * 16;

    if (!store.vertices)
        glGenBuffers(1, &store.vertices);
    glBindBuffer(GL_ARRAY_BUFFER, store.vertices);
    // New storage without contents: draws under way keep the old one, and the driver needn't wait
    // for them.
    glBufferData(GL_ARRAY_BUFFER, bytes, nullptr, GL_DYNAMIC_DRAW);
    glBufferSubData(GL_ARRAY_BUFFER, 0, count * 12, mesh.vertices.data());
    if (normals)
        glBufferSubData(GL_ARRAY_BUFFER, normals_at, count * 12, mesh.normals.data());
    if (colors) {
        std::vector<std::array<uint16_t, 4>> linear(count);
        const auto& table = LinearHalves();
        for (size_t i = 0; i < count; i++) {
            const auto& color = mesh.colors[i];
            // Alpha has no gamma, so it goes around the table.
            linear[i] = {table[color[0]], table[color[1]], table[color[2]],
                         glm::packHalf1x16(color[3] / 255.0f)};
        }
        glBufferSubData(GL_ARRAY_BUFFER, colors_at, count * 8, linear.data());
    }
    if (uv)
        glBufferSubData(GL_ARRAY_BUFFER, uv_at, count * 16, mesh.uv.data());
    gl::TheCounters().uploaded += bytes;

    // An earlier upload may have enabled lists that the mesh no longer has, and their old offsets
    // would be read.
    for (GLuint location = 0; location < 7; location++)
        glDisableVertexAttribArray(location);
    Attribute(0, 3, GL_FLOAT, 12, 0);
    if (normals)
        Attribute(1, 3, GL_FLOAT, 12, normals_at);
    if (colors)
        Attribute(2, 4, GL_HALF_FLOAT, 8, colors_at);
    if (uv)
        Attribute(3, 4, GL_FLOAT, 16, uv_at);
}

void UploadIndices(const Mesh& mesh, MeshStore& store)
{
    std::vector<uint32_t> all;
    store.ranges.clear();
    store.index_type = GL_UNSIGNED_INT;
    for (const SubMesh& part : mesh.sub_meshes) {
        MeshStore::Range range{GL_TRIANGLES, static_cast<int>(all.size()), 0};
        if (part.topology == Topology::Quads) { // there are none in the library
            // Quad 4, 5, 6, 7 becomes 4, 5, 6 and 4, 6, 7, so ranges count six indices for each
            // quad.
            for (size_t k = 0; k + 3 < part.indices.size(); k += 4)
                for (int corner : {0, 1, 2, 0, 2, 3})
                    all.push_back(part.indices[k + corner]);
        } else {
            range.mode = part.topology == Topology::Lines       ? GL_LINES
                         : part.topology == Topology::LineStrip ? GL_LINE_STRIP
                         : part.topology == Topology::Points    ? GL_POINTS
                                                                : GL_TRIANGLES;
            all.insert(all.end(), part.indices.begin(), part.indices.end());
        }
        range.count = static_cast<int>(all.size()) - range.first;
        store.ranges.push_back(range);
    }
    store.max_index = all.empty() ? 0 : *std::max_element(all.begin(), all.end());
    if (!all.empty() && store.max_index >= mesh.vertices.size()) {
        Log::Error("mesh " + mesh.name + " isn't drawn: index " + std::to_string(store.max_index) +
                   " of " + std::to_string(mesh.vertices.size()) + " vertices");
        // Without ranges DrawMesh returns early. The empty list also makes PrepareMesh try the
        // indices again after the next change of vertices.
        store.ranges.clear();
        return;
    }
    if (!store.indices)
        glGenBuffers(1, &store.indices);
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, store.indices);
    glBufferData(GL_ELEMENT_ARRAY_BUFFER, all.size() * 4, all.data(), GL_DYNAMIC_DRAW);
    gl::TheCounters().uploaded += all.size() * 4;
}

} // namespace

// False when an outside buffer is gone, in which case the caller must not draw. True doesn't mean
// that there is something to draw: the ranges may be empty.
bool PrepareMesh(Mesh& mesh)
{
    MeshStore& store = GpuAccess::Store(mesh);
    if (!store.vao)
        glGenVertexArrays(1, &store.vao);
    // Bound before anything else, as it records the index buffer and the attributes set below.
    glBindVertexArray(store.vao);
    // The id tells that a buffer was given, the reference itself whether it still lives.
    const bool outside = store.outside_indices.Id() != 0;
    const bool no_vertices = store.floats.empty();
    if (outside && (!store.outside_indices || (!store.outside_vertices && !no_vertices)))
        return false; // the draw outlived its buffers
    if (!store.stale_vertices && !store.stale_indices)
        return true;

    if (outside) {
        BufferStore& indices = GpuAccess::Store(*store.outside_indices);
        indices.Allocate();
        glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, indices.name);
        // Both off first: the buffers set before may have had more texture coordinates.
        for (GLuint location : {3, 4})
            glDisableVertexAttribArray(location);
        if (!no_vertices) {
            BufferStore& vertices = GpuAccess::Store(*store.outside_vertices);
            vertices.Allocate();
            glBindBuffer(GL_ARRAY_BUFFER, vertices.name);
        }
        size_t offset = 0;
        for (size_t i = 0; i < store.floats.size(); i++) {
            Attribute(GLuint(3 + i), store.floats[i], GL_FLOAT, store.outside_vertices->Stride(),
                      offset);
            // In bytes: with floats of {3, 2} the second coordinate begins at 12.
            offset += store.floats[i] * 4;
        }
        const int all = store.outside_indices->Count();
        // Cut to the buffer: of 100 indices, a range of 30 from 90 draws 10, and one from 120
        // draws none.
        const int first = std::min(store.first_index, all);
        const int count =
            store.index_count < 0 ? all - first : std::min(store.index_count, all - first);
        store.index_type =
            store.outside_indices->Stride() == 2 ? GL_UNSIGNED_SHORT : GL_UNSIGNED_INT;
        store.ranges = {{GL_TRIANGLES, first, count}};
    } else {
        if (std::exchange(store.stale_vertices, false)) {
            UploadVertices(mesh, store);
            // Indices are checked against the number of vertices: if the largest is 99 and 80
            // vertices are left, they must be checked again.
            store.stale_indices |= store.ranges.empty() || store.max_index >= mesh.vertices.size();
        }
        if (std::exchange(store.stale_indices, false)) {
            UploadIndices(mesh, store);
            if (store.index_count >= 0 && !store.ranges.empty()) {
                // Moves the range that UploadIndices has just made anew; on an old one the skipped
                // part would add up. Further sub-meshes stay whole.
                MeshStore::Range& range = store.ranges[0];
                const int skipped = std::min(store.first_index, range.count);
                range.first += skipped;
                range.count = std::min(store.index_count, range.count - skipped);
            }
        }
    }
    store.stale_vertices = store.stale_indices = false;
    gl::CheckDraw("uploading mesh", mesh.name);
    return true;
}

} // namespace engine
