/*
 * Opens a keypad from a measured label and turns the typed text into an operation and a number.
 * SetClickZone compares the hand with the label, shares the hover state between labels in
 * over_click_zone, and calls OpenKeypad on a click. The text in the field then decides which
 * column of keys is shown. The unit keys lead to AcceptNumber, which scales the number, passes it
 * to on_set_number and closes the keypad; text that gives no number leaves it open.
 */
#include "vrui/DistanceKeypad.h"

#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "engine/platform/Numbers.h"
#include "engine/platform/Text.h"
#include "geometry/Tolerance.h"
#include "vrui/PopupDialogsContainer.h"
#include "vrui/ToolFrame.h"

using namespace engine;

ENGINE_COMPONENT(DistanceKeypad)

namespace {

constexpr double INCH = 0.0254, FOOT = 0.3048;

struct Fraction {
    std::string_view sign, decimals;
    double value;
};
constexpr Fraction QUARTERS[] = {{"½", ".5", 0.5}, {"¼", ".25", 0.25}, {"¾", ".75", 0.75}};

bool IsOperator(char c)
{
    return c == '+' || c == '-' || c == '*' || c == '/';
}

// For a text of blanks the first search finds nothing and npos + 1 wraps to 0, so the whole text
// is erased. std::min then keeps the second erase within the empty text.
std::string Trimmed(std::string text)
{
    text.erase(text.find_last_not_of(' ') + 1);
    text.erase(0, std::min(text.find_first_not_of(' '), text.size()));
    return text;
}

// Takes a quarter off the end.
double TakeFraction(std::string& text)
{
    for (const Fraction& quarter : QUARTERS)
        if (text.ends_with(quarter.sign)) {
            text.resize(text.size() - quarter.sign.size());
            return quarter.value;
        }
    return 0;
}

// Digits and at most one point; what else a number parser takes is no length.
std::optional<double> PlainNumber(const std::string& text)
{
    const std::string digits = Trimmed(text);
    int points = 0;
    for (char c : digits) {
        points += c == '.';
        if (c != '.' && (c < '0' || c > '9'))
            return std::nullopt;
    }
    if (points > 1)
        return std::nullopt;
    return ParseNumber(digits);
}

// In that unit, with as few digits as give the same length.
std::string AsText(double length, double unit, bool with_quarters)
{
    constexpr int MOST = 7;
    const double number = std::max(length, 0.0) / unit;
    // The error is multiplied by the unit before the comparison, so the tolerance stands for the
    // same length in feet and in inches.
    auto is_same = [&](int decimals) {
        const double scale = std::pow(10.0, decimals);
        return std::abs(RoundEven(number * scale) / scale - number) * unit < POINT_EPSILON;
    };
    int decimals = 0;
    while (decimals < MOST && !is_same(decimals))
        ++decimals;
    std::string text = NumberText(number, decimals);
    // The point is part of the match, so a match covers the whole decimal part: "1.5" becomes "1
    // ½", while "1.125" stays.
    if (with_quarters)
        for (const Fraction& quarter : QUARTERS)
            if (text.ends_with(quarter.decimals)) {
                text.resize(text.size() - quarter.decimals.size());
                return text + " " + std::string(quarter.sign);
            }
    return text;
}

// When a controller was last at a label. It counts from the next frame on.
struct TimeX {
    bool next_frame = false;
    Timed::Time time{-1};

    void SetToFutureFrame()
    {
        next_frame = true;
        time = Timed::time();
    }
    // Marked at time 10, it answers infinity for the rest of that frame. The first call in a later
    // frame, say at 10.01, stamps that time, so the answer equals the clock throughout that frame.
    // At 10.02 it is still 10.01 and no longer matches, unless a label has marked it again.
    Timed::Time GetTime()
    {
        if (next_frame) {
            if (time >= Timed::time())
                return Timed::Time::PositiveInfinity;
            next_frame = false;
            time = Timed::time();
        }
        return time;
    }
};
RunState<TimeX> over_click_zone;

} // namespace

// ── Opening ──

void DistanceKeypad::OpenKeypad(Ref<Controller> ctrl, float move_closer, double distance,
                                NumberRecognized on_set_number, char initial_op, bool for_angle,
                                std::optional<std::string> title)
{
    auto keypad = PopupDialogsContainer::OpenDialog<DistanceKeypad>(
        {.ctrl = ctrl, .move_closer = move_closer, .wide_y_clip_range = true});
    // Must be set before SetNumericValue, which reads it to choose the format.
    keypad->degrees = for_angle;
    if (title || for_angle)
        keypad->titleText->text = title.value_or("Angle Keypad");
    if (for_angle)
        keypad->placeholderText->text = "angle...";
    keypad->on_set_number = std::move(on_set_number);
    keypad->SetNumericValue(distance);
    // Comes after the number because the operator replaces the text. With 0 the number stays,
    // selected as a whole.
    if (initial_op)
        keypad->ClickOp(initial_op);
    if (auto tools = Offered<ToolFrame>())
        tools->TemporarilyHideOverlays();
}

