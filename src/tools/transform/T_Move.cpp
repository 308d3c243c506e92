#include "tools/transform/T_Move.h"

#include "engine/scene/Template.h"
#include "link/EditRecords.h"
#include "link/ExecuteOp.h"
#include "tools/framework/ToolSelectionUI.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(T_Move)

namespace {

constexpr float POINTER_ABOVE = 0.024f; // metres in the world, so that it hides nothing
constexpr double NOT_MOVED2 = 1e-10;    // m²
constexpr double PARALLEL = 0.99999;    // of two directions, at least
constexpr double OFF_PLANE = 1e-5;      // metres

// The line about which a face turns whose corners move in part. None: it can only be stretched.
std::optional<Vector3d> FindHinge(const MovedPart& part)
{
    std::vector<Vector3d> fixed, moving;
    size_t vertex = 0;
    part.face->ForEachVertex(
        [&](const Vector3d& point) { (part.moves[vertex++] ? moving : fixed).push_back(point); });
    const Subspace fixed_space = AffineSubspace::UnionOfPoints(fixed),
                   moving_space = AffineSubspace::UnionOfPoints(moving);
    if (fixed_space->Dimension() > 1 || moving_space->Dimension() > 1)
        return std::nullopt;
    const auto* fixed_line = fixed_space->IfLine();
    const auto* moving_line = moving_space->IfLine();
    if (!fixed_line && !moving_line)
        return std::nullopt;
    if (fixed_line && moving_line &&
        std::abs(Vector3d::Dot(fixed_line->axis, moving_line->axis)) <= PARALLEL)
        return std::nullopt;
    const Vector3d axis = (fixed_line ? fixed_line : moving_line)->axis;
    const Vector3d normal = Vector3d::Cross(moving[0] - fixed[0], axis);
    return Vector3d::Dot(normal, part.face->plane.normal) < 0 ? -axis : axis;
}

// Where the dragged point must stay so that all faces stay flat; none: anywhere.
Subspace KeepFlat(std::vector<MovedPart>& parts, const Vector3d& from)
{
    Subspace flat;
    for (MovedPart& part : parts) {
        if (!part.face || part.MovesWhole() || (part.hinge = FindHinge(part)))
            continue;
        const auto plane = AffineSpace::Plane::FromPointAndNormal(from, part.face->plane.normal);
        if (!flat)
            flat = plane.Shared();
        else if (!AffineSubspace::TryIntersect(flat, plane))
            flat = SinglePoint(from).Shared();
    }
    return flat;
}

} // namespace

void T_Move::InitializeTool()
{
    const Ref<Object> own = GetToolPrefab(), copy = copyIcon ? copyIcon->object : nullptr;
    for (const std::string undo_name : {"Move", "Copy", "Array", "Copy Steps"})
        for (const char* what : {"", " selected"})
            KApplyGeometry::SetIcon(undo_name + what, undo_name == "Move" ? own : copy);
}

// ── Hovering ──

bool T_Move::CanEverCopy(const Select& closest, bool selected)
{
    if (dynamic_cast<const SectionPlanePick*>(&closest))
        return false;
    return selected || !closest.IfCorner();
}

bool T_Move::HandleHover(Controller& ctrl)
{
    ProcessDefaultControllerWheelOnHover(ctrl);
    const bool selected = Selection::Current().HasSelection();
    const Pick closest =
        FindClosest(ctrl, SnapCodes::ACCEPT_SUBGROUP | SnapCodes::ACCEPT_SECTIONPLANE);
    const bool copyable = CanEverCopy(*closest, selected), copy = copyable && default_will_be_copy;
    const bool moves_selection = selected && !std::dynamic_pointer_cast<SectionPlanePick>(closest);
    const std::string verb = copyable ? "move/copy " : "move ";
    CustomHintSticky(ctrl, closest, moves_selection ? verb + "selection" : closest->GetText(verb));
    AlignmentHapticFeedback(*closest, ctrl, true);
    if (!moves_selection)
        FlashFlat(ctrl, closest, copy ? Selection::ADD_COLOR : Selection::SELECTED_COLOR);
    else if (copy)
        ShowSelectionAsCopied();

    const Quaternion rotation = GetRotConstrained(ctrl, *closest->GetSubspace());
    OverlayPointer(ShiftUpwards(closest->GetPoint(), rotation, POINTER_ABOVE), rotation,
                   copy ? copyIcon : GetToolPrefab(), GetMirror(ctrl));
    closest->FlashSnatchIcon(true);
    return PressDown(ctrl) && StartMovement(closest, selected, copy);
}

