// New definitions, copies of others, and operations on loops. All of them give new objects with the
// id NEWID: what belongs to the model is never changed in place.

#include "core/CheckFinite.h"
#include "geometry/SourceMaterial.h"
#include "render/TextureProjection.h"
#include "standalone/ContentEdit.h"
#include "wire/QCommand.h"

using Loop = FaceDefinition::Loop;

// ── New ones ──

FaceRef ContentEdit::NewFaceDefinition(Loop loop, std::vector<Loop> holes,
                                       const AffineSpace::Plane& plane,
                                       std::shared_ptr<SourceMaterial> mat1,
                                       std::shared_ptr<SourceMaterial> mat2,
                                       std::shared_ptr<const FaceUV> uv1,
                                       std::shared_ptr<const FaceUV> uv2)
{
    auto fdef = std::make_shared<FaceDefinition>(NEWID, std::move(loop), std::move(holes), plane,
                                                 mat1 ? std::move(mat1) : *default_material,
                                                 mat2 ? std::move(mat2) : *default_material);
    fdef->uv1 = std::move(uv1);
    fdef->uv2 = std::move(uv2);
    FixUVForTexture(*fdef);
    return fdef;
}

void ContentEdit::FixUVForTexture(FaceDefinition& fdef)
{
    std::tie(fdef.uv1, fdef.uv2) = KeptPositions(fdef);
}

EdgeRef ContentEdit::NewEdgeDefinition(const Vector3d& v1, const Vector3d& v2)
{
    return std::make_shared<EdgeDefinition>(NEWID, v1, v2);
}

GroupRef ContentEdit::NewGroupDefinition(CDefRef subcdef)
{
    auto gdef = std::make_shared<GroupDefinition>();
    gdef->group_id = NEWID;
    gdef->cdef = std::move(subcdef);
    gdef->material = *default_material;
    return gdef;
}

TextRef ContentEdit::NewTextDefinition()
{
    auto tdef = std::make_shared<TextDefinition>();
    tdef->entity_id = NEWID;
    tdef->style = TextDefinition::Style::Arrow;
    return tdef;
}

FaceRef ContentEdit::TryCreateFaceDefinition(Loop loop, std::vector<Loop> holes)
{
    Vector3d normal;
    double best = POINT_EPSILON2; // the corner that spans most
    bool found = false;
    const int length = loop.Length();
    for (int i = 0; i < length; i++) {
        const Vector3d& corner = loop[i];
        const Vector3d across = Vector3d::Cross(corner - loop[_wrap(i - 1, length)],
                                                corner - loop[_wrap(i + 1, length)]);
        if (across.sqrMagnitude() < best)
            continue;
        best = across.sqrMagnitude();
        normal = across;
        found = best > POINT_EPSILON2;
    }
    if (!found)
        return nullptr;
    normal = normal.normalized();
    if (SignedArea(normal, loop) < 0)
        normal = -normal;
    const auto plane = AffineSpace::Plane::FromPointAndNormal(loop[0], normal);
    return NewFaceDefinition(std::move(loop), std::move(holes), plane);
}

// How far the corner that is farthest off stands off the plane, in metres.
static double FarthestOff(const FaceDefinition& fdef, const AffineSpace::Plane& plane)
{
    double farthest = 0;
    fdef.ForEachVertex([&](const Vector3d& corner) {
        farthest = std::max(farthest, plane.AbsoluteDistanceToPoint(corner));
    });
    return farthest;
}

void ContentEdit::FitPlane(FaceDefinition& fdef)
{
    const double before = FarthestOff(fdef, fdef.plane);
    if (before <= POINT_EPSILON || fdef.custom_mesh) // an imported one has a shape of its own
        return;
    // The plane of least squares, as a slope on the old one.
    const Vector3d &z = fdef.plane.normal, x = Vector3d(fdef.ortho_x), y = Vector3d::Cross(z, x);
    const std::vector<Vector3d> corners = fdef.EnumVertices();
    Vector3d middle;
    for (const Vector3d& corner : corners)
        middle += corner / double(corners.size());
    double xx = 0, xy = 0, yy = 0, xz = 0, yz = 0;
    for (const Vector3d& corner : corners) {
        const Vector3d from = corner - middle;
        const double u = Vector3d::Dot(from, x), v = Vector3d::Dot(from, y),
                     w = Vector3d::Dot(from, z);
        xx += u * u, xy += u * v, yy += v * v, xz += u * w, yz += v * w;
    }
    const double det = xx * yy - xy * xy;
    const Vector3d normal = z - x * ((xz * yy - yz * xy) / det) - y * ((yz * xx - xz * xy) / det);
    const auto fitted = AffineSpace::Plane::FromPointAndNormal(middle, normal.normalized());
    if (!(FarthestOff(fdef, fitted) < before)) // nor when the corners lie in a line
        return;
    fdef.plane = fitted;
    fdef.ComputeOrthoXY();
}

