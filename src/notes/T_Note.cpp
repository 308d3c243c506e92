#include "notes/T_Note.h"

#include "core/MessageBox.h"
#include "core/Offered.h"
#include "core/Options.h"
#include "engine/platform/Numbers.h"
#include "engine/scene/Template.h"
#include "link/NetworkConn.h"
#include "notes/ErasableNotes.h"
#include "notes/NoteEraser.h"
#include "notes/NoteRecorder.h"
#include "tools/framework/CustomizeController.h"
#include "vrui/SettingsDialog.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(T_Note)

namespace {

constexpr Color ERASER{0, 0, 0, 0};

float Difference2(Color a, Color b)
{
    const Vector4 difference(a.r - b.r, a.g - b.g, a.b - b.b, a.a - b.a);
    return glm::dot(difference, difference);
}
bool IsEraser(Color color)
{
    return Difference2(color, ERASER) < 1e-10f;
}
Color Times(Color c, float factor)
{
    return {c.r * factor, c.g * factor, c.b * factor, c.a};
}

NetworkConn& Hub()
{
    return *SceneLoader::Get<NetworkConn>();
}

struct LaserMode {
    bool on = ParseInt(MessageBox::ReadRegistry("unity_note_laser", "0")).value_or(0) > 0;
};
RunState<LaserMode> laser_mode;

} // namespace

bool T_Note::GetLaserMode()
{
    return laser_mode->on;
}
void T_Note::SetLaserMode(bool on)
{
    laser_mode->on = on;
    MessageBox::WriteRegistry("unity_note_laser", on ? "1" : "0");
}

bool T_Note::ExecuteNoteOperation(const RecordList& edit)
{
    return Hub().IsConnectedForEdits() && Hub().ExecuteOperations(edit, true);
}

void T_Note::InitializeTool()
{
    KApplyGeometry::SetIcon("Draw note", GetToolPrefab());
    KApplyGeometry::SetIcon("Erase note", eraseNotePointer);
    mcache.emplace(baseMat);
    ErasableNotes::Offer();
}

bool T_Note::WorksWithConnection() const
{
    return Hub().IsConnectedForEdits() || Hub().IsConnectedRemotely();
}

// ── The colour ──

void T_Note::ColorChoice::Keep()
{
    change_color = false;
}
void T_Note::ColorChoice::TakeBack()
{
    if (std::exchange(change_color, false))
        color = saved_color;
    chooses_from.reset();
}

// After a tool was chosen on the pad, the thumb still rests there: it must stay a moment.
bool T_Note::ColorChoice::TouchIsChoosing(const Controller& ctrl)
{
    constexpr double RESTS = 0.25; // seconds
    const bool touches = ctrl.touchpadTouched();
    const bool touched = std::exchange(touchpad_was_touched, touches) || touches;
    if (!touched)
        return true; // a stick, which feels no thumb
    if (!touches || ctrl.controllerModel() == Controller::Model::Knuckles) {
        Keep();
        chooses_from = Timed::Time::NegativeInfinity;
        return false;
    }
    if (!chooses_from)
        chooses_from = Timed::time() + RESTS;
    return Timed::time() >= *chooses_from;
}

void T_Note::ColorChoice::Track(Controller& ctrl, const std::vector<Color>& palette)
{
    constexpr float BEGINS = 0.4f, ENDS = 0.3f; // squares of the way from the middle
    if (ctrl.gripPressed()) {
        TakeBack();
        return;
    }
    if (!TouchIsChoosing(ctrl))
        return;
    const Vector2 thumb = ctrl.touchpadPosition();
    const float r2 = glm::dot(thumb, thumb);
    if (!(r2 >= (change_color ? ENDS : BEGINS))) {
        Keep();
        return;
    }
    if (!std::exchange(change_color, true))
        saved_color = color;
    const int count = int(palette.size());
    const double turn = std::atan2(double(thumb.x), -double(thumb.y)) / (2 * M_PI) + 1;
    const Color chosen = palette.at(size_t(ToInt(RoundEven(turn * count)) % count));
    if (Difference2(chosen, color) < 1e-10f)
        return;
    color = chosen;
    ctrl.HapticPulse(500);
}

void T_Note::HandleClickToolBoxButton()
{
    for (ColorChoice& choice : color_choices)
        choice.TakeBack();
}

