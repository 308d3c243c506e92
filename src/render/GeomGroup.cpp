#include "render/GeomGroup.h"

#include <numeric>

#include "core/CheckFinite.h"
#include "core/Pieces.h"
#include "geometry/GeomBkgndThread.h"
#include "geometry/SourceMaterial.h"
#include "render/TextureProjection.h"

using namespace engine;

namespace {

constexpr int NO_MAP[] = {0, 1, 2, 3};
constexpr int SINGLE_TRIANGLE[] = {0, 1, 2};
constexpr int TWO_TRIANGLES[] = {0, 1, 2, 0, 2, 3};
constexpr VisibleEdge SINGLE_TRIANGLE_EDGES[] = {
    {0, 1, EdgeColor::Black}, {1, 2, EdgeColor::Black}, {2, 0, EdgeColor::Black}};
constexpr VisibleEdge TWO_TRIANGLES_EDGES[] = {{0, 1, EdgeColor::Black},
                                               {1, 2, EdgeColor::Black},
                                               {2, 3, EdgeColor::Black},
                                               {3, 0, EdgeColor::Black}};

unsigned FlagsOf(const GroupGeometry& ggeom, bool uses_alt)
{
    unsigned flags = 0;
    if (uses_alt)
        flags |= AltStemColor;
    if (ggeom.no_receives_shadows())
        flags |= NoReceivesShadows;
    if (ggeom.no_casts_shadows())
        flags |= NoCastsShadows;
    return flags;
}

// Whether three points of the loop turn as the renderer wants them.
bool RunsClockwise(const Vector3d& normal, const Vector3d& a, const Vector3d& b, const Vector3d& c)
{
    return Vector3d::Dot(normal, Vector3d::Cross(b - a, c - a)) < 0;
}

// The same, and they turn clearly. Where an edge of a neighbour ends on a side of the face, the
// triangle of these three would be flat, and the edges along it lost.
bool HasCorner(const Vector3d& normal, const Vector3d& a, const Vector3d& b, const Vector3d& c)
{
    constexpr double FLAT = 0.15; // the tangent of the turn
    const Vector3d ab = b - a, bc = c - b;
    return -Vector3d::Dot(normal, Vector3d::Cross(ab, bc)) >
           FLAT * std::max(Vector3d::Dot(ab, bc), 0.0);
}

// Turns normals as the placement turns the faces under them: in a group that is stretched or
// skewed, other directions don't stay upright on their face.
glm::mat3 NormalsIn(const Matrix4x4& placement)
{
    const glm::mat3 turn(placement), normals = glm::transpose(glm::inverse(turn));
    for (Vector3 column : {normals[0], normals[1], normals[2]})
        if (!CheckFinite::IsFinite(column))
            return turn; // all is flat
    return normals;
}

} // namespace

GeomGroup::GeomGroup(ModelFeed& feed, std::shared_ptr<GroupGeometry> group)
    : feed(feed), large_sketch(*feed.meshes), ggeom(std::move(group)),
      geometry(ggeom->geometry.lock()), placement(ggeom->matrix()), transform(placement),
      normal_transform(NormalsIn(transform)), reversed(Matrix4x4Extensions::NegativeDet(transform)),
      uses_alt(ggeom->visibility == GroupGeometry::Visibility::Alternate),
      face_flags(FlagsOf(*ggeom, uses_alt))
{
}

void GeomGroup::MakeGeometries(AbstractGeometryList& rendered, const FaceEdgeList& definitions,
                               size_t start)
{
    constexpr size_t MANY = 4096;
    Pieces::Use pieces(definitions.size() - start > MANY);
    large_sketch.Th_StartLoad(definitions.size() - start);
    for (size_t i = start; i < definitions.size(); ++i) {
        if (definitions[i]->IfFace()) {
            auto face = Pieces::Make<FaceGeometry>(
                ggeom, std::static_pointer_cast<FaceDefinition>(definitions[i]));
            rendered.at(i) = FillFaceMesh(*face) ? std::move(face) : nullptr;
        } else {
            rendered.at(i) = AddEdge(std::static_pointer_cast<EdgeDefinition>(definitions[i]));
        }
    }
}

std::shared_ptr<AbstractGeometry> GeomGroup::AddEdge(const std::shared_ptr<EdgeDefinition>& edge)
{
    const Vector3 v1 = Place(edge->v1), v2 = Place(edge->v2);
    if (!CheckFinite::IsFinite(v1) || !CheckFinite::IsFinite(v2))
        return {};
    auto leaf = Pieces::Make<EdgeGeometry>(ggeom, edge);
    leaf->SetBBox(BBox::Union(v1, v2));
    EdgeColor color =
        uses_alt ? EdgeColor::Alternate : EdgeColorInGroup(edge->GetEdgeMaterialIndex());
    leaf->drawn_name = large_sketch.Th_AddEdge(v1, v2, color);
    ++stat_egeoms;
    return leaf;
}

