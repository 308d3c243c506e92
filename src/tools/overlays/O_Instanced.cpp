/*
 * Draws large numbers of simple shapes for each camera about to cull. Overlays enter a common list
 * when enabled, and the camera callback calls DrawMeshes on them. Thin edges, cylinders, faces and
 * boxes turn their stored positions into matrices for one shared mesh; thick edges record a
 * command buffer that cameras keep, and selected faces fill meshes of fixed size. New content
 * begins with StartAdding, followed by Add. The DeserializeOverlay methods read a whole record
 * before that, so a record that throws leaves the old content in place.
 */
#include "tools/overlays/O_Instanced.h"

#include "core/CheckFinite.h"
#include "core/RunState.h"
#include "engine/platform/ByteReader.h"
#include "link/ExecuteOp.h"
#include "render/ZozeRevezu.h"
#include "tools/overlays/OverlayDrawing.h"
#include "tools/overlays/SelectionAssets.h"

using namespace engine;

ENGINE_COMPONENT(O_InstancedEdges)
ENGINE_COMPONENT(O_InstancedCylinders)
ENGINE_COMPONENT(O_InstancedThickEdges)
ENGINE_COMPONENT(O_InstancedFaces)
ENGINE_COMPONENT(O_InstancedSelFaces)
ENGINE_COMPONENT(O_InstancedBoxEdges)

namespace {

constexpr size_t AT_ONCE = 500; // matrices of one draw

// All that are switched on, drawn for each camera that shows the model.
struct Enabled {
    std::vector<O_Instanced*> all;
    uint64_t listening = Camera::before_cull.Add([](Camera& camera) { Draw(camera); });
    ~Enabled() { Camera::before_cull.Remove(listening); }
    static void Draw(Camera& camera);
};
RunState<Enabled> enabled;

void Enabled::Draw(Camera& camera)
{
    // A camera that is switched off still counts if its object has an IDrawsModel.
    if (!camera.Enabled() && !camera.object->Get<IDrawsModel>())
        return;
    // Walks a copy, so an overlay that enters or leaves the list while drawing doesn't upset the
    // loop.
    for (O_Instanced* overlay : std::vector(enabled->all))
        overlay->DrawMeshes(camera);
}

// The vectors are columns: a mesh vertex (a, b, c) lands at origin + a * x + b * y + c * z.
Matrix4x4 Place(Vector3 x, Vector3 y, Vector3 z, Vector3 origin)
{
    return {Vector4(x, 0), Vector4(y, 0), Vector4(z, 0), Vector4(origin, 1)};
}

// Shapes that all overlays of a class have in common.
struct SharedMeshes {
    Owned<Mesh> edge, cylinder, triangle, box;
};
RunState<SharedMeshes> meshes;

Ref<Mesh> SharedMesh(Owned<Mesh>& kept, const char* name, void (*build)(Mesh&))
{
    // Built at the first request and handed out unchanged afterwards.
    if (!kept) {
        kept = Owned(Mesh::Create(name));
        build(*kept.Get());
        kept->ComputeBounds();
        kept->Changed();
    }
    return kept.Get();
}

// Runs along x from -1 to 1. Each side adds four vertices: cap and flank at the left end, then
// flank and cap at the right. Corners are doubled because cap and flank need different normals.
void BuildCylinder(Mesh& mesh)
{
    constexpr int SIDES = 8;
    constexpr float RADIUS = 0.0015f;
    auto& indices = mesh.sub_meshes.emplace_back().indices;
    for (int i = 0; i < SIDES; ++i) {
        const float angle = 2 * float(M_PI) * float(i) / SIDES;
        const Vector3 out(0, std::cos(angle), std::sin(angle));
        for (float x : {-1.0f, 1.0f}) {
            const Vector3 corner = out * RADIUS + Vector3(x, 0, 0), end(x, 0, 0);
            mesh.vertices.insert(mesh.vertices.end(), {corner, corner});
            if (x < 0)
                mesh.normals.insert(mesh.normals.end(), {end, out});
            else
                mesh.normals.insert(mesh.normals.end(), {out, end});
        }
        // The modulo joins the last side to the first: for i = 7, a is 28 and b is 0.
        const auto a = uint32_t(4 * i), b = uint32_t(4 * ((i + 1) % SIDES));
        indices.insert(indices.end(), {a + 1, b + 1, a + 2, b + 1, b + 2, a + 2});
        // Each cap is a fan around vertex 0 or 3. The first and last sides touch that vertex
        // already and would add triangles without area, so eight sides give six triangles a cap.
        if (i > 0 && i < SIDES - 1)
            indices.insert(indices.end(), {0, b, a, 3, a + 3, b + 3});
    }
}

void BuildTriangle(Mesh& mesh)
{
    constexpr float APART = 1e-6f; // so that both sides are drawn, each with its own normal
    for (float z : {-APART, APART}) {
        const Vector3 first(1, 0, z), second(0, 1, z);
        // Swapping the last two corners reverses the winding, which makes the two triangles face
        // opposite ways.
        mesh.vertices.insert(mesh.vertices.end(),
                             {Vector3(0, 0, z), z < 0 ? first : second, z < 0 ? second : first});
        const float side = z < 0 ? -1.0f : 1.0f; // shaders tell the sides by it
        mesh.uv.insert(mesh.uv.end(), 3, Vector4(side, side, 0, 0));
    }
    mesh.sub_meshes = {{Topology::Triangles, {0, 1, 2, 3, 4, 5}}};
    mesh.ComputeNormals();
}

void BuildBox(Mesh& mesh)
{
    // Each bit of the number picks the sign on one axis: corner 5 is (-1, 1, -1). The lines below
    // join corners that differ in a single bit.
    for (int corner = 0; corner < 8; ++corner)
        mesh.vertices.push_back(
            {corner & 1 ? -1.0f : 1.0f, corner & 2 ? -1.0f : 1.0f, corner & 4 ? -1.0f : 1.0f});
    mesh.sub_meshes = {{Topology::Lines,
                        {0, 1, 2, 3, 4, 5, 6, 7, 0, 2, 4, 6, 1, 3, 5, 7, 0, 4, 1, 5, 2, 6, 3, 7}}};
}

bool AllFinite(std::initializer_list<Vector3> points)
{
    return std::all_of(points.begin(), points.end(),
                       [](Vector3 p) { return CheckFinite::IsFinite(p); });
}

// How many records of so many vectors follow.
int ReadCount(const IDeserialization& deser, int count, int vectors_each)
{
    // Dividing the limit instead of multiplying the count avoids overflow. With three vectors
    // each, up to 5592405 pieces pass.
    if (count < 0 || count > (1 << 24) / vectors_each)
        throw BadRecord("an overlay with " + std::to_string(count) + " pieces");
    deser.CheckVectors(count * vectors_each);
    return count;
}

} // namespace

