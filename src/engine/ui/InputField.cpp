/*
 * Keeps the caret and selection of a text field and shows them over its label. Pointer events move
 * `caret` and `anchor`, which count UTF-16 units of `value`; the selection lies between them, and
 * equal values mean a plain caret. Where() of the label links these units to places, for finding
 * the unit under a pointer as well as for drawing. OnLateFrame compares the state with what it
 * showed last and, after a change, scrolls the label and lays out the pictures anew.
 */
#include "engine/frame/Frame.h"
#include "engine/platform/Text.h"
#include "engine/ui/Controls.h"

namespace engine {

ENGINE_COMPONENT(InputField)

bool InputField::Handles(PointerEvent kind) const
{
    return kind == PointerEvent::UpdateSelected || Control::Handles(kind);
}

// Deselect arrives when Select picks another object, so choosing another control ends the editing
// here.
void InputField::On(PointerEvent kind, Pointer& pointer)
{
    Control::On(kind, pointer);
    if (kind == PointerEvent::Deselect)
        Focus(false);
}

// A field that isn't interactable treats every call as a wish to lose focus. Calls that change
// nothing return early, so on_end_edit runs once for each loss of focus. `focused` is set before
// Select, whose events may lead back here.
void InputField::Focus(bool on)
{
    on = on && interactable;
    if (on == focused)
        return;
    focused = on;
    if (on) {
        Select(object);
    } else {
        // A handler may set `value`; the copy keeps the text it was given unchanged.
        auto text = value;
        on_end_edit(text);
    }
}

void InputField::SelectAll()
{
    anchor = 0;
    caret = int(ToUtf16(value).size());
}

// Clears the focus directly rather than through Focus, so on_end_edit isn't called.
void InputField::OnDisabled()
{
    focused = false;
    Control::OnDisabled();
}

std::string InputField::Allowed(std::string wanted) const
{
    if (!many_lines)
        std::erase_if(wanted, [](char c) { return c == '\n' || c == '\r'; });
    return wanted;
}

void InputField::ShowValue()
{
    if (label) {
        label->style.rich = false; // what people type is no markup
        label->text = value;
    }
    // A shorter value may leave both behind its end: with caret 7 and a new length of 4, the caret
    // moves to 4.
    int length = int(ToUtf16(value).size());
    caret = std::clamp(caret, 0, length);
    anchor = std::clamp(anchor, 0, length);
}

// Returns the current caret if the pointer misses the label, so a drag that leaves it keeps the
// selection as it was.
int InputField::UnitAt(const Pointer& pointer) const
{
    auto rectangle = label ? label->transform.As<RectTransform>() : Ref<RectTransform>();
    auto inside = Inside(pointer, rectangle);
    if (!inside)
        return caret;
    Rect area = rectangle->Area();
    Vector2 at(area.x + inside->x * area.width, area.y + inside->y * area.height);
    auto where = label->Where();
    size_t line = 0;
    // Lines run downwards while y runs up. The search stops at the last line, which thus also
    // takes pointers below the text.
    while (line + 1 < where.lines.size() && at.y < where.lines[line].y)
        ++line;
    int unit = where.line_ends.empty() ? 0 : where.line_ends[line];
    // Going backwards, the first fitting letter of the line wins, and without one the line's end
    // stays. With letters at 0 and 10, each 10 wide, a pointer at 12 lies before the second one's
    // middle and gives its unit; at 17 it gives the end. A negative width reverses the comparison.
    for (size_t i = where.letters.size(); i-- > 0;) {
        const Rect& letter = where.letters[i];
        const bool before = at.x < letter.x + letter.width / 2;
        if (letter.y == where.lines[line].y && before == (letter.width >= 0))
            unit = where.units[i];
    }
    return unit;
}

void InputField::Press(Pointer& pointer)
{
    Focus(true);
    caret = anchor = UnitAt(pointer);
}
// The anchor stays where Press put it, so the selection grows from there.
void InputField::Drag(Pointer& pointer)
{
    caret = UnitAt(pointer);
}

namespace {

// How far the label is shifted along one axis, so that the caret shows and no room is left empty
// beside a text that has too little. All but `shift` as it is without a shift.
float Shifted(float shift, Vector2 view, Vector2 text, Vector2 caret)
{
    // Also ensures that the lower limit of the clamp below isn't above the upper one.
    if (text.y - text.x <= view.y - view.x)
        return 0;
    shift = std::clamp(shift, view.y - text.y, view.x - text.x);
    // Moves no further than the caret needs. With a view of 0 to 100, a text of 0 to 250 and a
    // caret at 180 to 182, a shift of 0 becomes -82, which puts the caret at the right edge.
    return std::max(std::min(shift, view.y - caret.y), view.x - caret.x);
}

// A label that fills its mask moves in it; one with many lines is as high as these.
Ref<RectTransform> ViewOf(const Text& label)
{
    auto parent = label.transform->Parent();
    auto rectangle = label.transform.As<RectTransform>();
    bool fills = parent && rectangle && parent->object->Get<Mask>() &&
                 rectangle->AnchorMin() == Vector2(0) && rectangle->AnchorMax() == Vector2(1);
    return fills ? parent.As<RectTransform>() : Ref<RectTransform>();
}

// Expects the label at its unshifted place and at least one line. Adding `home` turns the label's
// units into the view's.
void Scroll(Text& label, const RectTransform& view, Vector2 shift, const Text::Laid& where,
            const Rect& caret, bool many_lines)
{
    auto rectangle = label.transform.As<RectTransform>();
    const Vector2 home(rectangle->LocalPosition());
    const Rect area = view.Area(), first = where.lines.front(), last = where.lines.back();
    float left = first.x, right = first.x;
    for (const Rect& line : where.lines) {
        left = std::min(left, line.x);
        right = std::max(right, line.x + line.width);
    }
    right = std::max(right, caret.x + caret.width); // behind the last letter
    shift.x = Shifted(shift.x, {area.x, area.x + area.width}, Vector2(left, right) + home.x,
                      Vector2(caret.x, caret.x + caret.width) + home.x);
    shift.y = many_lines ? Shifted(shift.y, {area.y, area.y + area.height},
                                   Vector2(last.y, first.y + first.height) + home.y,
                                   Vector2(caret.y, caret.y + caret.height) + home.y)
                         : 0;
    rectangle->SetOffsets(rectangle->OffsetMin() + shift, rectangle->OffsetMax() + shift);
}

} // namespace

// The caret is a narrow picture, the selection one picture for each of its lines. Both lie below
// the label, whose units they use.
void InputField::OnLateFrame()
{
    Control::OnLateFrame();
    if (!label || (shown_caret == caret && shown_anchor == anchor && shown_focus == focused &&
                   shown == value))
        return;
    shown = value;
    shown_caret = caret;
    shown_anchor = anchor;
    shown_focus = focused;

    auto rectangle = label->transform.As<RectTransform>();
    const auto view = ViewOf(*label);
    // Has to be read before the offsets are reset below: the label's upper right offset is 0 at
    // rest, so what it holds now is the last shift.
    const Vector2 shift = rectangle->OffsetMax();
    if (view) {
        const Rect area = view->Area();
        const float height = many_lines ? label->Preferred({area.width, 1e9f}).y : 0;
        // The top stays and the label grows downwards: a text 300 high in a view of 100 gets a
        // lower offset of -200. Without focus nothing is shifted afterwards, so the text returns
        // to its start.
        rectangle->SetOffsets({0, std::min(area.height - height, 0.0f)}, {0, 0});
    }

    std::vector<Rect> places;
    if (focused) {
        auto where = label->Where();
        int from = std::min(caret, anchor), to = std::max(caret, anchor), start = 0;
        float size = float(label->style.size);
        for (size_t line = 0; line < where.lines.size(); ++line) {
            const Rect& row = where.lines[line];
            int end = where.line_ends[line];
            // The left side of the first letter in this row at or after the unit, else the end of
            // the row's last letter. An empty row gives its own x.
            auto x_of = [&](int unit) {
                for (size_t i = 0; i < where.letters.size(); ++i)
                    if (where.letters[i].y == row.y && where.units[i] >= unit)
                        return where.letters[i].x;
                float last = row.x;
                for (auto& letter : where.letters)
                    if (letter.y == row.y)
                        last = letter.x + letter.width;
                return last;
            };
            // A unit where two lines meet fits both; the break leaves the caret on the upper one.
            if (from == to && caret >= start && (caret <= end || line + 1 == where.lines.size())) {
                places.push_back({x_of(caret) - size * 0.04f, row.y, size * 0.08f, row.height});
                break;
            }
            // With lines ending at 5 and 11, a selection from 3 to 8 gives 3 to 5 on the first and
            // 5 to 8 on the second. The least width keeps an empty line visible.
            if (from < to && from <= end && to > start) {
                float left = x_of(std::max(from, start)), right = x_of(std::min(to, end));
                places.push_back({left, row.y, std::max(right - left, size * 0.08f), row.height});
            }
            start = end;
        }
        if (view && !places.empty()) {
            // Scrolling follows the caret's end of the selection: the left edge of the first
            // picture or the right edge of the last.
            Rect at = caret < anchor ? places.front() : places.back();
            if (caret > anchor)
                at.x += at.width;
            if (caret != anchor)
                at.width = 0;
            Scroll(*label, *view, shift, where, at, many_lines);
        }
    }
    // Pictures are kept and reused; those beyond the current need are switched off below.
    while (parts.size() < places.size()) {
        auto part = RectTransform::Create("Caret", label->transform);
        auto picture = part->Add<Picture>();
        picture->raycast_target = false;
        parts.push_back(picture);
    }
    for (size_t i = 0; i < parts.size(); ++i) {
        if (!parts[i])
            continue;
        parts[i]->object->SetActive(i < places.size());
        if (i >= places.size())
            continue;
        const Rect& place = places[i];
        auto part = parts[i]->transform.As<RectTransform>();
        Vector2 origin = rectangle->Pivot();
        // With both anchors on the label's pivot, the offsets count from the origin of its units.
        part->SetAnchors(origin, origin);
        part->SetOffsets({place.x, place.y}, {place.x + place.width, place.y + place.height});
        parts[i]->color = caret == anchor ? label->color : Color{0.35f, 0.6f, 1, 0.5f};
    }
}

} // namespace engine
