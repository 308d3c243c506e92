#include "tools/drawing/T_PushPull.h"

#include <unordered_map>

#include "engine/scene/Template.h"
#include "link/EditRecords.h"
#include "link/ExecuteOp.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(T_PushPull)

namespace {

constexpr Color GREY{0.5f, 0.5f, 0.5f, 1};

// Whether each outer edge bounds another face as well.
bool HasNeighbours(const Geometry::BVHAccess& access, const FaceDefinition& face)
{
    std::unordered_map<SymEdge, bool> borders; // true: another face has it
    for (const SymEdge& edge : face.loop.EnumEdges())
        borders[edge] = false;
    auto note = [&](const SymEdge& edge) {
        if (auto border = borders.find(edge); border != borders.end())
            border->second = true;
    };
    for (const auto& near : access.AllCurrentFacesAndEdgesNear(face.EnumVertices()))
        if (near.get() != &face && near->IfFace())
            near->ForEachEdge(note, false);
    return std::all_of(borders.begin(), borders.end(),
                       [](const auto& border) { return border.second; });
}

} // namespace

void T_PushPull::InitializeTool()
{
    KApplyGeometry::SetIcon("Push/Pull", GetToolPrefab());
}

// ── Hovering ──

bool T_PushPull::KeepsNormal(const Vector3d& normal)
{
    // Asked in each frame, so it doesn't wait: a placement hardly ever changes.
    if (const auto geometry = Selection::geometry())
        if (auto access = geometry->TryReadAccess())
            last_native_inverse = ExecuteOp::GetNativeGroupTransform(*access).inverse;
    const Vector3d across = std::abs(normal.x) >= 0.5 ? Vector3d(normal.y, -normal.x, 0)
                                                      : Vector3d(0, normal.z, -normal.y);
    auto in_group = [&](const Vector3d& direction) {
        return last_native_inverse.MultiplyVector(direction).normalized();
    };
    const Vector3d own_normal = in_group(normal);
    return std::abs(Vector3d::Dot(own_normal, in_group(across))) < 1e-5 &&
           std::abs(Vector3d::Dot(own_normal, in_group(Vector3d::Cross(normal, across)))) < 1e-5;
}

bool T_PushPull::HandleHover(Controller& ctrl)
{
    const auto& cant_do_that = Selection::Current().cantUseToolPrefab;
    Pick closest = FindClosest(ctrl, SnapCodes::ONLY_FACE | SnapCodes::ACCEPT_SUBGROUP);
    if (auto on_face = closest->IfFace()) {
        const bool possible = KeepsNormal(on_face->plane.normal);
        OverlayPointer(closest->GetPoint(), GetRotConstrained(ctrl, *closest->GetSubspace()),
                       possible ? pushPull2 : cant_do_that);
        CustomHintSticky(ctrl, closest,
                         possible ? "push/pull"
                                  : "can't push/pull: group transform changes normal");
        FlashFlat(ctrl, closest, possible ? Selection::ADD_COLOR : Selection::DELETE_COLOR);
        if (possible && PressDown(ctrl))
            if (auto taken = Take(*on_face)) {
                HideTemporarily(FaceEdgeList{on_face->face});
                push.Begin(std::move(*taken));
                return true;
            }
    } else if (closest->IfGroup()) {
        CustomHint(ctrl, "can't push/pull" + closest->GetText(" "));
        closest = Select::GiveUpSelection(GetPos(ctrl));
        OverlayPointer(GetPos(ctrl), GetRot(ctrl), cant_do_that);
    } else {
        OverlayPointer(GetPos(ctrl), GetRot(ctrl));
    }
    AlignmentHapticFeedback(*closest, ctrl, true);
    return false;
}

std::optional<T_PushPull::Push> T_PushPull::Take(const Selection::SelectOnFace& closest)
{
    const auto geometry = Selection::geometry();
    if (!closest.face || !geometry)
        return std::nullopt;
    auto access = geometry->WaitBVHAccess();
    const FaceDefinition& face = *closest.face;
    if (face.entity_id == 0)
        return std::nullopt; // an update has just replaced it
    Push taken;
    taken.face = FaceDefinition::TemporaryTransformedFace(face, Matrix4x4d::identity, false);
    taken.entity_id = face.entity_id;
    taken.has_neighbours = HasNeighbours(*access, face);
    taken.from = closest.GetPoint();
    return taken;
}

// ── Dragging ──