void O_Instanced::OnEnabled()
{
    enabled->all.push_back(this);
}
void O_Instanced::OnDisabled()
{
    // Leaves the list first, so no camera asks for a drawing once the resources are gone.
    std::erase(enabled->all, this);
    FreeResources();
}

// Perpendicular to d but not normalized: (0, 2, 0) gives (2, 0, 0) and (3, 0, 0) gives (0, 0, -3).
// The choice keeps the result from vanishing for a vertical d.
Vector3 O_Instanced::GetOrthogonal(Vector3 d)
{
    return std::abs(d.y) > std::abs(d.x) + std::abs(d.z) ? Vector3(d.y, -d.x, 0)
                                                         : Vector3(d.z, 0, -d.x);
}

void O_Instanced::DrawMeshes(Camera& camera)
{
    // Shared by the overlays that draw this way, so it is emptied before GetMatrices appends to
    // it.
    static std::vector<Matrix4x4> places; // kept for its memory
    places.clear();
    GetMatrices(places);
    DrawOptions options;
    options.camera = &camera;
    options.receive_shadows = receiveShadows;
    // 1200 matrices go out as 500, 500 and 200; with none, nothing is drawn.
    for (size_t at = 0; at < places.size(); at += AT_ONCE)
        DrawInstanced(GetMesh(), 0,
                      std::span(places).subspan(at, std::min(AT_ONCE, places.size() - at)),
                      material, options);
}

// ── Edges ──