ETouchpadHighlight T_Note::TouchpadHighlight(Controller& ctrl)
{
    const Color color = ctrl.GetAdditionalData(color_choices).color;
    if (IsEraser(color))
        return CustomizeController::ColorHighlight(128, 128, 128);
    const uint32_t code = KApplyGeometry::ColRGB(color);
    return CustomizeController::ColorHighlight(code & 255, code >> 8 & 255, code >> 16);
}

// ── Hovering ──

bool T_Note::HandleHover(Controller& ctrl)
{
    ColorChoice& choice = ctrl.GetAdditionalData(color_choices);
    choice.Track(ctrl, allColors);
    const bool laser = GetLaserMode(), erases = IsEraser(choice.color);
    const std::optional<Start> start =
        laser ? HoverWithLaser(ctrl, choice.color) : HoverInTheAir(ctrl, choice.color);
    std::string hint = erases ? "erase notes" : "draw note";
    if (laser)
        hint += erases ? " near plane" : " on plane";
    CustomHint(ctrl, Hints{.hint = hint, .joystick_hint = "choose color"});

    const bool stylus = !laser && ctrl.GetButton(Controller::EControllerButton::Stylus);
    if (!start || !(stylus || PressDown(ctrl)))
        return false;
    choice.Keep();
    StartNote(ctrl, *start, stylus);
    return true;
}

T_Note::Start T_Note::HoverInTheAir(Controller& ctrl, Color color)
{
    const Vector3d tip = GetPos(ctrl);
    DrawPointer(tip, GetRot(ctrl), color);
    return {.point = tip};
}

std::optional<T_Note::Start> T_Note::HoverWithLaser(Controller& ctrl, Color color)
{
    constexpr double SQUARE = 0.12; // metres in the room
    const Color light = IsEraser(color) ? Color{1, 1, 1, 1} : color;
    const LaserFinder::Hit hit = LaserFinder::RayTrace(ctrl);
    const Subspace subspace = hit.closest ? hit.closest->GetSubspace() : nullptr;
    const auto* plane = subspace ? subspace->IfPlane() : nullptr;
    if (!plane) {
        const Vector3 in_room = LaserFinder::RayDirection(ctrl) * LaserFinder::MISS_RAY_DISTANCE;
        const float miss = glm::length(model().transform->VectorToLocal(in_room));
        OverlayRay(hit.ray, std::min(hit.time, miss),
                   Selection::GetUnlitMaterial(Times(light, 0.33f)));
        return std::nullopt;
    }
    const Vector3d point =
        plane->ProjectPointInside(Vector3d(hit.ray.origin + hit.ray.direction * hit.time));
    const Alignment alignment = AlignmentOfEdge(plane->normal);
    const size_t square_color = alignment.dim == 1 ? size_t(alignment.code) : 7;
    OverlaySquareOnPlane(point, plane->normal, Selection::Current().ScaleDistance(SQUARE),
                         Selection::GetMaterial(Selection::COLOR_FOR_ALIGNMENT[square_color]),
                         {.thickness = HALFTHICK_LINE});
    constexpr Vector3 OUT_OF_WALL{-45, 0, 0}; // degrees; else most of the pen is inside
    DrawPointer(point, GetRotConstrained(ctrl, *plane) * Euler(OUT_OF_WALL), color);
    OverlayRay(hit.ray, hit.time, Selection::GetUnlitMaterial(Times(light, 0.6f)));
    return Start{.point = point, .plane = *plane};
}

void T_Note::DrawPointer(const Vector3d& position, Quaternion rotation, Color color)
{
    if (IsEraser(color)) {
        OverlayPointer(position, rotation, eraseNotePointer);
        OverlaySphereAtRadius(position, Selection::Current().DistanceVertexMin());
        return;
    }
    const bool straight = draw_straight_line && !Hub().IsViewingCloudModel();
    const auto pen =
        OverlayPointer(position, rotation, straight ? straightLinePointer : GetToolPrefab());
    float shade = 0.75f; // the first part is darker
    for (auto& part : pen->object->Below<MeshRenderer>()) {
        part->materials.assign(1, mcache->Get(Times(color, shade)));
        shade = 1;
    }
}

// ── Drawing ──