void DistanceKeypad::CloseKeypad()
{
    PopupDialogsContainer::CloseDialog<DistanceKeypad>();
}

void DistanceKeypad::OnCreated()
{
    length_unit = SceneLoader::Get<Model>()->length_format;
    *over_click_zone = {};
}
void DistanceKeypad::OnStart()
{
    ChangeColNum(1);
}

void DistanceKeypad::SetNumericValue(double value)
{
    using Format = Model::LengthFormat;
    std::string text;
    if (degrees || length_unit == Format::Decimal) {
        text = AsText(value, 1, false);
    } else if (length_unit == Format::Engineering) {
        text = AsText(value, FOOT, false);
    } else if (length_unit == Format::Fractional) {
        text = AsText(value, INCH, true);
    } else {
        // The tolerance keeps a length a hair below 2 feet from showing as 1'12. The rest may then
        // be slightly negative, which AsText raises to 0. Example: 0.3429 m is 1 foot and 0.0381
        // m, shown as 1'1 ½.
        const double feet = std::trunc((std::max(value, 0.0) + POINT_EPSILON) / FOOT);
        text = NumberText(feet, 0) + "'" + AsText(value - feet * FOOT, INCH, true);
    }
    ForceText(text, true);
}

// ── Typing ──

void DistanceKeypad::ForceText(const std::string& text, bool selected)
{
    // Text that needs no correction is left alone, so the caret stays where the user put it.
    if (!selected && text == inputField->Value())
        return;
    inputField->Set(text);
    inputField->SelectAll();
    if (!selected)
        inputField->anchor = inputField->caret;
}

void DistanceKeypad::ClickOp(char op)
{
    ForceText(std::string(1, op), false);
    UpdateColumns();
}

void DistanceKeypad::InputFieldChanged(const std::string& text)
{
    std::string kept = text;
    // The last point goes first: "1.2.3" becomes "1.23".
    while (std::count(kept.begin(), kept.end(), '.') > 1)
        kept.erase(kept.rfind('.'), 1);
    ForceText(Trimmed(kept), false);
    UpdateColumns();
}

void DistanceKeypad::OnFrame()
{
    const std::string& text = inputField->Value();
    if (text.empty())
        return;
    if (IsOperator(text[0])) { // it stays in front of what is typed
        inputField->caret = std::max(inputField->caret, 1);
        inputField->anchor = std::max(inputField->anchor, 1);
        return;
    }
    for (auto& hand : Controller::GetControllers())
        if (hand && hand->triggerPressed())
            return;
    // While the whole text is selected, as after opening, the columns stay, so the operator keys
    // can be offered beside a number. Caret and anchor count UTF-16 units: "1 ½" has 3 of them but
    // 4 bytes.
    const int selected = std::abs(inputField->caret - inputField->anchor);
    if (selected != int(ToUtf16(text).size()))
        UpdateColumns();
}

// Columns 5 and 6 show the same keys, but 6 has no quarters row. A factor or an angle takes 6,
// having no length unit; a text with a foot mark takes 5, as it already names its units.
void DistanceKeypad::UpdateColumns()
{
    using Format = Model::LengthFormat;
    const std::string& text = inputField->Value();
    if (text.empty())
        ChangeColNum(1);
    else if (text[0] == '*' || text[0] == '/' || degrees)
        ChangeColNum(6);
    else if (text.find('\'') != std::string::npos)
        ChangeColNum(5);
    else if (length_unit == Format::Decimal)
        ChangeColNum(2);
    else
        ChangeColNum(length_unit == Format::Fractional ? 4 : 3);
}

void DistanceKeypad::ChangeColNum(int colnum)
{
    using Format = Model::LengthFormat;
    if (colnum == current_colnum)
        return;
    current_colnum = colnum;
    operationColumn->SetActive(colnum == 1);
    typingColumn->SetActive(colnum == 2);
    typingColumnFeet->SetActive(colnum == 3);
    typingColumnInches->SetActive(colnum == 4);
    typingColumnNoUnit->SetActive(colnum >= 5);
    const bool has_quarters =
        !degrees && (length_unit == Format::Architectural || length_unit == Format::Fractional);
    quartersRow->SetActive(has_quarters && colnum >= 2 && colnum <= 5);
    digitPanel->transform->SetLocalScale(has_quarters ? digitPanelScaleWithQuartersRow
                                                      : Vector3(1));
}

