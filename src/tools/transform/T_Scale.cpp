#include "tools/transform/T_Scale.h"

#include <numbers>

#include "engine/platform/Numbers.h"
#include "engine/scene/Template.h"
#include "link/EditRecords.h"
#include "link/ExecuteOp.h"
#include "model/Model.h"
#include "tools/snapping/SelectionQueries.h"
#include "vrui/Pelmora.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(T_Scale)

namespace {

constexpr double SAME_PLACE = 1e-5; // metres
constexpr double SAME_FACTOR = 1e-5;
constexpr double CATCHES = 0.05;                          // how near a half step must be
constexpr double SMALLEST = 0.01, SMALLEST_EVENLY = 0.05; // so that nothing becomes flat

double HalfStep(double factor)
{
    return RoundEven(2 * factor) / 2;
}

struct Factors {
    Vector3d values{1, 1, 1};
    bool exact = true;     // as they read
    bool adjusted = false; // the handle isn't where the hand is
};
using Axes = std::vector<int>; // of a box, along which it is scaled

Axes AxesAlong(const ScaleBox& box, const Vector3d& arm)
{
    Axes axes;
    for (int axis = 0; axis < 3; ++axis) {
        const Vector3d along = box.Axis(axis);
        if (std::abs(Vector3d::Dot(arm, along)) > SAME_PLACE * along.magnitude())
            axes.push_back(axis);
    }
    return axes;
}

Factors TypedFactors(double factor, const Axes& axes)
{
    const double percents = 0.01 * RoundEven(100 * factor);
    Factors typed{.exact = std::abs(factor - percents) < 1e-6, .adjusted = true};
    for (int axis : axes)
        typed.values[axis] = typed.exact ? percents : factor;
    return typed;
}

// A handle that a hand pulls: as it is, and with half steps where they are near. All points count
// from the one that stays.
struct Pull {
    Factors free, stepped;
    Vector3d stepped_to;

    Pull(const ScaleBox& box, const Axes& axes, const Vector3d& handle, const Vector3d& hand)
        : stepped_to(hand)
    {
        free.exact = false;
        for (int axis : axes) {
            const Vector3d along = box.Axis(axis);
            const double full = Vector3d::Dot(handle, along);
            double factor = Vector3d::Dot(hand, along) / full;
            if (std::abs(factor) < SMALLEST) {
                factor = factor < -SAME_FACTOR ? -SMALLEST : SMALLEST;
                stepped.adjusted = true;
            }
            free.values[axis] = stepped.values[axis] = factor;
            const double half = HalfStep(factor);
            if (half != 0 && std::abs(half - factor) < CATCHES) {
                stepped.values[axis] = half;
                stepped_to += along * ((half - factor) * full / along.sqrMagnitude());
                stepped.adjusted = true;
            } else if (std::abs(half - factor) > SAME_FACTOR) {
                stepped.exact = false;
            }
        }
    }
};

// Stretching tilts faces: the plane of one that was is that of its corners. None: nothing is left.
std::optional<AffineSpace::Plane> PlaneOf(const FaceDefinition::Loop& loop)
{
    Vector3d area;
    for (size_t i = 1; i + 1 < size_t(loop.Length()); ++i)
        area += Vector3d::Cross(loop[i] - loop[0], loop[i + 1] - loop[0]);
    if (!(area.sqrMagnitude() > 0))
        return std::nullopt;
    return AffineSpace::Plane::FromPointAndNormal(loop[0], area.normalized());
}

std::string FactorText(const Factors& factors, const Axes& axes)
{
    const Vector3d& f = factors.values;
    auto text = [&](double factor) {
        return factors.exact ? NumberText(factor) : NumberText(factor, 2);
    };
    const bool agree = std::all_of(axes.begin(), axes.end(), [&](int axis) {
        return std::abs(f[axis] - f[axes[0]]) < SAME_FACTOR;
    });
    return (factors.exact ? "" : "~ ") +
           (agree && !axes.empty() ? text(f[axes[0]])
                                   : text(f.x) + " × " + text(f.z) + " × " + text(f.y)) +
           (agree ? "×" : "");
}

// Above the handle, as the eyes see it: at it, the words would lie across those at the hand.
Ref<O_TextHint> OverlayFactor(const Vector3d& handle, const Vector3d& fixed,
                              const std::string& text)
{
    const auto label = OverlayDrawing::OverlayTextHint(handle, fixed, text, {.centre = handle});
    const Vector3 up = Pelmora::GetHeadTransform()->Up();
    const auto [lowest, highest] = std::ranges::minmax(
        label->Corners(), {}, [up](const Vector3& corner) { return glm::dot(corner, up); });
    const float line = label->GetClickZone().extents.y;
    label->transform->SetPosition(label->transform->Position() +
                                  up * ((glm::dot(highest - lowest, up) + line) / 2));
    return label;
}

} // namespace

