#include "geometry/EntityReader.h"

#include "core/CheckFinite.h"
#include "core/HugePages.h"
#include "core/Pieces.h"
#include "engine/frame/Log.h"
#include "geometry/EdgeColorSlots.h"
#include "geometry/Geometry.h"
#include "geometry/ImportedMesh.h"
#include "geometry/InParallel.h"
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

} // namespace

EntityReader::EntityReader(GeomBkgndThread& thread, const DefinitionRecord& record,
                           SourceEdges& edges, Turn turn)
    : material_uses(record.materials->size()), thread(thread), record(record), edges(edges),
      turn(turn), shares(record.materials->size() + 1)
{
}

void EntityReader::Read(size_t begin, size_t end)
{
    constexpr size_t LARGE = 1 << 20;
    constexpr size_t SHORTEST_FACE = 80;
    Pieces::Use pieces(record.flags && record.rawdata.size() > LARGE);
    faces_edges.reserve((end - std::min(begin, end)) / SHORTEST_FACE);
    ForEachEntity(begin, end, [this](int kind, QEntity& entity, size_t) {
        switch (kind) {
        case QEntity::T_GROUP:
            return ReadGroup(entity);
        case QEntity::T_IMAGE:
            return ReadImage(entity);
        case QEntity::T_FACE:
            return ReadFace(entity);
        case QEntity::T_TEXT:
            return ReadText(entity);
        case QEntity::T_MESH:
            return ReadMesh(entity);
        case QEntity::T_POLYLINE:
            return ReadPolyline(entity);
        }
    });
}

void EntityReader::Append(std::vector<EntityReader> parts)
{
    size_t all = faces_edges.size();
    for (auto& part : parts)
        all += part.faces_edges.size();
    ReserveLarge(faces_edges, all);

    auto append = [](auto& list, auto& more) {
        list.insert(list.end(), std::move_iterator(more.begin()), std::move_iterator(more.end()));
    };
    for (auto& part : parts) {
        for (auto [begin, end] : part.meshes)
            meshes.push_back({faces_edges.size() + begin, faces_edges.size() + end});
        append(faces_edges, part.faces_edges);
        append(texts, part.texts);
        append(placements, part.placements);
        for (size_t i = 0; i < material_uses.size(); i++)
            material_uses[i] += part.material_uses[i];
        read_faces += part.read_faces;
        read_edges += part.read_edges;
    }
}

// The same material, with owners that are counted apart.
static std::shared_ptr<SourceMaterial> ShareOf(const std::shared_ptr<SourceMaterial>& material)
{
    const auto owner = std::make_shared<std::shared_ptr<SourceMaterial>>(material);
    return {owner, material.get()};
}

// Index -1 and all that the table doesn't hold: the default one.
const std::shared_ptr<SourceMaterial>& EntityReader::Material(int index)
{
    const auto& table = *record.materials;
    size_t place = size_t(int64_t{index} + 1);
    const bool is_there = index >= 0 && place < table.size() && table[place];
    if (is_there)
        material_uses[place]++;
    else
        place = 0;
    auto& share = shares[place];
    if (!share)
        share = ShareOf(is_there ? table[place] : thread.geometry.default_material);
    return share;
}

// ── Edges ──

std::vector<size_t> EntityReader::CollectEdges(size_t begin, std::unordered_set<int>* all_ids)
{
    constexpr size_t PART = 4'000'000; // bytes
    const size_t end = record.rawdata.size();
    std::vector<size_t> parts{begin}, first_edges{0};
    size_t count = 0;
    ForEachEntity(begin, end, [&](int kind, QEntity& entity, size_t at) {
        if (at - parts.back() >= PART) {
            parts.push_back(at);
            first_edges.push_back(count);
        }
        if (all_ids)
            all_ids->insert(entity.id);
        count += kind == QEntity::T_EDGE;
    });
    parts.push_back(end);
    first_edges.push_back(count);

    edges.Resize(count);
    InParallel(static_cast<int>(parts.size()) - 1, [&](int part) {
        size_t next = first_edges[part];
        ForEachEntity(parts[part], parts[part + 1], [&](int kind, QEntity& entity, size_t at) {
            if (kind == QEntity::T_EDGE)
                edges.Set(next++, PlaceOf(entity, at));
        });
        while (next < first_edges[part + 1]) // the program ends
            edges.Set(next++, std::nullopt);
    });
    edges.Index();
    return parts;
}

