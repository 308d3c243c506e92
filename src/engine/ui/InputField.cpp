#include "engine/frame/Frame.h"
#include "engine/platform/Text.h"
#include "engine/ui/Controls.h"

namespace engine {

ENGINE_COMPONENT(InputField)

bool InputField::Handles(PointerEvent kind) const
{
    return kind == PointerEvent::UpdateSelected || Control::Handles(kind);
}

void InputField::On(PointerEvent kind, Pointer& pointer)
{
    Control::On(kind, pointer);
    if (kind == PointerEvent::Deselect)
        Focus(false);
}

void InputField::Focus(bool on)
{
    on = on && interactable;
    if (on == focused)
        return;
    focused = on;
    if (on) {
        Select(object);
    } else {
        auto text = value;
        on_end_edit(text);
    }
}

void InputField::SelectAll()
{
    anchor = 0;
    caret = int(ToUtf16(value).size());
}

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
    int length = int(ToUtf16(value).size());
    caret = std::clamp(caret, 0, length);
    anchor = std::clamp(anchor, 0, length);
}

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
    while (line + 1 < where.lines.size() && at.y < where.lines[line].y)
        ++line;
    int unit = where.line_ends.empty() ? 0 : where.line_ends[line];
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
void InputField::Drag(Pointer& pointer)
{
    caret = UnitAt(pointer);
}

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

    std::vector<Rect> places;
    if (focused) {
        auto where = label->Where();
        int from = std::min(caret, anchor), to = std::max(caret, anchor), start = 0;
        float size = float(label->style.size);
        for (size_t line = 0; line < where.lines.size(); ++line) {
            const Rect& row = where.lines[line];
            int end = where.line_ends[line];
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
            if (from == to && caret >= start && (caret <= end || line + 1 == where.lines.size())) {
                places.push_back({x_of(caret) - size * 0.04f, row.y, size * 0.08f, row.height});
                break;
            }
            if (from < to && from <= end && to > start) {
                float left = x_of(std::max(from, start)), right = x_of(std::min(to, end));
                places.push_back({left, row.y, std::max(right - left, size * 0.08f), row.height});
            }
            start = end;
        }
    }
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
        auto rectangle = parts[i]->transform.As<RectTransform>();
        Vector2 origin = label->transform.As<RectTransform>()->Pivot();
        rectangle->SetAnchors(origin, origin);
        rectangle->SetOffsets({place.x, place.y}, {place.x + place.width, place.y + place.height});
        parts[i]->color = caret == anchor ? label->color : Color{0.35f, 0.6f, 1, 0.5f};
    }
}

} // namespace engine
