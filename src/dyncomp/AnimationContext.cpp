#include "dyncomp/AnimationContext.h"

#include <unordered_map>
#include <unordered_set>

#include "dyncomp/CompilationContext.h"
#include "dyncomp/Easing.h"
#include "dyncomp/FormulaWork.h"
#include "engine/platform/Numbers.h"
#include "engine/platform/Text.h"

using namespace engine;

namespace {

using CellRef = std::shared_ptr<Cell>;
using Group = std::shared_ptr<GroupGeometry>;

bool IsBlank(const std::string& text)
{
    return text.find_first_not_of(" \t\n\v\f\r") == text.npos;
}

bool PlacesTheGroup(const Cell& cell)
{
    for (const char16_t* name : {u"x", u"y", u"z", u"rotx", u"roty", u"rotz"})
        if (cell.name == name)
            return true;
    return false;
}

// A formula that runs in each frame, after all that it depends on.
struct Recomputed {
    CellRef cell;
    ComputedDouble value;
    Parser::Context context;

    void Run(const AnimationContext::Report& report) const
    {
        try {
            const double result = value();
            if (std::isfinite(float(result)))
                cell->value = DoubleOrString::FromDouble(result);
        } catch (const Parser::AnimationError& error) {
            report(error.InWords(context));
        }
    }
};

// An attribute on its way from one value to the next.
struct Transition {
    CellRef cell;
    double speed, ease_in, ease_out; // seconds, fractions
    double from, to;

    void Run(double t) const
    {
        const double s = speed > 0 ? t / speed : 1;
        cell->value = DoubleOrString::FromDouble(
            s < 1 ? from + Eased(s, ease_in, ease_out) * (to - from) : to);
    }
};

// ── Which formulas follow ──

// Goes from the cells that move to all that depend on them. Only components next to one that was
// reached can do so; their formulas are read once.
class Dependents {
public:
    explicit Dependents(DynComponents& components) : components(components) {}

    CompilationContext& ContextOf(const Group& ggeom)
    {
        auto& context = contexts[ggeom];
        if (!context)
            context = std::make_unique<CompilationContext>(components, ggeom);
        return *context;
    }

    // In the order in which they are reached, the given ones among them.
    std::vector<CellRef> Reach(const std::vector<CellRef>& moved)
    {
        std::vector<CellRef> reached, open = moved;
        std::unordered_set<CellRef> seen;
        while (!open.empty()) {
            const CellRef cell = std::move(open.back());
            open.pop_back();
            if (!seen.insert(cell).second)
                continue;
            reached.push_back(cell);
            const Group& ggeom = cell->component->ggeom;
            ReadFormulas(ggeom);
            if (const Group around = ggeom->Parent()) {
                ReadFormulas(around);
                ReadFormulasInside(around);
            }
            ReadFormulasInside(ggeom);
            const auto& dependents = cell_rev_dependencies[cell.get()];
            open.insert(open.end(), dependents.begin(), dependents.end());
        }
        for (const CellRef& cell : moved)
            formulas.erase(cell.get()); // it moves, whatever its formula says
        return reached;
    }

