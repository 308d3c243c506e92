#include "tools/overlays/OverlayDrawing.h"

#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "core/Triangulator4.h"
#include "engine/frame/Log.h"
#include "link/IUserSide.h"
#include "model/Model.h"
#include "tools/overlays/LabelsApart.h"
#include "tools/overlays/PolygonBuilder.h"
#include "tools/overlays/SelectionAssets.h"

using namespace engine;

namespace {

struct Triangulated {
    std::vector<Vector3> points;
    std::vector<int> triangles;
};
// Cutting a face with thousands of corners takes longer than a frame, and a tool draws the same one
// again and again. So its triangles are kept for as long as somebody draws it in each frame.
class CutFaces {
public:
    const Triangulated& Get(const FaceDefinition& face);
    void BeginFrame() { before = std::exchange(drawn, {}); }

private:
    std::map<IdentityToken, Triangulated> drawn, before; // in this frame, in the last one
};

struct State {
    std::unique_ptr<OverlayList> overlays;
    std::vector<std::function<void()>> at_end;
    std::array<double, 6> straight_guides_length{}; // +x, +y, +z, −x, −y, −z, of this frame
    LabelsApart labels;                             // of this frame
    CutFaces cut_faces;
};
RunState<State> state;

float ModelScale()
{
    return Offered<IModelRoot>()->RootTransform()->LocalScale().y;
}
Model& TheModel()
{
    return *SceneLoader::Get<Model>();
}

bool Finite(Vector3 v)
{
    return std::isfinite(v.x + v.y + v.z);
}

void Fill(Mesh& mesh, std::vector<Vector3> vertices, Topology topology,
          std::vector<uint32_t> indices)
{
    mesh.vertices = std::move(vertices);
    mesh.sub_meshes = {{topology, std::move(indices)}};
    mesh.ComputeBounds();
    mesh.Changed();
}

// Where dashes are at the end of a line: they count metres in the world.
Vector4 DashesAfter(Vector3 way)
{
    const float length = glm::length(Offered<IModelRoot>()->RootTransform()->VectorToWorld(way));
    return {std::isfinite(length) ? length : 0, 0, 0, 0};
}

// The largest of x, y, z, −x, −y, −z.
size_t DirectionIndex(const Vector3d& v, double& length)
{
    const double parts[] = {v.x, v.y, v.z, -v.x, -v.y, -v.z};
    const auto largest = std::max_element(parts, parts + 6);
    length = *largest;
    return size_t(largest - parts);
}

// A face with three or four corners, all of which point outwards, needs no search for its
// triangles. Most faces are such, and a selection may have a hundred thousand. Otherwise empty.
std::span<const int> SimpleTriangles(const FaceDefinition& face)
{
    static constexpr int EITHER_WAY[2][6] = {{0, 1, 2, 0, 2, 3}, {0, 2, 1, 0, 3, 2}};
    const size_t count = face.loop.Length();
    if (!face.holes.empty() || count < 3 || count > 4)
        return {};
    size_t left_turns = 0, right_turns = 0;
    for (size_t i = 0; i < count; ++i) {
        const Vector3d& corner = face.loop[(i + 1) % count];
        const Vector3d in = corner - face.loop[i], out = face.loop[(i + 2) % count] - corner;
        const double turn = Vector3d::Dot(Vector3d::Cross(in, out), face.plane.normal);
        left_turns += turn > 0;
        right_turns += turn < 0;
    }
    if (left_turns != count && right_turns != count)
        return {};
    return {EITHER_WAY[left_turns == count], 3 * (count - 2)};
}

Triangulated Triangulate(const FaceDefinition& face)
{
    if (const auto simple = SimpleTriangles(face); !simple.empty()) {
        Triangulated result{{}, {simple.begin(), simple.end()}};
        for (const Vector3d& corner : face.loop.Vertices())
            result.points.emplace_back(corner);
        return result;
    }
    Triangulator4 triangulator(face.ReduceOnPlane(face.loop));
    for (const auto& hole : face.holes)
        triangulator.AddHole(face.ReduceOnPlane(hole));
    Triangulated result;
    result.triangles = triangulator.Triangulate();
    result.points = face.UnreduceFromPlane(triangulator.GetPoints());
    return result;
}

const Triangulated& CutFaces::Get(const FaceDefinition& face)
{
    if (const auto found = drawn.find(face.shape); found != drawn.end())
        return found->second;
    if (auto kept = before.extract(face.shape))
        return drawn.insert(std::move(kept)).position->second;
    return drawn.emplace(face.shape, Triangulate(face)).first->second;
}

} // namespace

