/*
 * Builds a menu from a list of items and shows it as a dialog. Two passes run over the items: the
 * first adds up the heights and finds the widest line, which gives the canvas its size; the second
 * creates the lines from the top downwards and hands a Building from one to the next. Both passes
 * take column widths from the same function, so the measured and the built rows agree. The dialog
 * is shown only when its lines are in place, and a click tells it to close before the item's
 * action runs.
 */
#include "vrui/PopupMenu.h"

#include "core/Offered.h"
#include "engine/frame/Log.h"
#include "vrui/Controller.h"
#include "vrui/DialogWidgets.h"
#include "vrui/PopupDialogCanvas.h"
#include "vrui/ToolFrame.h"

using namespace engine;

ENGINE_COMPONENT(PopupMenu)

namespace {

constexpr std::string_view MARK = "✓";
constexpr float GREYED = 0.35f;                // how much of a picture shows
constexpr float NARROWEST = 50, WIDEST = 2000; // of the content, in canvas units
constexpr float ABOVE_FIRST_ITEM = 0.016f;     // metres
constexpr float TITLE_SHIFT = -30;
constexpr Color WHITE{1, 1, 1, 1}, GREY{0.53f, 0.53f, 0.53f, 1};
constexpr float GREEN = 0.55f; // of a chosen column, darker under the hand

// The first text below a line counts as its label, so a template must have one, and the order of
// its texts matters.
Ref<Text> LabelOf(Ref<SceneObject> line)
{
    return line->Below<Text>(true).front();
}

// Opaque black, {0, 0, 0, 1}, counts as set; a colour doesn't when all four parts are practically
// zero.
bool IsSet(Color color)
{
    return color.r * color.r + color.g * color.g + color.b * color.b + color.a * color.a >= 1e-10f;
}

// Works relative to the offsets the line already has: equal vectors move it, different ones also
// resize it. With lower {0, 62} and upper {300, 62} it rises by 62 and becomes 300 wider.
void Shift(Ref<SceneObject> line, Vector2 lower, Vector2 upper)
{
    auto place = line->transform.As<RectTransform>();
    place->SetOffsets(place->OffsetMin() + lower, place->OffsetMax() + upper);
}

// Throws where the template lacks the child, so callers use the result without a test.
Ref<SceneObject> Child(Ref<SceneObject> line, std::string_view name)
{
    auto child = line->transform->Find(name);
    if (!child)
        throw std::logic_error("a line of the popup menu has no \"" + std::string(name) + "\"");
    return child->object;
}

void SwitchOff(Button& button)
{
    button.interactable = false;
    button.Show(button.State(), true);
}

} // namespace

// What the lines share while SetItems builds them. y is the lower edge of the current line and
// falls with each item. last_title outlasts rows of columns, but a separator or an ordinary line
// clears it.
struct PopupMenu::Building {
    Ref<Transform> canvas;
    float y = 0, content_width = 0;
    Ref<SceneObject> last_title;
};

void PopupMenu::ShowPopup(Ref<Controller> ctrl, const std::vector<PopupMenuItem>& items,
                          float move_closer, bool track_trigger, Ref<Transform> in_front_of,
                          bool position_on_first_item)
{
    auto menu = Instantiate(Offered<ToolFrame>()->PopupMenuPrefab());
    auto dialog = menu->object->Get<PopupDialog>();
    if (track_trigger)
        dialog->Canvas()->cursorFollowsMenuButton = false; // the trigger works with the tip
    // The instance exists before the list is looked at, so an empty list has to destroy it again.
    if (!menu->SetItems(items)) {
        DestroyNow(menu->object);
        return;
    }
    if (position_on_first_item) {
        dialog->anchorFractionY = 1;
        dialog->anchorExtraY = ABOVE_FIRST_ITEM;
    }
    dialog->ShowDialog({.ctrl = ctrl,
                        .move_closer = move_closer,
                        .in_front_of = in_front_of,
                        .wide_y_clip_range = true},
                       track_trigger ? PopupDialog::AutoClose::Trigger
                                     : PopupDialog::AutoClose::Menu,
                       "PopupMenu");
}

// ── Measuring ──