void T_Move::MoveScrollWheel(Controller&, bool up)
{
    if (movement)
        ChangeNCopies(movement->copies.AfterWheel(up));
    else
        default_will_be_copy = !default_will_be_copy;
}

void T_Move::SwitchToToolOnController(Controller& ctrl)
{
    for (ToolController* hand : SceneLoader::Get<ToolSelectionUI>()->GetToolControllers())
        if (hand->ctrl.Id() != ctrl.Id() && hand->tool.Id() == Id())
            return;
    default_will_be_copy = false;
}

// ── The start ──

bool T_Move::StartMovementOfSingleVertex(const Pick& vertex)
{
    Selection::Current().ClearSelection();
    return StartMovement(vertex, false, false);
}

bool T_Move::StartMovement(const Pick& closest, bool selected, bool as_copy)
{
    Movement found;
    found.from = closest->GetPoint();
    found.guide = std::make_shared<InputPoint>();
    found.guide->SetPosition(found.from);
    found.ignore_snaps = IgnoreSnaps::AtPoint(found.from);
    found.keep_selected = selected;
    found.can_copy = CanEverCopy(*closest, selected);
    found.section_plane = std::dynamic_pointer_cast<SectionPlanePick>(closest);
    if (!found.section_plane) {
        const std::vector<Pick> picks = Selection::Current().SelectionOrSingle(closest);
        found.moved = MovedGeometry::Touching(picks);
        if (found.moved.IsEmpty())
            return false;
        found.copied = MovedGeometry::Only(picks);
        found.groups = MovedGroups(found.moved.groups);
        found.flat = KeepFlat(found.moved.parts, found.from);
        if (found.moved.parts.empty() && found.groups.Boxes().size() == 1)
            found.corners.emplace(found.groups.Boxes()[0]);
    }
    movement.Begin(std::move(found));
    ShowWhatIsTaken();
    UpdateTextOnControllers(false);
    if (as_copy)
        ChangeNCopies(1);
    return true;
}

void T_Move::ShowWhatIsTaken()
{
    const bool copy(movement->copies);
    ShowAllGeometry();
    movement->Shown().HideParts(copy ? AbstractGeometry::MARKED
                                     : AbstractGeometry::HIDDEN | AbstractGeometry::MARKED);
    movement->groups.Show(copy ? groupsCopyMeshPrefab : groupsMoveMeshPrefab,
                          {.hide = !copy, .mark = true});
}

void T_Move::ChangeNCopies(int copies)
{
    if (!movement || !movement->can_copy)
        return;
    const bool cannot_copy = copies != 0 && movement->copied.IsEmpty();
    if (cannot_copy)
        copies = 0;
    const bool changes_way = (copies != 0) != bool(movement->copies);
    movement->copies.number = copies;
    if (changes_way)
        ShowWhatIsTaken();
    UpdateTextOnControllers(cannot_copy);
}

void T_Move::UpdateTextOnControllers(bool cannot_copy)
{
    if (movement->can_copy)
        SetTextOnControllersWithWheel(cannot_copy ? "can't\ncopy" : movement->copies.Text("move"));
    else
        RemoveTextOnControllers();
}

// ── Dragging ──

