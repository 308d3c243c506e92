#pragma once
// What the user has chosen on the settings pages. Everyone reads it here; only `settings` changes
// it, through the options themselves. Each preference is read at the first question and then kept,
// so the getters may be called every frame. Main thread only.

#include <functional>
#include <optional>
#include <string>

enum class EEdgeStyle {
    Unknown = 0,
    Off = 1,
    Standalone = 2,
    OnFace = 3
}; // none, thin lines, lines on the faces

// Edges seen through faces from behind.
struct SBackfaces {
    bool enabled = false;
    bool profilesonly = false;
    float alpha = 0.32987696f; // the middle of its slider
    float maxdist = 0;         // metres; 0: no limit
};

// One remembered choice.
template <class T>
class Option {
public:
    explicit Option(std::function<T()> read) : read(std::move(read)) {}

    T operator()()
    {
        if (!value)
            value = read();
        return *value;
    }
    bool Known() const { return value.has_value(); } // has been read or set
    // For this run. Whoever wants it to last writes the preference as well.
    void Set(T next) { value = std::move(next); }

private:
    std::function<T()> read;
    std::optional<T> value;
};

// A percentage that has a slider of its own.
class Setting {
public:
    Setting(std::string reg_name, int default_value, int max_value = 100);
    int Value();
    void SetValue(int value); // also writes the preference, lazily

    const std::string reg_name;
    const int default_value, max_value;

private:
    std::optional<int> current_value;
};

// ── Rendering ──
bool GetOptionSunTurnsWithModel();
bool GetOptionGroupsFrame();
bool GetOptionTextLabels();
int GetOptionPseudoOpaqueAlpha(); // percent
float GetOptionTextScale();
bool HighQualitySetting();
int ShadowsPercentageSetting(); // 0: no shadows
int AmbientLightPercentageSetting();
int Contrast(); // percent
int AmbientOcclusionPercentageSetting();

// ── Edges ──
EEdgeStyle GetOptionEdgeStyle();
bool GetOptionShowEdges();  // any style but Off
float GetOptionEdgeWidth(); // of lines on the faces
bool GetOptionEdgeProfiles();
bool GetOptionEdgeColors();
bool GetOptionDashedEdges();
SBackfaces GetOptionEdgeBackfaces();

// ── Behaviour ──
int GetToolboxSize(); // percent
bool GetToolboxFixed();
bool GetShowAllToolsOption();
bool GetRestrictScaleOrRotateOption();
bool GetOpenGroupsNativelyOption();
bool GetContinuousMovementOption();
bool GetWalkThroughWallsOption();
void SetContinuousMovementOption(bool on); // also writes the preference, lazily
int GetJoystickTurnAngleOption();          // degrees
int GetSnapScaleMm();
double GetSnapScale(); // metres
bool GetSnapRoundDistanceOption();
bool GetRememberLocationOption();
bool GetCtrlTooltipsOption();
int GetCtrlModelNumberOption();                // 0: the device's own
bool EditingIsDisabledByChoice();              // read anew each time
bool GetOptionRotateWorld();                   // a scene turns the model to where the person looks
const std::string& GetCurrentNotesLayerName(); // the tag of new strokes; empty: none chosen

// Continuous movement makes some people sick. So who has never chosen gets it together with a word
// of advice, except in the tutorial, where it is off. `settings` offers this.
class IMovementAdvice {
public:
    virtual ~IMovementAdvice() = default;
    virtual bool InTutorial() = 0;
    virtual void Advise() = 0;
};

// The options behind the getters, for `settings`.
struct Options {
    Option<bool> sun_turns_with_model, groups_frame, text_labels;
    Option<int> pseudo_opaque_alpha;
    Option<float> text_scale;
    Setting quality{"unity_quality2", 100}, shadows{"unity_q_shadows", 80},
        ambient_light{"unity_q_ambient", 50}, contrast{"unity_q_contrast", 30},
        ambient_occlusion{"unity_q_ao3", 0}, zfightfix{"unity_q_zfightfix", 0};

    Option<EEdgeStyle> edge_style;
    Option<bool> default_on_face; // what switching the edges on gives: OnFace, else Standalone
    Option<float> edge_width;
    Option<bool> edge_profiles, edge_colors, dashed_edges;
    Option<SBackfaces> edge_backfaces;

    Option<int> toolbox_size;
    Option<bool> toolbox_fixed, show_all_tools, restrict_scale_or_rotate, open_groups_natively;
    Option<int> continuous_movement; // 1: continuous movement, 2: through walls
    Option<int> joystick_turn_angle, snap_scale_mm;
    Option<bool> snap_round_distance, remember_location, ctrl_tooltips;
    Option<int> ctrl_model_number;
    Option<bool> scene_rotate_world;
    std::string current_notes_layer_name; // of this run only

    Options();
    static Options& Current();
};