// ── The list ──

OverlayList* OverlayDrawing::GetOverlays()
{
    return state->overlays.get();
}
void OverlayDrawing::SetOverlays(std::unique_ptr<OverlayList> overlays)
{
    state->overlays = std::move(overlays);
}
OverlayList& OverlayDrawing::Next()
{
    if (!state->overlays)
        throw std::logic_error("nothing can be drawn while there are no tools");
    return *state->overlays;
}

void OverlayDrawing::BeginDrawing()
{
    state->at_end.clear();
    state->straight_guides_length.fill(0);
    state->labels.Clear();
    state->cut_faces.BeginFrame();
    Next().Start();
}
void OverlayDrawing::EndDrawing()
{
    for (auto& draw : std::exchange(state->at_end, {}))
        Guarded(draw);
    Next().Done();
}
void OverlayDrawing::AtEndOfDrawing(std::function<void()> draw)
{
    state->at_end.push_back(std::move(draw));
}

OverlayDrawing::TemporaryHiddenOverlays::TemporaryHiddenOverlays()
    : prev_overlays(
          std::exchange(state->overlays, std::make_unique<OverlayList>("Temporary for blinking")))
{
    state->overlays->Start();
}
OverlayDrawing::TemporaryHiddenOverlays::~TemporaryHiddenOverlays()
{
    state->overlays = std::move(prev_overlays);
}

OverlayDrawing::DrawInto::DrawInto(std::unique_ptr<OverlayList>& list) : list(list)
{
    std::swap(state->overlays, list);
    state->overlays->Start();
}
OverlayDrawing::DrawInto::~DrawInto()
{
    state->overlays->Done();
    std::swap(state->overlays, list);
}

Mesh& OverlayDrawing::OverlayMesh(Mat mat, Mat mat2, bool for_removal)
{
    auto overlay = Next().NextOverlay(SelectionAssets::Current().emptyMeshPrefab);
    overlay->overlay_for_removal = for_removal;
    return overlay->NewMesh(mat, mat2);
}

// ── Lines ──

void OverlayDrawing::OverlayEdge(const Vector3d& p1, const Vector3d& p2, Mat mat,
                                 const LineLook& look)
{
    const Vector3 a(p1), b(p2);
    if (!Finite(a) || !Finite(b))
        return;
    if (look.thickness > 0) {
        auto cylinder = Next().NextOverlay(SelectionAssets::Current().cylinderPrefab);
        cylinder->SetMaterial(mat);
        cylinder->SetPosition(a, b, look.thickness);
        return;
    }
    Mesh& mesh = OverlayMesh(mat, {}, look.for_removal);
    if (look.use_uv)
        mesh.uv = {Vector4(0), DashesAfter(b - a)};
    Fill(mesh, {a, b}, Topology::Lines, {0, 1});
}

void OverlayDrawing::OverlayHiddenEdge(const Vector3d& p1, const Vector3d& p2)
{
    OverlayEdge(p1, p2, SelectionAssets::Current().looks.hiddenEdgeMaterial, {.use_uv = true});
}
void OverlayDrawing::OverlayHiddenEdges(std::span<const SymEdge> edges)
{
    if (edges.empty())
        return;
    Mesh& mesh = OverlayMesh(SelectionAssets::Current().looks.hiddenEdgeMaterial);
    std::vector<Vector3> ends;
    for (const SymEdge& edge : edges) {
        const Vector3 a(edge.v1), b(edge.v2);
        if (!Finite(a) || !Finite(b))
            continue;
        ends.insert(ends.end(), {a, b});
        mesh.uv.insert(mesh.uv.end(), {Vector4(0), DashesAfter(b - a)});
    }
    std::vector<uint32_t> lines(ends.size());
    std::iota(lines.begin(), lines.end(), 0u);
    Fill(mesh, std::move(ends), Topology::Lines, std::move(lines));
}

