#include "core/Options.h"

#include "core/MessageBox.h"
#include "core/Offered.h"
#include "core/RunState.h"
#include "engine/platform/Numbers.h"

using namespace engine;

namespace {

std::optional<int> StoredInt(const std::string& key)
{
    return ParseInt(MessageBox::ReadRegistry(key, ""));
}

std::optional<float> StoredFloat(const std::string& key)
{
    auto number = ParseNumber(MessageBox::ReadRegistry(key, ""));
    return number ? std::optional(static_cast<float>(*number)) : std::nullopt;
}

auto Int(std::string key, int otherwise)
{
    return [=] { return StoredInt(key).value_or(otherwise); };
}

// Some options are on for any number but 0, some for numbers above 0; text that is no number counts
// as `no_number`, and a missing preference as the default.
enum class On { NotZero, AboveZero };
auto Flag(std::string key, bool otherwise, bool no_number, On rule)
{
    return [=] {
        const auto text = MessageBox::ReadRegistry(key);
        if (!text)
            return otherwise;
        const auto number = ParseInt(*text);
        if (!number)
            return no_number;
        return rule == On::NotZero ? *number != 0 : *number > 0;
    };
}

const char* const EDGE_STYLE = "unity_edge_style3";
const char* const DEFAULT_EDGE_STYLE = "on_face";

EEdgeStyle ReadEdgeStyle()
{
    const auto text = MessageBox::ReadRegistry(EDGE_STYLE, DEFAULT_EDGE_STYLE);
    if (text == "on_face")
        return EEdgeStyle::OnFace;
    return text == "off" || text == "off_on_face" ? EEdgeStyle::Off : EEdgeStyle::Standalone;
}

bool ReadDefaultOnFace()
{
    const auto text = MessageBox::ReadRegistry(EDGE_STYLE, DEFAULT_EDGE_STYLE);
    return text == "on_face" || text == "off_on_face";
}

SBackfaces ReadBackfaces()
{
    SBackfaces backfaces;
    if (auto alpha = StoredFloat("unity_edge_backfaces"); alpha && *alpha > 0) {
        backfaces.enabled = true;
        backfaces.alpha = *alpha;
    }
    if (auto enabled = StoredInt("unity_edge_back_enabled"))
        backfaces.enabled = *enabled != 0;
    if (auto profilesonly = StoredInt("unity_edge_back_profilesonly"))
        backfaces.profilesonly = *profilesonly != 0;
    if (auto maxdist = StoredFloat("unity_edge_back_maxdist"))
        backfaces.maxdist = *maxdist;
    return backfaces;
}

float ReadTextScale()
{
    const float scale = StoredFloat("unity_text_scale").value_or(1);
    return scale < 1e-8f ? 1 : scale;
}

int ReadSnapScaleMm()
{
    auto text = MessageBox::ReadRegistry("unity_snapscale", "");
    if (text.empty())
        text = MessageBox::ReadRegistry("cfg_snapscale3", ""); // where older versions kept it
    return ParseInt(text).value_or(22);
}

int ReadContinuousMovement()
{
    const auto text = MessageBox::ReadRegistry("unity_continuous_movement", "");
    if (!text.empty())
        return ParseInt(text).value_or(0);
    if (auto advice = Offered<IMovementAdvice>())
        advice->Advise();
    return 1;
}

int ContinuousMovementFlags()
{
    auto& flags = Options::Current().continuous_movement;
    // The first question waits until the tutorial is over, and with it the advice.
    if (auto advice = Offered<IMovementAdvice>(); !flags.Known() && advice && advice->InTutorial())
        return 0;
    return flags();
}

RunState<Options> current;

} // namespace

Setting::Setting(std::string reg_name, int default_value, int max_value)
    : reg_name(std::move(reg_name)), default_value(default_value), max_value(max_value)
{
}

int Setting::Value()
{
    if (!current_value)
        current_value = StoredInt(reg_name).value_or(default_value);
    return *current_value;
}

void Setting::SetValue(int value)
{
    if (Value() == value)
        return;
    current_value = value;
    MessageBox::WriteRegistryLazy(reg_name, NumberText(value));
}

