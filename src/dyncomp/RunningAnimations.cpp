/*
 * Moves groups frame by frame through their Animators, in two ways behind one interface. A simple
 * animation changes one coordinate or angle, either by the clock or by the difference the hand has
 * made since the last frame. A complex one sets the play's time, after which the cells hold the
 * values that are passed on to the animators. HandleDrag is called until it returns false; Accept
 * or Cancel then settles what has moved. The alerts of formulas are gathered, shortened and shown
 * in one message box.
 */
#include "dyncomp/RunningAnimations.h"

#include "core/SceneLoader.h"
#include "core/Timed.h"
#include "dyncomp/Easing.h"
#include "dyncomp/Parser.h"
#include "engine/platform/Numbers.h"
#include "engine/platform/Text.h"
#include "engine/scene/Template.h"
#include "geometry/GroupDefinition.h"
#include "model/Model.h"
#include "tools/framework/ToolBase.h"
#include "vrui/HtmlToRichText.h"
#include "vrui/MessageBoxDialog.h"

using namespace engine;

namespace {

constexpr float USUAL_TIME = 0.5f; // seconds, of a record without a time of its own

float FullTurn(float degrees) // into [0, 360)
{
    // fmod keeps the sign: -90 stays -90 and becomes 270 below.
    const float rest = std::fmod(degrees, 360.0f);
    return rest < 0 ? rest + 360 : rest;
}

// How far a move is after that part of its time; both amounts in percent.
float Ease(float s, float ease_in, float ease_out)
{
    const float f = float(Eased(s, ease_in * 0.01, ease_out * 0.01));
    return f > 0 ? std::min(f, 1.0f) : 0; // also for what isn't a number
}

// ── A simple animation ──

class SimpleAnimationParams : public IAnimationParams {
public:
    // The order of the fields matters: ImportV asks the record whether this is a rotation, so
    // animator and record must be declared before axis and the bounds.
    SimpleAnimationParams(Ref<Animator> animated, bool at_distance)
        : animator(animated), record(animated->anim_ggeom->gdef->animation),
          axis(std::array{0, 2, 1}.at(size_t(record->variable) % 3)), // Y and Z are exchanged
          v_minimum(ImportV(float(record->minimum))), v_maximum(ImportV(float(record->maximum)))
    {
        current_rot = animator->GetCurrentRotation();
        current = AnimationBounds(IsRotation() ? current_rot[axis]
                                               : animator->GetCurrentPosition()[axis]);
        if (at_distance)
            StartTimedMove();
    }

    bool HandleDrag(Controller& ctrl) override
    {
        // A timed move ignores the hand altogether.
        if (timed)
            return AutoAnimate();
        const float value = Position2Value(ToolBase::GetPos(ctrl));
        // The first frame just notes where the hand is, so the group doesn't jump to it. Later
        // ones add the difference: with current = 10, a hand going from 2 to 5 gives 13. When the
        // angle leaps from 179 to -179, the added -358 is the same turn as 2.
        if (prev_value)
            SetCurrent(value + current - *prev_value);
        prev_value = value;
        return true;
    }
    void Accept() override { Animator::Accept({&animator, 1}); }
    void Cancel() override { animator->Cancel(); }
    // A timed move goes on after the trigger is released; one that follows the hand ends there.
    bool AlwaysStopAfterTriggerRelease() const override { return !timed; }

private:
    bool IsRotation() const { return record->variable >= GroupDefinition::Animation::RotFirst; }
    float ImportV(float v) const { return IsRotation() ? FullTurn(v) : v; }
    float ImportVAbs(float v) const // the shorter way round
    {
        // 350 degrees give 350 one way and 10 the other, so the result is 10.
        const float way = ImportV(v);
        return IsRotation() ? std::min(way, 360 - way) : std::abs(way);
    }

