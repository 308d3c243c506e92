#include "tools/overlays/O_Shapes.h"

#include "engine/platform/ByteReader.h"
#include "engine/platform/Text.h"
#include "link/ExecuteOp.h"
#include "link/IUserSide.h"
#include "tools/overlays/NoteRibbons.h"
#include "tools/overlays/O_Geometry.h"
#include "tools/overlays/SelectionAssets.h"

using namespace engine;

ENGINE_COMPONENT(O_Cylinder)
ENGINE_COMPONENT(O_Mesh)
ENGINE_COMPONENT(O_TextHint)

// ── Cylinders ──

void O_Cylinder::InitResources()
{
    mesh_renderer = object->Below<Renderer>(true).at(0);
    mesh_renderer->receive_shadows = false;
}
void O_Cylinder::SetMaterial(Ref<Material> mat)
{
    mesh_renderer->materials.assign(1, mat);
}
void O_Cylinder::SetPosition(Vector3 p1, Vector3 p2, float new_thickness)
{
    p1p2 = p2 - p1;
    thickness = new_thickness;
    AdjustCylinderTransform(*transform, p1, p2, thickness, true);
}

void O_Cylinder::AdjustCylinderTransform(Transform& tr, Vector3 p1, Vector3 p2, float thickness,
                                         bool inside_model)
{
    constexpr float DRAWN = 0.6f; // of the thickness asked for
    static const Quaternion LONG_SIDE_FORWARD = Euler({90, 0, 0});
    const Vector3 along = p2 - p1;
    tr.SetLocalPosition((p1 + p2) * 0.5f);
    tr.SetLocalRotation(glm::dot(along, along) >= 1e-10f ? Look(along) * LONG_SIDE_FORWARD
                                                         : LONG_SIDE_FORWARD);
    float t = DRAWN * thickness;
    if (inside_model)
        t *= float(SelectionAssets::Current().correction_model_scale);
    tr.SetLocalScale({t, (glm::length(along) + t) / 2, t});
}

void O_Cylinder::SerializeOverlay(ISerialization& ser)
{
    const Vector3 middle = transform->LocalPosition();
    ser.Add(middle - p1p2 * 0.5f);
    ser.Add(middle + p1p2 * 0.5f);
    ser.Add(-thickness); // negative: a material follows
    if (thickness > 0)
        ser.AddPlainOrSilhouetteMat(mesh_renderer->materials.at(0));
}
void O_Cylinder::DeserializeOverlay(IDeserialization& deser, Vector3)
{
    const Vector3 p1 = deser.NextVector3(), p2 = deser.NextVector3();
    const float width = deser.NextFloat();
    Ref<Material> mat = width < 0 ? deser.NextPlainOrSilhouetteMat() : Ref<Material>();
    SetPosition(p1, p2, std::abs(width));
    if (mat)
        SetMaterial(mat);
}

// ── Meshes ──

void O_Mesh::InitResources()
{
    mesh_renderer = object->Get<Renderer>();
    mesh_renderer->receive_shadows = false;
    mesh_filter = object->Get<MeshHolder>();
}
void O_Mesh::FreeResources()
{
    mesh_filter->mesh = nullptr;
    mesh = {};
}

Mesh& O_Mesh::NewMesh(Ref<Material> mat, Ref<Material> mat2)
{
    mesh_renderer->materials = mat2 ? std::vector{mat, mat2} : std::vector{mat};
    // The same mesh again, emptied: what it held is drawn no more.
    if (!mesh)
        mesh = Owned(Mesh::Create(object->name));
    Mesh& m = *mesh.Get();
    m.vertices.clear();
    m.normals.clear();
    m.colors.clear();
    m.uv.clear();
    m.sub_meshes.clear();
    m.bounds = {};
    m.Changed();
    mesh_filter->mesh = mesh.Get();
    return m;
}

