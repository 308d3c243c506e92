// Reading the stream. What becomes of it: DefinitionBuilderApply.cpp.

#include "geometry/DefinitionBuilder.h"

#include "core/CheckFinite.h"
#include "core/Pieces.h"
#include "engine/frame/Log.h"
#include "geometry/GeomBkgndThreadState.h"
#include "geometry/Geometry.h"
#include "geometry/IModelFeed.h"
#include "geometry/ImportedMesh.h"
#include "geometry/NativeTransform.h"
#include "geometry/SourceMaterial.h"
#include "geometry/TextDefinition.h"

using engine::BadRecord;
using engine::Vector3;
using Loop = FaceDefinition::Loop;

namespace {

// Rendering and index are single precision: what is beyond it can't be shown.
bool Fits(const Vector3d& v)
{
    return CheckFinite::IsFinite(static_cast<Vector3>(v));
}

bool Fits(const Matrix4x4d& m)
{
    return CheckFinite::IsFinite(Matrix4x4d(static_cast<engine::Matrix4x4>(m)));
}

void WarnSkipped(const char* kind, int id, const char* reason)
{
    engine::Log::Warning(std::string(kind) + " " + std::to_string(id) + " is left out: " + reason);
}

bool AppendUtf8(std::string& text, int code_point)
{
    if (code_point < 0 || code_point > 0x10FFFF || (code_point >= 0xD800 && code_point < 0xE000))
        return false;
    const unsigned c = code_point;
    if (c < 0x80) {
        text += char(c);
        return true;
    }
    const int following = c < 0x800 ? 1 : c < 0x10000 ? 2 : 3;
    constexpr unsigned LEAD[] = {0, 0xC0, 0xE0, 0xF0};
    text += char(LEAD[following] | c >> 6 * following);
    for (int i = following - 1; i >= 0; i--)
        text += char(0x80 | (c >> 6 * i & 0x3F));
    return true;
}

bool SkipsContent(const Geometry& geometry, int cdef_id)
{
    const auto cdef = geometry.Th_GetComponentDefinition(cdef_id);
    return cdef && cdef->CfSkippedContent();
}

} // namespace

DefinitionBuilder::DefinitionBuilder(GeomBkgndThread& thread, const DefinitionRecord& record)
    : thread(thread), record(record), incremental(!record.flags),
      skipped_content(incremental ? SkipsContent(thread.geometry, record.cdef_id)
                                  : *record.flags & ComponentDefinition::CF_SKIPPED_CONTENT),
      material_uses(record.materials->size())
{
}

void DefinitionBuilder::ReadAhead()
{
    ahead = true;
    Read();
}

void DefinitionBuilder::Read()
{
    if (skipped_content)
        return;
    constexpr std::size_t LARGE = 1 << 20;
    Pieces::Use pieces(!incremental && record.rawdata.size() > LARGE);
    const std::span<const std::uint8_t> raw(record.rawdata.data(), record.rawdata.size());
    QEntity qent(raw);
    std::size_t begin = 0;
    if (incremental)
        for (int id : qent.ParseRemovalList(begin))
            removed_ids.insert(id);
    replaced_ids = removed_ids;
    for (auto& dyncomp : record.dyncomps)
        dyn_comp_attrs[dyncomp.id] =
            dyncomp.attrs.empty() ? nullptr : std::make_shared<DynCompAttrs>(dyncomp.attrs);

    ReadEdges(begin);
    for (std::size_t rawpos = begin; rawpos < raw.size();) {
        if (thread.IsShutdown())
            return;
        position = rawpos;
        switch (qent.ParseNext(rawpos)) {
        case QEntity::T_GROUP:
            ReadGroup(qent);
            break;
        case QEntity::T_IMAGE:
            ReadImage(qent);
            break;
        case QEntity::T_FACE:
            ReadFace(qent);
            break;
        case QEntity::T_TEXT:
            ReadText(qent);
            break;
        case QEntity::T_MESH:
            ReadMesh(qent);
            break;
        case QEntity::T_POLYLINE:
            ReadPolyline(qent);
            break;
        }
    }
    AddStandaloneEdges();
}