// ── Copies ──

static FaceRef WholeCopy(const FaceDefinition& fdef)
{
    auto copy = std::make_shared<FaceDefinition>(ContentEdit::NEWID, fdef.loop, fdef.holes,
                                                 fdef.plane, fdef.mat1, fdef.mat2);
    copy->uv1 = fdef.uv1;
    copy->uv2 = fdef.uv2;
    copy->hs_face_zshift = fdef.hs_face_zshift;
    if (fdef.custom_mesh)
        copy->custom_mesh = std::make_unique<FaceDefinition::CustomMesh>(*fdef.custom_mesh);
    return copy;
}

FaceRef ContentEdit::Duplicate(const FaceDefinition& fdef)
{
    auto copy = WholeCopy(fdef);
    FixUVForTexture(*copy);
    return copy;
}

EdgeRef ContentEdit::Duplicate(const EdgeDefinition& edef)
{
    return Duplicate(edef, Matrix4x4d::identity);
}

EdgeRef ContentEdit::Duplicate(const EdgeDefinition& edef, const Matrix4x4d& transform)
{
    const Vector3d v1 = transform.MultiplyPoint(edef.v1), v2 = transform.MultiplyPoint(edef.v2);
    const bool part_of_curve = edef.EdgeIsPartOfCurve(edef.AsEdge());
    const uint8_t color = edef.GetEdgeMaterialIndex();
    if (!part_of_curve && color == 0)
        return NewEdgeDefinition(v1, v2);
    return std::make_shared<EdgeExtraDefinition>(NEWID, v1, v2, part_of_curve, color);
}

FaceEdgeRef ContentEdit::Duplicate(const FaceEdgeDefinition& fedef)
{
    if (auto face = fedef.IfFace())
        return Duplicate(*face);
    return Duplicate(*fedef.IfEdge());
}

TextRef ContentEdit::Duplicate(const TextDefinition& tdef)
{
    auto copy = std::make_shared<TextDefinition>(tdef);
    copy->entity_id = NEWID;
    return copy;
}

GroupRef ContentEdit::Duplicate(const GroupDefinition& gdef, const Matrix4x4d& transform)
{
    auto copy = NewGroupDefinition(gdef.cdef);
    copy->group_layer = gdef.group_layer;
    copy->material = gdef.material;
    copy->original_matrix = transform * gdef.original_matrix;
    return copy;
}

GroupRef ContentEdit::Replacement(const GroupDefinition& gdef, const Matrix4x4d& transform)
{
    auto copy = Duplicate(gdef, transform);
    copy->locked = gdef.locked;
    copy->no_casts_shadows = gdef.no_casts_shadows;
    copy->no_receives_shadows = gdef.no_receives_shadows;
    copy->animation = gdef.animation;
    copy->dyn_comp_attrs = gdef.dyn_comp_attrs;
    if (transform == Matrix4x4d::identity)
        copy->TakeOverDrawn(gdef);
    return copy;
}

// The linear part of a transform, as far as points of the face can tell: the normal goes to the new
// normal when the transform loses it, so that the texture of a face in a flattened body stays.
static Matrix4x4d InverseLinear(const Matrix4x4d& transform, const FaceDefinition& fdef,
                                const AffineSpace::Plane& new_plane)
{
    auto linear = [](const Matrix4x4d& m) {
        return Matrix4x4d::GetMatrixFrom3x3(m.MultiplyVector(Vector3d::right),
                                            m.MultiplyVector(Vector3d::up),
                                            m.MultiplyVector(Vector3d::forward));
    };
    const Matrix4x4d inverse = Matrix4x4d::Inverse(linear(transform));
    if (CheckFinite::IsFinite(inverse))
        return inverse;
    const Vector3d x(fdef.ortho_x), y(fdef.ortho_y);
    const Matrix4x4d before = Matrix4x4d::GetMatrixFrom3x3(x, y, fdef.plane.normal);
    const Matrix4x4d after = Matrix4x4d::GetMatrixFrom3x3(
        transform.MultiplyVector(x), transform.MultiplyVector(y), new_plane.normal);
    return before * Matrix4x4d::Inverse(after);
}