bool GeomGroup::FillFaceMesh(FaceGeometry& face_geom)
{
    const FaceDefinition& face = *face_geom.fdef;
    std::optional<Shape> shape = ChooseShape(face);
    if (!shape || !PlacePoints(face, *shape))
        return false;

    Vector3 normal = Normalized(normal_transform * Vector3(face.plane.normal));
    auto front_uvq = MakeUVQMatrix(face, true);
    auto back_uvq = MakeUVQMatrix(face, false);
    auto material = [&](const SourceMaterial& own) -> const SourceMaterial& {
        return own.is_default_material ? *ggeom->material : own;
    };
    auto front = MaterialsOf(material(*face.mat1)).front;
    auto back = MaterialsOf(material(*face.mat2)).back;
    bool own_normals = ComputeCustomNormals(face, *shape, normal);
    int zshift =
        face.hs_face_zshift ? face.hs_face_zshift : feed.GroupZShift(*ggeom, geometry.get());
    ++stat_fgeoms;

    large_sketch.Th_StartAddFace(normal, front, back, face_flags, zshift);
    BBoxBuilder box;
    for (size_t i = 0; i < placed_points.size(); ++i) {
        box.Add(placed_points[i]);
        large_sketch.Th_AddVertex(placed_points[i], own_normals ? normals[i] : normal);
    }
    face_geom.SetBBox(box.GetBBox());

    std::span<const VisibleEdge> edges;
    if (ggeom->edges_hidden()) {
        // none
    } else if (shape->standard_edges) {
        edges = shape->points.size() == 3 ? std::span<const VisibleEdge>(SINGLE_TRIANGLE_EDGES)
                                          : std::span<const VisibleEdge>(TWO_TRIANGLES_EDGES);
    } else {
        EnumVisibleEdges(face, *shape);
        edges = visible_edges;
    }
    large_sketch.Th_AddTriangulation(shape->triangulation, reversed, edges);
    large_sketch.Th_AddTextureCoord(front_uvq, back_uvq);
    face_geom.drawn_name = large_sketch.Th_FaceComplete();
    return true;
}

// ── Shape ──

std::optional<GeomGroup::Shape> GeomGroup::ChooseShape(const FaceDefinition& face)
{
    if (face.custom_mesh)
        return CustomShape(*face.custom_mesh);

    int n = face.loop.Length();
    if ((n == 3 || n == 4) && face.holes.empty()) {
        const Vector3d& normal = face.plane.normal;
        std::span<const Vector3d> p = face.loop.Vertices();
        if (n == 3 ? RunsClockwise(normal, p[0], p[1], p[2])
                   : HasCorner(normal, p[0], p[1], p[2]) && HasCorner(normal, p[2], p[3], p[0])) {
            for (int i = 0; i < n; ++i)
                few_points[i] = Vector3(p[i]);
            return Shape{std::span(few_points).first(n),
                         n == 3 ? std::span<const int>(SINGLE_TRIANGLE)
                                : std::span<const int>(TWO_TRIANGLES),
                         NO_MAP, !face.loop.HasCustomEdgeFlags()};
        }
    }
    const FaceTriangulation* found = feed.Triangulate(face);
    if (!found)
        return {};
    return Shape{found->v_list, found->triangulation, found->v_map};
}

std::optional<GeomGroup::Shape> GeomGroup::CustomShape(const FaceDefinition::CustomMesh& mesh)
{
    custom_triangulation.clear();
    for (int corner : mesh.triangles) { // from 1, negative for a side that isn't drawn
        int64_t point = std::abs(int64_t(corner)) - 1;
        if (point < 0 || point >= int64_t(mesh.points.size()))
            return {};
        custom_triangulation.push_back(int(point));
    }
    return Shape{mesh.points, custom_triangulation, {}};
}

// A definition may lie far from its origin, and its placement bring it back. So corners are placed
// before they are rounded, in all faces that share them alike.
bool GeomGroup::PlacePoints(const FaceDefinition& face, const Shape& shape)
{
    placed_points.clear();
    if (shape.v_map.data() == NO_MAP) {
        for (const Vector3d& corner : face.loop)
            placed_points.push_back(Place(corner));
    } else {
        for (Vector3 point : shape.points)
            placed_points.push_back(Place(Vector3d(point)));
        size_t next = 0;
        if (!face.custom_mesh)
            face.ForEachLoop([&](const FaceDefinition::Loop& loop) {
                for (const Vector3d& corner : loop)
                    if (const int i = shape.v_map[next++]; shape.points[i] == Vector3(corner))
                        placed_points[i] = Place(corner);
            });
    }
    return std::all_of(placed_points.begin(), placed_points.end(),
                       [](Vector3 point) { return CheckFinite::IsFinite(point); });
}