void O_InstancedEdgesBase::StartAdding()
{
    positions.clear();
}
void O_InstancedEdgesBase::SerializeOverlay(ISerialization& ser)
{
    ser.Add(OverlayDrawing::GetMaterialColor(material));
    // The count travels as a float, which is exact for whole numbers up to 1 << 24, the same bound
    // that ReadCount puts on the vectors.
    ser.Add(float(positions.size()));
    for (const Pos& edge : positions) {
        ser.Add(edge.p1);
        ser.Add(edge.p2);
    }
}
void O_InstancedEdgesBase::DeserializeOverlay(IDeserialization& deser, Vector3)
{
    const Color color = deser.NextColor();
    std::vector<Pos> received;
    const int count = deser.NextInt();
    for (int i = ReadCount(deser, count, 2); i > 0; --i) {
        const Vector3 p1 = deser.NextVector3(), p2 = deser.NextVector3();
        received.push_back({p1, p2});
    }
    material = GetStandardMat(color);
    StartAdding();
    for (const Pos& edge : received)
        Add(edge.p1, edge.p2);
}

Ref<Material> O_InstancedEdges::GetStandardMat(Color col) const
{
    return SelectionAssets::GetMaterial(col);
}
Ref<Mesh> O_InstancedEdges::GetMesh()
{
    return SharedMesh(meshes->edge, "Edge", [](Mesh& mesh) {
        mesh.vertices = {{0, 0, 0}, {1, 0, 0}};
        mesh.sub_meshes = {{Topology::Lines, {0, 1}}};
    });
}
void O_InstancedEdges::GetMatrices(std::vector<Matrix4x4>& places) const
{
    for (const Pos& edge : positions) {
        // The mesh runs from 0 to 1 along x, so x alone carries it from p1 to p2. The other two
        // axes only complete the matrix.
        const Vector3 x = transform->VectorToWorld(edge.p2 - edge.p1), y = GetOrthogonal(x);
        places.push_back(Place(x, y, glm::cross(x, y), transform->PointToWorld(edge.p1)));
    }
}
void O_InstancedEdges::DuplicateToBlinkAfterAccept(OverlayList& ovlist, ExecuteOp& execute_op)
{
    Ref<O_InstancedEdges> copy = ovlist.NextOverlay(Ref<O_InstancedEdges>(this));
    // The copy has its own positions, so it keeps them when this overlay starts adding again.
    copy->positions = positions;
    copy->material = execute_op.GetBlinkMat(Topology::Lines, overlay_for_removal);
}

void O_InstancedCylinders::StartAdding()
{
    O_InstancedEdges::StartAdding();
    // Back to normal with each new content, so another thickness has to be set after StartAdding.
    relative_thickness = 1;
}
Ref<Mesh> O_InstancedCylinders::GetMesh()
{
    return SharedMesh(meshes->cylinder, "Cylinder", BuildCylinder);
}
void O_InstancedCylinders::GetMatrices(std::vector<Matrix4x4>& places) const
{
    const float cap = 0.00075f * relative_thickness; // metres beyond each end
    for (const Pos& edge : positions) {
        const Vector3 along = transform->VectorToWorld(edge.p2 - edge.p1);
        const float length = glm::length(along);
        // Too short to give a direction, and the length is divided by below.
        if (length < 1e-5f)
            continue;
        // Unit vectors in world space, so the thickness depends neither on the edge's length nor
        // on the model's scale.
        const Vector3 y = Normalized(GetOrthogonal(along)), z = Normalized(glm::cross(along, y));
        // The mesh reaches 1 to either side of its middle, so this axis is half the edge plus the
        // cap. For a length of 0.1 the factor is 0.5075, which gives 0.05 + 0.00075.
        places.push_back(Place(along * (cap / length + 0.5f), y * relative_thickness,
                               z * relative_thickness,
                               transform->PointToWorld((edge.p1 + edge.p2) * 0.5f)));
    }
}

// ── Thick edges ──

Ref<Material> O_InstancedThickEdges::GetStandardMat(Color col) const
{
    return SelectionAssets::GetSelectedEdgeMaterial(col);
}
void O_InstancedThickEdges::StartAdding()
{
    O_InstancedEdgesBase::StartAdding();
    // The next DrawMeshes records the commands anew.
    up_to_date = false;
}
void O_InstancedThickEdges::FreeResources()
{
    // Cameras still hold the command buffer, so it is detached before it is released below. Those
    // that are gone by now are skipped.
    for (const Ref<Camera>& camera : activated_cameras)
        if (camera)
            camera->Detach(Stage::BeforeTransparent, commands.Get());
    activated_cameras.clear();
    batches.clear();
    commands = {};
    place = {};
    up_to_date = false;
}

