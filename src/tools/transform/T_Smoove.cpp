#include "tools/transform/T_Smoove.h"

#include "core/MessageBox.h"
#include "core/Offered.h"
#include "engine/frame/Frame.h"
#include "engine/platform/Numbers.h"
#include "engine/scene/Template.h"
#include "link/EditRecords.h"
#include "link/ExecuteOp.h"
#include "link/NetworkConn.h"
#include "model/INavigationSide.h"
#include "model/Model.h"
#include "tools/selecting/SelectionCommands.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(T_Smoove)

namespace {

constexpr double FIRST_RADIUS = 0.5, SMALLEST_RADIUS = 1e-5; // metres
constexpr double NO_WAY = 1e-5;                              // metres
constexpr double NO_TURN = 0.07;                             // degrees
constexpr float POINTER_BELOW = -0.022f;                     // metres in the world
constexpr int CIRCLE = 24;                                   // edges

// ── Preferences ──

constexpr const char *SPLIT = "unity_sculpt_split", *TWIST = "unity_sculpt_rot",
                     *SMOOTH = "unity_sculpt_smooth2";
constexpr double DEFAULT_SPLIT = 1.0 / 3;
struct Fraction {
    const char* of_diameter;
    double of_radius;
};
constexpr std::array<Fraction, 5> FRACTIONS{
    {{"off", 0}, {"1/4", 0.5}, {"1/6", 1.0 / 3}, {"1/8", 0.25}, {"1/10", 0.2}}};

struct Preferences {
    double split;
    bool twist, smooth;

    Preferences()
    {
        const auto stored = ParseNumber(MessageBox::ReadRegistry(SPLIT, ""));
        split = stored && std::isfinite(*stored) ? std::max(*stored, 0.0) : DEFAULT_SPLIT;
        twist = IsOn(TWIST);
        smooth = IsOn(SMOOTH);
    }
    static bool IsOn(const char* key)
    {
        return ParseInt(MessageBox::ReadRegistry(key, "")).value_or(0) > 0;
    }
};
RunState<std::optional<Preferences>> preferences;
Preferences& Stored()
{
    auto& stored = *preferences;
    return stored ? *stored : stored.emplace();
}

int CurrentFraction() // of the five; -1: another one
{
    const double split = Stored().split;
    if (split <= 0)
        return 0;
    for (size_t i = FRACTIONS.size(); i-- > 1;)
        if (std::abs(FRACTIONS[i].of_radius - split) < 0.005)
            return int(i);
    return -1;
}

struct Taken {
    FaceEdgeList start, kept_whole; // as SculptSearch has them
    std::vector<SymEdge> center;
};
Taken TakeSelection()
{
    Taken taken;
    for (const Picks::Pick& pick : Selection::Current().currently_selected) {
        for (const SymEdge& edge : pick->EnumEdges())
            taken.center.push_back(edge);
        if (const auto* on_face = pick->IfFace()) {
            if (on_face->face) {
                taken.start.push_back(on_face->face);
                taken.kept_whole.push_back(on_face->face);
            }
        } else if (const auto at_edge = pick->GetFaceEdgeDefinitions()) {
            for (const auto& one : *at_edge) {
                taken.start.push_back(one);
                if (one->IfEdge())
                    taken.kept_whole.push_back(one);
            }
        }
    }
    return taken;
}

// The axis, as long as the turn is wide, in degrees.
Vector3d TurnVector(Quaternion turn)
{
    if (turn.w < 0)
        turn = -turn;
    const Vector3 sine(turn.x, turn.y, turn.z);
    const float length = glm::length(sine);
    return length > 0 ? Vector3d(sine) * glm::degrees(2 * std::atan2(length, turn.w) / length)
                      : Vector3d();
}

float Weight(float distance, double radius) // falls along a wave, from the centre edges on
{
    constexpr float BEGINS = 0.0002f, ENDS = 0.9998f;
    const float part = distance * float(1 / radius);
    if (!(part <= ENDS))
        return 0;
    return part < BEGINS ? 1 : 0.5f + 0.5f * std::cos(glm::pi<float>() * part);
}

// On an edge that is there already, or a part of one.
bool LiesOnAnEdge(const Geometry::BVHAccess& access, const GroupGeometry& group,
                  const SymEdge& edge)
{
    const PointFamily ends(Vector3(edge.v1), Vector3(edge.v2), 1e-4f);
    bool found = false;
    access.LocateSelect([&](const BVH::Child& node) -> std::optional<bool> {
        if (!node.bbox().TouchesAll(ends))
            return false;
        found = node.IsLeaf() && AsGeometry(node).group_geom.get() == &group &&
                AsGeometry(node).Definition().ContainsApproxExtensionOfEdge(edge);
        return found ? std::nullopt : std::optional(true);
    });
    return found;
}

} // namespace