    // The cell's formula, behind those on which it depends. Each once, so rings end, too.
    void AppendFormulas(const CellRef& cell, std::vector<Recomputed>& recompute)
    {
        struct Waiting {
            CellRef cell;
            Parser::NodeRef node;
            std::vector<CellRef> before; // the next one is the last
        };
        std::vector<Waiting> open;
        auto enter = [&](const CellRef& next) {
            const auto entry = formulas.extract(next.get());
            if (!entry)
                return;
            auto node = Parse(next, *entry.mapped());
            auto before = ContextOf(next->component->ggeom).Dependencies(*node);
            std::reverse(before.begin(), before.end());
            open.push_back({next, std::move(node), std::move(before)});
        };
        enter(cell);
        while (!open.empty()) {
            auto& before = open.back().before;
            if (!before.empty()) {
                const CellRef next = std::move(before.back());
                before.pop_back();
                enter(next);
                continue;
            }
            const Waiting& done = open.back();
            recompute.push_back({done.cell, Compile(done.cell, *done.node), done.node->context});
            open.pop_back();
        }
    }

private:
    Parser::NodeRef Parse(const CellRef& cell, const std::string& source)
    {
        const Group& ggeom = cell->component->ggeom;
        return ContextOf(ggeom).Parse(
            ToUtf16(source), [cell, text = &source, owner = ggeom->gdef->dyn_comp_attrs] {
                return "component '" + ToUtf8(cell->component->name) + "' in '" +
                       ToUtf8(cell->name) + "' formula '" + *text + "'";
            });
    }
    ComputedDouble Compile(const CellRef& cell, const Parser::Node& node)
    {
        try {
            return ContextOf(cell->component->ggeom).Compile(node).ComputeDouble();
        } catch (const Parser::AnimationError& error) { // of a value that is needed at once
            return error.Lazy().fn_double;
        }
    }

    void ReadFormulasInside(const Group& ggeom)
    {
        if (read_inside.insert(ggeom).second)
            for (const Group& child : ggeom->children)
                ReadFormulas(child);
    }
    void ReadFormulas(const Group& ggeom)
    {
        if (!read.insert(ggeom).second)
            return;
        const auto* attrs = ggeom->gdef->TryGetDynCompAttributes();
        if (!attrs)
            return;
        const auto component = components.Of(ggeom);
        constexpr std::string_view END = "_formula"; // "_x_formula" is that of "x"
        for (const auto& [key, source] : *attrs) {
            if (!key.starts_with('_') || !key.ends_with(END) || key.size() <= END.size() ||
                IsBlank(source))
                continue;
            const auto of = component->variables.find(
                ToUtf16(std::string_view(key).substr(1, key.size() - 1 - END.size())));
            if (of == component->variables.end())
                continue;
            // There may be very many, of which few matter: their trees aren't kept.
            const CellRef& cell = of->second;
            for (const CellRef& named : ContextOf(ggeom).Dependencies(*Parse(cell, source)))
                cell_rev_dependencies[named.get()].push_back(cell);
            formulas[cell.get()] = &source;
        }
    }

    DynComponents& components; // these keep all cells
    std::unordered_map<Group, std::unique_ptr<CompilationContext>> contexts;
    std::unordered_set<Group> read, read_inside;
    std::unordered_map<const Cell*, std::vector<CellRef>> cell_rev_dependencies;
    std::unordered_map<const Cell*, const std::string*> formulas; // as the desktop has them
};

} // namespace

// ── Questions on a definition ──

std::string AnimationContext::GetAttr(const GroupDefinition& gdef, const std::string& key)
{
    return gdef.GetDynCompValue(key).value_or("");
}
bool AnimationContext::HasGotOnClick(const GroupDefinition& gdef) // each search asks each group
{
    const auto* attrs = gdef.TryGetDynCompAttributes();
    if (!attrs)
        return false;
    const auto formula = attrs->find("onclick");
    return formula != attrs->end() && !IsBlank(formula->second);
}
bool AnimationContext::GroupIsClickable(const GroupDefinition& gdef)
{
    return gdef.animation || HasGotOnClick(gdef);
}
bool AnimationContext::CanBeAnimated(const GroupDefinition& gdef)
{
    const auto* attrs = gdef.TryGetDynCompAttributes();
    if (!attrs)
        return false;
    for (const char* key : {"x", "y", "z", "rotx", "roty", "rotz"})
        if (attrs->contains(key))
            return true;
    return false;
}

// ── One click ──

struct AnimationContext::State {
    Report report;
    std::vector<CompilationContext::Animation> animations;
    std::vector<ComputedString> alerts;
    std::vector<CellRef> animated_geometry_cells;
    std::vector<Recomputed> recompute;

