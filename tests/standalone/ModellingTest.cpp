#include "standalone/ModellingTest.h"

#include "link/EditRecords.h"
#include "standalone/C_AddFace.h"
#include "standalone/ModelDump.h"
#include "wire/KSimpleCommand.h"

testing::Matcher<std::vector<double>> Nearly(const std::vector<double>& values)
{
    std::vector<testing::Matcher<double>> each;
    for (double value : values)
        each.push_back(testing::DoubleNear(value, 1e-4));
    return testing::ElementsAreArray(each);
}

// ── Edits ──

static void CheckBothWays(LocalModel& model, const std::function<void()>& edit)
{
    const std::string before = ModelDump(model);
    edit();
    CHECK_MODEL(model);
    const std::string after = ModelDump(model);
    if (after == before)
        return;
    model.Undo();
    ASSERT_EQ(ModelDump(model), before);
    model.Redo();
    ASSERT_EQ(ModelDump(model), after);
}

void ModellingTest::Run(const RecordList& records)
{
    CheckBothWays(model, [&] { model.Run(records, "edit", true); });
}

void ModellingTest::Change(const std::function<void(ContentEdit&)>& change)
{
    CheckBothWays(model, [&] { model.Edit(change); });
}

// ── Records ──

Record ModellingTest::Line(const Vector3d& from, const Vector3d& to) const
{
    auto record = NewRecord<KAddEdge>();
    record->v1 = model.Point(from);
    record->v2 = model.Point(to);
    return record;
}

Record ModellingTest::Face(const std::vector<Vector3d>& corners) const
{
    auto record = NewRecord<KAddFace>();
    record->v_list = model.Points(corners);
    return record;
}

Record ModellingTest::Pick(const FaceRef& face) const
{
    auto record = NewRecord<KPickFace>();
    record->id = face->entity_id;
    return record;
}

Record ModellingTest::Pick(const SymEdge& edge) const
{
    auto record = NewRecord<KPickEdge>();
    record->v1 = model.Point(edge.v1);
    record->v2 = model.Point(edge.v2);
    return record;
}

Record ModellingTest::Pick(const Vector3d& vertex) const
{
    auto record = NewRecord<KPickVertices>();
    record->v_list = model.Point(vertex);
    return record;
}

Record ModellingTest::PickGroup(int id) const
{
    auto record = NewRecord<KPickGroup>();
    record->id = id;
    return record;
}

Record ModellingTest::Move(const Vector3d& way, int copies) const
{
    auto record = NewRecord<KMove>();
    record->delta = KApplyGeometry::Vec3a(way);
    record->copy = copies;
    return record;
}

Record ModellingTest::PushPull(const FaceRef& face, double distance, bool copy) const
{
    auto record = NewRecord<KPushPull>();
    record->id = face->entity_id;
    record->distance = KApplyGeometry::Scale(distance);
    record->copy = copy;
    return record;
}

Record ModellingTest::Simple(const std::string& cmd)
{
    return NewRecord<KSimpleCommand>(cmd);
}

void ModellingTest::DrawLoop(const std::vector<Vector3d>& corners)
{
    for (size_t i = 0; i < corners.size(); i++)
        Run({Line(corners[i], corners[(i + 1) % corners.size()])});
}

void ModellingTest::DrawSquare(double from, double to)
{
    DrawLoop({{from, 0, from}, {to, 0, from}, {to, 0, to}, {from, 0, to}});
}

void ModellingTest::Box(double x, double y, double z)
{
    Change([&](ContentEdit& cedit) {
        auto corner = [&](int i) { return Vector3d{i & 1 ? x : 0, i & 2 ? y : 0, i & 4 ? z : 0}; };
        for (auto side : {std::array{0, 1, 3, 2},
                          {4, 5, 7, 6},
                          {0, 1, 5, 4},
                          {2, 3, 7, 6},
                          {0, 2, 6, 4},
                          {1, 3, 7, 5}}) {
            std::vector<Vector3d> corners;
            for (int i : side)
                corners.push_back(corner(i));
            auto face = ContentEdit::TryCreateFaceDefinition(FaceDefinition::Loop(corners), {});
            const Vector3d outwards = face->Center() - Vector3d{x, y, z} / 2;
            if (Vector3d::Dot(face->plane.normal, outwards) < 0)
                face = ContentEdit::Reverse(*face);
            C_AddFace::InsertNewFace(cedit, face, nullptr);
        }
    });
}

// ── What is there ──

std::vector<FaceRef> ModellingTest::Faces() const
{
    std::vector<FaceRef> faces;
    for (auto& fedef : model.Opened()->FacesEdges())
        if (auto face = AsKind<FaceDefinition>(fedef))
            faces.push_back(std::move(face));
    return faces;
}

std::vector<EdgeRef> ModellingTest::LooseEdges() const
{
    std::vector<EdgeRef> edges;
    for (auto& fedef : model.Opened()->FacesEdges())
        if (auto edge = AsKind<EdgeDefinition>(fedef))
            edges.push_back(std::move(edge));
    return edges;
}

std::vector<SymEdge> ModellingTest::Edges() const
{
    OrderedSet<SymEdge> edges;
    for (auto& fedef : model.Opened()->FacesEdges())
        for (auto& edge : fedef->EnumEdges())
            edges.insert(edge);
    return {edges.begin(), edges.end()};
}

double ModellingTest::Area(const FaceDefinition& face)
{
    double area = 0;
    face.ForEachLoop(
        [&](const FaceDefinition::Loop& loop) { area += ContentEdit::SignedArea(face, loop); });
    return area;
}

std::vector<double> ModellingTest::Areas() const
{
    std::vector<double> areas;
    for (auto& face : Faces())
        areas.push_back(Area(*face));
    std::sort(areas.begin(), areas.end());
    return areas;
}

double ModellingTest::Volume() const
{
    double volume = 0;
    for (auto& face : Faces())
        volume += Area(*face) * Vector3d::Dot(face->plane.normal, face->loop[0]) / 3;
    return volume;
}

int ModellingTest::OddEdges() const
{
    OrderedMap<SymEdge, int> faces;
    for (auto& face : Faces())
        for (auto& edge : face->EnumEdges())
            faces[edge]++;
    return int(std::count_if(faces.begin(), faces.end(),
                             [](const auto& entry) { return entry.second % 2; }));
}

FaceRef ModellingTest::FaceAt(const Vector3d& point) const
{
    for (auto& face : Faces())
        if (VertexBVH::PointStrictlyInsideFace(point, *face))
            return face;
    throw std::runtime_error("no face at " + point.ToString());
}

GroupRef ModellingTest::Group() const
{
    auto& groups = model.Opened()->subgroups();
    if (groups.size() != 1)
        throw std::runtime_error(std::to_string(groups.size()) + " groups");
    return groups.begin()->second;
}