double T_Smoove::GetAutoSplitFraction()
{
    return Stored().split;
}
void T_Smoove::SetAutoSplitFraction(double fraction)
{
    Stored().split = fraction;
    MessageBox::WriteRegistry(SPLIT, NumberText(float(fraction)));
}
bool T_Smoove::GetSpaceTwist()
{
    return Stored().twist;
}
void T_Smoove::SetSpaceTwist(bool on)
{
    Stored().twist = on;
    MessageBox::WriteRegistry(TWIST, on ? "1" : "0");
}
bool T_Smoove::GetSmoothMode()
{
    return Stored().smooth;
}
void T_Smoove::SetSmoothMode(bool on)
{
    Stored().smooth = on;
    MessageBox::WriteRegistry(SMOOTH, on ? "1" : "0");
}

void T_Smoove::InitializeTool()
{
    radius.Show(FIRST_RADIUS);
    KApplyGeometry::SetIcon("Sculpt", GetToolPrefab());
}

// ── Hovering ──

bool T_Smoove::HandleHover(Controller& ctrl)
{
    const bool selected = Selection::Current().HasSelection();
    if (selected && SelectionCommands::CountSelectedGroups(false, false) > 0) {
        OverlayPointer(GetPos(ctrl), GetRot(ctrl), SelectionAssets::Current().cantUseToolPrefab);
        CustomHint(ctrl, "can't sculpt group");
        return false;
    }
    const int ignore = selected ? SnapCodes::ACCEPT_REFERENTIAL | SnapCodes::ACCEPT_ANYGROUP
                                : SnapCodes::IGN_EDGE_MARKED_AS_HIDDEN |
                                      (GetSmoothMode() ? SnapCodes::IGN_VERTEX_ALONE : 0);
    const Pick closest = FindClosest(ctrl, ignore);
    CustomHintSticky(ctrl, closest,
                     selected            ? "move & sculpt"
                     : closest->IsVoid() ? "pick point"
                                         : "sculpt");
    closest->FlashSnatchIcon(true);
    AlignmentHapticFeedback(*closest, ctrl, true);
    if (closest->IsVoid()) {
        const Quaternion turned = GetRot(ctrl);
        OverlayPointer(ShiftUpwards(closest->GetPoint(), turned, POINTER_BELOW), turned,
                       GetMirror(ctrl));
        if (!selected)
            return false;
    }
    return PressDown(ctrl) && StartSculpting(ctrl, closest, selected);
}

bool T_Smoove::StartSculpting(Controller& ctrl, const Pick& closest, bool selected)
{
    const Vector3d source = closest->GetPoint();
    Taken taken;
    if (selected) {
        taken = TakeSelection();
    } else {
        taken.start = closest->GetFaceEdgeDefinitions().value_or(FaceEdgeList());
        taken.center = {{source, source}};
    }
    if (taken.start.empty())
        return false;
    auto guide = std::make_shared<InputPoint>();
    const Subspace where = closest->GetSubspace();
    if (const auto* plane = where->IfPlane(); plane && !selected)
        guide->SetPositionWithForcedLineDirection(source, plane->normal);
    else
        guide->SetPosition(source);
    const Quaternion hand = GetRot(ctrl);
    grip.Begin({.source = source,
                .hand = hand,
                .upwards = hand * Vector3(0, 0.8f, 0.6f),
                .moves_selection = selected,
                .guide = std::move(guide),
                .ignore_snaps = IgnoreSnaps::AtPoint(source),
                .center = std::make_shared<const CenterEdges>(std::move(taken.center)),
                .search = Search(std::make_shared<SculptSearch>(
                    Selection::geometry(), std::move(taken.start), std::move(taken.kept_whole)))});
    return true;
}