void T_Scale::InitializeTool()
{
    KApplyGeometry::SetIcon("Scale", GetToolPrefab());
}

// ── What is scaled ──

void T_Scale::ForgetItems()
{
    items.reset();
    half_diagonal = {};
}

// Somebody may be typing a factor: it is for what is selected, also after any number of updates.
void T_Scale::DeactivateLocalSelection()
{
    const bool were_clicked = items && !items->selection;
    if (were_clicked)
        half_diagonal = {};
    items.reset();
}

bool T_Scale::MeasureItems()
{
    const IdentityToken selection = Selection::Current().currently_selected.Version();
    if (!items || (items->selection && items->selection != selection))
        items = {SelectionQueries::GetUnlockedSelection(), {}, selection};
    if (items->box || items->picks.empty())
        return items->box.has_value();
    const auto geometry = Selection::geometry();
    if (!geometry)
        return false;
    if (auto access = geometry->TryReadAccess()) {
        items->box = ScaleBox::Around(items->picks, model().axes_transform, *access);
        if (!items->box)
            items->picks.clear();
    }
    return items->box.has_value();
}

T_Scale::Scaling T_Scale::Take() const
{
    Scaling taken{.box = *items->box, .keep_selected = bool(items->selection)};
    const NativeTransform nat = ExecuteOp::GetNativeGroupTransform();
    for (const Pick& pick : items->picks)
        SelectionQueries::AddPickMsg(nat, taken.picks, pick);
    taken.moved = MovedGeometry::Touching(items->picks);
    taken.groups = MovedGroups(taken.moved.groups);
    return taken;
}

void T_Scale::ShowWhatScales()
{
    ShowAllGeometry();
    scaling->moved.HideParts(AbstractGeometry::HIDDEN);
    scaling->groups.Show(groupsMoveMeshPrefab, {});
    scaling->shows = true;
}

// ── Hovering ──

bool T_Scale::HandleHover(Controller& ctrl)
{
    const bool measured = MeasureItems();
    if (half_diagonal.Fixed() > 0) {
        if (measured || items->picks.empty())
            ScaleByTypedFactor();
        return false;
    }
    if (measured) {
        half_diagonal.Show(items->box->HalfDiagonal());
        DrawBox(*items->box, false);
        if (const auto handle = FindHandle(ctrl, *items->box, false))
            return HoverHandle(ctrl, *handle);
    }
    return HoverItem(ctrl);
}

bool T_Scale::HoverHandle(Controller& ctrl, const Handle& handle)
{
    const Handle fixed = about_center ? Handle() : -handle;
    DrawHandlePair(*items->box, handle, fixed);
    CustomHint(ctrl, "scale along axis");
    if (!PressDown(ctrl))
        return false;
    Scaling taken = Take();
    taken.dragged = handle;
    taken.fixed = fixed;
    scaling.Begin(std::move(taken));
    ShowWhatScales();
    return true;
}