void GeomGroup::EnumVisibleEdges(const FaceDefinition& face, const Shape& shape)
{
    using Loop = FaceDefinition::Loop;
    visible_edges.clear();
    if (face.custom_mesh) {
        EdgeColor color = uses_alt ? EdgeColor::Alternate : EdgeColorInGroup(0);
        const std::vector<int>& corners = face.custom_mesh->triangles;
        for (int i = 0; i + 2 - i % 3 < int(corners.size()); ++i)
            if (corners[i] > 0)
                visible_edges.push_back({shape.triangulation[i],
                                         shape.triangulation[i % 3 == 2 ? i - 2 : i + 1], color});
        return;
    }
    int base = 0;
    face.ForEachLoop([&](const Loop& loop) {
        int n = loop.Length();
        for (int step = 0; step < n; ++step) {
            int k = step == 0 ? n - 1 : step - 1; // the closing edge comes first
            int drawn = loop.EdgeDrawnAndProfileFlags(k);
            if (drawn != 0 && uses_alt)
                continue;
            EdgeColor color = drawn == Loop::EDGE_NOT_DRAWN ? EdgeColor::SoftRegularDash
                              : drawn != 0                  ? EdgeColor::HiddenShortDash
                              : uses_alt                    ? EdgeColor::Alternate
                                         : EdgeColorInGroup(loop.EdgeMaterialColorIndex(k));
            visible_edges.push_back(
                {shape.v_map[base + k], shape.v_map[base + (k + 1) % n], color});
        }
        base += n;
    });
}

bool GeomGroup::ComputeCustomNormals(const FaceDefinition& face, const Shape& shape, Vector3 normal)
{
    if (shape.v_map.empty())
        return false;
    bool any = false;
    int base = 0;
    face.ForEachLoop([&](const FaceDefinition::Loop& loop) {
        if (loop.HasCustomNormals()) {
            if (!any)
                normals.assign(shape.points.size(), normal);
            any = true;
            for (int j = 0; j < loop.Length(); ++j)
                if (auto own = loop.CustomNormal(j))
                    if (Vector3 placed = Normalized(normal_transform * *own); placed != Vector3(0))
                        normals[shape.v_map[base + j]] = placed;
        }
        base += loop.Length();
    });
    return any;
}

// ── Materials ──

const GeomGroup::SideMaterials& GeomGroup::MaterialsOf(const SourceMaterial& source)
{
    for (const SideMaterials& known : materials)
        if (known.source == &source)
            return known;
    auto& mutable_source = const_cast<SourceMaterial&>(source);
    materials.push_back({&source, mutable_source.GetHSMaterial(uses_alt, false),
                         mutable_source.GetHSMaterial(uses_alt, true)});
    return materials.back();
}

EdgeColor GeomGroup::EdgeColorInGroup(int color_index)
{
    if (color_index != 0)
        return EdgeColor(color_index);
    if (!edge_color)
        edge_color = geometry && geometry->bkgnd_thread
                         ? EdgeColor(geometry->bkgnd_thread->Th_GetEdgeColorIndex(ggeom->material))
                         : EdgeColor::Black;
    return *edge_color;
}

std::optional<Matrix4x4> GeomGroup::MakeUVQMatrix(const FaceDefinition& face, bool on_front)
{
    const SourceMaterial& own = *face.GetSourceMaterial(on_front);
    const bool shows_picture = (own.is_default_material ? *ggeom->material : own).has_texture;
    // A colour may show a video.
    const bool is_laid = !own.is_default_material && (face.uv1 || (!on_front && face.uv2));
    if (!shows_picture && !is_laid)
        return {};
    auto m = MakeUVQMatrixTex(face, on_front, *ggeom, needs_default_texture_pos_update);
    if (!m)
        return {};
    if (!inverse_for_uvq)
        inverse_for_uvq = glm::inverse(transform);
    *m = *m * *inverse_for_uvq;
    Vector4 q = Row(*m, 2);
    if (q.x * q.x + q.y * q.y + q.z * q.z > 1e-9f || q.w == 1)
        return m;
    if (std::abs(q.w) < 3e-5f)
        (*m)[3][2] = 1;
    else
        *m /= q.w;
    return m;
}