std::optional<SourceEdges::Place> EntityReader::PlaceOf(const QEntity& edge, size_t rawpos)
{
    constexpr int NOT_ALONE = QEntity::FL_NOT_STANDALONE | QEntity::FL_EDGE_HIDDEN;
    if (ReadEdge(edge).IsFinite())
        return SourceEdges::Place{rawpos, edge.id, !(edge.flags & NOT_ALONE), false};
    WarnSkipped("Edge", edge.id, "its coordinates aren't finite");
    return std::nullopt;
}

EntityReader::Edge EntityReader::ReadEdge(const QEntity& qent)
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

bool EntityReader::Edge::IsFinite() const
{
    return Fits(pos1) && Fits(pos2) && CheckFinite::IsFinite(normal1) &&
           CheckFinite::IsFinite(normal2);
}

EntityReader::Edge EntityReader::EdgeAt(size_t rawpos) const
{
    QEntity qent(record.Payload());
    qent.ParseNext(rawpos);
    return ReadEdge(qent);
}

uint8_t EntityReader::EdgeColorOrDashIndex(int64_t extra_flag)
{
    constexpr int DASH_STYLES = int(EdgeColor::DashedLast) - int(EdgeColor::DashedBase);
    if (const int dash = (extra_flag & QEntity::FLX_EDGE_DASH_MAX) >> QEntity::FLX_EDGE_DASH_SHIFT)
        return dash <= DASH_STYLES ? uint8_t(int(EdgeColor::DashedBase) + dash) : 0;
    const int64_t material = extra_flag >> 16; // the index + 1
    if (material <= 0 || material > std::numeric_limits<int>::max())
        return 0;
    auto& srcmat = Material(static_cast<int>(material - 1));
    if (const auto given = EdgeColorSlots::Given(*srcmat))
        return *given;
    if (turn == Turn::Later) // the order of the records decides
        throw InTurnOnly();
    return thread.Th_GetEdgeColorIndex(srcmat);
}

void EntityReader::AddStandaloneEdges()
{
    edges.ForEachAlone([this](const SourceEdges::Place& place) {
        const Edge edge = EdgeAt(place.rawpos);
        if (edge.extra_flag != 0)
            faces_edges.push_back(Pieces::Make<EdgeExtraDefinition>(
                place.id, edge.pos1, edge.pos2, edge.extra_flag & QEntity::FLX_EDGE_CURVE,
                EdgeColorOrDashIndex(edge.extra_flag)));
        else
            faces_edges.push_back(Pieces::Make<EdgeDefinition>(place.id, edge.pos1, edge.pos2));
        read_edges++;
    });
}

void EntityReader::ReadPolyline(const QEntity& qent)
{
    const int count = qent.ExtractInt(0);
    const int64_t points = std::abs(int64_t{count});
    if (points * 3 > qent.num_entries - 1)
        throw BadRecord("a polyline has fewer points than it says");
    auto point = [&](int64_t i) { return qent.ExtractVector(static_cast<int>(1 + 3 * i)); };
    for (int64_t i = 0; i < points; i++)
        if (!Fits(point(i)))
            return WarnSkipped("Polyline", qent.id, "its coordinates aren't finite");
    // Negative: each point is connected to the next. Positive: every two are an edge.
    for (int64_t i = 0; i + 1 < points; i += count < 0 ? 1 : 2) {
        faces_edges.push_back(Pieces::Make<EdgeDefinition>(qent.id, point(i), point(i + 1)));
        read_edges++;
    }
}

// ── Faces ──