std::vector<std::string> PopupMenu::SplitColumns(const PopupMenuItem& item) const
{
    std::vector<std::string> columns = item.columns;
    // Columns are numbered by what is left: of {"A", "", "B"}, B is column 1, both for the sprites
    // and for on_click.
    std::erase(columns, "");
    return columns;
}

float PopupMenu::ColumnTextWidth(const std::string& text) const
{
    std::string_view shown = text;
    // AddColumns cuts the mark off and shows it as a colour, so it must not take up width.
    if (shown.starts_with(MARK))
        shown.remove_prefix(MARK.size());
    return std::max(columnWidth,
                    Measure(shown, LabelOf(textColumnPrefab)->style).x + columnMinSpace);
}

float PopupMenu::LineWidth(const PopupMenuItem& item) const
{
    if (item.columns.empty())
        return Measure(item.text, LabelOf(textPrefab)->style, WIDEST).x;
    // SetItems adds widthWithoutText to the widest line, but a row of columns brings its own
    // margins, so it is taken off here. With the default values three columns of 100 give 10 + 10
    // - 80 + 300 = 240; the canvas becomes 320 wide, which is the columns and 10 on either side.
    float width = columnLeft + columnRight - widthWithoutText;
    for (const std::string& column : SplitColumns(item))
        width += ColumnTextWidth(column) + (item.sprite.empty() ? 0 : columnExtraWithSprite);
    return width;
}

bool PopupMenu::SetItems(const std::vector<PopupMenuItem>& new_items)
{
    if (new_items.empty()) {
        Log::Warning("No items, popup menu deactivated");
        return false;
    }
    Building at;
    float height = 0;
    at.content_width = NARROWEST;
    for (const PopupMenuItem& item : new_items) {
        height += item.IsSeparator() ? separatorItemHeight : textItemHeight;
        if (!item.IsSeparator())
            at.content_width = std::max(at.content_width, LineWidth(item));
    }
    auto canvas = object->Get<PopupDialog>()->Canvas()->transform.As<RectTransform>();
    canvas->SetSize(0, at.content_width + widthWithoutText);
    canvas->SetSize(1, height + heightWithoutText);

    at.canvas = canvas;
    // With the default values, two texts with a separator between them have a height of 92 on a
    // canvas of 112. y starts at 102 and the lines get 62, 50 and 10, so half the margin is left
    // below the last.
    at.y = height + heightWithoutText / 2;
    for (const PopupMenuItem& item : new_items) {
        at.y -= item.IsSeparator() ? separatorItemHeight : textItemHeight;
        if (item.IsSeparator()) {
            Shift(Instantiate(separatorPrefab, at.canvas), {0, at.y}, {at.content_width, at.y});
            at.last_title = nullptr;
        } else if (item.columns.empty()) {
            AddLine(at, item);
        } else {
            AddColumns(at, item);
        }
    }
    return true;
}

// ── Building ──

void PopupMenu::AddColumns(Building& at, const PopupMenuItem& item)
{
    float x = columnLeft;
    Ref<HintInPopupDialog> first_hint;
    const auto columns = SplitColumns(item);
    for (size_t k = 0; k < columns.size(); ++k) {
        std::string text = columns[k];
        const float width = ColumnTextWidth(text);
        auto column = Instantiate(textColumnPrefab, at.canvas);
        auto button = column->Get<Button>();
        if (text.starts_with(MARK)) {
            text.erase(0, MARK.size());
            // Scaling each tint's own green keeps the button's states apart: 0.8 becomes 0.44.
            for (Color& tint : button->tints)
                tint = {0, GREEN * tint.g, 0, 1};
            button->Show(button->State(), true);
            LabelOf(column)->color = WHITE;
            column->Below<RawPicture>(true).front()->material = materialWithBorder;
        }
        LabelOf(column)->text = text;
        // The width comes before Shift, which only adds to the offsets it finds.
        column->transform.As<RectTransform>()->SetInset(0, false, 0, width);
        Shift(column, {x, at.y}, {x, at.y});
        if (!item.sprite.empty()) {
            auto picture = Child(column, "Image");
            picture->Get<Picture>()->texture = item.sprite.at(k);
            if (IsSet(item.sprite_active_color))
                picture->Get<Picture>()->color = item.sprite_active_color;
            picture->SetActive(true);
            x += columnExtraWithSprite;
        }
        AddButtonListener(item.on_click, column, int(k));
        if (!item.hint.empty()) { // one bubble for the row and for the title above it
            auto hint = column->Add<HintInPopupDialog>();
            hint->hint = item.hint;
            hint->delegateTo = first_hint;
            if (!first_hint) {
                first_hint = hint;
                // A title with a hint of its own keeps it. Of several rows below one title, the
                // first with a hint gets it.
                if (at.last_title && !at.last_title->Get<HintInPopupDialog>())
                    at.last_title->Add<HintInPopupDialog>()->delegateTo = hint;
            }
        }
        x += width;
    }
}

