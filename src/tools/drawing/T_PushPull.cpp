#include "tools/drawing/T_PushPull.h"

#include <unordered_map>

#include "engine/scene/Template.h"
#include "link/ExecuteOp.h"
#include "render/Materials.h"

using namespace engine;

ENGINE_COMPONENT(T_PushPull)

namespace {

constexpr Color GREY{0.5f, 0.5f, 0.5f, 1};

FaceDefinition::Loop ShiftLoop(const FaceDefinition::Loop& loop, const Vector3d& delta)
{
    std::vector<Vector3d> shifted;
    for (const Vector3d& vertex : loop)
        shifted.push_back(vertex + delta);
    return FaceDefinition::Loop(shifted);
}

} // namespace

void T_PushPull::InitializeTool()
{
    apply_push_pull = KApplyGeometry::Prebuild("Push/Pull", GetToolPrefab());
}

void T_PushPull::Forget()
{
    source.shape = target_face = nullptr;
}

bool T_PushPull::RemoveOriginalFace() const
{
    return remove_org_face == ERemoveOrgFace::Auto ? found_adjacent_faces
                                                   : remove_org_face == ERemoveOrgFace::Yes;
}

// ── Hovering ──

bool T_PushPull::KeepsNormal(const Vector3d& normal)
{
    // Asked in each frame, so it doesn't wait: a placement hardly ever changes.
    if (const auto geometry = Selection::geometry())
        if (auto access = geometry->TryReadAccess())
            last_native_transform = ExecuteOp::GetNativeGroupTransform(*access).transform;
    const Vector3d across = std::abs(normal.x) >= 0.5 ? Vector3d(normal.y, -normal.x, 0)
                                                      : Vector3d(0, normal.z, -normal.y);
    auto placed = [&](const Vector3d& direction) {
        return last_native_transform.MultiplyVector(direction).normalized();
    };
    const Vector3d placed_normal = placed(normal);
    return std::abs(Vector3d::Dot(placed_normal, placed(across))) < 1e-5 &&
           std::abs(Vector3d::Dot(placed_normal, placed(Vector3d::Cross(normal, across)))) < 1e-5;
}

bool T_PushPull::HandleHover(Controller& ctrl)
{
    const auto& cant_do_that = Selection::Current().cantUseToolPrefab;
    Pick closest = FindClosest(ctrl, SnapCodes::ONLY_FACE | SnapCodes::ACCEPT_SUBGROUP);
    if (auto on_face = std::dynamic_pointer_cast<Selection::SelectOnFace>(closest)) {
        const bool possible = KeepsNormal(on_face->plane.normal);
        OverlayPointer(closest->GetPoint(), GetRotConstrained(ctrl, *closest->GetSubspace()),
                       possible ? pushPull2 : cant_do_that);
        CustomHintSticky(ctrl, closest,
                         possible ? "push/pull"
                                  : "can't push/pull: group transform changes normal");
        FlashFlat(ctrl, closest, possible ? Selection::ADD_COLOR : Selection::DELETE_COLOR);
        if (possible && PressDown(ctrl) && StartPushPull(*on_face))
            return true;
    } else if (std::dynamic_pointer_cast<Selection::SelectGroup>(closest)) {
        CustomHint(ctrl, "can't push/pull" + closest->GetText(" "));
        closest = Select::GiveUpSelection(GetPos(ctrl));
        OverlayPointer(GetPos(ctrl), GetRot(ctrl), cant_do_that);
    } else {
        OverlayPointer(GetPos(ctrl), GetRot(ctrl));
    }
    AlignmentHapticFeedback(*closest, ctrl, true);
    return false;
}

bool T_PushPull::StartPushPull(const Selection::SelectOnFace& closest)
{
    const auto geometry = Selection::geometry();
    if (!closest.face || !geometry)
        return false;
    {
        auto access = geometry->WaitBVHAccess();
        const FaceDefinition& face = *closest.face;
        source.shape = FaceDefinition::TemporaryTransformedFace(face, Matrix4x4d::identity, false);
        source.entity_id = face.entity_id;
        source.plane = face.plane;

        std::unordered_map<SymEdge, bool> borders; // true: another face has it as well
        for (const SymEdge& edge : face.loop.EnumEdges())
            borders[edge] = false;
        for (const auto& near : access->AllCurrentFacesAndEdgesNear(face.EnumVertices()))
            if (near != closest.face && near->IfFace())
                near->ForEachEdge(
                    [&](const SymEdge& edge) {
                        if (auto border = borders.find(edge); border != borders.end())
                            border->second = true;
                    },
                    false);
        found_adjacent_faces = std::all_of(borders.begin(), borders.end(),
                                           [](const auto& border) { return border.second; });
    }
    if (source.entity_id == 0)
        return false; // an update has just replaced it
    target_face = nullptr;
    move_distance = fixed_distance = current_distance = 0;
    source_point = closest.GetPoint();
    ignore_snaps = IgnoreSnaps::InSubspace(source.plane.Shared());
    HideTemporarily(FaceEdgeList{closest.face});
    return true;
}

