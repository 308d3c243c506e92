/*
 * Drives the tool frame with two small tools and opens two dialogs, picked by a name in the
 * setting or the preference. When the setting is there, the icons and a component are hung into
 * the toolbox template at start. That component looks at the wanted name on each frame, and either
 * opens a dialog or puts the matching tool into each hand once. Both tools log their start, accept
 * and cancel, which leaves a trace of the frame's calls; the pen also sends its line to be applied
 * as geometry.
 */
#include "toys/Toys.h"

#include <array>
#include <map>

#include "cloud/ConfigAvatar.h"
#include "core/Offered.h"
#include "core/RunState.h"
#include "engine/frame/Log.h"
#include "engine/platform/Preferences.h"
#include "files/FileOpenDialog.h"
#include "link/ExecuteOp.h"
#include "link/NetworkConn.h"
#include "model/Model.h"
#include "vrui/Pelmora.h"
#include "vrui/PopupDialogsContainer.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(T_ToyPen)
ENGINE_COMPONENT(T_ToyEye)
ENGINE_COMPONENT(Toys)

namespace {

struct KToyLine : KBase {
    std::string cmd = "toy_line";
    std::vector<double> v; // both ends
};
BOOST_DESCRIBE_STRUCT(KToyLine, (KBase), (cmd, v))

// One for each colour: the toolbox makes some icons anew whenever it opens, and keeps a copy of
// each material that it has seen.
Ref<Material> Paint(Color color)
{
    static RunState<std::map<std::array<float, 4>, Ref<Material>>> paints;
    // Looked up by all four channels, so colours that differ only in alpha get materials of their
    // own. A new entry starts empty and is filled below.
    Ref<Material>& paint = (*paints)[{color.r, color.g, color.b, color.a}];
    if (!paint) {
        paint = Material::Create(Resource<Shader>("Lit"));
        paint->Set("_Color", color);
    }
    return paint;
}

Ref<SceneObject> AddBall(SceneObject& parent, Color color, float diameter)
{
    auto ball = SceneObject::Create("Ball", parent.transform);
    ball->Add<MeshHolder>()->mesh = Resource<Mesh>("Sphere");
    ball->Add<MeshRenderer>()->materials = {Paint(color)};
    ball->transform->SetLocalScale(Vector3(diameter));
    return ball;
}

// Puts the icon and the tool itself on the same object, so templates can reach the GrayTool
// through root after they get the tool back.
template <class T>
Ref<T> AddIcon(SceneObject& root, const char* name, Vector3 place, Color color)
{
    auto icon = root.Add<GrayTool>();
    icon->toolName = name;
    AddBall(root, color, 0.03f);
    root.transform->SetLocalPosition(place);
    return root.Add<T>();
}

} // namespace

// ── The pen ──

bool T_ToyPen::HandleHover(Controller& controller)
{
    const Vector3d start = GetPos(controller);
    OverlayPointer(start, GetRot(controller), toyPenPointer);
    CustomHint(controller, "draw");
    if (!PressDown(controller))
        return false;
    // End equals start until the first drag, so an accept without any drag would send a line of no
    // length. True tells the frame that the tool is now in use; the line has to be begun before
    // that.
    line.Begin({.start = start, .end = start});
    Log::Info("toy pen: start");
    return true;
}

void T_ToyPen::HandleDrag(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    const Vector3d start = line->start;
    Vector3d end = GetPos(follow_ctrl);
    // A typed length keeps the hand's direction and replaces only the distance. With the hand 2
    // away and 0.5 typed, the factor is 0.25 and the end lies 0.5 from the start. The check of
    // length avoids a division by zero when the hand is still at the start.
    const double length = Vector3d::Distance(start, end), typed = line->length.Fixed();
    if (typed > 0 && length > 0)
        end = start + (end - start) * (typed / length);
    line->end = end;
    OverlayPointer(end, GetRot(follow_ctrl), toyPenPointer);
    OverlayEdge(start, end, SelectionAssets::GetMaterial(SelectionAssets::ADD_COLOR));
    // Gets the end after the typed length was applied, so the keypad stands at the line that is
    // drawn.
    OverlayDistanceKeypad(other_ctrl, start, end, line->length);
}