void OverlayDrawing::OverlayLoop(std::span<const Vector3d> loop, Mat mat, const LineLook& look)
{
    if (loop.empty())
        return;
    std::vector<Vector3> points;
    for (const Vector3d& point : loop)
        points.emplace_back(look.transform ? look.transform->MultiplyPoint(point) : point);
    if (look.thickness > 0) {
        const auto edges = ManyLines(mat, look.thickness, look.for_removal);
        for (size_t i = look.closed ? 0 : 1; i < points.size(); ++i)
            edges->Add(i == 0 ? points.back() : points[i - 1], points[i]);
        return;
    }
    std::vector<uint32_t> strip(points.size());
    std::iota(strip.begin(), strip.end(), 0u);
    if (look.closed)
        strip.push_back(0);
    Fill(OverlayMesh(mat, {}, look.for_removal), std::move(points), Topology::LineStrip,
         std::move(strip));
}
void OverlayDrawing::OverlayLoop(O_InstancedEdgesBase& edges, std::span<const Vector3d> loop)
{
    for (size_t i = 0; i < loop.size(); ++i)
        edges.Add(loop[i], loop[(i + 1) % loop.size()]);
}

void OverlayDrawing::OverlayRay(const Ray& ray, float length, Mat mat)
{
    constexpr float FARTHEST = 1000, FARTHEST_IN_MODEL = 100000; // metres
    if (length <= 0)
        return;
    length = std::min({length, FARTHEST / ModelScale(), FARTHEST_IN_MODEL});
    OverlayEdge(Vector3d(ray.origin), Vector3d(ray.origin + ray.direction * length), mat);
}

void OverlayDrawing::OverlaySquareOnPlane(const Vector3d& c, const Vector3d& n, double edge_size,
                                          Mat mat, const LineLook& look)
{
    Vector3d v(-n.z, 0, n.x);
    if (0.3 * n.y * n.y > n.x * n.x + n.z * n.z)
        v = {0, -n.z, n.y};
    v = v * (edge_size / 2 / v.magnitude());
    const Vector3d w = Vector3d::Cross(n, v);
    const Vector3d corners[] = {c - v - w, c - v + w, c + v + w, c + v - w};
    for (size_t i = 0; i < 4; ++i)
        OverlayEdge(corners[i], corners[(i + 1) % 4], mat, look);
}

OverlayDrawing::Alignment OverlayDrawing::AlignmentOfEdge(const Vector3d& direction)
{
    return AlignmentOfEdge_Ref(TheModel().VectorToReferential(direction));
}
OverlayDrawing::Alignment OverlayDrawing::AlignmentOfEdge_Ref(const Vector3d& direction)
{
    constexpr double ALONG = 1e-5;
    Alignment found{0, 0};
    for (int axis = 0; axis < 3; ++axis)
        if (std::abs(direction[axis]) > ALONG) {
            found.code |= 1 << axis;
            ++found.dim;
        }
    return found;
}