// Index -1 and all that the table doesn't hold: the default one.
const std::shared_ptr<SourceMaterial>& DefinitionBuilder::Material(int index)
{
    const auto& table = *record.materials;
    const std::size_t place = std::size_t(std::int64_t{index} + 1);
    if (index < 0 || place >= table.size() || !table[place])
        return thread.geometry.default_material;
    material_uses[place]++;
    return table[place];
}

// ── Edges ──

void DefinitionBuilder::ReadEdges(std::size_t rawpos)
{
    constexpr std::size_t SHORTEST_EDGE = 64;
    const std::size_t end = record.rawdata.size();
    source_edges.Reserve((end - std::min(rawpos, end)) / SHORTEST_EDGE);
    QEntity qent({record.rawdata.data(), end});
    while (rawpos < end) {
        position = rawpos;
        const int kind = qent.ParseNext(rawpos);
        if (incremental)
            replaced_ids.insert(qent.id);
        if (kind != QEntity::T_EDGE)
            continue;
        if (ReadEdge(qent).IsFinite())
            source_edges.Add(
                {position, qent.id,
                 bool(qent.flags & (QEntity::FL_NOT_STANDALONE | QEntity::FL_EDGE_HIDDEN))});
        else
            WarnSkipped("Edge", qent.id, "its coordinates aren't finite");
    }
    source_edges.Index();
}

DefinitionBuilder::Edge DefinitionBuilder::ReadEdge(const QEntity& qent)
{
    Edge edge{qent.flags, qent.ExtractVector(0), qent.ExtractVector(3)};
    const bool smooth = qent.flags & QEntity::FL_EDGE_SMOOTH;
    if (smooth) {
        edge.normal1 = static_cast<Vector3>(qent.ExtractVector_NoScale(6));
        edge.normal2 = static_cast<Vector3>(qent.ExtractVector_NoScale(9));
    }
    if (qent.flags & QEntity::FL_EDGE_EXTRA)
        edge.extra_flag = qent.ExtractLong(smooth ? 12 : 6);
    return edge;
}

bool DefinitionBuilder::Edge::IsFinite() const
{
    return Fits(pos1) && Fits(pos2) && CheckFinite::IsFinite(normal1) &&
           CheckFinite::IsFinite(normal2);
}

DefinitionBuilder::Edge DefinitionBuilder::EdgeAt(std::size_t rawpos) const
{
    QEntity qent({record.rawdata.data(), record.rawdata.size()});
    qent.ParseNext(rawpos);
    return ReadEdge(qent);
}

std::uint8_t DefinitionBuilder::EdgeColorOrDashIndex(std::int64_t extra_flag)
{
    constexpr int DASH_STYLES = int(EdgeColor::DashedLast) - int(EdgeColor::DashedBase);
    if (const int dash = (extra_flag & QEntity::FLX_EDGE_DASH_MAX) >> QEntity::FLX_EDGE_DASH_SHIFT)
        return dash <= DASH_STYLES ? std::uint8_t(int(EdgeColor::DashedBase) + dash) : 0;
    const std::int64_t material = extra_flag >> 16; // the index + 1
    if (material <= 0 || material > std::numeric_limits<int>::max())
        return 0;
    auto& srcmat = Material(static_cast<int>(material - 1));
    if (const auto given = EdgeColorSlots::Given(*srcmat))
        return *given;
    if (ahead) // the order of the records decides
        throw InTurnOnly();
    return thread.Th_GetEdgeColorIndex(srcmat);
}

void DefinitionBuilder::AddStandaloneEdges()
{
    for (auto& place : source_edges.All()) {
        if (place.used)
            continue;
        const Edge edge = EdgeAt(place.rawpos);
        if (edge.extra_flag != 0)
            faces_edges.push_back(Pieces::Make<EdgeExtraDefinition>(
                place.id, edge.pos1, edge.pos2, edge.extra_flag & QEntity::FLX_EDGE_CURVE,
                EdgeColorOrDashIndex(edge.extra_flag)));
        else
            faces_edges.push_back(Pieces::Make<EdgeDefinition>(place.id, edge.pos1, edge.pos2));
        read_edges++;
    }
}