void T_ToyPen::HandleAccept()
{
    // Drawn once more here, because HandleDrag is what draws the line otherwise.
    OverlayEdge(line->start, line->end, SelectionAssets::GetMaterial(SelectionAssets::ADD_COLOR));
    // The same transform converts the points and goes along with the operations, so the numbers
    // and the frame they are meant in agree. The record gets six numbers: x, y, z of the start,
    // then of the end.
    const NativeTransform nat = ExecuteOp::GetNativeGroupTransform();
    auto record = NewRecord<KToyLine>();
    for (const Vector3d& point : {line->start, line->end})
        for (double number : nat.Point3a(point))
            record->v.push_back(number);
    ExecuteOp::ExecuteOperations(nat, {record, KApplyGeometry::Named("Toy line")});
    Log::Info("toy pen: accept");
}

void T_ToyPen::HandleCancel()
{
    Log::Info("toy pen: cancel");
}

// ── The eye ──

bool T_ToyEye::HandleHover(Controller& controller)
{
    OverlayPointer(GetPos(controller), GetRot(controller), toyEyePointer);
    if (!PressDown(controller))
        return false;
    Log::Info("toy eye: start");
    return true;
}
void T_ToyEye::HandleAccept()
{
    Log::Info("toy eye: accept");
}
void T_ToyEye::HandleCancel()
{
    Log::Info("toy eye: cancel");
}

void T_ToyEye::PrepareMenuOptions(const AddGrayedToolDelegate& add_tool)
{
    Ref<GrayTool> above;
    // The first command has nothing above it and sits at -0.22; the second is placed at -0.30 and
    // handed over with the first as the one above.
    for (const char* name : {"toy command", "toy sub-command"}) {
        auto command =
            Instantiate(Resource<GrayTool>("Toys/Toy Command"), object->transform->Parent());
        command->object->name = command->toolName = command->displayName = name;
        command->transform->SetLocalPosition({-0.08f, above ? -0.30f : -0.22f, 0});
        // The name is captured as a pointer to a string literal, which outlives this loop and the
        // command.
        command->executeCmd = [name](Controller&) { Log::Info(std::string(name) + ": run"); };
        add_tool(command, above);
        above = command;
    }
}

// ── The browser of the desktop's files ──

void Toys::OpenBrowser()
{
    auto hub = SceneLoader::Get<NetworkConn>();
    // Asked on every frame while "browser" is wanted. It tries again until the model has stopped
    // updating; after that in_hand holds the name and the dialog is not opened a second time, even
    // when it was closed.
    if (in_hand == "browser" || hub->model_is_updating != false)
        return;
    in_hand = "browser";
    FileOpenDialog::OpenFileOpenDialog(
        Pelmora::GetControllers().at(1), "Sky 360° image file",
        [](const std::string& path) { Log::Info("toy browser: " + path); },
        FileOpenDialog::FolderContext::NewPictureContext(), {},
        {{"use default sky", [] { Log::Info("toy browser: default"); }},
         {"sunny sky", [] { Log::Info("toy browser: sunny"); }}});
}

// ── How others see one ──

void Toys::OpenAvatar()
{
    // The same guard as for the browser: once for each time that the name becomes wanted, and not
    // during an update.
    if (in_hand == "avatar" || SceneLoader::Get<NetworkConn>()->model_is_updating != false)
        return;
    in_hand = "avatar";
    PopupDialogsContainer::OpenDialog<ConfigAvatar>({.ctrl = Pelmora::GetControllers().at(1)});
}

// ── In the toolbox, and in the hands ──