void OverlayDrawing::OverlayEdgeForAlignment(const Vector3d& g1, const Vector3d& g2,
                                             float thickness, bool thick_dashed, bool force_gray)
{
    const Model& model = TheModel();
    const Vector3d r1 = model.PositionToReferential(g1), r2 = model.PositionToReferential(g2);
    auto [code, dim] = AlignmentOfEdge_Ref(r2 - r1);
    if (force_gray) {
        code = 0;
        dim = dim == 2 ? 0 : dim;
    }
    const Color color = SelectionAssets::COLOR_FOR_ALIGNMENT[size_t(code)];
    const Mat mat = SelectionAssets::GetMaterial(color);
    Vector3d start = g1;

    if (dim == 2) { // a small rectangle marks the plane
        const double side = SelectionAssets::Current().DistanceVertexMin();
        Vector3d corner = r2;
        double leaves_at = 1;
        for (int axis = 0; axis < 3; ++axis) {
            const double way = r2[axis] - r1[axis];
            if (std::abs(way) <= side)
                continue;
            leaves_at = std::min(leaves_at, side / std::abs(way));
            corner[axis] = r1[axis] + std::copysign(side, way);
        }
        const int turn = code & 1 ? 0 : 2;
        Vector3d p2 = r1, p4 = corner;
        p2[turn] = corner[turn];
        p4[turn] = r1[turn];
        // A straight guide of this frame may cover the sides at the start, wholly or in part.
        for (const Vector3d& end : {p2, p4})
            AtEndOfDrawing([r1, end, mat] {
                double length;
                const size_t direction = DirectionIndex(end - r1, length);
                const double covered = state->straight_guides_length[direction];
                if (covered > 0 && covered >= length)
                    return;
                const Vector3d from = r1 + (end - r1) * (length > 0 ? covered / length : 0);
                const Model& here = TheModel();
                OverlayEdge(here.ReferentialToPosition(from), here.ReferentialToPosition(end), mat);
            });
        for (const Vector3d& from : {p2, p4})
            OverlayEdge(model.ReferentialToPosition(from), model.ReferentialToPosition(corner),
                        mat);
        if (thickness == 0) {
            if (leaves_at >= 1)
                return; // the whole guide lies inside the rectangle
            start = model.ReferentialToPosition(r1 + (r2 - r1) * leaves_at);
        }
    } else if (dim == 1 && thickness == 0) {
        double length;
        const size_t direction = DirectionIndex(r2 - r1, length);
        double& longest = state->straight_guides_length[direction];
        longest = std::max(longest, length);
    }
    if (thick_dashed)
        OverlayEdge(g2, start, SelectionAssets::GetThickDashedLineMaterial(color),
                    {.use_uv = true});
    else
        OverlayEdge(start, g2, mat, {.thickness = thickness});
}

// ── Markers and labels ──

Ref<O_PointerWithMat> OverlayDrawing::OverlayPointer(const Vector3d& position, Quaternion rotation,
                                                     Ref<O_PointerWithMat> pointer, Mat mat,
                                                     EMirror mirror)
{
    auto overlay = OverlayPointer(position, rotation, pointer, mirror);
    overlay->SetMaterial(mat);
    return overlay;
}
Ref<O_PointerWithColor> OverlayDrawing::OverlayPointer(const Vector3d& position,
                                                       Quaternion rotation,
                                                       Ref<O_PointerWithColor> pointer, Color color,
                                                       EMirror mirror)
{
    auto overlay = OverlayPointer(position, rotation, pointer, mirror);
    overlay->SetColor(color);
    return overlay;
}
void OverlayDrawing::OverlaySphereAtRadius(const Vector3d& center, double radius)
{
    O_SnapDistance::OverlaySnapDistance(Next(), center, radius);
}
Ref<O_TextHint> OverlayDrawing::OverlayTextHint(const Vector3d& p1, const Vector3d& p2,
                                                const std::string& text, const LabelLook& look)
{
    auto overlay = Next().NextOverlay(SelectionAssets::Current().textHintPrefab);
    overlay->SetPositionAndText(Vector3(p1), Vector3(p2),
                                look.highlighted ? 2
                                : look.darker    ? 4
                                                 : 1,
                                text,
                                look.centre ? std::optional(Vector3(*look.centre)) : std::nullopt,
                                look.from_near_headset);
    if (!look.from_near_headset)
        overlay->transform->SetPosition(
            overlay->transform->Position() +
            state->labels.Place(overlay->Corners(), UserHead()->Position()));
    return overlay;
}

// ── Faces ──

void OverlayDrawing::ForEachTriangle(const FaceDefinition& face, const OnTriangle& see)
{
    const Triangulated shape = Triangulate(face);
    auto point = [&](size_t i) { return shape.points.at(size_t(shape.triangles[i])); };
    for (size_t i = 0; i + 2 < shape.triangles.size(); i += 3)
        see(point(i), point(i + 1), point(i + 2));
}

