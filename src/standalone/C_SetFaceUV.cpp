/*
 * Works out texture coordinates from three points and exchanges the face for a copy that carries
 * them on one side. Whatever can throw comes before the exchange, so a failure leaves the face in
 * place.
 */
#include "standalone/C_SetFaceUV.h"

#include "core/CheckFinite.h"
#include "geometry/SourceMaterial.h"
#include "geometry/UVFrom3PointsBuilder.h"

void C_SetFaceUV::UpdateGeometry(ContentEdit& cedit) const
{
    const FaceRef face = TryGetCurrentFace(cedit, face_id);
    if (!face)
        return;
    const auto& material = face->GetSourceMaterial(on_front);
    if (!material->has_texture)
        return;
    if (pt_list.size() < 3)
        throw std::invalid_argument("a texture's position needs three points");
    UVFrom3PointsBuilder builder(pt_list[0], pt_list[1], pt_list[2], face->plane.normal);
    builder.ComputeUVs01();
    const auto uv = std::make_shared<const FaceUV>(builder.GetUVList(*material));
    // Points that span no plane show up here, as coordinates that aren't finite.
    for (const engine::Vector3& vector : *uv)
        if (!CheckFinite::IsFinite(vector))
            throw std::invalid_argument("these points don't say how the texture lies");

    // The other side keeps its coordinates in the copy.
    const FaceRef changed = ContentEdit::Duplicate(*face);
    (on_front ? changed->uv1 : changed->uv2) = uv;
    cedit.RemoveFaceEdgeDefinition(face);
    cedit.AddFaceEdgeDefinition(changed);
    cedit.csel->Add(changed);
}
