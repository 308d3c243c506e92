#include "files/DefinitionWriter.h"

#include "core/CheckFinite.h"
#include "engine/platform/Text.h"
#include "geometry/OwnFrame.h"
#include "geometry/SourceMaterial.h"
#include "geometry/TextDefinition.h"
#include "render/TextureProjection.h"
#include "wire/KApplyGeometry.h"
#include "wire/QEntity.h"

void DefinitionWriter::Write(const ComponentDefinition& cdef)
{
    payload.clear();
    dyncomps.clear();
    placed.clear();
    edges.clear();
    edge_places.clear();
    next_id = 1;

    const OwnFrame own(cdef);
    for (auto& fedef : own.fedefs)
        if (auto face = fedef->IfFace())
            WriteFace(*face);
        else
            Info(fedef->IfEdge()->AsEdge()).standalone = true;
    for (const EdgeInfo& info : edges)
        WriteEdge(info);
    for (auto& [id, matrix] : own.placements) {
        const auto placement = cdef.Subgroup(id);
        if (placement->cdef->is_image)
            WriteImage(*placement, matrix);
        else
            WriteGroup(*placement, matrix);
    }
    for (auto& text : own.texts)
        WriteText(*text);
}

// ── Parts of an entity ──

size_t DefinitionWriter::BeginEntity(int id)
{
    payload.insert(payload.end(), {0, double(id)});
    return payload.size() - 2;
}

void DefinitionWriter::EndEntity(size_t begin, int kind)
{
    constexpr double KINDS = 1024;
    payload[begin] = double(payload.size() - begin) * KINDS + kind;
}

void DefinitionWriter::AddPoint(const Vector3d& point)
{
    const size_t at = payload.size();
    payload.resize(at + 3);
    KApplyGeometry::CopyVec3(point, payload, at);
}

void DefinitionWriter::AddMatrix(const Matrix4x4d& matrix)
{
    const auto numbers = KApplyGeometry::Matrix16a(matrix);
    payload.insert(payload.end(), numbers.begin(), numbers.end());
}

DefinitionWriter::StoredMaterial DefinitionWriter::Stored(const SourceMaterial* material) const
{
    const auto found = materials.find(material);
    return found == materials.end() ? StoredMaterial() : found->second;
}

// ── Faces and edges ──

void DefinitionWriter::WriteFace(const FaceDefinition& face)
{
    const size_t begin = BeginEntity(next_id++);
    KApplyGeometry::AppendDirection(face.plane.normal, payload);
    payload.push_back(Stored(face.mat1.get()).index);
    payload.push_back(Stored(face.mat2.get()).index);
    int kind = QEntity::T_FACE;
    const auto [front, back] = KeptPositions(face); // an export takes them from the file
    if (WriteTexturePosition(front.get(), face.mat1.get()))
        kind |= QEntity::FL_FACE_UV1;
    if (WriteTexturePosition(back.get(), face.mat2.get()))
        kind |= QEntity::FL_FACE_UV2;
    constexpr double HOLE_FOLLOWS = 0.5, END = 0;
    WriteLoop(face.loop);
    for (const Loop& hole : face.holes) {
        payload.push_back(HOLE_FOLLOWS);
        WriteLoop(hole);
    }
    payload.push_back(END);
    EndEntity(begin, kind);
}

// A number that becomes `value` when it is read, which is in single precision and times `size`.
static double Unscaled(float value, float size)
{
    const float near = value / size;
    for (float candidate : {near, std::nextafter(near, INFINITY), std::nextafter(near, -INFINITY)})
        if (candidate * size == value)
            return candidate;
    return near;
}

bool DefinitionWriter::WriteTexturePosition(const FaceUV* uv, const SourceMaterial* material)
{
    if (!uv)
        return false;
    const StoredMaterial stored = Stored(material);
    auto repeats = [&](const engine::Vector3& side) {
        return Vector3d(Unscaled(side.x, stored.width), Unscaled(side.y, stored.height), side.z);
    };
    constexpr double NO_BASE = 1e300;
    const bool has_base = CheckFinite::IsFinite((*uv)[0]);
    const Vector3d base = has_base ? repeats((*uv)[0]) : Vector3d(0, 0, 1);
    auto add = [&](const Vector3d& triple) {
        payload.insert(payload.end(), {triple.x, triple.y, triple.z});
    };
    add(has_base ? base : Vector3d(NO_BASE, NO_BASE, NO_BASE));
    for (size_t i : {1, 3, 2}) // the desktop's order
        add(repeats((*uv)[i]) * QCommand::SCALE + base);
    return true;
}

DefinitionWriter::EdgeInfo& DefinitionWriter::Info(const SymEdge& edge)
{
    const auto [place, is_new] = edge_places.try_emplace(edge, edges.size());
    if (is_new)
        edges.push_back({edge, next_id++});
    return edges[place->second];
}