// Away from the handles another thing can be chosen, or all scaled evenly.
bool T_Scale::HoverItem(Controller& ctrl)
{
    const Pick closest = FindClosest(ctrl, SnapCodes::IGN_VERTEX | SnapCodes::ACCEPT_SUBGROUP);
    AlignmentHapticFeedback(*closest, ctrl, true);
    OverlayPointer(closest->GetPoint(), GetRot(ctrl), GetMirror(ctrl));
    if (closest->IfEdge() || closest->IfFace() || closest->IsSubgroup(false)) {
        if (closest->IsLocked()) {
            FlashFlat(ctrl, closest, Selection::LOCKED_GROUP_COLOR);
            CustomHint(ctrl, closest->LockedHint().value_or(""));
            return false;
        }
        FlashFlat(ctrl, closest, Selection::ADD_COLOR);
        CustomHintSticky(ctrl, closest, closest->GetText("scale "));
        if (PressDown(ctrl))
            items = {{closest}, {}, {}};
        return false;
    }
    if (!items->box || !PressDown(ctrl))
        return false;
    const Vector3d beginning = GetPos(ctrl) - items->box->InModel(Handle());
    if (beginning.magnitude() <= Selection::Current().DistanceVertexMin())
        return false;
    Scaling taken = Take();
    taken.beginning = beginning;
    scaling.Begin(std::move(taken));
    return true;
}

std::optional<T_Scale::Handle> T_Scale::FindHandle(Controller& ctrl, const ScaleBox& box,
                                                   bool other_hand)
{
    const double size = double(scaleBoxPrefab->transform->LocalScale().y);
    const auto found = box.HandleNear(
        GetPos(ctrl), {.distance = Selection::Current().ScaleDistance(size) * std::numbers::sqrt2,
                       .with_center = other_hand,
                       .backwards = other_hand});
    std::optional<Handle>& last = ctrl.GetAdditionalData(touched);
    if (found && found != last)
        SendHapticPulse(ctrl, true);
    last = found;
    return found;
}

// ── Dragging ──

void T_Scale::HandleDrag(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    overlay_selection_color() = {0, 0, 0, 0};
    scaling->now = {};
    scaling->new_fixed.reset();
    if (scaling->dragged)
        DragHandle(follow_ctrl, other_ctrl);
    else
        DragEvenly(follow_ctrl);
}

void T_Scale::DragHandle(Controller& ctrl, Ref<Controller> other_ctrl)
{
    Scaling& s = *scaling;
    const Vector3d handle = s.box.InModel(*s.dragged), fixed = s.box.InModel(s.fixed),
                   arm = handle - fixed;
    if (arm.magnitude() < SAME_PLACE)
        return;
    AddOtherInputPoints(other_ctrl);
    Pick closest = FindClosest(ctrl, SnapCodes::ACCEPT_ANYGROUP);
    const AdjustOpt options{.max_inputpoints = 2, .follow_ctrl = &ctrl};
    Subspace line;
    if (GetPos(ctrl).DistanceToLine(handle, fixed) < Selection::Current().DistanceVertexMin())
        line = Line(fixed, arm.normalized()).Shared();
    AdjustToken token;
    try {
        token = AutoAdjustStart(closest, options, {}, line);
    } catch (const EmptyIntersection&) {
        token = AutoAdjustStart(closest, options);
    }
    CustomHintAndInputPoint(ctrl, closest, "scale" + closest->GetText(" to "));

    const Axes axes = AxesAlong(s.box, arm);
    s.length.Show(arm.magnitude());
    Factors factors;
    if (s.length.Fixed() != 0) {
        factors = TypedFactors(s.length.Fixed() / s.length.Current(), axes);
    } else {
        const Pull pull(s.box, axes, arm, closest->GetPoint() - fixed);
        const Vector3d stepped_to = fixed + pull.stepped_to;
        const bool can_step = token.subspace->Contains(stepped_to); // a snap wins
        if (can_step)
            closest->Adjust(stepped_to);
        factors = can_step ? pull.stepped : pull.free;
    }
    AutoAdjustDone(closest, token);
    closest->FlashSnatchIcon(true);

    s.now = {factors.values, s.box.InFrame(s.fixed)};
    const ScaleBox scaled = s.box.Scaled(s.now);
    const Vector3d end = scaled.InModel(*s.dragged);
    DrawBox(scaled, true);
    DrawHandlePair(scaled, *s.dragged, s.fixed);
    if (!factors.adjusted)
        OverlayEdge(closest->GetPoint(), end, lineToSnappedMat);
    if (factors.values.x >= 0 && factors.values.y >= 0 && factors.values.z >= 0)
        OverlayEdge(fixed, fixed + arm.normalized() * Vector3d::Distance(fixed, end),
                    Selection::GetMaterial(Selection::ISOCELE_ALIGN_COLOR));
    const auto label = OverlayFactor(end, fixed, FactorText(factors, axes));
    AddClickZone(label, other_ctrl, s.length.Listener(), s.length.Current(), '*');
    s.over_label = label->other_ctrl_hovers_here;
    if (other_ctrl && !s.over_label)
        OfferNewFixed(*other_ctrl, scaled);
    DrawScaled();
}