// Bricks and the like, which nobody has fitted to the face: they have their own size. Those of the
// model begin at its origin; those of a group may begin anywhere, since it may have been moved.
static bool OnlyRepeats(const std::shared_ptr<const FaceUV>& uv, const NativeFrame& frame)
{
    constexpr float OWN_SIZE = float(1 / QCommand::SCALE), NEAR = 0.01f; // inches a metre
    auto has_own_size = [](const FaceUV& at) {
        const engine::Vector3 u(at[1].x, at[2].x, at[3].x), v(at[1].y, at[2].y, at[3].y);
        return std::abs(glm::length(u) - OWN_SIZE) < NEAR &&
               std::abs(glm::length(v) - OWN_SIZE) < NEAR &&
               std::abs(glm::dot(u, v)) < NEAR * OWN_SIZE;
    };
    if (frame.IsOwn())
        return has_own_size(*uv) &&
               glm::length(FaceDefinition::WithPosition(*uv)[0] - engine::Vector3(0, 0, 1)) < NEAR;
    return has_own_size(*uv) || has_own_size(*FaceDefinition::TransformUV(uv, frame.transform));
}

bool ContentEdit::TryDuplicateIfNotCollapse(FaceRef& fdef, const Matrix4x4d& transform,
                                            const NativeFrame& frame)
{
    if (fdef->plane.Transform(transform)->Dimension() != 2)
        return false;
    auto moved = WholeCopy(*fdef);
    moved->uv1 = moved->uv2 = nullptr; // they don't follow as they do when a group is opened
    moved->TransformFaceEdge(transform, Matrix4x4d::identity, transform.NegativeDet());
    if (fdef->uv1 || fdef->uv2) {
        const Vector3d& corner = fdef->loop[0];
        const Matrix4x4d turned_back = InverseLinear(transform, *fdef, moved->plane);
        const Matrix4x4d back = Matrix4x4d::GetTranslationMatrix(corner) * turned_back *
                                Matrix4x4d::GetTranslationMatrix(-transform.MultiplyPoint(corner));
        auto map = [&](const std::shared_ptr<const FaceUV>& uv) {
            const Matrix4x4d& way = uv && OnlyRepeats(uv, frame) ? turned_back : back;
            return way == Matrix4x4d::identity ? uv : FaceDefinition::TransformUV(uv, way);
        };
        moved->uv1 = map(fdef->uv1);
        moved->uv2 = fdef->uv1 == fdef->uv2 ? moved->uv1 : map(fdef->uv2);
    }
    FixUVForTexture(*moved);
    fdef = std::move(moved);
    return true;
}

bool ContentEdit::TryDuplicateIfNotCollapse(EdgeRef& edef, const Matrix4x4d& transform)
{
    edef = Duplicate(*edef, transform);
    return Vector3d::Distance2(edef->v1, edef->v2) > POINT_EPSILON2;
}

bool ContentEdit::TryDuplicateIfNotCollapse(FaceEdgeRef& fedef, const Matrix4x4d& transform)
{
    auto copy = [&](auto of_kind) {
        const bool whole = TryDuplicateIfNotCollapse(of_kind, transform);
        fedef = std::move(of_kind);
        return whole;
    };
    if (auto face = AsKind<FaceDefinition>(fedef))
        return copy(std::move(face));
    return copy(AsKind<EdgeDefinition>(fedef));
}

static Loop WithNormalsTurned(const Loop& loop)
{
    if (!loop.HasCustomNormals())
        return loop;
    std::vector<uint32_t> normals(loop.Length());
    for (size_t i = 0; i < normals.size(); i++)
        if (auto normal = loop.CustomNormal(i))
            normals[i] = Loop::PackNormal(-*normal);
    return Loop(loop.Vertices(),
                loop.HasCustomEdgeFlags() ? loop.EdgeFlagsCopy() : std::vector<uint16_t>(),
                normals);
}

FaceRef ContentEdit::Reverse(const FaceDefinition& fdef)
{
    const FaceRef copy = Duplicate(fdef); // with its pictures as they lie now
    if (copy->uv2 && !copy->uv1)          // as the back it would follow the other side
        copy->uv1 = PicturePosition(*copy, true);
    copy->TransformFaceEdge(Matrix4x4d::identity, Matrix4x4d::identity, true);
    copy->loop = WithNormalsTurned(copy->loop);
    for (auto& hole : copy->holes)
        hole = WithNormalsTurned(hole);
    copy->plane = fdef.plane.Reverse(); // exactly
    copy->ComputeOrthoXY();
    std::swap(copy->mat1, copy->mat2);
    std::swap(copy->uv1, copy->uv2);
    return copy;
}

