#include "geometry/OwnFrame.h"

#include "geometry/EdgeDefinition.h"
#include "geometry/FaceDefinition.h"
#include "geometry/NativeTransform.h"
#include "geometry/TextDefinition.h"

static std::shared_ptr<FaceEdgeDefinition> Copy(const FaceEdgeDefinition& fedef)
{
    if (auto edge = fedef.IfEdge()) {
        const SymEdge ends = edge->AsEdge();
        return std::make_shared<EdgeExtraDefinition>(edge->entity_id, ends.v1, ends.v2,
                                                     edge->EdgeIsPartOfCurve(ends),
                                                     edge->GetEdgeMaterialIndex());
    }
    const FaceDefinition& face = *fedef.IfFace();
    auto copy = std::make_shared<FaceDefinition>(face.entity_id, face.loop, face.holes, face.plane,
                                                 face.mat1, face.mat2);
    copy->uv1 = face.uv1;
    copy->uv2 = face.uv2;
    copy->hs_face_zshift = face.hs_face_zshift;
    if (face.custom_mesh)
        copy->custom_mesh = std::make_unique<FaceDefinition::CustomMesh>(*face.custom_mesh);
    return copy;
}

OwnFrame::OwnFrame(const ComponentDefinition& cdef)
{
    const auto native = cdef.native_transform;
    if (!native) {
        fedefs = cdef.FacesEdges();
        texts = cdef.text_definitions;
    } else {
        for (auto& fedef : cdef.FacesEdges()) {
            fedefs.push_back(Copy(*fedef));
            fedefs.back()->TransformFaceEdge(native->inverse, native->transform,
                                             native->negative_det);
        }
        for (auto& tdef : cdef.text_definitions) {
            texts.push_back(std::make_shared<TextDefinition>(*tdef));
            texts.back()->TransformText(native->inverse);
        }
    }
    for (auto& [id, gdef] : cdef.subgroups()) {
        Matrix4x4d matrix = gdef->original_matrix;
        if (native)
            matrix = native->inverse * matrix;
        if (auto inner = gdef->cdef->native_transform)
            matrix = matrix * inner->transform;
        placements.emplace_back(id, matrix);
    }
}
