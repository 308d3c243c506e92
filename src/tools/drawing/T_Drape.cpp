#include "tools/drawing/T_Drape.h"

#include "core/MessageBox.h"
#include "core/OrderedSet.h"
#include "engine/platform/Numbers.h"
#include "engine/scene/Template.h"
#include "link/EditRecords.h"
#include "link/ExecuteOp.h"
#include "tools/drawing/SelectedShape.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(T_Drape)

namespace {

constexpr const char* PREFERENCE = "unity_sculpt_stamp";

std::optional<T_Drape::EStampMode>& ChosenMode()
{
    static RunState<std::optional<T_Drape::EStampMode>> mode;
    return *mode;
}

// What lights up of an edge that the pick is at, also within a group; none: it is at something
// else.
std::optional<SymEdge> PickedEdge(const Picks::Select& pick)
{
    if (const auto* edge = pick.IfEdge())
        return edge->AsEdge();
    const auto* group = pick.IfGroup();
    const auto* edge = group && group->item_select ? group->item_select->IfEdge() : nullptr;
    if (!edge)
        return std::nullopt;
    return SymEdge{group->Matrix().MultiplyPoint(edge->p1),
                   group->Matrix().MultiplyPoint(edge->p2)};
}

} // namespace

T_Drape::EStampMode T_Drape::GetStampMode()
{
    auto& mode = ChosenMode();
    if (!mode)
        mode =
            ParseInt(MessageBox::ReadRegistry(PREFERENCE, "")) == int(EStampMode::OrthogonalStamp)
                ? EStampMode::OrthogonalStamp
                : EStampMode::Drape;
    return *mode;
}

void T_Drape::SetStampMode(EStampMode mode)
{
    ChosenMode() = mode;
    MessageBox::WriteRegistry(PREFERENCE, NumberText(double(mode)));
}

void T_Drape::InitializeTool()
{
    KApplyGeometry::SetIcon("Drape", GetToolPrefab());
}

// ── Hovering ──

bool T_Drape::HandleHover(Controller& ctrl)
{
    constexpr int FACES_AND_EDGES = SnapCodes::IGN_VERTEX | SnapCodes::IGN_MIDPOINT |
                                    SnapCodes::ACCEPT_ANYGROUP |
                                    SnapCodes::IGN_EDGE_MARKED_AS_HIDDEN;
    const bool has_shape = SelectedShape::IsThere();
    const Pick closest = FindClosest(
        ctrl, has_shape ? FACES_AND_EDGES | SnapCodes::ACCEPT_REFERENTIAL : FACES_AND_EDGES);
    const bool can_start = has_shape || !closest->IsVoid();
    const std::string refusal = can_start ? "" : SelectedShape::Refusal("drape");
    CustomHintSticky(ctrl, closest,
                     can_start          ? "drape"
                     : !refusal.empty() ? refusal
                                        : "pick a face or edge to drape");
    closest->FlashSnatchIcon(true);
    closest->FlashPossiblyInsideSubgroup(GetMaterialColor(projMat));
    AlignmentHapticFeedback(*closest, ctrl, true);
    if (can_start && PressDown(ctrl))
        return StartMovement(closest);
    OverlayPointer(closest->GetPoint(), GetRot(ctrl),
                   refusal.empty() ? GetToolPrefab() : Selection::Current().cantUseToolPrefab);
    return false;
}

bool T_Drape::StartMovement(const Pick& closest)
{
    const auto geometry = Selection::geometry();
    if (!geometry)
        return false;
    DrapePathFinder::Shape shape;
    {
        auto access = geometry->WaitBVHAccess();
        std::vector<Pick> picks = SelectedShape::PlacedItems(access->read_access);
        picks.push_back(closest);
        shape = ShapeOf(picks);
    }
    if (shape.edges.empty())
        return false;
    const Vector3d source = closest->GetPoint();
    auto guide = std::make_shared<InputPoint>();
    guide->SetPosition(source);
    drape.Begin({DrapePathFinder(geometry, std::move(shape), source), std::move(guide)});
    return true;
}

DrapePathFinder::Shape T_Drape::ShapeOf(const std::vector<Pick>& picks)
{
    OrderedSet<SymEdge> edges;
    DrapePathFinder::Shape shape;
    for (const Pick& pick : picks) {
        const auto edge = PickedEdge(*pick);
        if (edge)
            edges.insert(*edge);
        const Geometries there = pick->GetAbstractGeometries(true);
        for (const auto& one : there ? *there : AbstractGeometryList()) {
            if (!edge)
                for (const SymEdge& side : one->EnumEdges())
                    edges.insert(side);
            if (one->Definition().IfFace())
                shape.faces.push_back(one);
        }
    }
    shape.edges.assign(edges.begin(), edges.end());
    return shape;
}

// ── Dragging ──

void T_Drape::HandleDrag(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    DrapePathFinder& finder = drape->finder;
    const Vector3d source = finder.Source();
    Pick closest = Select::GiveUpSelection(GetPos(follow_ctrl));
    AddOtherInputPointsLockable(other_ctrl, closest, drape->guide);
    AutoAdjust(closest,
               {.force_ip_overlay = true,
                .thick_ip_overlay = true,
                .fixed_distance_origin = source,
                .follow_ctrl = &follow_ctrl},
               drape->guide);
    const Vector3d along = closest->GetPoint() - source;
    if (along.magnitude() < Selection::EPSILON) {
        finder.Forget();
        return;
    }
    finder.Project({along.normalized(), GetStampMode() == EStampMode::OrthogonalStamp});
    const auto found = finder.LastFound();
    if (!found)
        return;
    OverlayEdgeForAlignment(source, found->target_point, THIN_LINE);
    const auto edges = ManyBoldLines(DarkerLineColor(GetMaterialColor(projMat)));
    for (const SymEdge& edge : found->edges)
        edges->Add(edge.v1, edge.v2);
}

void T_Drape::DeactivateLocalSelection()
{
    if (drape)
        drape->finder.ModelChanged();
}

void T_Drape::HandleAccept()
{
    const auto found = drape->finder.LastFound();
    if (!found)
        return;
    const auto edges = ManyLines(projMat);
    const NativeTransform nat = ExecuteOp::GetNativeGroupTransform();
    RecordList edit;
    for (const SymEdge& edge : found->edges) {
        edges->Add(edge.v1, edge.v2); // blinks
        auto record = NewRecord<KAddEdge>();
        record->v1 = nat.Point3a(edge.v1);
        record->v2 = nat.Point3a(edge.v2);
        edit.push_back(record);
    }
    edit.push_back(KApplyGeometry::Named("Drape")->KeepSelected());
    ExecuteOp::ExecuteOperations(nat, std::move(edit), ExecuteOp::BlinkSelected::Blink);
}

std::vector<PopupMenuItem> T_Drape::ToolMenuCommands(Controller&)
{
    auto line = [](const char* text, EStampMode mode, const char* hint) {
        return PopupMenuItem(
            text, PopupMenuItem::CheckedIf(GetStampMode() == mode), [mode] { SetStampMode(mode); },
            hint);
    };
    return {PopupMenuItem("tool mode", PopupMenuItem::ECheckbox::Centered, {}),
            line("drape", EStampMode::Drape,
                 "the shape you select is projected\non existing faces, where it draws\na contour "
                 "only"),
            line("extrude", EStampMode::OrthogonalStamp,
                 "project a shape and add 'walls'\nbetween it and the projection")};
}
