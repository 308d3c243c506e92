#pragma once
// One line of a popup menu.

#include <functional>
#include <string>
#include <vector>

#include "engine/gpu/Texture.h"
#include "engine/scene/Value.h"

struct PopupMenuItem {
    enum class ECheckbox { None = 0, Checked = 1, NotChecked = 2, Bullet = 3, Centered = 4 };
    using Action = std::function<void()>;
    using ColumnAction = std::function<void(int column)>;
    using Sprites = std::vector<engine::Ref<engine::Texture>>;

    std::string text;                 // "-": a separator
    std::vector<std::string> columns; // a line of buttons in place of a text
    std::string hint;                 // the bubble beside the line
    ECheckbox checkbox = ECheckbox::None;
    std::string unicode_icon;
    Sprites sprite; // one, or one for each column
    // Of the picture while the line is touched, or of the columns' pictures; all zero: unchanged
    engine::Color sprite_active_color{0, 0, 0, 0};
    ColumnAction on_click; // none: greyed. Lines without columns give 0.

    PopupMenuItem() = default;
    PopupMenuItem(std::string text, Action on_click, std::string hint = {});
    PopupMenuItem(std::string text, ECheckbox checkbox, Action on_click, std::string hint = {});
    PopupMenuItem(std::string text, std::string unicode_icon, Action on_click,
                  std::string hint = {});
    PopupMenuItem(std::string text, engine::Ref<engine::Texture> sprite,
                  engine::Color sprite_active_color, Action on_click, std::string hint = {});
    PopupMenuItem(std::vector<std::string> columns_text, ColumnAction on_click_column,
                  std::string hint = {});
    PopupMenuItem(std::vector<std::string> columns_text, Sprites sprites,
                  ColumnAction on_click_column, std::string hint = {});
    PopupMenuItem(std::vector<std::string> columns_text, Sprites sprites,
                  engine::Color sprite_active_color, ColumnAction on_click_column,
                  std::string hint = {});

    static PopupMenuItem separator() { return PopupMenuItem("-", Action()); }
    bool IsSeparator() const { return columns.empty() && text == "-"; }

    static ECheckbox BulletIf(bool condition)
    {
        return condition ? ECheckbox::Bullet : ECheckbox::None;
    }
    static ECheckbox CheckedIf(bool condition)
    {
        return condition ? ECheckbox::Checked : ECheckbox::NotChecked;
    }
    static Action ActionIf(bool condition, Action action)
    {
        return condition ? std::move(action) : Action();
    }
};