void T_Scale::OfferNewFixed(Controller& other, const ScaleBox& scaled)
{
    Scaling& s = *scaling;
    const auto handle = FindHandle(other, scaled, true);
    if (!handle || handle == s.dragged || handle == s.fixed)
        return;
    s.new_fixed = handle;
    OverlayPointer(scaled.InModel(*handle), scaled.Rotation(), scaleBoxSelectedPrefab);
    CustomHint(other, "change fixpoint");
    OtherHandStays();
}

void T_Scale::DragEvenly(Controller& ctrl)
{
    Scaling& s = *scaling;
    const Vector3d center = s.box.InModel(Handle()),
                   arm = Vector3d::Project(GetPos(ctrl) - center, s.beginning);
    Factors factors{.exact = false};
    double factor = arm.magnitude() / s.beginning.magnitude();
    const double half = HalfStep(factor);
    if (std::abs(half - factor) < CATCHES) {
        factor = half == 0 ? SMALLEST_EVENLY : half;
        factors.exact = true;
    }
    factors.values = Vector3d::one * factor;
    const Vector3d end = center + arm;
    OverlayEdge(end, center, Selection::GetMaterial(Selection::ISOCELE_ALIGN_COLOR),
                {.thickness = HALFTHICK_LINE});
    OverlayFactor(end, center, FactorText(factors, {0, 1, 2}));
    s.now = {factors.values, s.box.InFrame(Handle())};
    DrawBox(s.box.Scaled(s.now), true);
    if (!s.shows && !s.now.IsNone())
        ShowWhatScales(); // a press alone lets nothing flicker
    if (s.shows)
        DrawScaled();
}

// ── What people see ──

void T_Scale::DrawBox(const ScaleBox& box, bool scales) const
{
    const Quaternion rotation = box.Rotation();
    for (const Handle& handle : ScaleBox::Handles(scales))
        OverlayPointer(box.InModel(handle), rotation, scaleBoxPrefab);
    OverlayUVBox(box.Bounds(), scales ? scaleBox1Mat : scaleBoxMat);
}

void T_Scale::DrawHandlePair(const ScaleBox& box, const Handle& dragged, const Handle& fixed) const
{
    const Vector3d from = box.InModel(dragged), to = box.InModel(fixed);
    OverlayPointer(from, box.Rotation(), scaleBoxSelectedPrefab);
    OverlayPointer(to, box.Rotation(), scaleBoxSelectedPrefab);
    OverlayEdge(from, to, scaleLineMat, {.thickness = THICK_LINE});
}

void T_Scale::DrawScaled()
{
    Scaling& s = *scaling;
    DrawMovedParts(s);
    const Vector3d start = s.box.InModel(s.now).MultiplyPoint(Vector3d::zero);
    s.groups.Stretch(Vector3(start), s.box.Rotation(), Vector3(s.now.factors));
}