void T_Move::HandleDrag(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    Movement& m = *movement;
    overlay_selection_color() = {0, 0, 0, 0};
    Pick closest =
        FindClosest(follow_ctrl, SnapCodes::ACCEPT_REFERENTIAL | SnapCodes::ACCEPT_ANYGROUP |
                                     (m.length.Fixed() > 0 ? SnapCodes::IGN_VERTEX : 0));
    const Pick other = FindOther(other_ctrl, closest);
    Snap(closest, follow_ctrl);
    const Vector3d point = closest->GetPoint();

    const char* verb = m.copies.number < -1  ? "steps"
                       : m.copies.number > 1 ? "array"
                       : m.copies            ? "copy"
                                             : "move";
    CustomHintAndInputPoint(follow_ctrl, closest, verb + closest->GetText(" to "));
    const auto label =
        OverlayDistanceKeypad(other_ctrl, m.from, point, m.length,
                              {.text = [this](double length) { return DistanceText(length); }});
    m.over_label = label && label->other_ctrl_hovers_here;

    Matrix4x4d turned = Matrix4x4d::identity;
    if (other && m.CanTurn())
        turned = m.turn.Follow(*other_ctrl,
                               {.source = m.from,
                                .dragged = point,
                                .other_point = other->GetPoint(),
                                .over_label = m.over_label},
                               {.hint = rotScaleHintMat,
                                .thin = rotScaleThinMat,
                                .thick = rotScaleThickMat,
                                .rotate = rotateIcon,
                                .scale = scaleIcon});
    else
        m.turn.End();
    if (m.turn.IsActive())
        m.copies.step =
            Matrix4x4d::GetTranslationMatrix(point - turned.MultiplyPoint(m.from)) * turned;
    else
        m.copies.step = Matrix4x4d::GetTranslationMatrix((point - m.from) / m.copies.Steps());
    if (m.section_plane)
        m.section_plane->MoveHandleDrag(point - m.from);
    else
        DrawCopies(point);
    closest->FlashSnatchIcon(true);
}

// What the other hand is at; none: it has nothing to say.
SnappingTool::Pick T_Move::FindOther(Ref<Controller> other_ctrl, Pick& closest)
{
    const Movement& m = *movement;
    if (other_ctrl && !other_ctrl->isReady())
        other_ctrl = nullptr;
    if (!m.turn.IsActive())
        return AddOtherInputPointsLockable(other_ctrl, closest, m.guide,
                                           m.CanTurn() ? "start rotation/scale" : "");
    AddOtherInputPointsLockable({}, closest, m.guide); // what is locked stays so during a turn
    if (other_ctrl && m.turn.IsStopped())
        return std::make_shared<Selection::SelectVoid>(GetPos(*other_ctrl));
    return AddOtherInputPoints(other_ctrl);
}

// Faces shall stay flat, and a group's corners stick to what they touch. What can't be met together
// is given up: first the corners, then the flat faces, at last what the hand is at.
void T_Move::Snap(Pick& closest, Controller& follow_ctrl)
{
    Movement& m = *movement;
    Subspace flat = m.Restriction();
    if (flat && flat->AbsoluteDistanceToPoint(closest->GetPoint()) >
                    SelectionAssets::Current().DistanceVertexMin())
        flat = nullptr;
    Subspace where = flat;
    int corners = 0;
    if (m.corners) {
        GroupCorners::Held held =
            m.corners->Find(Selection::geometry(), m.from, closest->GetPoint());
        where = std::move(held.subspace);
        corners = held.corners;
    }
    for (;;) {
        try {
            AutoAdjust(closest,
                       {.force_ip_overlay = true,
                        .fixed_distance_origin = m.from,
                        .allow_lock_current_line = true,
                        .fixed_distance = m.length.Fixed(),
                        .follow_ctrl = &follow_ctrl,
                        .ignore_snaps = m.ignore_snaps},
                       m.guide, where);
            break;
        } catch (const EmptyIntersection&) {
            corners = 0;
            if (where && where != flat)
                where = flat;
            else if (!closest->IsVoid())
                closest = Select::GiveUpSelection(GetPos(follow_ctrl));
            else if (where)
                where = nullptr;
            else
                throw;
        }
    }
    if (corners & ~m.held_corners)
        SendHapticPulse(follow_ctrl, false);
    m.held_corners = corners;
}