void O_InstancedThickEdges::DrawMeshes(Camera& camera)
{
    // With no positions but batches left over, it goes on: Record then clears the commands that
    // cameras would otherwise keep drawing.
    if (positions.empty() && batches.empty())
        return;
    if (!commands) {
        commands = Owned(CommandBuffer::Create("O_InstancedThickEdges"));
        place = Owned(GpuBuffer::Create(1, sizeof(Matrix4x4), CONSTANT));
    }
    // A camera keeps the buffer once attached, so attaching it at each call would draw the edges
    // several times.
    if (std::find(activated_cameras.begin(), activated_cameras.end(), Ref<Camera>(&camera)) ==
        activated_cameras.end()) {
        camera.Attach(Stage::BeforeTransparent, commands.Get());
        activated_cameras.emplace_back(&camera);
    }
    if (!up_to_date)
        Record();
    // Written at each call, so moving the model needs no new recording.
    const Matrix4x4 to_world = transform->LocalToWorld();
    place->Write(&to_world, 0, 1);
}

void O_InstancedThickEdges::Record()
{
    // Two triangles over the four corners of each edge; the same for every batch.
    static RunState<Owned<GpuBuffer>> quads;
    if (!*quads) {
        std::vector<uint16_t> indices;
        for (size_t first = 0; first < 4 * BATCH_SIZE; first += 4)
            for (size_t corner : {0, 1, 2, 1, 3, 2})
                indices.push_back(uint16_t(first + corner));
        *quads = Owned(GpuBuffer::Create(int(indices.size()), sizeof(uint16_t), INDEX));
        (*quads)->Write(indices.data(), 0, int(indices.size()));
    }
    const auto program = Resource<ComputeProgram>("OverlayThickEdgeEnds");
    static const Prop EDGES("EdgeBuffer"), PROJECTED("cb_projpos"), COUNT("edge_count");

    // Rounds up, so one edge more than BATCH_SIZE makes two batches. Batches that remain keep
    // their buffers.
    batches.resize((positions.size() + BATCH_SIZE - 1) / BATCH_SIZE);
    commands->Clear();
    commands->SetConstants("CBufModelTransformMatrix", place.Get(), 0, sizeof(Matrix4x4));
    size_t first = 0;
    for (Batch& batch : batches) {
        const auto count = int(std::min(BATCH_SIZE, positions.size() - first));
        // Made at full size even for a few edges, so a later recording with more can reuse them.
        if (!batch.points) {
            batch.points = Owned(GpuBuffer::Create(2 * BATCH_SIZE, sizeof(Vector3), STORAGE));
            batch.projected = Owned(GpuBuffer::Create(2 * BATCH_SIZE, sizeof(Vector4), STORAGE));
        }
        // The edges are copied as a bare run of vectors, which padding in Pos would break.
        static_assert(sizeof(Pos) == 2 * sizeof(Vector3));
        batch.points->Write(&positions[first], 0, 2 * count);
        commands->Set(EDGES, batch.points.Get());
        commands->Set(PROJECTED, batch.projected.Get());
        commands->Set(COUNT, count);
        const int kernel = program->FindKernel("PROJECT"), width = program->GroupWidth(kernel);
        // Rounds up to whole groups: 65 edges in groups of 64 need two.
        commands->Dispatch(program, kernel, (count + width - 1) / width);
        Vertices corners;
        corners.count = 6 * count;
        corners.indices = quads->Get();
        corners.index_bytes = sizeof(uint16_t);
        // The matrix is the identity because the model's transform is bound above, in the place
        // buffer.
        commands->DrawProcedural(Topology::Triangles, corners, Matrix4x4(1), material, 0);
        first += BATCH_SIZE;
    }
    up_to_date = true;
}

// ── Faces ──