// ── Dragging ──

void T_Smoove::HandleDrag(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    grip->shown.surface = nullptr;
    const auto pull = FindPull(follow_ctrl, other_ctrl);
    TakeTypedRadius();
    ChangeRadius(follow_ctrl);
    if (!pull)
        return;
    SearchAgain(*pull);
    DrawCircle(*pull);
    ShowSurface(*pull);
}

// None: the hand has done nothing yet.
std::optional<T_Smoove::Pull> T_Smoove::FindPull(Controller& ctrl, Ref<Controller> other_ctrl)
{
    const Grip& g = *grip;
    const bool twists = GetSpaceTwist();
    Pick closest = std::make_shared<Selection::SelectVoid>(GetPos(ctrl));
    AddOtherInputPointsLockable(other_ctrl, closest, g.guide);
    AutoAdjust(closest,
               {.force_ip_overlay = true,
                .thick_ip_overlay = true,
                .fixed_distance_origin = g.source,
                .allow_lock_current_line = true,
                .follow_ctrl = &ctrl,
                .ignore_snaps = twists ? nullptr : g.ignore_snaps},
               g.guide);
    Pull pull{.source = g.source, .translation = closest->GetPoint() - g.source};
    double way = pull.translation.magnitude();
    if (twists) {
        Subspace about; // a long way is the axis of the twist, a short one doesn't count
        if (way >= Selection::Current().DistanceEdgeMin()) {
            about = Line({}, pull.translation / way).Shared();
        } else {
            pull.translation = {};
            way = 0;
            LockableInputPointSetting::CurrentlyLocked(about);
            about = about->TranslatedToOrigin();
        }
        const Vector3d turn =
            about->ProjectPointInside(TurnVector(GetRot(ctrl) * glm::conjugate(g.hand)));
        const double degrees = turn.magnitude();
        if (degrees >= NO_TURN) {
            pull.axis = turn / degrees;
            pull.half_angle = glm::radians(degrees) / 2;
            return pull;
        }
    }
    if (way < NO_WAY)
        return std::nullopt;
    pull.axis = pull.translation / way;
    return pull;
}

Vector3d T_Smoove::Pull::Displaced(const Vector3d& place, double weight) const
{
    Vector3d turned = place;
    if (half_angle != 0)
        turned = source + Quaterniond::AngleAxisHalfRadAxisNormalized(half_angle * weight, axis) *
                              (place - source);
    return turned + translation * weight;
}

// ── The radius ──

void T_Smoove::TakeTypedRadius()
{
    if (radius.Fixed() >= SMALLEST_RADIUS)
        radius.Show(radius.Fixed());
    radius.Fix(0);
}

// By metres as people see them; near zero by a part of itself, so that it never gets there.
void T_Smoove::ChangeRadius(Controller& ctrl)
{
    constexpr double FASTEST = 2, RESTS = 0.1, PART = 0.84; // metres a second, of the stick's way
    const auto navigation = Offered<INavigationSide>();
    if (navigation && navigation->AnyGripButtonPressed())
        return;
    CustomHint(ctrl, Hints{.joystick_hint = "set radius"});
    const Vector2 stick = ctrl.touchpadPosition();
    const double push = std::clamp(double(stick.x + stick.y), -1.0, 1.0);
    if (std::abs(push) < RESTS)
        return;
    const double seconds = double(Frame::Delta()), now = radius.Current(),
                 steady = push * seconds * Selection::Current().ScaleDistance(FASTEST),
                 relative = std::expm1(push * seconds) * now;
    double step = steady + PART * (relative - steady);
    if (push < 0 && std::abs(steady) > std::abs(relative))
        step = relative;
    else if (push > 0 && std::abs(steady) <= std::abs(relative))
        step = steady;
    radius.Show(now + step);
}