void DefinitionBuilder::ReadPolyline(const QEntity& qent)
{
    const int count = qent.ExtractInt(0);
    const std::int64_t points = std::abs(std::int64_t{count});
    if (points * 3 > qent.num_entries - 1)
        throw BadRecord("a polyline has fewer points than it says");
    auto point = [&](std::int64_t i) { return qent.ExtractVector(static_cast<int>(1 + 3 * i)); };
    for (std::int64_t i = 0; i < points; i++)
        if (!Fits(point(i)))
            return WarnSkipped("Polyline", qent.id, "its coordinates aren't finite");
    // Negative: each point is connected to the next. Positive: every two are an edge.
    for (std::int64_t i = 0; i + 1 < points; i += count < 0 ? 1 : 2) {
        faces_edges.push_back(Pieces::Make<EdgeDefinition>(qent.id, point(i), point(i + 1)));
        read_edges++;
    }
}

// ── Faces ──

void DefinitionBuilder::ReadFace(QEntity& qent)
{
    const Vector3d normal = qent.ExtractVector_NoScale(0).normalized();
    auto front = Material(qent.ExtractInt(3));
    auto back = Material(qent.ExtractInt(4));
    int index = 5;
    auto read_uv = [&](int flag, const SourceMaterial& srcmat) -> std::shared_ptr<const FaceUV> {
        auto uv = QCommand::UVList(qent.ExtractUVs(index, flag),
                                   srcmat.has_texture ? srcmat.width_inches.load() : 1,
                                   srcmat.has_texture ? srcmat.height_inches.load() : 1);
        return uv ? Pieces::Make<FaceUV>(*uv) : nullptr;
    };
    auto uv1 = read_uv(QEntity::FL_FACE_UV1, *front);
    auto uv2 = read_uv(QEntity::FL_FACE_UV2, *back);

    std::vector<std::vector<int>> loops;
    std::size_t looppos = qent.GetFirstLoopPosition();
    for (bool done = false; !done;)
        loops.push_back(qent.FaceNextLoop(looppos, done));
    bool valid = CheckFinite::IsFinite(normal);
    auto custom_mesh = ReadCustomMesh(qent, qent.IndexFromLoopPos(looppos), valid);

    std::optional<Loop> outer;
    std::vector<Loop> holes;
    for (std::size_t i = 0; valid && i < loops.size(); i++) {
        auto loop = ExtractLoop(loops[i]);
        valid = loop.has_value();
        if (valid && i == 0)
            outer = std::move(loop);
        else if (valid)
            holes.push_back(std::move(*loop));
    }
    if (!valid) {
        engine::Log::Warning("Bogus face, or missing edges of face");
        return;
    }
    // Only now: the edges of a face that is left out stand by themselves.
    for (auto& loop : loops)
        for (int edge : loop)
            source_edges.Find(std::abs(std::int64_t{edge}))->used = true;

    const auto plane = AffineSpace::Plane::FromPointAndNormal((*outer)[0], normal);
    auto face = Pieces::Make<FaceDefinition>(qent.id, std::move(*outer), std::move(holes), plane,
                                             std::move(front), std::move(back));
    face->uv1 = std::move(uv1);
    face->uv2 = std::move(uv2);
    face->custom_mesh = std::move(custom_mesh);
    faces_edges.push_back(std::move(face));
    read_faces++;
}