// ── Accepting ──

void DistanceKeypad::AcceptNumber(double unit)
{
    // Example: "+5'6 ½" gives op '+', fraction 0.5 and the rest "5'6", which is 66 inches. The
    // result is 66.5 * 0.0254 = 1.6891 m.
    std::string text = inputField->Value();
    char op = ' ';
    if (!text.empty() && IsOperator(text[0])) {
        op = text[0];
        text.erase(0, 1);
    }
    const double fraction = TakeFraction(text);
    text = Trimmed(text);
    if (fraction != 0 && text.empty())
        text = "0";

    std::optional<double> number;
    if (const size_t mark = text.find('\''); mark != std::string::npos) {
        // Either side of the mark may be empty: "5'" is 60 inches. A second mark lands in the
        // inches part, where PlainNumber refuses it.
        auto part = [](std::string one) { return PlainNumber(one.empty() ? "0" : one); };
        const auto feet = part(Trimmed(text.substr(0, mark)));
        const auto inches = part(Trimmed(text.substr(mark + 1)));
        if (feet && inches)
            number = *feet * 12 + *inches;
        unit = INCH;
    } else {
        number = PlainNumber(text);
    }
    const double value = (number.value_or(-1) + fraction) * unit;
    if (!number || !std::isfinite(value) || value < 0) {
        Log::Warning("Invalid number from DistanceKeypad: " + inputField->Value());
        return;
    }
    Log::Info(std::string("Accept number from DistanceKeypad: ") + op + " " + NumberText(value));
    // The local copy keeps the function alive during the call, even if the receiver destroys the
    // keypad that holds it.
    if (const NumberRecognized receiver = on_set_number)
        Guarded([&] { receiver(op, value); });
    CloseKeypad();
}

void DistanceKeypad::ClickQuarterInches(int quarters)
{
    constexpr std::string_view SIGNS[] = {" ", "¼", "½", "¾"};
    std::string text = inputField->Value();
    // A new quarter replaces the old one: "5 ½" with 3 becomes "5 ¾". A lone operator is not
    // blank, so "+" becomes "+ ¾", which AcceptNumber reads as 0.75.
    TakeFraction(text);
    if (Trimmed(text).empty())
        text = "0";
    if (!text.ends_with(' '))
        text += ' ';
    ForceText(text + std::string(SIGNS[std::clamp(quarters, 0, 3)]), false);
    StartTask(this, AcceptSoon(this));
}

Task DistanceKeypad::AcceptSoon(Ref<DistanceKeypad> keypad)
{
    co_await Seconds(0.2); // long enough to see what was typed
    // The keypad may have been closed during the wait.
    if (keypad)
        keypad->AcceptNumber(INCH);
}

// ── Labels that open it ──

bool DistanceKeypad::ControllerWasOverClickZone()
{
    return over_click_zone->GetTime() == Timed::time();
}

bool DistanceKeypad::SetClickZone(Controller& other_ctrl, bool click, IDistanceLabel& texthint,
                                  double distance, NumberRecognized on_set_number, char initial_op,
                                  bool for_angle)
{
    constexpr float NEAR = 0.05f; // metres before or behind the label
    constexpr int PULSE = 400;
    const IDistanceLabel::ClickZone zone = texthint.GetClickZone();
    // In the label's own axes z is the distance from its plane. The extents count to either side
    // of the centre, so an x extent of 0.1 reaches from -0.1 to 0.1.
    const Vector3 tip = glm::inverse(zone.rotation) * (other_ctrl.position() - zone.center);
    if (!(std::abs(tip.z) < NEAR && std::abs(tip.x) < zone.extents.x &&
          std::abs(tip.y) < zone.extents.y))
        return false;
    if (over_click_zone->GetTime() == Timed::Time::PositiveInfinity)
        return true; // another label has this hand
    // The pulse marks the arrival, and a click counts from the following frame on. Going straight
    // from one label to the next gives no new pulse, because they share the state.
    if (!ControllerWasOverClickZone()) {
        other_ctrl.HapticPulse(PULSE);
    } else if (click) {
        OpenKeypad(&other_ctrl, 1, distance, std::move(on_set_number), initial_op, for_angle);
        texthint.ClearText();
        return true;
    }
    texthint.SetHighlighted();
    over_click_zone->SetToFutureFrame();
    return true;
}