bool T_Smoove::HandleCustomJoystick(Controller& ctrl, bool, float&)
{
    return CurrentlyUsingThisToolWith(ctrl);
}

// ── The surface ──

void T_Smoove::SearchAgain(const Pull& pull)
{
    // So that no edge of the model's axes lies along one of the two directions.
    constexpr double COSINE = 0.99441433, SINE = 0.10554702;
    constexpr double LONGER = 1.005; // what is exactly as long isn't divided
    const Vector3d& axis = pull.axis;
    const Vector3d across = (std::abs(axis.y) >= 0.4 ? Vector3d(axis.y, -axis.x, 0)
                                                     : Vector3d(axis.z, 0, -axis.x))
                                .normalized(),
                   other = Vector3d::Cross(axis, across);
    const double now = radius.Current();
    const SculptParameters parameters{.center = grip->center,
                                      .radius = float(now),
                                      .longest = float(GetAutoSplitFraction() * now * LONGER),
                                      .across1 = Vector3(across * COSINE + other * SINE),
                                      .across2 = Vector3(across * SINE - other * COSINE)};
    dispatcher.Schedule(
        [search = grip->search.Job(), parameters] { search->Th_Compute(parameters); });
}

void T_Smoove::ShowSurface(const Pull& pull)
{
    Shown& shown = grip->shown; // a frame makes no new lists, since they may be long
    const auto surface = grip->search.Job()->Found();
    if (surface->vertices.empty())
        return; // the first search still runs
    const Matrix4x4 to_world = model().transform->LocalToWorld();
    auto& points = grip->points;
    points.clear();
    shown.weights.clear();
    shown.placed.clear();
    for (const auto& vertex : surface->vertices) {
        const float weight = Weight(vertex.distance, radius.Current());
        const Vector3d placed =
            weight == 0 ? vertex.place : pull.Displaced(vertex.place, double(weight));
        shown.weights.push_back(weight);
        shown.placed.push_back(placed);
        if (weight > 0 && weight < 1)
            points.push_back({Vector3(to_world * Vector4(Vector3(placed), 1)), weight});
    }
    shown.surface = surface;
    const Color color = GetMaterialColor(moveMat);
    auto bent = ManyBoldLines(DarkerLineColor(color)), moved = ManyBoldLines(color);
    DrawEdges(*bent, *moved);
    grip->dots.Draw(points, smoovePercentMat);
}

void T_Smoove::DrawEdges(O_InstancedEdgesBase& bent, O_InstancedEdgesBase& moved) const
{
    const Shown& shown = grip->shown;
    for (const auto& edge : shown.surface->edges) {
        const float from = shown.weights[size_t(edge.from)], to = shown.weights[size_t(edge.to)];
        if (edge.is_final && (from != 0 || to != 0))
            (from == 1 && to == 1 ? moved : bent)
                .Add(shown.placed[size_t(edge.from)], shown.placed[size_t(edge.to)]);
    }
}

// How far it reaches; with a twist also how wide that is.
void T_Smoove::DrawCircle(const Pull& pull) const
{
    if (grip->moves_selection && pull.half_angle == 0)
        return;
    auto edges = ManyLines(blackMat);
    const Quaternion turned = Look(Vector3(pull.axis), grip->upwards);
    const double now = radius.Current();
    auto at = [&](double angle) {
        return pull.source +
               Vector3d(turned * Vector3(float(std::sin(angle)), float(std::cos(angle)), 0)) * now;
    };
    auto add_arc = [&](double angle, int steps) {
        for (int i = 0; i < steps; ++i)
            edges->Add(at(angle * i / steps), at(angle * (i + 1) / steps));
    };
    const double twist = -2 * pull.half_angle, full = glm::two_pi<double>();
    if (twist != 0) {
        edges->Add(pull.source, at(0));
        edges->Add(pull.source, at(twist));
    }
    if (grip->moves_selection)
        add_arc(twist, int(RoundEven(std::abs(twist) / full * CIRCLE + 1)));
    else
        add_arc(full, CIRCLE);
}

