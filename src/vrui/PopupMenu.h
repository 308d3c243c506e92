#pragma once
// A menu in the air: lines that close it and then act. It is built once and never changed.

#include "engine/ui/Controls.h"
#include "vrui/PopupDialog.h"
#include "vrui/PopupMenuItem.h"

class HintInPopupDialog;

class PopupMenu : public engine::Component {
public:
    // ── Set in the template; lengths in canvas units ──
    engine::Ref<engine::SceneObject> textPrefab; // button with text; "Bullet", "Empty Box",
                                                 // "Image" below it, hidden
    engine::Ref<engine::SceneObject>
        textColumnPrefab; // button with raw picture, text, hidden picture
    engine::Ref<engine::SceneObject> separatorPrefab;
    engine::Ref<engine::Material> materialWithBorder; // behind a column marked with "✓"
    float textItemHeight = 40, separatorItemHeight = 12;
    float widthWithoutText = 80, heightWithoutText = 20; // margins and frame
    float columnLeft = 10, columnRight = 10;
    float columnWidth = 40;    // the smallest
    float columnMinSpace = 16; // beside a column's text
    float columnExtraWithSprite = 30;

    // With `track_trigger` the trigger drives the menu, otherwise the menu button. An empty list
    // shows nothing and leaves the tools alone.
    static void ShowPopup(engine::Ref<Controller> ctrl, const std::vector<PopupMenuItem>& items,
                          float move_closer = 0, bool track_trigger = false,
                          engine::Ref<engine::Transform> in_front_of = {},
                          bool position_on_first_item = false);
    bool SetItems(const std::vector<PopupMenuItem>& new_items); // false: there are none

private:
    struct Building;
    std::vector<std::string> SplitColumns(const PopupMenuItem& item) const; // without empty ones
    float ColumnTextWidth(const std::string& text) const;
    float LineWidth(const PopupMenuItem& item) const;
    void AddColumns(Building& at, const PopupMenuItem& item);
    void AddLine(Building& at, const PopupMenuItem& item);
    void AddButtonListener(const PopupMenuItem::ColumnAction& on_click,
                           engine::Ref<engine::SceneObject> line, int linesep_index);
};
BOOST_DESCRIBE_STRUCT(PopupMenu, (engine::Component),
                      (textPrefab, textColumnPrefab, separatorPrefab, materialWithBorder,
                       textItemHeight, separatorItemHeight, widthWithoutText, heightWithoutText,
                       columnLeft, columnRight, columnWidth, columnMinSpace, columnExtraWithSprite))