void T_PushPull::HandleDrag(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    AddOtherInputPoints(other_ctrl);
    Pick closest =
        FindClosest(follow_ctrl, SnapCodes::ACCEPT_REFERENTIAL | SnapCodes::ACCEPT_ANYGROUP);
    const AdjustToken token =
        AutoAdjustStart(closest, {.max_inputpoints = 1,
                                  .follow_ctrl = &follow_ctrl,
                                  .ignore_snaps = IgnoreSnaps::InSubspace(push->Plane().Shared())});
    // Only what fixes the height counts.
    const Line path(push->from, push->Plane().normal);
    if (path.ProjectSubspaceInside(*token.subspace)->Dimension() == 0)
        AutoAdjustDone(closest, token);
    else
        closest = Select::GiveUpSelection(GetPos(follow_ctrl));
    CustomHintAndInputPoint(follow_ctrl, closest, "");
    CustomHintSticky(follow_ctrl, closest, "push/pull" + closest->GetText(" aligned to "));

    push->distance = FindDistance(closest->GetPoint(), *token.subspace);
    const AffineSpace::Plane target(push->Plane().normal, push->Plane().distance - push->distance);
    const Vector3d at_target = target.ProjectPointInside(closest->GetPoint());
    const Vector3d to = push->from + push->Shift();
    OverlayPointer(at_target, GetRotConstrained(follow_ctrl, target), pushPull2);
    closest->FlashSnatchIcon(false);
    if (!RemoveOriginalFace())
        OverlayGeneralPolygon(*push->face, newSummitMat);
    DrawNewFaces();
    OverlayDistanceKeypad(other_ctrl, push->from, to, push->length);
    OverlayEdge(push->from, to, Selection::GetMaterial(GREY));
    if (!closest->IsVoid())
        OverlayEdge(at_target, to, Selection::GetMaterial(GREY));
}

double T_PushPull::FindDistance(const Vector3d& point, const AffineSubspace& point_lies_in) const
{
    double height = push->Plane().SignedDistanceToPoint(point);
    if (const double typed = push->length.Fixed(); typed != 0)
        return height > 0 ? typed : -typed;
    if (!AffineSpace::Plane::FromPointAndNormal(point, push->Plane().normal)
             .Contains(point_lies_in))
        TryRoundDistanceToCmScale(height);
    return height;
}

bool T_PushPull::RemoveOriginalFace() const
{
    return remove_org_face == ERemoveOrgFace::Auto ? push->has_neighbours
                                                   : remove_org_face == ERemoveOrgFace::Yes;
}

void T_PushPull::DrawNewFaces() const
{
    const Vector3d shift = push->Shift();
    const auto moved = Matrix4x4d::GetTranslationMatrix(shift);
    OverlayFace(*push->face, newSummitMat, {.transform = moved});
    OverlayGeneralPolygonBorder(*push->face, newSummitMat, {.transform = moved});
    ManyPolygons sides(newBorderMat);
    push->face->ForEachLoop([&](const FaceDefinition::Loop& loop) {
        for (const auto& [a, b] : loop.EnumEdges()) {
            const Vector3d side[] = {a, b, b + shift, a + shift};
            sides.Add(side);
        }
    });
    sides.Draw();
}

void T_PushPull::HandleAccept()
{
    if (std::abs(push->distance) < 1e-5)
        return;
    DrawNewFaces(); // blink until the desktop has answered
    const NativeTransform nat = ExecuteOp::GetNativeGroupTransform();
    auto record = NewRecord<KPushPull>();
    record->id = push->entity_id;
    record->distance = nat.ScaleOfVec3a(push->Plane().normal, push->distance);
    record->copy = RemoveOriginalFace() ? 0 : 1;
    ExecuteOp::ExecuteOperations(nat, {record, KApplyGeometry::Named("Push/Pull")});
}

std::vector<PopupMenuItem> T_PushPull::ToolMenuCommands(Controller& ctrl)
{
    std::vector<std::string> columns{"auto", "remove", "keep"};
    std::string& chosen = columns[size_t(remove_org_face)];
    chosen = "✓" + chosen;
    auto choose = ForTool(
        *this, [](T_PushPull& tool, int column) { tool.remove_org_face = ERemoveOrgFace(column); });
    return {PopupMenuItem("remove original face?", PopupMenuItem::ECheckbox::Centered, {}),
            PopupMenuItem(columns, choose, "Whether the original face should\nbe kept or removed"),
            PopupMenuItem::separator(),
            DistanceMenuItem("set distance...", ctrl, push ? &push->length : nullptr)};
}