// ── The end ──

void T_Smoove::HandleAccept()
{
    constexpr int FIRST_THAT_SCULPTS = 260001; // of the extension's versions
    if (!grip->shown.surface || grip->shown.surface->edges.empty() ||
        !SceneLoader::Get<NetworkConn>()->CheckRubyVersion(FIRST_THAT_SCULPTS, "26.0.1"))
        return;
    const Shown& shown = grip->shown;
    const NativeTransform nat = ExecuteOp::GetNativeGroupTransform();
    std::vector<Vector3d> places;
    for (size_t i = 0; i < shown.placed.size(); ++i) {
        places.push_back(shown.surface->vertices[i].place);
        places.push_back(shown.placed[i]);
    }
    auto sculpt = NewRecord<KSculpt>();
    sculpt->vv = nat.Point3a(places);
    sculpt->edges = EdgesToSend();
    auto lines = ManyLines(moveMat);
    DrawEdges(*lines, *lines);
    ExecuteOp::ExecuteOperations(nat, {sculpt, KApplyGeometry::Named("Sculpt")->KeepSelected()},
                                 ExecuteOp::BlinkSelected::Blink);
}

// What is new and belongs to the surface in the end may become smooth.
std::vector<int> T_Smoove::EdgesToSend() const
{
    const SculptedSurface& surface = *grip->shown.surface;
    std::vector<int> sent;
    for (const auto& edge : surface.edges)
        sent.insert(sent.end(), {edge.from, edge.to});
    const auto geometry = Selection::geometry();
    if (!GetSmoothMode() || !geometry)
        return sent;
    auto access = geometry->WaitBVHAccess();
    const auto group = access->read_access.CurrentGroup();
    auto place = [&](int vertex) { return surface.vertices[size_t(vertex)].place; };
    for (size_t i = 0; i < surface.edges.size(); ++i)
        if (const auto& edge = surface.edges[i];
            edge.is_final && !LiesOnAnEdge(*access, *group, {place(edge.from), place(edge.to)}))
            sent[2 * i + 1] = ~edge.to;
    return sent;
}

// ── The menu ──

std::vector<PopupMenuItem> T_Smoove::ToolMenuCommands(Controller& ctrl)
{
    using Item = PopupMenuItem;
    TakeTypedRadius();
    const int current = CurrentFraction();
    std::vector<std::string> columns;
    for (size_t i = 0; i < FRACTIONS.size(); ++i)
        columns.push_back((int(i) == current ? "✓" : "") + std::string(FRACTIONS[i].of_diameter));
    return {
        Item("auto subdivide inside diameter", Item::ECheckbox::Centered, Item::Action()),
        Item(
            std::move(columns),
            [](int column) { SetAutoSplitFraction(FRACTIONS.at(size_t(column)).of_radius); },
            "if not 'off', faces and edges are\nautomatically subdivided until\n"
            "they are smaller than this\nfraction of the diameter"),
        Item::separator(),
        LockMenuItem(true),
        DistanceMenuItem("set radius...", ctrl, &radius),
        Item(
            "space twist", Item::CheckedIf(GetSpaceTwist()),
            [] { SetSpaceTwist(!GetSpaceTwist()); },
            "rotate the space by following the controller\nmovements.  If you apply a "
            "translation as well,\nthe rotation becomes a twist around the\ntranslation axis"),
        Item("new edges are smooth", Item::CheckedIf(GetSmoothMode()),
             Item::ActionIf(current != 0, [] { SetSmoothMode(!GetSmoothMode()); }),
             "when adding edges by automatic\nsubdivision, should they be\nmade soft and smooth?"),
    };
}