void EntityReader::ReadFace(QEntity& qent)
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
    size_t looppos = qent.GetFirstLoopPosition();
    for (bool done = false; !done;)
        loops.push_back(qent.FaceNextLoop(looppos, done));
    bool valid = CheckFinite::IsFinite(normal);
    auto custom_mesh = ReadCustomMesh(qent, qent.IndexFromLoopPos(looppos), valid);

    std::optional<Loop> outer;
    std::vector<Loop> holes;
    for (size_t i = 0; valid && i < loops.size(); i++) {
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
            edges.UseInFace(*edges.Find(std::abs(int64_t{edge})));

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
std::optional<Loop> EntityReader::ExtractLoop(const std::vector<int>& loop)
{
    const size_t length = loop.size();
    if (length < 2)
        return std::nullopt;
    vertices.resize(length);
    edge_flags.assign(length, 0);
    normals.clear();
    bool any_flags = false;
    for (size_t j = length; j-- > 0;) { // backwards: at a shared corner the earlier edge wins
        const auto* place = edges.Find(std::abs(int64_t{loop[j]}));
        if (!place)
            return std::nullopt;
        const Edge edge = EdgeAt(place->rawpos);
        const bool forwards = loop[j] >= 0;
        vertices[j] = forwards ? edge.pos1 : edge.pos2;
        int flags = edge.flags & QEntity::FL_EDGE_HIDDEN
                        ? Loop::EDGE_NOT_DRAWN | Loop::EDGE_NO_PROFILE
                    : edge.flags & QEntity::FL_EDGE_SOFT ? Loop::EDGE_NOT_DRAWN
                                                         : 0;
        if (edge.flags & QEntity::FL_EDGE_SMOOTH) {
            flags |= Loop::EDGE_SMOOTH;
            normals.resize(length);
            const size_t next = (j + 1) % length;
            normals[j] = Loop::PackNormal(forwards ? edge.normal1 : edge.normal2);
            normals[next] = Loop::PackNormal(forwards ? edge.normal2 : edge.normal1);
        }
        if (edge.extra_flag != 0) {
            if (edge.extra_flag & QEntity::FLX_EDGE_CURVE)
                flags |= Loop::EDGE_CURVE;
            flags |= EdgeColorOrDashIndex(edge.extra_flag) << Loop::EDGE_COLOR_SHIFT;
        }
        edge_flags[j] = static_cast<uint16_t>(flags);
        any_flags |= flags != 0;
    }
    return Loop(vertices,
                any_flags ? std::span<const uint16_t>(edge_flags) : std::span<const uint16_t>(),
                normals);
}

std::unique_ptr<FaceDefinition::CustomMesh> EntityReader::ReadCustomMesh(const QEntity& qent,
                                                                         int index, bool& valid)
{
    if (index + 2 >= qent.num_entries)
        return nullptr;
    const int64_t points = qent.ExtractInt(index);
    if (points <= 0)
        return nullptr;
    const int64_t triangles = qent.ExtractInt(index + 1);
    if (triangles < 0 || 3 * (points + triangles) > qent.num_entries - index - 2)
        throw BadRecord("the mesh of a face is larger than the face");

    auto mesh = std::make_unique<FaceDefinition::CustomMesh>();
    index += 2;
    for (int64_t i = 0; i < points; i++, index += 3) {
        const Vector3d point = qent.ExtractVector(index);
        valid = valid && Fits(point);
        mesh->points.push_back(static_cast<Vector3>(point));
    }
    for (int64_t i = 0; i < 3 * triangles; i++) {
        const int corner = qent.ExtractInt(index++);
        valid = valid && corner != 0 && std::abs(int64_t{corner}) <= points;
        mesh->triangles.push_back(corner);
    }
    return mesh;
}

void EntityReader::ReadMesh(const QEntity& qent)
{
    ImportedMesh mesh(qent, [this](int index) { return Material(index); });
    if (!mesh.HasPositions()) {
        engine::Log::Warning("unsupported vertex position in T_MESH");
        return;
    }
    if (!mesh.IsFinite())
        return WarnSkipped("Mesh", qent.id, "its coordinates aren't finite");
    const size_t begin = faces_edges.size();
    mesh.ForEachTriangle(
        [&](std::shared_ptr<FaceDefinition> face) { faces_edges.push_back(std::move(face)); });
    meshes.push_back({begin, faces_edges.size()});
    read_faces += mesh.TriangleCount(); // those without area too
}

// ── Texts ──

void EntityReader::ReadText(const QEntity& qent)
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

void EntityReader::ReadLayer(const QEntity& qent, int index, Placement& placement)
{
    if (qent.flags & QEntity::FL_GROUP_LAYER)
        placement.layer = qent.ExtractInt(index++);
    if (qent.flags & QEntity::FL_GROUP_MOREFLAGS)
        placement.more = qent.ExtractInt(index);
}

void EntityReader::ReadGroup(const QEntity& qent)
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
std::shared_ptr<const GroupDefinition::Animation> EntityReader::ReadAnimation(const QEntity& qent,
                                                                              int& next_index)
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

void EntityReader::ReadImage(const QEntity& qent)
{
    Placement image{qent.id, qent.flags, 0, true};
    image.material = Material(qent.ExtractInt(0));
    image.matrix = QCommand::Matrix(qent.ExtractTransform(1));
    ReadLayer(qent, 17, image);
    if (!Fits(image.matrix))
        return WarnSkipped("Picture", qent.id, "its placement isn't finite");
    placements.push_back(std::move(image));
}