Ref<Mesh> O_InstancedFaces::GetMesh()
{
    return SharedMesh(meshes->triangle, "Triangle", BuildTriangle);
}
void O_InstancedFaces::Add(Vector3 p1, Vector3 p2, Vector3 p3)
{
    // A triangle with a corner that isn't finite is dropped silently, so fewer may be stored than
    // were added.
    if (AllFinite({p1, p2, p3}))
        positions.push_back({p1, p2, p3});
}
void O_InstancedFaces::GetMatrices(std::vector<Matrix4x4>& places) const
{
    for (const Pos& t : positions) {
        // The mesh has its corners at (0, 0), (1, 0) and (0, 1), so these two axes put them on p1,
        // p2 and p3.
        const Vector3 x = transform->VectorToWorld(t.p2 - t.p1);
        const Vector3 y = transform->VectorToWorld(t.p3 - t.p1);
        const Vector3 normal = glm::cross(x, y);
        const float length = glm::length(normal);
        // Triangles with almost no area have no usable normal. Dividing by the length makes the
        // third axis a unit vector, which keeps the gap between the two sides independent of the
        // triangle's size.
        if (length >= 1e-10f)
            places.push_back(Place(x, y, normal / length, transform->PointToWorld(t.p1)));
    }
}
void O_InstancedFaces::DuplicateToBlinkAfterAccept(OverlayList& ovlist, ExecuteOp& execute_op)
{
    Ref<O_InstancedFaces> copy = ovlist.NextOverlay(Ref<O_InstancedFaces>(this));
    copy->positions = positions;
    copy->material = execute_op.GetBlinkMat(Topology::Triangles, overlay_for_removal);
}
void O_InstancedFaces::SerializeOverlay(ISerialization& ser)
{
    ser.AddPlainOrSilhouetteMat(material);
    ser.Add(float(positions.size()));
    for (const Pos& t : positions)
        for (Vector3 corner : {t.p1, t.p2, t.p3})
            ser.Add(corner);
}
void O_InstancedFaces::DeserializeOverlay(IDeserialization& deser, Vector3)
{
    const Ref<Material> mat = deser.NextPlainOrSilhouetteMat();
    std::vector<Pos> received;
    const int count = deser.NextInt();
    for (int i = ReadCount(deser, count, 3); i > 0; --i)
        received.push_back({deser.NextVector3(), deser.NextVector3(), deser.NextVector3()});
    material = mat;
    StartAdding();
    for (const Pos& t : received)
        Add(t.p1, t.p2, t.p3);
}

// ── Selected faces ──

void O_InstancedSelFaces::StartAdding()
{
    // Only rewinds. The batches keep their old corners, so that new faces can be compared with
    // them.
    added = old_left = 0;
    found_difference.reset();
}

void O_InstancedSelFaces::AddOther(Vector3 p1, Vector3 p2, Vector3 p3)
{
    if (!AllFinite({p1, p2, p3}))
        return;
    constexpr size_t VERTICES = 3 * BATCH_SIZE;
    const size_t number = added / VERTICES, at = added % VERTICES;
    // Points old at the stored corners for this position and starts over with Add. Since at is a
    // multiple of 3 below VERTICES, old_left is at least 1 by then.
    if (!found_difference && old_left == 0 && number < batches.size()) { // the next batch begins
        old = &batches[number]->vertices[at];
        old_left = (VERTICES - at) / 3;
        return Add(p1, p2, p3);
    }
    old_left = 0;
    // Remembers the first batch that differs. From here on faces are written without comparing,
    // and DrawMeshes uploads from that batch onwards.
    if (!found_difference)
        found_difference = number;
    // A batch gets its full size and its final indices at once; later changes touch only vertices
    // and colours.
    if (number == batches.size()) {
        Mesh& made = *batches.emplace_back(Mesh::Create("Selected faces")).Get();
        made.vertices.resize(VERTICES);
        made.colors.resize(VERTICES);
        made.sub_meshes.resize(1);
        made.sub_meshes[0].indices.resize(VERTICES);
        std::iota(made.sub_meshes[0].indices.begin(), made.sub_meshes[0].indices.end(), 0u);
        made.Changed();
    }
    added += 3;

    // The pattern on a face runs along the axes that it lies in.
    constexpr float NEARLY = 0.9999f;
    // The absolute value makes the winding irrelevant. The largest component decides: x marks the
    // first channel, z the second, and y leaves both at 0. The tolerance settles near ties in
    // favour of x, so rounding doesn't flip a slanted face.
    const Vector3 n = glm::abs(glm::cross(p2 - p1, p1 - p3));
    std::array<uint8_t, 4> direction{0, 0, 0, 0};
    if (n.x >= NEARLY * std::max(n.y, n.z))
        direction[0] = 255;
    else if (n.z >= NEARLY * std::max(n.x, n.y))
        direction[1] = 255;
    Mesh& batch = *batches[number].Get();
    std::copy_n(std::array{p1, p2, p3}.begin(), 3, batch.vertices.begin() + ptrdiff_t(at));
    std::fill_n(batch.colors.begin() + ptrdiff_t(at), 3, direction);
}