std::string T_Move::DistanceText(double distance) const
{
    const std::string text = Distance2Text(distance);
    const int copies = movement->copies.number;
    if (copies >= 2)
        return text + " (×" + std::to_string(copies) + " = " + Distance2Text(copies * distance) +
               ")";
    if (copies <= -2)
        return text + " (/" + std::to_string(-copies) + " = " + Distance2Text(distance / -copies) +
               ")";
    return text;
}

// ── What people see ──

void T_Move::DrawCopies(const Vector3d& pointed)
{
    Movement& m = *movement;
    const MovedBrushes brushes(m.copies ? copyMat : moveMat, blackMat);
    const Subspace flat = m.Restriction();
    const bool outlines_only = // faces that turn, or won't stay flat
        m.turn.IsActive() || (flat && flat->AbsoluteDistanceToPoint(pointed) > OFF_PLANE);
    m.copies.Draw(m.Shown(), m.groups, *brushes.thick, [&](const Matrix4x4d& place) {
        if (outlines_only)
            DrawOutlines(brushes, place, pointed);
        else
            DrawFaces(brushes, place);
    });
    if (m.held_corners != 0)
        DrawHeldCorners();
}

void T_Move::DrawFaces(const MovedBrushes& brushes, const Matrix4x4d& place) const
{
    const MovedGeometry& shown = movement->Shown();
    shown.DrawWholeFaces(*brushes.faces, *brushes.borders, place);
    for (const MovedPart& part : shown.parts) {
        if (!part.face) {
            OverlayEdge(*brushes.thick, part.PlacedEdge(place).v1, part.PlacedEdge(place).v2);
            continue;
        }
        if (part.MovesWhole())
            continue; // drawn already
        if (const auto face = part.PlacedFace(place))
            OverlayGeneralPolygon(*brushes.faces, *brushes.borders, *face);
    }
}

void T_Move::DrawOutlines(const MovedBrushes& brushes, const Matrix4x4d& place,
                          const Vector3d& pointed) const
{
    for (const MovedPart& part : movement->Shown().parts)
        if (!part.face) {
            OverlayEdge(*brushes.thick, part.PlacedEdge(place).v1, part.PlacedEdge(place).v2);
        } else if (const auto face = part.PlacedFace(place)) {
            OverlayGeneralPolygonBorder(*brushes.thick, *face);
            for (const Vector3d& corner : face->loop)
                brushes.thin->Add(pointed, corner);
        }
}

void T_Move::DrawHeldCorners() const
{
    const Movement& m = *movement;
    const NotAlignedBounds box(m.groups.Boxes()[0], Matrix4x4(m.copies.PlaceAtHand()));
    for (int corner = 0; corner < 8; ++corner)
        if (m.held_corners & 1 << corner)
            OverlayPointer(Vector3d(GroupCorners::Corner(box, corner)), Quaternion(1, 0, 0, 0),
                           SelectionAssets::Current().smallSpherePrefab,
                           m.copies ? copyMat : moveMat);
}

// ── The end ──