// Each entry names an edge; a negative one runs backwards. The corner is where the edge starts.
std::optional<Loop> DefinitionBuilder::ExtractLoop(const std::vector<int>& edges)
{
    const std::size_t length = edges.size();
    if (length < 2)
        return std::nullopt;
    vertices.resize(length);
    edge_flags.assign(length, 0);
    normals.clear();
    bool any_flags = false;
    for (std::size_t j = length; j-- > 0;) { // backwards: at a shared corner the earlier edge wins
        const auto* place = source_edges.Find(std::abs(std::int64_t{edges[j]}));
        if (!place)
            return std::nullopt;
        const Edge edge = EdgeAt(place->rawpos);
        const bool forwards = edges[j] >= 0;
        vertices[j] = forwards ? edge.pos1 : edge.pos2;
        int flags = edge.flags & QEntity::FL_EDGE_HIDDEN
                        ? Loop::EDGE_NOT_DRAWN | Loop::EDGE_NO_PROFILE
                    : edge.flags & QEntity::FL_EDGE_SOFT ? Loop::EDGE_NOT_DRAWN
                                                         : 0;
        if (edge.flags & QEntity::FL_EDGE_SMOOTH) {
            flags |= Loop::EDGE_SMOOTH;
            normals.resize(length);
            const std::size_t next = (j + 1) % length;
            normals[j] = Loop::PackNormal(forwards ? edge.normal1 : edge.normal2);
            normals[next] = Loop::PackNormal(forwards ? edge.normal2 : edge.normal1);
        }
        if (edge.extra_flag != 0) {
            if (edge.extra_flag & QEntity::FLX_EDGE_CURVE)
                flags |= Loop::EDGE_CURVE;
            flags |= EdgeColorOrDashIndex(edge.extra_flag) << Loop::EDGE_COLOR_SHIFT;
        }
        edge_flags[j] = static_cast<std::uint16_t>(flags);
        any_flags |= flags != 0;
    }
    return Loop(vertices,
                any_flags ? std::span<const std::uint16_t>(edge_flags)
                          : std::span<const std::uint16_t>(),
                normals);
}

std::unique_ptr<FaceDefinition::CustomMesh>
DefinitionBuilder::ReadCustomMesh(const QEntity& qent, int index, bool& valid)
{
    if (index + 2 >= qent.num_entries)
        return nullptr;
    const std::int64_t points = qent.ExtractInt(index);
    if (points <= 0)
        return nullptr;
    const std::int64_t triangles = qent.ExtractInt(index + 1);
    if (triangles < 0 || 3 * (points + triangles) > qent.num_entries - index - 2)
        throw BadRecord("the mesh of a face is larger than the face");

    auto mesh = std::make_unique<FaceDefinition::CustomMesh>();
    index += 2;
    for (std::int64_t i = 0; i < points; i++, index += 3) {
        const Vector3d point = qent.ExtractVector(index);
        valid = valid && Fits(point);
        mesh->points.push_back(static_cast<Vector3>(point));
    }
    for (std::int64_t i = 0; i < 3 * triangles; i++) {
        const int corner = qent.ExtractInt(index++);
        valid = valid && corner != 0 && std::abs(std::int64_t{corner}) <= points;
        mesh->triangles.push_back(corner);
    }
    return mesh;
}

void DefinitionBuilder::ReadMesh(const QEntity& qent)
{
    ImportedMesh mesh(qent, [this](int index) { return Material(index); });
    if (!mesh.HasPositions()) {
        engine::Log::Warning("unsupported vertex position in T_MESH");
        return;
    }
    if (!mesh.IsFinite())
        return WarnSkipped("Mesh", qent.id, "its coordinates aren't finite");
    const std::size_t begin = faces_edges.size();
    mesh.ForEachTriangle(
        [&](std::shared_ptr<FaceDefinition> face) { faces_edges.push_back(std::move(face)); });
    meshes.push_back({begin, faces_edges.size()});
    read_faces += mesh.TriangleCount(); // those without area too
}

// ── Texts ──