// Pads the last batch with triangles without area, which hide corners left from earlier content,
// and drops the batches beyond it. The count is then put back, so the padding is neither
// serialized nor in the way of further faces.
void O_InstancedSelFaces::FillLastBatch()
{
    const size_t own = added;
    while (added % (3 * BATCH_SIZE) != 0)
        Add(Vector3(0), Vector3(0), Vector3(0));
    batches.resize(added / (3 * BATCH_SIZE));
    added = own;
    // The padding has moved past the real end, so the next face has to find its place for
    // comparing again.
    old_left = 0;
}

void O_InstancedSelFaces::DrawMeshes(Camera& camera)
{
    if (added == 0)
        return;
    FillLastBatch();
    Properties block;
    // Goes into a property block, so the material itself keeps its value.
    if (auto scale = material->Get<float>("_InvScale"))
        block.Set("_InvScale", *scale * transform->WorldScale().y);
    DrawOptions options;
    options.camera = &camera;
    options.block = &block;
    for (size_t i = 0; i < batches.size(); ++i) {
        // Batches before the first difference still hold what was uploaded earlier.
        if (found_difference && i >= *found_difference) {
            batches[i]->ComputeBounds();
            batches[i]->VerticesChanged();
        }
        Draw(batches[i].Get(), 0, transform->LocalToWorld(), material, options);
    }
    // The next camera draws the same batches without uploading them again.
    found_difference.reset();
}
void O_InstancedSelFaces::FreeResources()
{
    batches.clear();
    // Rewinds as well, or added would point into batches that no longer exist.
    StartAdding();
}
void O_InstancedSelFaces::SerializeOverlay(ISerialization& ser)
{
    ser.Add(OverlayDrawing::GetMaterialColor(material));
    ser.Add(float(added / 3));
    // The running number of a corner splits into its batch and its place there. It stops at added,
    // before the padding.
    for (size_t i = 0; i < added; ++i)
        ser.Add(batches[i / (3 * BATCH_SIZE)]->vertices[i % (3 * BATCH_SIZE)]);
}
void O_InstancedSelFaces::DeserializeOverlay(IDeserialization& deser, Vector3)
{
    const Color color = deser.NextColor();
    const int count = deser.NextInt();
    // Allocated only after ReadCount has accepted the number.
    std::vector<Vector3> corners(size_t(3 * ReadCount(deser, count, 3)));
    for (Vector3& corner : corners)
        corner = deser.NextVector3();
    material = SelectionAssets::GetSelectedFaceRemoteMaterial(color);
    StartAdding();
    for (size_t i = 0; i < corners.size(); i += 3)
        Add(corners[i], corners[i + 1], corners[i + 2]);
}

// ── Boxes ──

Ref<Mesh> O_InstancedBoxEdges::GetMesh()
{
    return SharedMesh(meshes->box, "Box", BuildBox);
}
void O_InstancedBoxEdges::Add(const NotAlignedBounds& box)
{
    if (AllFinite({box.center, box.dx, box.dy, box.dz}))
        positions.push_back(box);
}
void O_InstancedBoxEdges::GetMatrices(std::vector<Matrix4x4>& places) const
{
    // The mesh spans -1 to 1, so dx, dy and dz reach from the center to the faces, and corner (1,
    // 1, 1) lands at center + dx + dy + dz.
    for (const NotAlignedBounds& box : positions)
        places.push_back(Place(transform->VectorToWorld(box.dx), transform->VectorToWorld(box.dy),
                               transform->VectorToWorld(box.dz),
                               transform->PointToWorld(box.center)));
}
void O_InstancedBoxEdges::SerializeOverlay(ISerialization& ser)
{
    ser.Add(OverlayDrawing::GetMaterialColor(material));
    ser.Add(float(positions.size()));
    for (const NotAlignedBounds& box : positions)
        for (Vector3 v : {box.center, box.dx, box.dy, box.dz})
            ser.Add(v);
}
void O_InstancedBoxEdges::DeserializeOverlay(IDeserialization& deser, Vector3)
{
    const Color color = deser.NextColor();
    std::vector<NotAlignedBounds> received;
    const int count = deser.NextInt();
    for (int i = ReadCount(deser, count, 4); i > 0; --i) {
        // Read into locals first, because the order in which the arguments of a call are evaluated
        // isn't fixed.
        const Vector3 center = deser.NextVector3(), dx = deser.NextVector3();
        const Vector3 dy = deser.NextVector3(), dz = deser.NextVector3();
        received.emplace_back(center, dx, dy, dz);
    }
    material = SelectionAssets::GetUnlitMaterial(color);
    StartAdding();
    for (const NotAlignedBounds& box : received)
        Add(box);
}