ToolBase::NumberRecognized T_PushPull::NumberListener()
{
    return [tool = Ref<T_PushPull>(this)](char op, double value) {
        if (tool)
            tool->OnNumbersRecognized(op, value);
    };
}

void T_PushPull::OnNumbersRecognized(char op, double value)
{
    const double typed = ApplyNumber(op, current_distance, value);
    if (std::isfinite(typed))
        fixed_distance = typed;
}

// ── Dragging ──

void T_PushPull::HandleDrag(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    const AffineSpace::Plane& plane = source.plane;
    AddOtherInputPoints(other_ctrl);
    Pick closest =
        FindClosest(follow_ctrl, SnapCodes::ACCEPT_REFERENTIAL | SnapCodes::ACCEPT_ANYGROUP);
    AdjustOpt options;
    options.max_inputpoints = 1;
    options.follow_ctrl = &follow_ctrl;
    options.ignore_snaps = ignore_snaps;
    const AdjustToken token = AutoAdjustStart(closest, options);

    // Only what fixes the height counts.
    const Line path(source_point, plane.normal);
    if (path.ProjectSubspaceInside(*token.subspace)->Dimension() == 0)
        AutoAdjustDone(closest, token);
    else
        closest = Select::GiveUpSelection(GetPos(follow_ctrl));
    CustomHintAndInputPoint(follow_ctrl, closest, "");

    const Vector3d point = closest->GetPoint();
    const double height = plane.SignedDistanceToPoint(point);
    move_distance = height;
    if (fixed_distance != 0)
        move_distance = height > 0 ? fixed_distance : -fixed_distance;
    else if (!AffineSpace::Plane::FromPointAndNormal(point, plane.normal).Contains(*token.subspace))
        TryRoundDistanceToCmScale(move_distance);
    const AffineSpace::Plane target(plane.normal, plane.distance - move_distance);
    const Vector3d at_target = target.ProjectPointInside(point);

    OverlayPointer(at_target, GetRotConstrained(follow_ctrl, target), pushPull2);
    closest->FlashSnatchIcon(false);
    if (!RemoveOriginalFace())
        OverlayGeneralPolygon(*source.shape, newSummitMat);
    std::vector<FaceDefinition::Loop> holes;
    for (const auto& hole : source.shape->holes)
        holes.push_back(ShiftLoop(hole, Shift()));
    const auto material = SceneLoader::Get<Materials>()->default_material;
    target_face = std::make_shared<FaceDefinition>(0, ShiftLoop(source.shape->loop, Shift()),
                                                   std::move(holes), target, material, material);
    DrawOverlayFaces();

    const Vector3d target_point = source_point + Shift();
    current_distance = OverlayDistanceKeypad(other_ctrl, source_point, target_point,
                                             fixed_distance != 0, NumberListener());
    const auto grey = Selection::GetMaterial(GREY);
    OverlayEdge(source_point, target_point, grey, THIN_LINE);
    CustomHintSticky(follow_ctrl, closest, "push/pull" + closest->GetText(" aligned to "));
    if (!std::dynamic_pointer_cast<Selection::SelectVoid>(closest))
        OverlayEdge(at_target, target_point, grey, THIN_LINE);
}

void T_PushPull::DrawOverlayFaces()
{
    OverlayGeneralPolygon(*target_face, newSummitMat);
    const Vector3d shift = Shift();
    source.shape->ForEachLoop([&](const FaceDefinition::Loop& loop) {
        for (const SymEdge& edge : loop.EnumEdges()) {
            const Vector3d &a = edge.v1, &b = edge.v2;
            const Vector3 normal = glm::cross(Vector3(b - a), Vector3(shift));
            const Vector3d side[] = {a, b, b + shift, a + shift};
            OverlayConvexPolygon(side, Vector3d(normal), newBorderMat);
        }
    });
}

void T_PushPull::HandleAccept()
{
    if (std::abs(move_distance) >= 1e-5 && target_face) {
        DrawOverlayFaces(); // blinks until the desktop has answered
        const NativeTransform nat = ExecuteOp::GetNativeGroupTransform();
        auto push = NewRecord<KPushPull>();
        push->id = source.entity_id;
        push->distance = nat.ScaleOfVec3a(source.plane.normal, move_distance);
        push->copy = RemoveOriginalFace() ? 0 : 1;
        ExecuteOp::ExecuteOperations(nat, {push, apply_push_pull});
    }
    Forget();
}

std::vector<PopupMenuItem> T_PushPull::ToolMenuCommands(Controller& ctrl)
{
    std::vector<std::string> columns{"auto", "remove", "keep"};
    std::string& chosen = columns[size_t(remove_org_face)];
    chosen = "✓" + chosen;
    auto choose = [tool = Ref<T_PushPull>(this)](int column) {
        if (tool)
            tool->remove_org_face = ERemoveOrgFace(column);
    };
    return {PopupMenuItem("remove original face?", PopupMenuItem::ECheckbox::Centered, {}),
            PopupMenuItem(columns, choose, "Whether the original face should\nbe kept or removed"),
            PopupMenuItem::separator(),
            DistanceMenuItem("set distance...", ctrl, current_distance, NumberListener())};
}
