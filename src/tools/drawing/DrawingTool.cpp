#include "tools/drawing/DrawingTool.h"

#include "link/EditRecords.h"

using namespace engine;

SnappingTool::Pick DrawingTool::HoverStart(Controller& ctrl, const std::string& what,
                                           std::optional<Color> flash)
{
    Pick closest = FindClosest(ctrl, ANYTHING);
    AutoAdjust(closest, {.hovering = true, .follow_ctrl = &ctrl});
    CustomHintAndInputPoint(ctrl, closest, what + closest->GetText(" from "));
    if (flash)
        FlashFlat(ctrl, closest, *flash);
    closest->FlashSnatchIcon(true);
    return closest;
}

void DrawingTool::FitSide(const Vector3d& start, Vector3d& end, const Vector3d& along,
                          const TypedLength& length, const AdjustToken& token,
                          std::optional<Vector3d> measure)
{
    const double drawn = (end - start).Along(measure.value_or(along));
    if (const double typed = length.Fixed(); typed != 0) {
        if (std::abs(drawn) > Selection::EPSILON)
            end += along * (std::copysign(typed, drawn) - drawn);
        return;
    }
    double side = drawn;
    if (!TryRoundDistanceToCmScale(side))
        return;
    const Vector3d round = end + along * (side - drawn);
    if (token.subspace->Contains(round))
        end = round;
}

RecordList DrawingTool::NewEdges(const NativeTransform& nat, std::span<const Vector3d> line,
                                 bool closed)
{
    RecordList edges;
    auto add = [&](const Vector3d& from, const Vector3d& to) {
        auto edge = NewRecord<KAddEdge>();
        edge->v1 = nat.Point3a(from);
        edge->v2 = nat.Point3a(to);
        edges.push_back(edge);
    };
    for (size_t i = 1; i < line.size(); ++i)
        add(line[i - 1], line[i]);
    if (closed && !line.empty())
        add(line.back(), line.front());
    return edges;
}

Record DrawingTool::NewFace(const NativeTransform& nat, std::vector<Vector3d> corners)
{
    if (nat.negative_det) // in the group they run the other way
        std::reverse(corners.begin(), corners.end());
    auto face = NewRecord<KAddFace>();
    face->v_list = nat.Point3a(corners);
    return face;
}

std::pair<Ref<Material>, Ref<Material>> DrawingTool::EdgeMaterials(const Vector3d& side,
                                                                   const Vector3d& other)
{
    const auto [a, a_axes] = AlignmentOfEdge(side);
    const auto [b, b_axes] = AlignmentOfEdge(other);
    auto material = [](int code) {
        return Selection::GetMaterial(Selection::COLOR_FOR_ALIGNMENT.at(size_t(code)));
    };
    if (a_axes == 1 && b_axes == 1 && a != b)
        return {material((a | b) ^ 7), material(a | b)};
    return {material(a), material(b)};
}