    // Brings a value between the bounds. Angles are measured upwards from the minimum, so a range
    // may pass through 0: from 300 to 30 the span is 90. There 10 lies 70 above the minimum and
    // gives 370; 100 lies 160 above it, less than the middle of the gap at 225, and gives 30; 250
    // lies 310 above it and gives 300.
    float AnimationBounds(float v) const
    {
        constexpr float NO_BOUNDS = 0.15f; // degrees that a full turn may lack
        if (!IsRotation())
            return std::min(std::max(v, v_minimum), v_maximum);
        const float span = FullTurn(v_maximum - v_minimum), from_minimum = FullTurn(v - v_minimum);
        // ImportV has turned 360 into 0, so bounds of 0 and 360 give a span of 0. That means a
        // free turn, not a group that can't move.
        if (span < NO_BOUNDS || span > 360 - NO_BOUNDS)
            return v;
        if (from_minimum <= span)
            return v_minimum + from_minimum;                                  // may exceed 360
        return from_minimum < 360 - (360 - span) / 2 ? v_maximum : v_minimum; // the nearer one
    }

    void SetCurrent(float next)
    {
        const float bounded = AnimationBounds(next);
        if (!std::isfinite(bounded))
            return;
        // With a maximum of 10, a coordinate pulled to 12 leaves the group at 10, and going back
        // by 1 gives 11, which still shows as 10.
        current = next; // beyond the bound, too: the hand must come back first
        if (IsRotation()) {
            current_rot[axis] = bounded;
            animator->UpdateRotation(current_rot);
        } else {
            animator->UpdatePosition(axis, bounded);
        }
    }

    // What the hand would set if it held the origin, or the end of a lever there.
    float Position2Value(const Vector3d& in_model) const
    {
        const Vector3 in_room =
            SceneLoader::Get<Model>()->transform->PointToWorld(Vector3(in_model));
        // Measured in the parent's space, so that the group's own movement doesn't alter what the
        // hand's place means.
        const Vector3 place = animator->transform->Parent()->PointToLocal(in_room);
        if (!IsRotation())
            return place[axis];
        const Vector3 lever = place - animator->GetCurrentPosition();
        // The angle about the axis, from the two other coordinates in cyclic order: for axis 1
        // these are 2 and 0.
        const float angle = glm::degrees(std::atan2(lever[(axis + 1) % 3], lever[(axis + 2) % 3]));
        return animator->IsMirrored() ? -angle : angle; // it turns the other way
    }

    // ── By itself ──
    struct TimedMove {
        float start, stop;
        Timed::Time start_time;
    };

    // Chooses the target and the direction. With a sequence it is the value after the nearest one,
    // and the first follows the last; otherwise it is the bound farther away, in the direction
    // that leads there.
    void StartTimedMove()
    {
        bool up;
        float stop;
        if (const auto& sequence = record->sequence; !sequence.empty()) {
            const size_t from = NearestInSequence(), to = (from + 1) % sequence.size();
            // Kept in the animator, because this object lasts for one play and the next one needs
            // it in NearestInSequence.
            animator->sequence_index = to;
            stop = ImportV(sequence[to]);
            // Compares the values as recorded, since ImportV loses the direction: going from 90 to
            // 360 is upwards, though the imported stop is 0.
            up = sequence[to] > sequence[from];
        } else {
            // Between 0 and 10, a current value of 3 goes up to 10, as 3 < 7.
            up = ImportV(current - v_minimum) < ImportV(v_maximum - current);
            stop = up ? v_maximum : v_minimum;
        }
        constexpr float SAME = 1e-5f;
        // Puts the stop on the side where the move is heading: up from 90 to 0 becomes 90 to 360.
        // If both are equal, the group makes a whole turn instead of standing still.
        if (IsRotation() && up && stop < current + SAME)
            stop += 360;
        else if (IsRotation() && !up && stop > current - SAME)
            stop -= 360;
        timed = {current, stop, Timed::time()};
    }
    size_t NearestInSequence() const
    {
        constexpr float PREFERRED = 1e-4f; // the last target, where a value comes twice
        size_t nearest = 0;
        float shortest = std::numeric_limits<float>::infinity();
        for (size_t i = 0; i < record->sequence.size(); ++i) {
            // In the sequence 0, 50, 0, 80, both zeros are equally near. After a play that ended
            // at the second one, the preference picks it, so the next target is 80 and not 50
            // again.
            const float distance = ImportVAbs(record->sequence[i] - current) -
                                   (i == animator->sequence_index ? PREFERRED : 0);
            if (distance < shortest) {
                shortest = distance;
                nearest = i;
            }
        }
        return nearest;
    }
    bool AutoAnimate()
    {
        // The record's speed is a duration in seconds; one near zero would make the division
        // useless.
        const float time = record->speed < 1e-5f ? USUAL_TIME : record->speed;
        const float s = (Timed::time() - timed->start_time) / time;
        // Written this way round so that a value that isn't a number ends the move as well. The
        // stop is set exactly, without easing.
        if (!(s < 1)) {
            SetCurrent(timed->stop);
            return false;
        }
        SetCurrent(timed->start +
                   (timed->stop - timed->start) * Ease(s, record->ease_in, record->ease_out));
        return true;
    }