    bool ComputeAnimations(const Group& central_ggeom);
};

AnimationContext::AnimationContext(std::unique_ptr<State> state) : state(std::move(state)) {}
AnimationContext::~AnimationContext() = default;

bool AnimationContext::State::ComputeAnimations(const Group& central_ggeom)
{
    formula_work::Begin();
    DynComponents components;
    Dependents dependents(components);
    CompilationContext::Animations recorded;
    const std::string source = GetAttr(*central_ggeom->gdef, "onclick");
    const Parser::Context context([name = GetAttr(*central_ggeom->gdef, "_name"), source] {
        return "component '" + name + "' in 'onclick' formula '" + source + "'";
    });
    try {
        CompilationContext& names = dependents.ContextOf(central_ggeom);
        names.Compile(*names.Parse(ToUtf16(source), context), &recorded).ComputeVoid();
    } catch (const Parser::AnimationError& error) {
        report(error.InWords(context));
        return false;
    }

    std::vector<CellRef> moved;
    for (auto& animation : recorded.animations) {
        if (animation.sequence.empty())
            continue; // it has nowhere to go
        animation.initial_state =
            ParseInt(GetAttr(*animation.cell->component->ggeom->gdef,
                             "_onclick_state" + NumberText(animation.index + 1)))
                .value_or(0);
        moved.push_back(animation.cell);
        animations.push_back(std::move(animation));
    }
    alerts = std::move(recorded.alerts);
    for (const CellRef& cell : dependents.Reach(moved))
        if (PlacesTheGroup(*cell)) {
            animated_geometry_cells.push_back(cell);
            dependents.AppendFormulas(cell, recompute);
        }
    return !animated_geometry_cells.empty() || !alerts.empty();
}

std::unique_ptr<AnimationContext> AnimationContext::IsComplexAnimation(const Group& anim_ggeom,
                                                                       Report report)
{
    if (!HasGotOnClick(*anim_ggeom->gdef))
        return nullptr;
    auto state = std::make_unique<State>();
    state->report = std::move(report);
    if (!state->ComputeAnimations(anim_ggeom))
        return nullptr;
    const auto& cells = state->animated_geometry_cells;
    const bool moves_itself =
        state->alerts.empty() && cells.size() == 1 && cells[0]->component->ggeom == anim_ggeom;
    if (moves_itself && anim_ggeom->gdef->animation)
        return nullptr; // which the hand can drag as well
    return std::unique_ptr<AnimationContext>(new AnimationContext(std::move(state)));
}

AnimationContext::Play AnimationContext::ExtractAnimation(int action_number)
{
    constexpr double SHORTEST = 0.01f; // seconds
    Play play;
    play.end_time = SHORTEST;
    std::vector<Transition> transitions;
    for (const auto& animation : state->animations) {
        play.end_time = std::max(play.end_time, animation.speed);
        const int64_t count = int64_t(animation.sequence.size());
        const int64_t step = (int64_t(action_number) + animation.initial_state) % count;
        const size_t from = size_t((step + count) % count), to = (from + 1) % size_t(count);
        const std::u16string& name = animation.cell->name;
        const bool is_length = name == u"x" || name == u"y" || name == u"z";
        const double unit = animation.force_inches && is_length
                                ? DynComponent::INCH / animation.cell->component->lengthunit
                                : 1;
        transitions.push_back({animation.cell, animation.speed, animation.ease_in * 0.01,
                               animation.ease_out * 0.01, animation.sequence[from] * unit,
                               animation.sequence[to] * unit});
    }
    play.activate_time = [transitions, recompute = state->recompute,
                          report = state->report](double t) {
        formula_work::Begin();
        for (const Transition& one : transitions)
            one.Run(t);
        for (const Recomputed& one : recompute)
            one.Run(report);
    };
    play.animated_geometry_cells = state->animated_geometry_cells;
    play.alerts = state->alerts;
    return play;
}