void O_Mesh::DuplicateToBlinkAfterAccept(OverlayList& ovlist, ExecuteOp& execute_op)
{
    if (!mesh)
        return;
    Ref<O_Mesh> copy = ovlist.NextOverlay(Ref<O_Mesh>(this));
    const Mesh& from = *mesh.Get();
    Mesh& to = copy->NewMesh({});
    to.vertices = from.vertices;
    to.normals = from.normals;
    to.colors = from.colors;
    to.uv = from.uv;
    to.sub_meshes = from.sub_meshes;
    to.bounds = from.bounds;
    to.Changed();
    copy->mesh_renderer->materials.clear();
    for (const SubMesh& part : to.sub_meshes)
        copy->mesh_renderer->materials.push_back(
            execute_op.GetBlinkMat(part.topology, overlay_for_removal));
}

namespace {
constexpr int HAS_NORMALS = 0x10000, TOPOLOGY_SHIFT = 20, LARGEST = 65535;

void WriteShape(ISerialization& ser, Topology topology, std::span<const Vector3> vertices,
                std::span<const Vector3> normals, std::span<const uint32_t> indices)
{
    if (vertices.empty() || vertices.size() > LARGEST || indices.size() > LARGEST) {
        ser.Add(0.0f);
        ser.AddUShort(0);
        return;
    }
    const bool with_normals = normals.size() == vertices.size();
    ser.Add(float(int(topology) << TOPOLOGY_SHIFT | (with_normals ? HAS_NORMALS : 0) |
                  int(vertices.size())));
    for (const Vector3& vertex : vertices)
        ser.Add(vertex);
    if (with_normals) {
        // Flat and mirrored ones survive; others come back as the first.
        ser.Add(normals[0]);
        for (size_t i = 1; i < normals.size(); ++i)
            ser.AddSByte(glm::dot(normals[i], normals[0]) < 0 ? -1 : 1);
    }
    ser.AddUShort(uint16_t(indices.size()));
    for (uint32_t index : indices)
        ser.AddUShort(uint16_t(index));
}
} // namespace

void O_Mesh::SerializeOverlay(ISerialization& ser)
{
    const auto& materials = mesh_renderer->materials;
    ser.AddPlainOrSilhouetteMat(materials.empty() ? Ref<Material>() : materials[0]);
    ser.AddPlainOrSilhouetteMat(materials.size() < 2 ? Ref<Material>() : materials[1]);
    const Mesh* m = mesh ? &*mesh.Get() : nullptr;
    if (materials.empty() || !m || m->sub_meshes.empty())
        WriteShape(ser, Topology::Triangles, {}, {}, {});
    else if (materials[0] && NoteRibbons::IsNoteMaterial(*materials[0])) {
        // Others see a stroke as the line in its middle.
        const auto line = NoteRibbons::BrokenLineRenderer::GetSkeletonLine(*m);
        WriteShape(ser, Topology::Lines, line.vertices, {}, line.indices);
    } else
        WriteShape(ser, m->sub_meshes[0].topology, m->vertices, m->normals,
                   m->sub_meshes[0].indices);
}

void O_Mesh::DeserializeOverlay(IDeserialization& deser, Vector3)
{
    const Ref<Material> mat = deser.NextPlainOrSilhouetteMat(),
                        mat2 = deser.NextPlainOrSilhouetteMat();
    const int header = deser.NextInt();
    SubMesh part;
    part.topology = RecordedTopology(header >> TOPOLOGY_SHIFT);
    std::vector<Vector3> vertices(size_t(deser.CheckVectors(header & (HAS_NORMALS - 1))));
    for (Vector3& vertex : vertices)
        vertex = deser.NextVector3();
    std::vector<Vector3> normals;
    if (header & HAS_NORMALS) {
        const Vector3 first = deser.NextVector3();
        for (size_t i = 0; i < vertices.size(); ++i)
            normals.push_back(i == 0 || deser.NextSByte() >= 0 ? first : -first);
    }
    part.indices.resize(deser.NextUShort());
    for (uint32_t& index : part.indices) {
        index = deser.NextUShort();
        if (index >= vertices.size())
            throw BadRecord("a mesh with an index beyond its vertices");
    }
    Mesh& m = NewMesh(mat, mat2);
    m.vertices = std::move(vertices);
    m.normals = std::move(normals);
    m.sub_meshes = {std::move(part)};
    m.ComputeBounds();
    m.Changed();
}

// ── Labels ──