void OverlayDrawing::OverlayFace(const FaceDefinition& face, Mat mat, const FaceLook& look)
{
    const Triangulated& shape = state->cut_faces.Get(face);
    std::vector<Vector3> points = shape.points;
    Vector3 n = Normalized(Vector3(face.plane.normal));
    if (look.transform) {
        const auto place = static_cast<Matrix4x4>(*look.transform);
        for (Vector3& point : points)
            point = Vector3(place * Vector4(point, 1));
    }
    const Vector3 shift = n * PolygonBuilder::PolygonThickness();
    Mesh& mesh = OverlayMesh(mat, look.mat2);
    const auto count = uint32_t(points.size());
    std::vector<Vector3> vertices;
    for (float side : {-1.0f, 1.0f}) // behind, then in front
        for (const Vector3& point : points) {
            vertices.push_back(point + shift * side);
            mesh.normals.push_back(n * side);
        }
    if (look.tex_uv)
        for (const Vector3& vertex : vertices) {
            const Vector4 uv = *look.tex_uv * Vector4(vertex, 1);
            mesh.uv.emplace_back(uv.x, uv.y, 0, 0);
        }
    std::vector<uint32_t> triangles;
    for (size_t i = 0; i + 2 < shape.triangles.size(); i += 3) {
        const auto a = uint32_t(shape.triangles[i]), b = uint32_t(shape.triangles[i + 1]),
                   c = uint32_t(shape.triangles[i + 2]);
        if (look.sides != true)
            triangles.insert(triangles.end(), {a, b, c});
        if (look.sides != false)
            triangles.insert(triangles.end(), {count + a, count + c, count + b});
    }
    Fill(mesh, std::move(vertices), Topology::Triangles, std::move(triangles));
}

void OverlayDrawing::OverlayGeneralPolygon(const FaceDefinition& face, Mat mat, Mat mat2,
                                           const LineLook& border)
{
    OverlayFace(face, mat, {.mat2 = mat2});
    OverlayGeneralPolygonBorder(face, mat, border);
}
void OverlayDrawing::OverlayGeneralPolygon(O_InstancedFaces& faces, O_InstancedEdgesBase& edges,
                                           const FaceDefinition& face)
{
    OverlayFace(faces, face);
    OverlayGeneralPolygonBorder(edges, face);
}
void OverlayDrawing::OverlayGeneralPolygonBorder(const FaceDefinition& face, Mat mat,
                                                 const LineLook& look)
{
    const Mat edge = EdgeOfPolygonMaterial(mat);
    OverlayLoop(face.loop.Vertices(), edge, look);
    for (const auto& hole : face.holes)
        OverlayLoop(hole.Vertices(), edge, look);
}
void OverlayDrawing::OverlayGeneralPolygonBorder(O_InstancedEdgesBase& edges,
                                                 const FaceDefinition& face)
{
    OverlayLoop(edges, face.loop.Vertices());
    for (const auto& hole : face.holes)
        OverlayLoop(edges, hole.Vertices());
}

void OverlayDrawing::OverlayPolygon(std::span<const Vector3d> border,
                                    const AffineSpace::Plane& plane, Mat mat,
                                    std::optional<bool> sides)
{
    if (border.size() < 2)
        return;
    const FaceDefinition face(0, FaceDefinition::Loop(border), {}, plane, nullptr, nullptr);
    OverlayFace(face, mat, {.sides = sides});
}

void OverlayDrawing::OverlayConvexPolygon(std::span<const Vector3d> border, const Vector3d& normal,
                                          Mat mat, const BoxLook& look)
{
    if (border.size() < 3)
        return;
    if (normal.magnitude() > 1e-5) {
        std::vector<Vector3> points;
        for (const Vector3d& point : border)
            points.emplace_back(point);
        PolygonBuilder builder;
        builder.singleSided = look.single_sided;
        builder.AddConvexPolygon(points, Normalized(Vector3(normal)));
        if (!builder.BuildMesh(mat, look.mat2))
            return;
    }
    if (look.edges)
        OverlayLoop(border, EdgeOfPolygonMaterial(mat));
}