void T_Note::StartNote(Controller& ctrl, const Start& start, bool stylus)
{
    const Color color = ctrl.GetAdditionalData(color_choices).color;
    const bool erases = IsEraser(color);
    std::unique_ptr<INoteRecorder> recorder;
    if (auto cloud = Offered<ICloudNotes>(); cloud && Hub().IsViewingCloudModel())
        recorder = cloud->NewRecorder(erases);
    else if (erases)
        recorder = std::make_unique<NoteEraser>();
    else
        recorder = std::make_unique<NoteRecorder>(recordIntervalDistance);
    recorder->StartRecording(Vector3(start.point), color,
                             start.plane ? LaserOnPlane(ctrl, start, color)
                                         : PositionGetter(ToolBase::GetPos),
                             draw_straight_line);
    stroke.Begin({.recorder = std::move(recorder), .tracking_stylus = stylus});
}

// The laser's point on the plane, damped: far away a trembling hand would scribble.
PositionGetter T_Note::LaserOnPlane(Controller& ctrl, const Start& start, Color color)
{
    constexpr double START_WEIGHS = 1.5, FOLLOWS = 5; // per second
    auto direction = [](const Controller& hand) {
        return Vector3d(LaserFinder::CtrlRay(hand).direction).normalized();
    };
    const Color line = Times(IsEraser(color) ? Color{1, 1, 1, 1} : color, 0.78f);
    return [direction, plane = *start.plane, first = direction(ctrl) * START_WEIGHS,
            dampened = direction(ctrl), dampened_time = Timed::time(), previous = start.point,
            mat = Selection::GetUnlitMaterial(line)](Controller& hand) mutable {
        const Vector3d from = GetPos(hand), now = (first + direction(hand)).normalized();
        const double passed = Timed::time() - std::exchange(dampened_time, Timed::time());
        dampened = Vector3d::LerpUnclamped(now, dampened, std::exp(-FOLLOWS * passed)).normalized();
        const double way =
            -plane.SignedDistanceToPoint(from) / Vector3d::Dot(plane.normal, dampened);
        if (!std::isfinite(way))
            return previous;
        previous = way < 0 ? plane.ProjectPointInside(from) : from + dampened * way;
        OverlayEdge(from, previous, mat);
        return previous;
    };
}

void T_Note::HandleDrag(Controller& follow_ctrl, Ref<Controller>)
{
    if (!stroke->tracking_stylus) {
        stroke->recorder->Drag(follow_ctrl);
        return;
    }
    if (follow_ctrl.GetButton(Controller::EControllerButton::Stylus)) {
        ContinueLockingUsingTool();
        stroke->recorder->Drag(follow_ctrl);
        return;
    }
    HandleAccept();
    Cancel();
}

void T_Note::HandleAccept()
{
    if (auto recorder = std::exchange(stroke->recorder, nullptr))
        recorder->Accept();
}
void T_Note::HandleCancel()
{
    if (stroke && stroke->recorder)
        stroke->recorder->Cancel();
}

// ── The menu ──

std::vector<PopupMenuItem> T_Note::ToolMenuCommands(Controller& ctrl)
{
    const bool cloud = Hub().IsViewingCloudModel(), laser = GetLaserMode();
    if (cloud)
        draw_straight_line = false;
    auto toggle_straight =
        ForTool(*this, [](T_Note& tool) { tool.draw_straight_line = !tool.draw_straight_line; });
    auto open_tags = [hand = Ref<Controller>(&ctrl)] {
        SceneLoader::OneShotEvent([hand] { SettingsDialog::Open(*hand, SettingsPage::Tags); });
    };
    const std::string tag = GetCurrentNotesLayerName();
    return {{"laser mode", PopupMenuItem::CheckedIf(laser), [laser] { SetLaserMode(!laser); },
             "When checked, draw with a laser on the\nplane of an existing face.  When "
             "unchecked,\ndraw in 3D where the controller is."},
            {"curvy drawings", PopupMenuItem::CheckedIf(!draw_straight_line),
             PopupMenuItem::ActionIf(!cloud, toggle_straight),
             cloud ? "The straight mode is not supported when viewing cloud models"
                   : "Uncheck this to draw straight\nlines instead of curvy ones"},
            {"tags... (currently '" + (tag.empty() ? "—" : tag) + "')", open_tags,
             "Open the tags page, where you can\nchange which tag the notes are drawn with"}};
}