void T_Move::HandleAccept()
{
    const Movement& m = *movement;
    if (m.section_plane) {
        m.section_plane->MoveHandleAccept();
        return;
    }
    default_will_be_copy = bool(m.copies);
    const Matrix4x4d& step = m.copies.step;
    const Vector3d shift = step.MultiplyPoint({});
    const bool turned = m.turn.IsActive();
    if (turned ? Matrix4x4d::AlmostEqual(step, Matrix4x4d::identity, 1e-5)
               : shift.sqrMagnitude() < NOT_MOVED2)
        return;
    const NativeTransform nat = ExecuteOp::GetNativeGroupTransform();
    RecordList edit = m.Shown().PickRecords(nat, bool(m.copies));
    auto move = NewRecord<KMove>();
    move->copy = std::abs(m.copies.number);
    move->delta = turned ? nat.Matrix16a(step) : nat.Vector3a(shift);
    edit.push_back(std::move(move));
    const int copies = m.copies.number;
    const std::string undo_name = copies < -1   ? "Copy Steps"
                                  : copies > 1  ? "Array"
                                  : copies != 0 ? "Copy"
                                                : "Move";
    edit.push_back(m.keep_selected ? KApplyGeometry::Named(undo_name + " selected")->KeepSelected()
                                   : KApplyGeometry::Named(undo_name));
    m.copies.BlinkUntilDone(
        m.Shown(), m.groups, moveMat, [&](O_InstancedEdgesBase& edges, const Matrix4x4d& place) {
            for (const MovedPart& part : m.Shown().parts)
                if (!part.face)
                    OverlayEdge(edges, part.PlacedEdge(place).v1, part.PlacedEdge(place).v2);
                else if (const auto face = part.PlacedFace(place))
                    OverlayGeneralPolygonBorder(edges, *face);
        });
    ExecuteOp::ExecuteOperations(nat, std::move(edit));
}

void T_Move::HandleCancel()
{
    if (!movement)
        return;
    if (movement->section_plane)
        movement->section_plane->MoveHandleCancel();
    else
        default_will_be_copy = bool(movement->copies);
}

bool T_Move::DragClickBothControllers()
{
    return movement && movement->turn.FollowsWithoutPress() && !movement->over_label;
}

std::string T_Move::GetStatToolName() const
{
    return movement && movement->section_plane ? "T_MoveSectionPlane" : "T_Move";
}

// ── The menu ──

std::vector<PopupMenuItem> T_Move::ToolMenuCommands(Controller& ctrl)
{
    using Item = PopupMenuItem;
    using RotMode = OtherHandTurn::RotMode;
    const bool can_copy = !movement || movement->can_copy;
    const Copies::Words words{
        .last_numbers = {25, 30, 32, 36, 40, 45, 48, 50},
        .divide = "divide distance in steps",
        .divide_hint =
            "put copies between the start and end point,\ninstead of beyond the end point",
        .copy_hint = can_copy ? "copy the current face/edge\nor the whole selection"
                              : "cannot copy individual vertex",
        .move = "move",
        .move_hint = "move the current vertex/face/edge\nor the whole selection"};
    std::vector<Item> items;
    if (movement)
        movement->copies.AddMenuLines(
            items, words, can_copy, ForTool(*this, [](T_Move& tool, const Copies::Change& next) {
                if (tool.movement)
                    tool.ChangeNCopies(next(tool.movement->copies.number));
            }));
    else
        Copies::AddStartLines(
            items, words, default_will_be_copy,
            ForTool(*this, [](T_Move& tool, bool copy) { tool.default_will_be_copy = copy; }));
    items.push_back(Item::separator());
    items.emplace_back("action for other controller", Item::ECheckbox::Centered, Item::Action());
    constexpr std::array MODES{RotMode::Horizontal, RotMode::Vertical, RotMode::Scale,
                               RotMode::Auto};
    std::vector<std::string> columns{" rotate h.", " rotate v.", " scale", " auto"};
    for (size_t i = 0; i < MODES.size(); ++i)
        if (MODES[i] == OtherHandTurn::GetAvailableRotMode())
            columns[i].insert(0, "✓");
    items.emplace_back(
        std::move(columns),
        [MODES](int column) { OtherHandTurn::SetAvailableRotMode(MODES.at(size_t(column))); },
        "Configure what the other controller does\nwhen using the Move/Copy tool.\n"
        "'auto' means teleport unless you hover\nover the moved/copied object");
    items.push_back(Item::separator());
    items.push_back(LockMenuItem(true));
    items.push_back(
        DistanceMenuItem("set distance...", ctrl, movement ? &movement->length : nullptr));
    return items;
}