void PopupMenu::AddLine(Building& at, const PopupMenuItem& item)
{
    using enum PopupMenuItem::ECheckbox;
    auto line = Instantiate(textPrefab, at.canvas);
    auto label = LabelOf(line);
    auto button = line->Get<ButtonWithTransition>();
    label->text = item.text;
    // A centred line with an action stays a button. A title is switched off directly, because
    // AddButtonListener would also grey its text.
    const bool is_title = item.checkbox == Centered && !item.on_click;
    if (item.checkbox == Checked)
        Child(line, "Bullet")->Get<Text>()->text = MARK;
    // A checked line shows the mark and the box together, an unchecked one just the box.
    if (item.checkbox == Checked || item.checkbox == Bullet)
        Child(line, "Bullet")->SetActive(true);
    if (item.checkbox == Checked || item.checkbox == NotChecked)
        Child(line, "Empty Box")->SetActive(true);
    if (item.checkbox == Centered) {
        label->style.align = Align::LowerCenter;
        label->transform->SetLocalPosition(label->transform->LocalPosition() +
                                           Vector3(TITLE_SHIFT, 0, 0));
    }
    if (is_title) {
        label->style.bold = true;
        SwitchOff(*button);
    } else {
        AddButtonListener(item.on_click, line, 0);
    }

    if (!item.sprite.empty()) {
        auto picture = Child(line, "Image")->Get<Picture>();
        picture->texture = item.sprite.front();
        // AddButtonListener has run by now, so on a line without an action the label is already
        // grey, and the picture takes over that grey.
        if (IsSet(item.sprite_active_color)) // a white drawing, which the menu colours
            picture->color = {label->color.r, label->color.g, label->color.b, GREYED};
        if (item.on_click)
            picture->color.a = 1;
        else
            picture->material = nullptr;
        picture->object->SetActive(true);
        using State = ButtonWithTransition::TransitionState;
        // The callback outlives item, so it holds copies of both colours.
        button->onStateTransition = [picture, inactive = picture->color,
                                     active = item.sprite_active_color](State state) {
            const bool lit = state == State::Highlighted || state == State::Pressed;
            if (picture)
                picture->color = lit && IsSet(active) ? active : inactive;
        };
    } else if (!item.unicode_icon.empty()) {
        auto icon = Child(line, "Empty Box")->Get<Text>();
        icon->text = item.unicode_icon;
        if (item.on_click)
            icon->color.a = 1;
        icon->object->SetActive(true);
    }
    if (!item.hint.empty())
        line->Add<HintInPopupDialog>()->hint = item.hint;
    Shift(line, {0, at.y}, {at.content_width, at.y});
    at.last_title = is_title ? line : Ref<SceneObject>();
}

void PopupMenu::AddButtonListener(const PopupMenuItem::ColumnAction& on_click,
                                  Ref<SceneObject> line, int linesep_index)
{
    auto button = line->Get<Button>();
    if (!on_click) {
        SwitchOff(*button);
        for (auto& text : line->Below<Text>(true)) {
            text->color = GREY;
            text->material = nullptr;
        }
        return;
    }
    // The items belong to the caller, so the callback keeps its own copy of on_click.
    button->on_click.Add([dialog = object->Get<PopupDialog>(), on_click, linesep_index] {
        dialog->DoCloseDialog();
        on_click(linesep_index);
    });
}