Options::Options()
    : sun_turns_with_model(Flag("unity_sun_turns_with_model", true, false, On::NotZero)),
      groups_frame(Flag("unity_groups_frame", false, false, On::NotZero)),
      text_labels(Flag("unity_text_labels", true, true, On::NotZero)),
      pseudo_opaque_alpha(Int("unity_pseudo_opaque_alpha", 100)), text_scale(ReadTextScale),
      edge_style(ReadEdgeStyle), default_on_face(ReadDefaultOnFace),
      edge_width([] { return StoredFloat("unity_edge_width").value_or(1.6f); }),
      edge_profiles(Flag("unity_edge_profiles", false, false, On::NotZero)),
      edge_colors(Flag("unity_edge_colors", false, false, On::NotZero)),
      dashed_edges(Flag("unity_edge_dashed", false, false, On::NotZero)),
      edge_backfaces(ReadBackfaces), toolbox_size(Int("unity_toolbox_size", 100)),
      toolbox_fixed(Flag("unity_toolbox_fixed", false, false, On::NotZero)),
      show_all_tools(Flag("unity_show_all_tools", false, false, On::NotZero)),
      restrict_scale_or_rotate(Flag("unity_restrict_scale_or_rotate", false, false, On::NotZero)),
      open_groups_natively(Flag("unity_open_groups_natively", false, false, On::NotZero)),
      continuous_movement(ReadContinuousMovement),
      joystick_turn_angle(Int("unity_joystick_turn_angle", 30)), snap_scale_mm(ReadSnapScaleMm),
      snap_round_distance(Flag("unity_snap_round_distance", true, true, On::AboveZero)),
      remember_location(Flag("unity_remember_location", false, false, On::AboveZero)),
      ctrl_tooltips(Flag("unity_controller_tooltips", true, true, On::AboveZero)),
      ctrl_model_number(Int("unity_force_controller_model", 0)), scene_rotate_world([] {
          return MessageBox::ReadRegistry("unity_scene_rotate_world", "1") == "1";
      })
{
}

Options& Options::Current()
{
    return *current;
}

bool GetOptionSunTurnsWithModel()
{
    return current->sun_turns_with_model();
}
bool GetOptionGroupsFrame()
{
    return current->groups_frame();
}
bool GetOptionTextLabels()
{
    return current->text_labels();
}
int GetOptionPseudoOpaqueAlpha()
{
    return current->pseudo_opaque_alpha();
}
float GetOptionTextScale()
{
    return current->text_scale();
}
bool HighQualitySetting()
{
    return current->quality.Value() > 50;
}
int ShadowsPercentageSetting()
{
    return current->shadows.Value();
}
int AmbientLightPercentageSetting()
{
    return current->ambient_light.Value();
}
int Contrast()
{
    return current->contrast.Value();
}
int AmbientOcclusionPercentageSetting()
{
    return current->ambient_occlusion.Value();
}

EEdgeStyle GetOptionEdgeStyle()
{
    return current->edge_style();
}
bool GetOptionShowEdges()
{
    return GetOptionEdgeStyle() != EEdgeStyle::Off;
}
float GetOptionEdgeWidth()
{
    return current->edge_width();
}
bool GetOptionEdgeProfiles()
{
    return current->edge_profiles();
}
bool GetOptionEdgeColors()
{
    return current->edge_colors();
}
bool GetOptionDashedEdges()
{
    return current->dashed_edges();
}
SBackfaces GetOptionEdgeBackfaces()
{
    return current->edge_backfaces();
}

int GetToolboxSize()
{
    return current->toolbox_size();
}
bool GetToolboxFixed()
{
    return current->toolbox_fixed();
}
bool GetShowAllToolsOption()
{
    return current->show_all_tools();
}
bool GetRestrictScaleOrRotateOption()
{
    return current->restrict_scale_or_rotate();
}
bool GetOpenGroupsNativelyOption()
{
    return current->open_groups_natively();
}
bool GetContinuousMovementOption()
{
    return ContinuousMovementFlags() & 1;
}
bool GetWalkThroughWallsOption()
{
    return ContinuousMovementFlags() & 2;
}
void SetContinuousMovementOption(bool on)
{
    const int flags = (ContinuousMovementFlags() & ~1) | int(on);
    current->continuous_movement.Set(flags);
    MessageBox::WriteRegistryLazy("unity_continuous_movement", NumberText(flags));
}
int GetJoystickTurnAngleOption()
{
    return current->joystick_turn_angle();
}
int GetSnapScaleMm()
{
    return current->snap_scale_mm();
}
double GetSnapScale()
{
    constexpr int DEFAULT_MM = 22;
    const int stored = GetSnapScaleMm(); // lengths are divided by it
    return static_cast<float>(stored > 0 ? stored : DEFAULT_MM) * 0.001f;
}
bool GetSnapRoundDistanceOption()
{
    return current->snap_round_distance();
}
bool GetRememberLocationOption()
{
    return current->remember_location();
}
bool GetCtrlTooltipsOption()
{
    return current->ctrl_tooltips();
}
int GetCtrlModelNumberOption()
{
    return current->ctrl_model_number();
}
bool EditingIsDisabledByChoice()
{
    return Flag("unity_editing_disabled", false, false, On::AboveZero)();
}
bool GetOptionRotateWorld()
{
    return current->scene_rotate_world();
}
const std::string& GetCurrentNotesLayerName()
{
    return current->current_notes_layer_name;
}