void O_TextHint::ChangeText(const std::string& text)
{
    ui_text->text = ui_seethrough_text->text = text;
    if (measured_text != text) {
        measured_text = text;
        measured = ui_text->Preferred({2000, 1000});
    }
}
void O_TextHint::ChangeColor(Color color)
{
    constexpr float THROUGH = 0.7f; // a hand often hides what it measures
    ui_text->color = color;
    color.a *= THROUGH;
    ui_seethrough_text->color = color;
}
std::array<Vector3, 4> O_TextHint::Corners() const
{
    const auto [center, rotation, size] = GetClickZone();
    const Vector3 x = rotation * Vector3(size.x / 2, 0, 0),
                  y = rotation * Vector3(0, size.y / 2, 0);
    return {center - x - y, center + x - y, center + x + y, center - x + y};
}
IDistanceLabel::ClickZone O_TextHint::GetClickZone() const
{
    const Transform& text = *ui_text->transform;
    return {text.Position(), text.Rotation(), measured * Vector2(text.WorldScale())};
}

void O_TextHint::SetPositionAndText(Vector3 p1, Vector3 p2, int color_index,
                                    const std::string& text, std::optional<Vector3> pcenter,
                                    bool from_near_headset)
{
    constexpr float GROWS_FROM = 1.8f; // metres from the head
    ChangeText(from_near_headset ? std::string(2 * ToUtf16(text).size(), ' ') + text : text);
    ChangeColor(color_index);

    const Transform& parent = *transform->Parent();
    const float parent_scale = parent.WorldScale().y;
    const Vector3 head = UserHead()->Position();
    const Vector3 along = parent.VectorToWorld(p2 - p1);
    Vector3 way = parent.PointToWorld(p1) - head;
    if (const float length2 = glm::dot(along, along); length2 > 0)
        way -= along * (glm::dot(way, along) / length2);
    transform->SetLocalScale(Vector3(std::max(glm::length(way) / GROWS_FROM, 1.0f) / parent_scale));
    transform->SetRotation({1, 0, 0, 0});

    Vector3 at = pcenter.value_or((p1 + p2) * 0.5f);
    if (from_near_headset && glm::distance(at, p1) > 1 / parent_scale)
        at = p1 + Normalized(at - p1) / parent_scale; // a metre from the hand
    transform->SetLocalPosition(at);
    if (!from_near_headset) { // its letters would lean into the wall on which the line lies
        constexpr float BEFORE = 0.04f; // metres, for letters that haven't grown
        const Vector3 place = transform->Position();
        transform->SetPosition(place +
                               Normalized(head - place) * (BEFORE * transform->WorldScale().y));
    }

    const Vector3 to_head = head - transform->Position();
    Vector3 up(0, 1, 0), forward = along;
    if (!from_near_headset) {
        up = glm::cross(to_head, along);
        forward = glm::cross(up, along);
    }
    if (glm::dot(forward, forward) < 1e-10f)
        transform->SetRotation(Look(-to_head));
    else
        transform->SetRotation(Look(forward, up.y < -0.001f ? -up : up));
}

void O_TextHint::SerializeOverlay(ISerialization& ser)
{
    ser.Add(transform->LocalPosition());
    ser.Add(transform->LocalRotation());
    const std::u16string text = ToUtf16(ui_text->text);
    ser.Add(float(text.size()));
    for (char16_t unit : text)
        ser.Add(float(unit));
    ser.Add(ui_text->color);
}
void O_TextHint::DeserializeOverlay(IDeserialization& deser, Vector3 scale)
{
    constexpr size_t LONGEST = 500; // each letter takes a kilobyte
    const Vector3 position = deser.NextVector3();
    const Quaternion rotation = deser.NextQuaternion();
    const int length = deser.NextInt();
    if (length < 0)
        throw BadRecord("a label with a length of " + std::to_string(length));
    std::u16string text;
    for (int i = 0; i < length; ++i)
        if (const auto unit = char16_t(deser.NextInt()); text.size() < LONGEST)
            text.push_back(unit);
    const Color color = deser.NextColor();
    transform->SetLocalPosition(position);
    transform->SetLocalRotation(rotation);
    transform->SetLocalScale(scale);
    ChangeText(ToUtf8(text));
    ChangeColor(color);
}
