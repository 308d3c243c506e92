#include "standalone/C_Copy.h"

#include <bit>

#include "standalone/C_AddFace.h"
#include "standalone/C_Pencil.h"

std::vector<Matrix4x4d> C_Copy::PowersOfTransform(const Matrix4x4d& tr, int length)
{
    std::vector<Matrix4x4d> powers{Matrix4x4d::identity, tr};
    for (int i = 2; i < length; i++) {
        const int part = int(std::bit_floor(unsigned(i - 1)));
        powers.push_back(powers[i - part] * powers[part]);
    }
    return powers;
}

void C_Copy::UpdateGeometry(ContentEdit& cedit) const
{
    const std::vector<Matrix4x4d> powers = PowersOfTransform(transform, ncopies + 1);
    const auto csel1 = ncopies == 1 ? std::make_shared<CSelection>() : nullptr;
    auto copy_each = [&](auto items, auto duplicate) {
        for (const auto& item : items)
            for (int k = 1; k <= ncopies; k++)
                duplicate(cedit, powers[k], item, csel1.get());
    };
    copy_each(cedit.SelectedFaces().Collect(), DuplicateFace); // as they are now
    copy_each(cedit.SelectedSymEdges(), DuplicateEdge);
    copy_each(cedit.SelectedGroups().Collect(), DuplicateGroup);
    cedit.last_copied = std::make_shared<CSelection>(*cedit.csel);
    cedit.ClearSelection(csel1);
}

void C_Copy::DuplicateFace(ContentEdit& cedit, const Matrix4x4d& transform, const FaceRef& fdef,
                           CSelection* csel1)
{
    FaceRef copy = fdef;
    const NativeFrame frame = cedit.current_cdef().Definition()->ContentFrame();
    if (ContentEdit::TryDuplicateIfNotCollapse(copy, transform, frame)) {
        C_AddFace::InsertNewFace(cedit, copy, csel1);
        return;
    }
    for (const SymEdge& side : fdef->EnumEdges())
        DuplicateEdge(cedit, transform, side, nullptr);
}

void C_Copy::DuplicateEdge(ContentEdit& cedit, const Matrix4x4d& transform, const SymEdge& edge,
                           CSelection* csel1)
{
    const Vector3d p1 = transform.MultiplyPoint(edge.v1), p2 = transform.MultiplyPoint(edge.v2);
    const auto originals =
        cedit.bvh_vertex_tree().GetFedefsAroundEdge<EdgeDefinition>(edge.v1, edge.v2);
    if (originals.empty())
        C_Pencil::AddEdgeOnly(cedit, p1, p2, csel1);
    else
        DrawLike(cedit, *originals[0], p1, p2, csel1);
}

void C_Copy::DuplicateGroup(ContentEdit& cedit, const Matrix4x4d& transform, const GroupRef& gdef,
                            CSelection* csel1)
{
    const GroupRef copy = ContentEdit::Duplicate(*gdef, transform);
    cedit.AddGroupDefinition(copy);
    if (csel1)
        csel1->Add(copy);
}

void C_Copy::DrawLike(ContentEdit& cedit, const EdgeDefinition& like, const Vector3d& p1,
                      const Vector3d& p2, CSelection* csel1)
{
    C_Pencil pencil(p1, p2, C_Pencil::EdgesOnly, csel1);
    pencil.UpdateGeometry(cedit);
    const bool part_of_curve = like.EdgeIsPartOfCurve(like.AsEdge());
    const uint8_t color = like.GetEdgeMaterialIndex();
    if (!part_of_curve && color == 0)
        return;
    for (size_t i = 1; i < pencil.corners.size(); i++) {
        const Vector3d &from = pencil.corners[i - 1], &to = pencil.corners[i];
        for (const EdgeRef& plain :
             cedit.bvh_vertex_tree().GetFedefsAroundEdge<EdgeDefinition>(from, to)) {
            cedit.RemoveFaceEdgeDefinition(plain);
            cedit.AddFaceEdgeDefinition(std::make_shared<EdgeExtraDefinition>(
                ContentEdit::NEWID, from, to, part_of_curve, color));
        }
    }
}