void T_Scale::DrawMovedParts(const Scaling& scaled) const
{
    if (scaled.moved.parts.empty())
        return;
    const Matrix4x4d place = scaled.box.InModel(scaled.now);
    auto edges = ManyLines(tempEdgeMat);
    auto faces = ManyFaces(scaleBox1Mat);
    scaled.moved.DrawWholeFaces(*faces, *edges, place);
    for (const MovedPart& part : scaled.moved.parts) {
        if (!part.face) {
            OverlayEdge(*edges, part.PlacedEdge(place).v1, part.PlacedEdge(place).v2);
            continue;
        }
        if (part.MovesWhole())
            continue;
        const auto face = part.PlacedFace(place);
        if (const auto plane = face ? PlaneOf(face->loop) : std::nullopt)
            OverlayGeneralPolygon(
                *faces, *edges,
                FaceDefinition(0, face->loop, face->holes, *plane, face->mat1, face->mat2));
    }
}

// ── The end ──

bool T_Scale::AlwaysStopAfterTriggerRelease()
{
    return scaling && !scaling->dragged;
}
bool T_Scale::DragClickBothControllers()
{
    return scaling && scaling->dragged && !scaling->over_label;
}

bool T_Scale::ContinueDragAfterAccept(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    constexpr int PULSE = 500; // microseconds
    Scaling& s = *scaling;
    if (s.new_fixed && other_ctrl && PressDown(*other_ctrl)) {
        follow_ctrl.HapticPulse(PULSE);
        s.fixed = *s.new_fixed;
        s.length.Fix(0);
        about_center = s.fixed == Handle();
        ShowWhatScales(); // the press has shown the originals again
        return true;
    }
    ForgetItems();
    if (!s.now.IsNone())
        Send(s);
    return false;
}

void T_Scale::ScaleByTypedFactor()
{
    const double factor = half_diagonal.Fixed() / half_diagonal.Current();
    if (items->box) {
        Scaling typed = Take();
        typed.now = {Vector3d::one * factor, typed.box.InFrame(Handle())};
        Send(typed);
    }
    ForgetItems();
}

void T_Scale::Send(const Scaling& scaled) const
{
    if (scaled.picks.empty())
        return;
    const Matrix4x4d place = scaled.box.InModel(scaled.now);
    OverlayBoxEdges(scaled.box.Bounds(), {}, {.for_removal = true});
    OverlayBoxEdges(scaled.box.Scaled(scaled.now).Bounds(), {});
    DrawMovedParts(scaled);
    scaled.groups.OverlayLeaving();
    scaled.groups.OverlayArriving(1, place);

    const NativeTransform nat = ExecuteOp::GetNativeGroupTransform();
    RecordList edit = scaled.picks;
    auto move = NewRecord<KMove>();
    move->delta = nat.Matrix16a(place);
    edit.push_back(std::move(move));
    const auto apply = KApplyGeometry::Named("Scale");
    edit.push_back(scaled.keep_selected ? apply->KeepSelected() : apply);
    ExecuteOp::ExecuteOperations(nat, std::move(edit));
}

// ── The menu ──

void T_Scale::ChangeAboutCenter()
{
    about_center = !about_center;
    if (!scaling || !scaling->dragged)
        return;
    scaling->fixed = about_center ? Handle() : -*scaling->dragged;
    scaling->length.Fix(0);
}

std::vector<PopupMenuItem> T_Scale::ToolMenuCommands(Controller& ctrl)
{
    using Item = PopupMenuItem;
    if (scaling && !scaling->dragged)
        return {};
    const TypedLength* length = nullptr;
    if (scaling) {
        length = &scaling->length;
    } else if (MeasureItems()) {
        half_diagonal.Show(items->box->HalfDiagonal());
        length = &half_diagonal;
    }
    Item::Action type;
    if (length && length->Current() > 0)
        type = [hand = Ref<Controller>(&ctrl), now = length->Current(),
                listener = length->Listener()] {
            constexpr float CLOSER = 0.1f;
            DistanceKeypad::OpenKeypad(hand, CLOSER, now, listener, '*');
        };
    return {Item("scale about center", Item::CheckedIf(about_center),
                 ForTool(*this, &T_Scale::ChangeAboutCenter)),
            Item("enter scale...", std::move(type))};
}