void DefinitionBuilder::ReadText(const QEntity& qent)
{
    auto text = std::make_shared<TextDefinition>();
    text->entity_id = qent.id;
    text->v1 = qent.ExtractVector(0);
    text->v2 = qent.ExtractVector(3);
    const int length = qent.ExtractInt(6);
    if (length < 0 || length > qent.num_entries - 7)
        throw BadRecord("a text is shorter than it says");
    bool valid = true;
    for (int i = 0; i < length; i++)
        valid &= AppendUtf8(text->text, qent.ExtractInt(7 + i));
    if (!valid)
        return WarnSkipped("Text", qent.id, "it holds something that is no character");
    if (!Fits(text->v1) || !Fits(text->v2))
        return WarnSkipped("Text", qent.id, "its coordinates aren't finite");

    using Style = TextDefinition::Style;
    if (qent.flags & QEntity::FL_TEXT_DISPLAY_LEADER)
        text->style = qent.flags & QEntity::FL_TEXT_DISPLAY_DOT         ? Style::Dot
                      : qent.flags & QEntity::FL_TEXT_DISPLAY_ARROW_END ? Style::Arrow
                                                                        : Style::NoArrow;
    text->has_sound = qent.flags & QEntity::FL_HAS_SOUND;
    texts.push_back(std::move(text));
}

// ── Groups and pictures ──

void DefinitionBuilder::ReadLayer(const QEntity& qent, int index, Placement& placement)
{
    if (qent.flags & QEntity::FL_GROUP_LAYER)
        placement.layer = qent.ExtractInt(index++);
    if (qent.flags & QEntity::FL_GROUP_MOREFLAGS)
        placement.more = qent.ExtractInt(index);
}

void DefinitionBuilder::ReadGroup(const QEntity& qent)
{
    Placement group{qent.id, qent.flags, qent.ExtractInt(0), false};
    group.material = Material(qent.ExtractInt(1));
    group.matrix = QCommand::Matrix(qent.ExtractTransform(2));
    int next_index = 18;
    if (qent.flags & QEntity::FL_GROUP_ANIMATION)
        group.animation = ReadAnimation(qent, next_index);
    if (next_index > 0)
        ReadLayer(qent, next_index, group);
    if (!Fits(group.matrix))
        return WarnSkipped("Group", qent.id, "its placement isn't finite");
    placements.push_back(std::move(group));
}

// `next_index` becomes 0 when nothing may follow.
std::shared_ptr<const GroupDefinition::Animation>
DefinitionBuilder::ReadAnimation(const QEntity& qent, int& next_index)
{
    using Animation = GroupDefinition::Animation;
    auto animation = std::make_shared<Animation>();
    const int variable = qent.ExtractInt(18);
    const double scale = variable < Animation::RotFirst ? QCommand::SCALE : 1;
    animation->variable = static_cast<Animation::EVariable>(variable);
    animation->minimum = scale * qent.ExtractDouble(20);
    animation->maximum = scale * qent.ExtractDouble(21);
    if (qent.num_entries >= 25) {
        animation->speed = static_cast<float>(qent.ExtractDouble(22));
        animation->ease_in = static_cast<float>(qent.ExtractDouble(23));
        animation->ease_out = static_cast<float>(qent.ExtractDouble(24));
    }
    next_index = 0;
    if (qent.num_entries >= 26) {
        const int count = qent.ExtractInt(25);
        if (count < 0)
            throw BadRecord("an animation with less than no values");
        const bool inside = count <= qent.num_entries - 26;
        if (inside && count > 2)
            for (int i = 0; i < count; i++)
                animation->sequence.push_back(
                    static_cast<float>(scale * qent.ExtractDouble(26 + i)));
        next_index = inside ? 26 + count : qent.num_entries;
    }
    if (variable < Animation::X || variable > Animation::RotY ||
        !CheckFinite::IsFinite(animation->minimum) || !CheckFinite::IsFinite(animation->maximum)) {
        WarnSkipped("Animation of group", qent.id, "its variable or limits are unknown");
        return nullptr;
    }
    return animation;
}

void DefinitionBuilder::ReadImage(const QEntity& qent)
{
    Placement image{qent.id, qent.flags, 0, true};
    image.material = Material(qent.ExtractInt(0));
    image.matrix = QCommand::Matrix(qent.ExtractTransform(1));
    ReadLayer(qent, 17, image);
    if (!Fits(image.matrix))
        return WarnSkipped("Picture", qent.id, "its placement isn't finite");
    placements.push_back(std::move(image));
}
