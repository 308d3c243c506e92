#pragma once
// One icon of the toolbox, with the tool or the command behind it. Icons that stand in the toolbox
// from the start carry a tool; tools may add others each time it opens, below one of these. Below a
// hovered icon they appear level by level, tied to their parent by a thin bar. Main thread.

#include <functional>
#include <optional>

#include "core/Timed.h"
#include "tools/overlays/O_Pointer.h"

class Controller;

class GrayTool : public Overlay {
public:
    using ExecuteCmdDelegate = std::function<void(Controller& controller)>;
    using ActivateDelegate = std::function<void()>;
    using SelectMatDelegate = std::function<void(bool selected)>;
    enum class EVisible { No, Yes, Ghostly }; // Ghostly: shows only near the hand, pale

    // ── Set in the template, or by the tool that adds it ──
    engine::Ref<O_Pointer> toolPrefab; // shown at the hand that holds the tool; none for commands
    std::string toolName;              // what people read; empty: no label
    engine::Color textHintColor{1, 1, 1, 1};
    engine::Ref<GrayTool> submenuFrom;      // none: a top-level icon
    float tweakVerticalPosition = 0;        // from the icon up to where the hand finds it
    bool noExtension = false;               // no bar to its parent
    bool toolNameAlternatePosition = false; // the label lies above the icon
    std::string displayName; // short, among the tools to choose from; "-": isn't listed there
    ExecuteCmdDelegate executeCmd;
    ActivateDelegate onActivate;   // whenever it begins to show
    SelectMatDelegate onSelectMat; // changes its look under the hand, in place of greying

    // ── For tools that show an icon of the top level below another one ──
    bool dont_readd_to_menu_options = false;
    bool fully_hidden = false; // in this opening

    engine::Vector3 tool_xyz() const { return target; }   // where the hand finds it
    engine::Vector3 original_xyz() const { return flat; } // in the flat layout
    bool IsMarkedInaccessible() const { return marked_inaccessible; }

    engine::Ref<O_Pointer> GetToolPrefabInstance(); // this icon's own copy of its pointer
    bool HasPointer(const engine::Ref<engine::Object>& pointer_template) const;
    static void Prefabify(engine::Ref<engine::SceneObject> object); // inactive for good: a template
    void SetExtensionToolName(const std::string& ext); // takes the place of the last one
    std::string GetDisplayName();
    bool IsToolForEdits(bool includes_note);
    engine::Ref<GrayTool> SubMenuBase(); // the top-level icon of its tree
    engine::Ref<GrayTool> SubMenuBase(int& depth);

    void SerializeOverlay(ISerialization& ser) override;
    void DeserializeOverlay(IDeserialization& deser, engine::Vector3 scale) override;
    void OnEnabled() override;
    void OnDestroyed() override;

private:
    friend class ToolSelectionUI;
    using Icons = std::vector<engine::Ref<GrayTool>>;

    void ToolBoxActivate();
    void ToolBoxDeactivate();
    void SetVisible(EVisible visible);
    void UpdateMaterialColor(bool selected);
    static void UpdateMaterialColorOnTopLevelTools(const Icons& all_tools,
                                                   const GrayTool* selected);
    void SetExtension(float fraction);
    void EnsureSelected(const Icons& all_tools, bool again);
    void PotentiallyShow();
    void DestroyGrayTool();
    static void DrawAllGhosts(const Icons& all_gray_tools, engine::Vector3 global_ctrl_pos);

    engine::Vector3 target{0}, flat{0};
    float original_size = 0;         // 0: not taken yet
    Timed::Time time_full_extension; // zero: no appearance is pending
    bool has_prev_extension = false; // stood in full when the hover changed
    bool marked_inaccessible = false;
    struct Ghost {
        engine::Ref<engine::Mesh> mesh;
        engine::Ref<engine::Transform> place;
    };
    std::vector<Ghost> _ghostly_renderers;
    float current_extension = 0;                 // of the bar, 0 to 1
    engine::Ref<engine::Transform> extension_tr; // the bar
    engine::Ref<O_Pointer> original_prefab;      // once toolPrefab is a copy
    std::string extension_tool_name, _display_name_cache;
};
BOOST_DESCRIBE_STRUCT(GrayTool, (Overlay),
                      (toolPrefab, toolName, textHintColor, submenuFrom, tweakVerticalPosition,
                       noExtension, toolNameAlternatePosition, displayName))