    Ref<Animator> animator;
    std::shared_ptr<const GroupDefinition::Animation> record;
    int axis; // the engine's
    float v_minimum, v_maximum;
    float current = 0;
    std::optional<float> prev_value; // under the hand, in the last frame
    Vector3 current_rot{0};
    std::optional<TimedMove> timed; // none: it follows the hand
};

// ── Formulas ──

std::string WithoutEscapes(const std::string& text)
{
    std::string plain;
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] != '\\') {
            plain += text[i];
            continue;
        }
        const char next = i + 1 < text.size() ? text[i + 1] : '\0';
        if (next != '\\' && next != 'n' && next != 't')
            continue;
        plain += next == 'n' ? '\n' : next == 't' ? '\t' : '\\';
        ++i;
    }
    return plain;
}

// The message box is opened for rich text, so each alert must become that. HTML is converted, text
// marked as rich loses its mark, and the rest is escaped. The marks are recognized in large or
// small letters.
std::string RichText(const std::string& alert)
{
    constexpr std::string_view HTML = "<html>", RICH = "<richtext>";
    std::string begin = alert.substr(0, RICH.size());
    for (char& letter : begin)
        letter = letter >= 'A' && letter <= 'Z' ? char(letter + 'a' - 'A') : letter;
    if (begin.starts_with(HTML)) {
        // Its usual size is that of the box, the others are in proportion.
        const int size =
            Resource<MessageBoxDialog>("Dialogs/MessageBoxDialog")->contentText->style.size;
        return HtmlToRichText::ConvertHtmlToRichText(alert, 2, false, false, float(size));
    }
    return begin == RICH ? alert.substr(RICH.size()) : HtmlToRichText::Escape(alert);
}

class ComplexAnimationParams : public IAnimationParams {
public:
    // The clock is read last, after the play has been extracted, so that the time this takes isn't
    // missing from the animation.
    ComplexAnimationParams(Ref<Animator> clicked, AnimationContext& context,
                           AnimationContext::Report report)
        : clicked(clicked), play(context.ExtractAnimation(clicked->action_number)),
          report(std::move(report)), start_time(Timed::time())
    {
        for (const auto& cell : play.animated_geometry_cells) {
            const auto animator = Animator::FindAnimator(cell->component->ggeom);
            animator->StartAnimate();
            animators.push_back(animator);
            // The last letter of the cell's name selects the axis: x gives 0, z gives 1 and others
            // give 2. A name beginning with "rot" turns the group, others shift it.
            const char16_t axis = cell->name.back(); // Z is up there
            placements.push_back({cell.get(), animator,
                                  axis == u'x'   ? 0
                                  : axis == u'z' ? 1
                                                 : 2,
                                  cell->name.starts_with(u"rot"), cell->component->lengthunit});
        }
    }

