/*
 * Brings the different ways to describe a menu line into one set of fields. The longer
 * constructors delegate to a shorter one and assign the rest in their bodies, since a delegating
 * constructor can't initialise members as well.
 */
#include "vrui/PopupMenuItem.h"

using namespace engine;

namespace {
PopupMenuItem::ColumnAction Plain(PopupMenuItem::Action action)
{
    // An empty action has to stay empty: inside the lambda it would test as set, and the menu
    // would not grey the line.
    if (!action)
        return {};
    return [action = std::move(action)](int) { action(); };
}
} // namespace

PopupMenuItem::PopupMenuItem(std::string text, Action on_click, std::string hint)
    : text(std::move(text)), hint(std::move(hint)), on_click(Plain(std::move(on_click)))
{
}
PopupMenuItem::PopupMenuItem(std::string text, ECheckbox checkbox, Action on_click,
                             std::string hint)
    : PopupMenuItem(std::move(text), std::move(on_click), std::move(hint))
{
    this->checkbox = checkbox;
}
PopupMenuItem::PopupMenuItem(std::string text, std::string unicode_icon, Action on_click,
                             std::string hint)
    : PopupMenuItem(std::move(text), std::move(on_click), std::move(hint))
{
    this->unicode_icon = std::move(unicode_icon);
}
PopupMenuItem::PopupMenuItem(std::string text, Ref<Texture> sprite, Color sprite_active_color,
                             Action on_click, std::string hint)
    : PopupMenuItem(std::move(text), std::move(on_click), std::move(hint))
{
    this->sprite = {sprite};
    this->sprite_active_color = sprite_active_color;
}
// With an empty list of columns this becomes an ordinary line with an empty text, and on_click
// gets 0.
PopupMenuItem::PopupMenuItem(std::vector<std::string> columns_text, ColumnAction on_click_column,
                             std::string hint)
    : columns(std::move(columns_text)), hint(std::move(hint)), on_click(std::move(on_click_column))
{
}
// AddColumns needs a sprite for each column that isn't empty; with fewer, its at() throws.
PopupMenuItem::PopupMenuItem(std::vector<std::string> columns_text, Sprites sprites,
                             ColumnAction on_click_column, std::string hint)
    : PopupMenuItem(std::move(columns_text), std::move(on_click_column), std::move(hint))
{
    sprite = std::move(sprites);
}
// Here the colour applies to the pictures from the start, whereas on a text line it shows only
// while the line is highlighted or pressed.
PopupMenuItem::PopupMenuItem(std::vector<std::string> columns_text, Sprites sprites,
                             Color sprite_active_color, ColumnAction on_click_column,
                             std::string hint)
    : PopupMenuItem(std::move(columns_text), std::move(sprites), std::move(on_click_column),
                    std::move(hint))
{
    this->sprite_active_color = sprite_active_color;
}