// Begins with the closing edge.
void DefinitionWriter::WriteLoop(const Loop& loop)
{
    const size_t length = size_t(loop.Length());
    for (size_t to = 0; to < length; to++) {
        const size_t from = to > 0 ? to - 1 : length - 1;
        EdgeInfo& info = Info({loop[from], loop[to]});
        const bool backwards = loop[to] == info.edge.v1;
        payload.push_back(backwards ? -info.id : info.id);
        if (!loop.EdgeHidden(from))
            info.soft = false;
        if (loop.HasCustomNormals() && loop.EdgeSmooth(from)) {
            info.normal1 = loop.PackedNormal(backwards ? to : from);
            info.normal2 = loop.PackedNormal(backwards ? from : to);
        }
    }
}

void DefinitionWriter::WriteEdge(const EdgeInfo& info)
{
    const size_t begin = BeginEntity(info.id);
    AddPoint(info.edge.v1);
    AddPoint(info.edge.v2);
    int kind = QEntity::T_EDGE;
    if (!info.standalone) {
        if (info.soft)
            kind |= QEntity::FL_EDGE_SOFT;
        if (info.normal1 != 0 && info.normal2 != 0) {
            kind |= QEntity::FL_EDGE_SMOOTH;
            for (uint32_t normal : {info.normal1, info.normal2})
                KApplyGeometry::AppendDirection(Vector3d(Loop::NonZeroUnpackNormal(normal)),
                                                payload);
        }
    }
    EndEntity(begin, kind);
}

// ── What is placed inside ──

int DefinitionWriter::WriteLayerAndShadows(const GroupDefinition& placement)
{
    int flags = 0;
    if (placement.group_layer >= 0) {
        flags |= QEntity::FL_GROUP_LAYER;
        payload.push_back(placement.group_layer);
    }
    const int shadows =
        (placement.no_casts_shadows ? QEntity::FL_GROUPMORE_NO_CASTS_SHADOWS : 0) |
        (placement.no_receives_shadows ? QEntity::FL_GROUPMORE_NO_RECEIVES_SHADOWS : 0);
    if (shadows != 0) {
        flags |= QEntity::FL_GROUP_MOREFLAGS;
        payload.push_back(shadows);
    }
    return flags;
}

void DefinitionWriter::WriteGroup(const GroupDefinition& group, const Matrix4x4d& matrix)
{
    if (!group.cdef->cdef_id)
        return;
    const int id = next_id++;
    const size_t begin = BeginEntity(id);
    int kind = QEntity::T_GROUP;
    if (group.cdef->is_component_instance)
        kind |= QEntity::FL_GROUP_IS_COMPONENT;
    if (group.locked)
        kind |= QEntity::FL_GROUP_LOCKED;
    payload.push_back(*group.cdef->cdef_id);
    payload.push_back(Stored(group.material.get()).index);
    AddMatrix(matrix);
    if (group.animation) {
        kind |= QEntity::FL_GROUP_ANIMATION;
        WriteAnimation(*group.animation);
    }
    kind |= WriteLayerAndShadows(group);
    EndEntity(begin, kind);

    if (group.dyn_comp_attrs)
        dyncomps.push_back({id, group.dyn_comp_attrs->attrs});
    placed.push_back({group.cdef, matrix});
}

void DefinitionWriter::WriteAnimation(const GroupDefinition::Animation& animation)
{
    auto value = [&](double own) {
        return animation.variable < animation.RotFirst ? KApplyGeometry::Scale(own) : own;
    };
    payload.insert(payload.end(), {double(animation.variable), 0, value(animation.minimum),
                                   value(animation.maximum), animation.speed, animation.ease_in,
                                   animation.ease_out, double(animation.sequence.size())});
    for (float step : animation.sequence)
        payload.push_back(value(step));
}

void DefinitionWriter::WriteImage(const GroupDefinition& image, const Matrix4x4d& matrix)
{
    const FaceEdgeList& content = image.cdef->FacesEdges();
    const FaceDefinition* face = content.empty() ? nullptr : content[0]->IfFace();
    if (!face)
        return;
    const size_t begin = BeginEntity(next_id++);
    payload.push_back(Stored(face->mat1.get()).index);
    AddMatrix(matrix);
    const int flags = WriteLayerAndShadows(image);
    EndEntity(begin, QEntity::T_IMAGE | flags);
}

void DefinitionWriter::WriteText(const TextDefinition& text)
{
    using Style = TextDefinition::Style;
    const size_t begin = BeginEntity(next_id++);
    AddPoint(text.v1);
    AddPoint(text.v2);
    const std::u32string letters = engine::ToLetters(text.text);
    payload.push_back(double(letters.size()));
    payload.insert(payload.end(), letters.begin(), letters.end());
    int kind = QEntity::T_TEXT;
    if (text.style != Style::NoLeader)
        kind |= QEntity::FL_TEXT_DISPLAY_LEADER;
    if (text.style == Style::Dot)
        kind |= QEntity::FL_TEXT_DISPLAY_DOT;
    if (text.style == Style::Arrow)
        kind |= QEntity::FL_TEXT_DISPLAY_ARROW_END;
    EndEntity(begin, kind); // a recording isn't stored, so none is announced
}
