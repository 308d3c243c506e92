#include "render/TextureProjection.h"

#include "core/CheckFinite.h"
#include "core/Offered.h"
#include "geometry/SourceMaterial.h"
#include "render/IModelRoot.h"

using namespace engine;

namespace {

constexpr float INCHES_PER_METRE = 39.37008f;

// The horizontal direction in a plane; for a horizontal plane, X.
Vector3 AcrossPlane(Vector3 n)
{
    return n.x * n.x + n.z * n.z >= 1e-9f ? Normalized({-n.z, 0, n.x}) : Vector3(1, 0, 0);
}

bool SquareNear(float along, float across)
{
    float d = std::abs(along) - INCHES_PER_METRE;
    return d * d + across * across < 1e-9f;
}

// One inch a unit, along the horizontal of the plane and down it, from the origin of the opened
// group.
std::optional<Matrix4x4> DefaultProjection(Vector3 n, float sign, bool active_self)
{
    Matrix4x4 edit(1), edit_inverse(1);
    if (auto root = Offered<IModelRoot>(); root && active_self) {
        edit = root->EditTransform();
        edit_inverse = root->EditTransformInverse();
    }
    auto turn = [](const Matrix4x4& m, Vector3 d) { return Vector3(m * Vector4(d, 0)); };
    n = turn(edit_inverse, n);
    Vector3 h = AcrossPlane(n) * sign, v = Normalized(glm::cross(n, h));
    Vector3 origin(edit[3]);
    h = turn(edit, h);
    v = turn(edit, v);
    Vector3 u_row = h / (0.0254f * glm::dot(h, h)), v_row = v / (-0.0254f * glm::dot(v, v));
    if (!CheckFinite::IsFinite(u_row) || !CheckFinite::IsFinite(v_row) ||
        !CheckFinite::IsFinite(origin))
        return {};
    return glm::transpose(Matrix4x4(Vector4(u_row, -glm::dot(origin, u_row)),
                                    Vector4(v_row, -glm::dot(origin, v_row)), Vector4(0, 0, 0, 1),
                                    Vector4(0)));
}

} // namespace

static bool IsFinite(const FaceUV& uv)
{
    return std::ranges::all_of(FaceDefinition::WithPosition(uv),
                               [](Vector3 vector) { return CheckFinite::IsFinite(vector); });
}

std::shared_ptr<const FaceUV> DefaultPosition(Vector3 outwards)
{
    const auto m = DefaultProjection(outwards, 1, false);
    if (!m)
        return {};
    return std::make_shared<FaceUV>(
        FaceUV{Vector3((*m)[3]), Vector3((*m)[0]), Vector3((*m)[1]), Vector3((*m)[2])});
}

std::shared_ptr<const FaceUV> PicturePosition(const FaceDefinition& face, bool on_front)
{
    for (const auto* uv : {on_front ? &face.uv1 : &face.uv2, &face.uv1})
        if (*uv && IsFinite(**uv))
            return *uv;
    const Vector3 normal(face.plane.normal);
    return DefaultPosition(on_front ? normal : -normal);
}

PicturePositions KeptPositions(const FaceDefinition& face)
{
    auto shows_picture = [](const auto& material) { return material && material->has_texture; };
    const bool on_front = shows_picture(face.mat1);
    const bool on_back = shows_picture(face.mat2) || (on_front && !face.uv1);
    return {on_front ? PicturePosition(face, true) : face.uv1,
            on_back ? PicturePosition(face, false) : face.uv2};
}

std::optional<Matrix4x4> MakeUVQMatrixTex(const FaceDefinition& face, bool on_front,
                                          const GroupGeometry& ggeom, bool& needs_default_position)
{
    const auto position = PicturePosition(face, on_front);
    if (!position)
        return {};
    const FaceUV& uv = *position;
    Vector3 t = uv[0];
    if (t == Vector3(std::numeric_limits<float>::infinity())) {
        t = {0, 0, 1};
        if (ggeom.visibility != GroupGeometry::Visibility::Regular && ggeom.Parent()) {
            needs_default_position = true;
        } else {
            Vector3 n(face.plane.normal), h = AcrossPlane(n), c = glm::cross(n, h);
            Vector3 x(uv[1].x, uv[2].x, uv[3].x), y(uv[1].y, uv[2].y, uv[3].y);
            if (SquareNear(glm::dot(h, x), glm::dot(h, y)) &&
                SquareNear(glm::dot(c, y), glm::dot(c, x)))
                return DefaultProjection(n, glm::dot(h, x) >= 0 ? 1 : -1, ggeom.is_active_self());
        }
    }
    return Matrix4x4(Vector4(uv[1], 0), Vector4(uv[2], 0), Vector4(uv[3], 0), Vector4(t, 0));
}
