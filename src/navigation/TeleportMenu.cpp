// The context menu of the teleport tool.

#include "core/Offered.h"
#include "core/Options.h"
#include "core/SceneLoader.h"
#include "link/NetworkConn.h"
#include "navigation/IRally.h"
#include "navigation/ScalerRotater.h"
#include "navigation/T_Teleport.h"
#include "navigation/Teleporting.h"
#include "vrui/SettingsDialog.h"

using namespace engine;

namespace {

using Item = PopupMenuItem;

constexpr Color RED{0.75f, 0, 0, 1}, GREEN{0, 0.75f, 0, 1}; // of pictures under the hand

struct Pace {
    const char* name;
    T_Teleport::RunParameters run;
};
constexpr std::array<Pace, 4> PACES{
    {{"teleport", {0, 0}}, {"walk", {0.75f, 2}}, {"jog", {1.2f, 2.75f}}, {"run", {2.4f, 3}}}};

Item Title(const std::string& text)
{
    return Item(text, Item::ECheckbox::Centered, {});
}

Item ArcShapes()
{
    std::vector<std::string> shapes{"short", "regular", "long", "flat"};
    const auto teleporter = SceneLoader::Get<Teleporter>();
    std::string& current = shapes.at(size_t(teleporter->gravity_setting()));
    current = "✓" + current;
    return Item(
        shapes, [teleporter](int column) { teleporter->set_gravity_setting(column); },
        "Shape of the teleport arc, from\nstrongly curved reaching only nearby\nlocations, to "
        "completely straight");
}

Item TransportModes()
{
    constexpr float SAME = 0.01f;
    const auto now = T_Teleport::GetRunParameters();
    std::vector<std::string> names;
    for (const Pace& pace : PACES) {
        const bool current = std::abs(now.stride - pace.run.stride) < SAME &&
                             std::abs(now.frequency - pace.run.frequency) < SAME;
        names.push_back((current ? "✓" : "") + std::string(pace.name));
    }
    return Item(
        names, [](int column) { T_Teleport::SetRunParameters(PACES.at(size_t(column)).run); },
        "How you are transported to the target:\n'teleport' is a single blink where you appear\nat "
        "the destination immediately; the alternatives\nare going there at walk/jog/run "
        "speed.\nThese modes are done as a series of 'jumps'.");
}

Item ContinuousMovements()
{
    const bool on = GetContinuousMovementOption();
    auto toggle = [on] {
        SetContinuousMovementOption(!on);
        SettingsDialog::RefreshCurrentPage(); // the options have the same switch
    };
    return Item(
        "continuous movements", Item::CheckedIf(on), toggle,
        "Lets you walk around with the joystick up/down\nor touching the touchpad near the "
        "top/bottom.\nIt is more natural at first try than teleporting.\nKnown to cause motion "
        "sickness to some people, either\nquickly or after a while. In that case, please take\na "
        "break, and consider disabling this feature for the\nbest experience.");
}

void GoBack()
{
    if (auto back = std::exchange(TeleportingBase::location_before_most_recent_teleport(), nullptr))
        back->Start();
}

Item RallyLine(const T_Teleport& tool)
{
    auto others = Offered<IRally>();
    if (!others || !SceneLoader::Get<NetworkConn>()->IsConnectedMultiplayer())
        return Item("“rally” everybody here", tool.rallySprite, RED, {},
                    "In multiplayer, this forces everybody\nelse to teleport to your location.");
    auto choose = [](int column) {
        SceneLoader::OneShotEvent([column] {
            if (auto others = Offered<IRally>())
                column == 0 ? others->RallyToMe() : others->ToggleAutoRally();
        });
    };
    return Item({"    “rally” everybody here", others->AutoRally() ? "✓    auto" : "    auto"},
                {tool.rallySprite, tool.rallyAutoSprite}, RED, choose,
                "Forces everybody else to teleport to your\nlocation.  If 'auto' is set, 'rally' "
                "is\ndone everytime you use the teleporter.\nNote: for best results, "
                "everybody\nmust use Quorvane version 19 or more.");
}

} // namespace

std::vector<PopupMenuItem> T_Teleport::ToolMenuCommands(Controller& ctrl)
{
    const bool locked = model().fixed_model_position;
    auto unless_locked = [locked](Item::Action action) { return Item::ActionIf(!locked, action); };
    auto hint = [locked](const char* text, const char* verb) {
        return locked ? std::string("Model locked in space, can't ") + verb : std::string(text);
    };
    auto turn = [&](int direction) {
        return unless_locked([ctrl = Ref(&ctrl), direction] {
            if (ctrl)
                _Turn(*ctrl, direction);
        });
    };
    return {
        Title("curve of teleport arc"),
        ArcShapes(),
        Title("transport mode"),
        TransportModes(),
        ContinuousMovements(),
        Item::separator(),
        Item("flip world 90°", Item::CheckedIf(!ScalerRotater::ModelIsStraightUp()),
             unless_locked([ctrl = Ref(&ctrl)] {
                 if (ctrl)
                     ScalerRotater::TiltOrUntiltModel(ctrl->position());
             }),
             hint("Flip the model on its side,\n90° from the direction you\nare facing now",
                  "flip")),
        Item::separator(),
        Item("go to warehouse", backToWarehouseSprite, RED,
             unless_locked([] { std::make_shared<TeleportingBackToWarehouse>()->Start(); }),
             hint("Go back to the warehouse scene\nwhere every model starts", "teleport")),
        Item("go back", undoViewSprite, RED,
             Item::ActionIf(!locked && TeleportingBase::location_before_most_recent_teleport(),
                            GoBack),
             hint("Cancel the latest teleport", "teleport")),
        Item("scenes / position in space...",
             [ctrl = Ref(&ctrl)] {
                 if (ctrl)
                     SettingsDialog::Open(*ctrl, SettingsPage::Scenes);
             }),
        RallyLine(*this),
        Item::separator(),
        Item("turn left", lookLeftSprite, GREEN, turn(-1),
             hint("turn the view left by 90 degrees", "turn")),
        Item("turn right", lookRightSprite, GREEN, turn(1),
             hint("turn the view right by 90 degrees", "turn")),
    };
}

void T_Teleport::_Turn(Controller& ctrl, int direction)
{
    constexpr float QUARTER = 90;
    std::make_shared<TeleportingTurnInPlace>(ctrl, float(direction) * QUARTER)->Start();
}

void T_Teleport::ShowSettingsDialog(Controller& ctrl)
{
    SettingsDialog::Open(ctrl, SettingsPage::Rendering);
}