// ── Loops ──

std::vector<LoopVertex> FaceDefinitionLoop::GetLoopVertices(const Loop& loop)
{
    std::vector<LoopVertex> vertices(loop.Length());
    for (size_t i = 0; i < vertices.size(); i++)
        vertices[i] = {loop[i], loop.EdgeHidden(i)};
    return vertices;
}

Loop FaceDefinitionLoop::Build(std::span<const LoopVertex> vertices)
{
    std::vector<Vector3d> points;
    std::vector<uint16_t> flags;
    bool any_hidden = false;
    for (auto& vertex : vertices) {
        points.push_back(vertex.v);
        flags.push_back(vertex.eh ? Loop::EDGE_NOT_DRAWN | Loop::EDGE_SMOOTH : 0);
        any_hidden = any_hidden || vertex.eh;
    }
    return Loop(points, any_hidden ? flags : std::vector<uint16_t>());
}

Loop ContentEdit::Duplicate(const Loop& loop)
{
    return FaceDefinitionLoop::Build(FaceDefinitionLoop::GetLoopVertices(loop));
}

Loop ContentEdit::Duplicate(const Loop& loop, const Matrix4x4d& transform)
{
    auto vertices = FaceDefinitionLoop::GetLoopVertices(loop);
    for (auto& vertex : vertices)
        vertex.v = transform.MultiplyPoint(vertex.v);
    return FaceDefinitionLoop::Build(vertices);
}

Loop ContentEdit::Reverse(const Loop& loop)
{
    const int length = loop.Length();
    std::vector<LoopVertex> vertices(length);
    for (int k = 0; k < length; k++)
        vertices[k] = {loop[length - 1 - k], loop.EdgeHidden(_wrap(length - 2 - k, length))};
    return FaceDefinitionLoop::Build(vertices);
}

int ContentEdit::_wrap(int i, int length)
{
    const int rest = i % length;
    return rest < 0 ? rest + length : rest;
}

Loop ContentEdit::DupInsertNewVertex(const Loop& loop, int index, const Vector3d& v)
{
    auto vertices = FaceDefinitionLoop::GetLoopVertices(loop);
    const bool split_hidden = vertices.at(_wrap(index - 1, loop.Length())).eh;
    vertices.insert(vertices.begin() + index, {v, split_hidden});
    return FaceDefinitionLoop::Build(vertices);
}

Loop ContentEdit::DupReplaceVertices(const Loop& loop, int index, int remove_count,
                                     std::span<const Vector3d> insert)
{
    const int length = loop.Length(), removed = _wrap(remove_count, length);
    const auto old = FaceDefinitionLoop::GetLoopVertices(loop);
    std::vector<LoopVertex> vertices;
    for (int i = removed; i < length; i++)
        vertices.push_back(old[_wrap(index + i, length)]);
    for (auto& point : insert)
        vertices.push_back({point});
    return FaceDefinitionLoop::Build(vertices);
}

Loop ContentEdit::DupMergeLoops(const Loop& loop1, int index1, const Loop& loop2, int index2,
                                std::span<const Vector3d> extra_chain, int kill)
{
    std::vector<LoopVertex> vertices;
    auto walk_round = [&](const Loop& loop, int index) {
        const auto old = FaceDefinitionLoop::GetLoopVertices(loop);
        for (int i = kill; i <= loop.Length(); i++)
            vertices.push_back(old[_wrap(index + i, loop.Length())]);
    };
    walk_round(loop1, index1);
    for (auto& point : extra_chain)
        vertices.push_back({point});
    walk_round(loop2, index2);
    for (size_t i = extra_chain.size(); i > 0; i--)
        vertices.push_back({extra_chain[i - 1]});
    return FaceDefinitionLoop::Build(vertices);
}

double ContentEdit::SignedArea(const Vector3d& normal, const Loop& loop)
{
    // In the plane of the two axes that the loop shows most of itself to.
    int d = std::abs(normal.x) > std::abs(normal.y) ? 0 : 1;
    if (std::abs(normal.z) > std::abs(normal[d]))
        d = 2;
    const int a = (d + 1) % 3, b = (d + 2) % 3;
    // Counted from a corner: far from the origin the large numbers would swallow a small area.
    const Vector3d origin = loop[0];
    double sum = 0;
    Vector3d previous = loop[loop.Length() - 1] - origin;
    for (const Vector3d& corner : loop) {
        const Vector3d current = corner - origin;
        sum += (current[a] - previous[a]) * (previous[b] + current[b]);
        previous = current;
    }
    return sum * 0.5 / normal[d];
}