void OverlayDrawing::OverlayRectangle(O_InstancedFaces& faces, Vector3 p1, Vector3 p2, Vector3 p3,
                                      Vector3 p4, Ref<O_InstancedEdgesBase> edges)
{
    faces.Add(p1, p2, p3);
    faces.Add(p1, p3, p4);
    if (edges)
        for (const auto& [a, b] : {std::pair(p1, p2), {p2, p3}, {p3, p4}, {p4, p1}})
            edges->Add(a, b);
}
void OverlayDrawing::OverlayConvexPolygon(O_InstancedFaces& faces, std::span<const Vector3d> border,
                                          Ref<O_InstancedEdgesBase> edges)
{
    for (size_t i = 2; i < border.size(); ++i)
        faces.Add(Vector3(border[0]), Vector3(border[i - 1]), Vector3(border[i]));
    if (edges)
        OverlayLoop(*edges, border);
}

void OverlayDrawing::OverlayUVRectangle(const std::array<UVCorner, 4>& corners, Mat mat)
{
    Vector3d n =
        Vector3d::Cross(corners[2].place - corners[0].place, corners[1].place - corners[0].place);
    if (n.magnitude() < 1e-10)
        return;
    const Vector3 normal(n / n.magnitude());
    Mesh& mesh = OverlayMesh(mat);
    std::vector<Vector3> vertices;
    for (float side : {1.0f, -1.0f})
        for (const UVCorner& corner : corners) {
            vertices.emplace_back(corner.place);
            mesh.normals.push_back(normal * side);
            mesh.uv.emplace_back(corner.uv.x, corner.uv.y, 0, 0);
        }
    Fill(mesh, std::move(vertices), Topology::Triangles, {0, 1, 2, 0, 2, 3, 4, 6, 5, 4, 7, 6});
}

// ── Boxes ──

void OverlayDrawing::OverlayBox(const NotAlignedBounds& box, Mat mat, const BoxLook& look)
{
    PolygonBuilder builder;
    builder.singleSided = look.single_sided;
    builder.AddBox(box, look.edges ? EdgeOfPolygonMaterial(mat) : Mat());
    builder.BuildMesh(mat, look.mat2);
}

namespace {
// Calls back with the three half-axes, each first once.
template <class F>
void TurnAxes(const NotAlignedBounds& box, F see)
{
    see(box.dx, box.dy, box.dz);
    see(box.dy, box.dz, box.dx);
    see(box.dz, box.dx, box.dy);
}
} // namespace

void OverlayDrawing::OverlayBox(O_InstancedFaces& faces, const NotAlignedBounds& box)
{
    const Vector3& c = box.center;
    TurnAxes(box, [&](Vector3 dx, Vector3 dy, Vector3 dz) {
        for (const Vector3& u : {dy, -dy})
            OverlayRectangle(faces, c + u - dz - dx, c + u - dz + dx, c + u + dz + dx,
                             c + u + dz - dx);
    });
}
void OverlayDrawing::OverlayUVBox(const NotAlignedBounds& box, Mat mat)
{
    const Vector3& c = box.center;
    TurnAxes(box, [&](Vector3 dx, Vector3 dy, Vector3 dz) {
        for (const Vector3& u : {dy, -dy})
            OverlayUVRectangle({{{Vector3d(c + u - dz - dx), {0, 0}},
                                 {Vector3d(c + u - dz + dx), {0, 1}},
                                 {Vector3d(c + u + dz + dx), {1, 1}},
                                 {Vector3d(c + u + dz - dx), {1, 0}}}},
                               mat);
    });
}
void OverlayDrawing::OverlayBoxEdges(const NotAlignedBounds& box, Mat mat, const LineLook& look)
{
    if (look.thickness > 0) {
        OverlayBoxEdges(*ManyLines(mat, look.thickness, look.for_removal), box);
        return;
    }
    TurnAxes(box, [&](Vector3 dx, Vector3 dy, Vector3 dz) {
        for (float a : {-1.0f, 1.0f})
            for (float b : {-1.0f, 1.0f}) {
                const Vector3 middle = box.center + dy * a + dz * b;
                OverlayEdge(Vector3d(middle + dx), Vector3d(middle - dx), mat, look);
            }
    });
}
void OverlayDrawing::OverlayBoxEdges(O_InstancedEdgesBase& edges, const NotAlignedBounds& box)
{
    TurnAxes(box, [&](Vector3 dx, Vector3 dy, Vector3 dz) {
        for (float a : {-1.0f, 1.0f})
            for (float b : {-1.0f, 1.0f}) {
                const Vector3 middle = box.center + dy * a + dz * b;
                edges.Add(middle + dx, middle - dx);
            }
    });
}