void Toys::OnFrame()
{
    // The preference wins where it is set, which lets a check switch tools in the running program;
    // otherwise the setting counts.
    const std::string wanted = Preferences::Get("toys").value_or(Settings::Get("toys"));
    if (wanted == "1")
        return;
    // The dialogs come before the toolbox is looked up, since they need no tool in a hand. They
    // also write in_hand, so a tool's name that follows one counts as new.
    if (wanted == "browser")
        return OpenBrowser();
    if (wanted == "avatar")
        return OpenAvatar();
    auto& toolbox = *SceneLoader::Get<ToolSelectionUI>();
    if (wanted != in_hand || toolbox.GetToolControllers().empty()) { // or a new model begins
        // Forgetting the hands makes the loop below give the tool out again.
        given.clear();
        in_hand = wanted;
    }
    // Leaves given untouched, so a hand is not marked as served before tools can be used and
    // editing is allowed.
    if (!toolbox.tools_activated || !ToolBase::model().allowed_actions[Model::AA_EDITING])
        return;
    for (auto& hand : Pelmora::GetControllers()) {
        // Each hand is served once. Without this, the tool would be forced back on every frame
        // after somebody chose another one.
        if (std::find(given.begin(), given.end(), hand) != given.end())
            continue;
        // Noted before the search: a name that matches no icon is not looked for again on each
        // frame.
        given.push_back(hand);
        // The wanted name may be short or whole: "pen" finds "toy pen", and so does "toy pen"
        // itself.
        for (auto& icon : toolbox.grayedTools)
            if (icon->toolName == wanted || icon->toolName == "toy " + wanted)
                toolbox.ChangeSelectedTool(*hand, *icon);
    }
}

ENGINE_TEMPLATE("Toys/ToyPenPointer", [](SceneObject& root) {
    // Each of these templates has an overlay_id of its own, 999'001 to 999'003, so they are not
    // taken for one another.
    root.Add<O_Pointer>()->overlay_id = 999'001;
    AddBall(root, SelectionAssets::ADD_COLOR, 0.008f);
})
ENGINE_TEMPLATE("Toys/ToyEyePointer", [](SceneObject& root) {
    root.Add<O_Pointer>()->overlay_id = 999'002;
    AddBall(root, {1, 1, 1, 1}, 0.012f);
})
ENGINE_TEMPLATE("Toys/Toy Pen", [](SceneObject& root) {
    auto tool = AddIcon<T_ToyPen>(root, "toy pen", {0.02f, -0.14f, 0}, SelectionAssets::ADD_COLOR);
    // The icon and the tool share one pointer prefab; the same resource is set in both.
    tool->toyPenPointer = root.Get<GrayTool>()->toolPrefab =
        Resource<O_Pointer>("Toys/ToyPenPointer");
})
ENGINE_TEMPLATE("Toys/Toy Eye", [](SceneObject& root) {
    auto tool = AddIcon<T_ToyEye>(root, "toy eye", {-0.08f, -0.14f, 0}, {1, 1, 1, 1});
    tool->toyEyePointer = root.Get<GrayTool>()->toolPrefab =
        Resource<O_Pointer>("Toys/ToyEyePointer");
})

ENGINE_TEMPLATE("Toys/Toy Command", [](SceneObject& root) {
    root.Add<GrayTool>()->overlay_id = 999'003;
    AddBall(root, {0.9f, 0.7f, 0.1f, 1}, 0.03f);
})

ENGINE_AFTER_TEMPLATES([] {
    // Without the setting the toolbox stays as it is, and the preference alone changes nothing
    // because no component is there to read it.
    if (Settings::Get("toys").empty())
        return;
    auto toolbox = Resource<SceneObject>("ToolSelectionUI");
    for (const char* toy : {"Toys/Toy Pen", "Toys/Toy Eye"})
        Instantiate(Resource<SceneObject>(toy), toolbox->transform);
    // Hung into the same template as the icons, so it comes and goes with the toolbox that it
    // fills.
    SceneObject::Create("Toys", toolbox->transform)->Add<Toys>();
})