    bool HandleDrag(Controller& ctrl) override
    {
        const double t = Timed::time() - start_time;
        // Must precede Apply, which reads the cells' values for this time.
        play.activate_time(t);
        if (!play.alerts.empty())
            ShowAlerts(ctrl);
        for (const Placement& placement : placements)
            placement.Apply();
        // Tested after applying, so the frame that reaches the end time still places the groups.
        return t < play.end_time;
    }
    void Accept() override
    {
        // The number selects the play to extract on the next click. Cancel leaves it, so the same
        // one comes again.
        ++clicked->action_number;
        Animator::Accept(animators);
    }
    void Cancel() override
    {
        for (auto& animator : animators)
            animator->Cancel();
    }
    bool AlwaysStopAfterTriggerRelease() const override { return false; }

private:
    struct Placement { // what one cell sets
        const Cell* cell;
        Ref<Animator> animator;
        int axis; // the engine's
        bool turns;
        double unit; // of lengths, in metres

        void Apply() const
        {
            const float value = float(cell->value.AsDouble());
            // A formula without a usable number leaves the group where the last frame put it.
            if (!std::isfinite(value))
                return;
            if (!turns) {
                animator->UpdatePosition(axis, float(double(value) * unit));
                return;
            }
            Vector3 rotation = animator->complex_rotation; // the other two angles stay
            rotation[axis] = value;
            animator->UpdateRotation(rotation);
        }
    };

    void ShowAlerts(Controller& ctrl) // once
    {
        // Emptied before anything is shown, so the next frame doesn't repeat them.
        const auto alerts = std::exchange(play.alerts, {});
        std::string text;
        for (const auto& alert : alerts) {
            try {
                // Shortened first, which limits what has to be converted.
                const std::string one = RichText(ShortenedForBox(ToUtf8(alert())));
                text += (text.empty() ? "" : "\n\n") + one;
            } catch (const Parser::AnimationError& error) {
                // A failing alert is reported by itself, and the others are still shown.
                report(error.InWords());
            }
        }
        if (text.empty())
            return;
        text = ShortenedForBox(text); // there may be many
        std::string title = "Dynamic Component";
        if (alerts.size() > 1)
            title += " (" + NumberText(alerts.size()) + " alerts)";
        // Takes copies and not this object, which may be gone when the event runs.
        SceneLoader::OneShotEvent([ctrl = Ref(&ctrl), title, text = WithoutEscapes(text)] {
            MessageBoxDialog::OpenMessageBoxDialog({.ctrl = ctrl,
                                                    .title = title,
                                                    .text = text,
                                                    .force_non_modal = true,
                                                    .rich_text = true});
        });
    }

    Ref<Animator> clicked;
    AnimationContext::Play play;
    AnimationContext::Report report;
    Timed::Time start_time;
    std::vector<Placement> placements;
    std::vector<Ref<Animator>> animators; // of the same groups
};

} // namespace

std::string ShortenedForBox(const std::string& text)
{
    constexpr size_t LONGEST = 6000; // bytes; a box shows some 1,500 letters
    if (text.size() <= LONGEST)
        return text;
    size_t end = LONGEST;
    // If byte 6000 continues a letter that began at 5999, the end moves to 5999 and the whole
    // letter is left out. Reading text[end] is in range, because the text is longer than LONGEST
    // here.
    while ((text[end] & 0xC0) == 0x80) // not within a letter
        --end;
    return text.substr(0, end) + "…";
}

std::unique_ptr<IAnimationParams> SimpleAnimation(Ref<Animator> animator, bool at_distance)
{
    // Comes before the constructor, which already reads the current place and may start the clock.
    animator->StartAnimate();
    return std::make_unique<SimpleAnimationParams>(animator, at_distance);
}
std::unique_ptr<IAnimationParams> ComplexAnimation(Ref<Animator> clicked, AnimationContext& context,
                                                   AnimationContext::Report report)
{
    return std::make_unique<ComplexAnimationParams>(clicked, context, std::move(report));
}