// ── Many at once ──

Ref<O_InstancedEdgesBase> OverlayDrawing::ManyLines(Mat mat, float thickness, bool for_removal)
{
    const auto& assets = SelectionAssets::Current();
    if (thickness <= 0)
        return OverlayInstanced(assets.instancedEdgesPrefab, mat, for_removal);
    auto lines = OverlayInstanced(assets.instancedCylindersPrefab, mat, for_removal);
    lines->relative_thickness = thickness / THICK_LINE;
    return lines;
}
Ref<O_InstancedThickEdges> OverlayDrawing::ManyBoldLines(Color color)
{
    return OverlayInstanced(SelectionAssets::Current().instancedThickEdgesPrefab,
                            SelectionAssets::GetSelectedEdgeMaterial(color));
}
Ref<O_InstancedFaces> OverlayDrawing::ManyFaces(Mat mat)
{
    return OverlayInstanced(SelectionAssets::Current().instancedFacesPrefab, mat);
}

OverlayDrawing::ManyPolygons::ManyPolygons(Mat mat, bool for_removal)
    : mat(mat), for_removal(for_removal)
{
}

void OverlayDrawing::ManyPolygons::Add(std::span<const Vector3d> border)
{
    Vector3d normal; // its length is twice the area
    std::vector<Vector3> points;
    for (size_t i = 0; i < border.size(); ++i) {
        const Vector3d& next = border[(i + 1) % border.size()];
        normal = normal + Vector3d::Cross(border[i] - border[0], next - border[0]);
        points.emplace_back(border[i]);
        AddEdge(border[i], next);
    }
    if (const double length = normal.magnitude(); length > 1e-10)
        faces.AddConvexPolygon(points, Vector3(normal / length));
}
void OverlayDrawing::ManyPolygons::Add(const FaceDefinition& face)
{
    const Vector3 normal = Normalized(Vector3(face.plane.normal));
    ForEachTriangle(face, [&](Vector3 a, Vector3 b, Vector3 c) {
        const Vector3 triangle[] = {a, b, c};
        faces.AddConvexPolygon(triangle, normal);
    });
    for (const SymEdge& edge : face.EnumEdges())
        AddEdge(edge.v1, edge.v2);
}
void OverlayDrawing::ManyPolygons::AddEdge(const Vector3d& p1, const Vector3d& p2)
{
    edges.emplace_back(p1, p2);
}
void OverlayDrawing::ManyPolygons::Draw()
{
    if (!faces.triangles.empty())
        faces.ApplyToMesh(OverlayMesh(mat, {}, for_removal));
    if (edges.empty())
        return;
    auto lines = ManyLines(EdgeOfPolygonMaterial(mat), THIN_LINE, for_removal);
    for (const auto& [p1, p2] : edges)
        lines->Add(p1, p2);
}

// ── Materials ──

Color OverlayDrawing::GetMaterialColor(Mat mat)
{
    const Color GREY{0.5f, 0.5f, 0.5f, 1};
    return mat ? mat->Get<Color>("_Color").value_or(GREY) : GREY;
}
OverlayDrawing::Mat OverlayDrawing::EdgeOfPolygonMaterial(Mat mat)
{
    if (!mat)
        return {};
    const Color c = GetMaterialColor(mat);
    return SelectionAssets::GetMaterial(
        {0.3f * c.r, 0.3f * c.g, 0.3f * c.b, c.a + 0.7f * (1 - c.a)});
}
Color OverlayDrawing::DarkerLineColor(Color color)
{
    constexpr float PART = 0.75f; // of the way from black
    return {color.r * PART, color.g * PART, color.b * PART, 1 + (color.a - 1) * PART};
}
