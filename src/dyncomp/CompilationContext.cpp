#include "dyncomp/CompilationContext.h"

#include "dyncomp/AnimationContext.h"
#include "dyncomp/FormulaWork.h"
#include "engine/platform/Text.h"

using namespace engine;

namespace {

constexpr std::u16string_view PARENT = u"parent";

// Long names before many "!" would else stop the picture. Usual ones cost nothing.
void SpendOnComparing(size_t letters)
{
    constexpr size_t FASTER = 64; // times, than making texts
    formula_work::Spend(letters / FASTER);
}

// Attributes that people see; the others say how these behave.
bool IsVisible(const std::string& key)
{
    return !key.starts_with('_');
}

bool HasAttrs(const GroupDefinition& gdef)
{
    const auto* attrs = gdef.TryGetDynCompAttributes();
    return attrs && std::any_of(attrs->begin(), attrs->end(),
                                [](auto& attr) { return IsVisible(attr.first); });
}

std::shared_ptr<DynComponent> MakeComponent(const std::shared_ptr<GroupGeometry>& ggeom)
{
    auto component = std::make_shared<DynComponent>();
    component->ggeom = ggeom;
    const auto* attrs = ggeom->gdef->TryGetDynCompAttributes();
    if (!attrs)
        return component;
    component->name = ToUtf16(AnimationContext::GetAttr(*ggeom->gdef, "_name"));
    if (Parser::Normalize(ToUtf16(AnimationContext::GetAttr(*ggeom->gdef, "_lengthunits"))) ==
        u"centimeters")
        component->lengthunit = DynComponent::CENTIMETER;
    for (const auto& [key, value] : *attrs) {
        if (!IsVisible(key))
            continue;
        auto cell = std::make_shared<Cell>(Cell{component, Parser::Normalize(ToUtf16(key)),
                                                DoubleOrString::Parse(ToUtf16(value))});
        component->Add(std::move(cell));
    }
    return component;
}

ValueBuilder ReadCell(const std::shared_ptr<Cell>& cell)
{
    return ValueBuilder::FromDoubleOrString([cell] {
        formula_work::Spend(cell->value.Letters());
        return cell->value;
    });
}

} // namespace

// ── The components of a click ──

void DynComponents::Children::Add(const Component& component)
{
    const std::u16string name = Parser::Normalize(component->name);
    if (name.empty() || !by_name.emplace(name, component).second)
        return;
    const auto place =
        std::lower_bound(lengths.begin(), lengths.end(), name.size(), std::greater<size_t>());
    if (place == lengths.end() || *place != name.size())
        lengths.insert(place, name.size());
}

DynComponents::Component DynComponents::Children::Find(const std::u16string& lower_case) const
{
    const auto found = by_name.find(lower_case);
    return found == by_name.end() ? nullptr : found->second;
}

size_t DynComponents::Children::LongestAtEndOf(std::u16string_view lower_case) const
{
    for (const size_t length : lengths) {
        if (length > lower_case.size())
            continue;
        SpendOnComparing(length);
        if (by_name.contains(std::u16string(lower_case.substr(lower_case.size() - length))))
            return length;
    }
    return 0;
}

DynComponents::~DynComponents()
{
    for (auto& [ggeom, component] : dyn_comps)
        component->variables.clear(); // they own each other
}

const DynComponents::Component& DynComponents::Of(const Group& ggeom)
{
    Component& component = dyn_comps[ggeom];
    if (!component)
        component = MakeComponent(ggeom);
    return component;
}

const DynComponents::Children& DynComponents::ChildrenOf(const Group& ggeom)
{
    if (ggeom->children.empty())
        return none; // as in most
    const auto [known, is_new] = children.try_emplace(ggeom);
    if (is_new)
        for (const auto& child : ggeom->children)
            known->second.Add(Of(child));
    return known->second;
}

DynComponents::Component DynComponents::GlobalParentOf(const Group& ggeom)
{
    Group outermost;
    for (auto around = ggeom->Parent(); around; around = around->Parent())
        if (HasAttrs(*around->gdef))
            outermost = around;
    return outermost ? Of(outermost) : nullptr;
}

// ── The names of one of them ──

CompilationContext::CompilationContext(DynComponents& components, const DynComponents::Group& ggeom)
    : central_component(components.Of(ggeom)), global_parent(components.GlobalParentOf(ggeom)),
      own_name(Parser::Normalize(central_component->name)), inside(&components.ChildrenOf(ggeom))
{
    if (const auto around = ggeom->Parent()) {
        parent = components.Of(around);
        parent_name = Parser::Normalize(parent->name);
        beside = &components.ChildrenOf(around);
    }
}

size_t CompilationContext::LongestAtEndOf(Parser::TextView lower_case) const
{
    size_t longest = inside->LongestAtEndOf(lower_case);
    auto try_name = [&](std::u16string_view name) {
        SpendOnComparing(std::min(name.size(), lower_case.size()));
        if (lower_case.ends_with(name)) // also with none
            longest = std::max(longest, name.size());
    };
    try_name(own_name);
    if (parent) {
        try_name(parent_name);
        try_name(PARENT);
        longest = std::max(longest, beside->LongestAtEndOf(lower_case));
    }
    return longest;
}

// Where several have a name, the nearest counts.
DynComponents::Component CompilationContext::FindComponent(const Text& name) const
{
    if (name.empty())
        return central_component;
    const Text lower_case = Parser::Normalize(name);
    if (lower_case == own_name)
        return central_component;
    if (auto found = inside->Find(lower_case))
        return found;
    if (!parent || lower_case == parent_name || lower_case == PARENT)
        return parent;
    return beside->Find(lower_case);
}

std::shared_ptr<Cell> CompilationContext::TryResolveCell(const Text& component,
                                                         const Text& name) const
{
    const auto in = FindComponent(component);
    if (!in)
        return nullptr;
    const auto found = in->variables.find(Parser::Normalize(name));
    return found == in->variables.end() ? nullptr : found->second;
}

// ── Formulas ──

Parser::NodeRef CompilationContext::Parse(const Text& source, Parser::Context context) const
{
    return Parser(*this, std::move(context)).Parse(source);
}

ValueBuilder CompilationContext::Compile(const Parser::Node& node, Animations* animations)
{
    struct Recording { // ends also when a value that it needs fails
        CompilationContext& context;
        ~Recording() { context.recorded = nullptr; }
    } recording{*this};
    recorded = animations;
    return node.Compile(*this);
}

std::vector<std::shared_ptr<Cell>> CompilationContext::Dependencies(const Parser::Node& node) const
{
    std::vector<const Parser::Name*> names;
    node.EnumNames(names);
    std::vector<std::shared_ptr<Cell>> cells;
    for (const auto* name : names)
        if (auto cell = TryResolveCell(name->component, name->name))
            cells.push_back(std::move(cell));
    return cells;
}

ValueBuilder CompilationContext::Resolve(const Parser::Context& context, const Text& component,
                                         const Text& name)
{
    if (const auto cell = TryResolveCell(component, name))
        return ReadCell(cell);
    if (name == u"copy")
        return ValueBuilder::ZeroValue(); // the number of a copy; the original has none
    const std::string attribute = "no attribute '" + ToUtf8(name) + "'";
    return Parser::AnimationError(context, component.empty() ? attribute
                                                             : "component '" + ToUtf8(component) +
                                                                   "' has " + attribute)
        .Lazy();
}

void CompilationContext::Animate(Move move)
{
    if (!recorded)
        return;
    const int index = recorded->anim_count++;
    if (auto cell = TryResolveCell(move.component, move.name))
        recorded->animations.push_back({std::move(cell), move.speed, move.ease_in, move.ease_out,
                                        std::move(move.sequence), !move.component.empty(), index});
}

void CompilationContext::Alert(ComputedString lazy_message)
{
    if (recorded)
        recorded->alerts.push_back(std::move(lazy_message));
}

Parser::IResolver::Global CompilationContext::FindGlobalAttribute(const Parser::Context& context,
                                                                  const Text& name)
{
    if (!global_parent)
        return {
            Parser::AnimationError(context, "global: no global dynamic component found").Lazy()};
    const auto found = global_parent->variables.find(Parser::Normalize(name));
    if (found == global_parent->variables.end())
        return {
            Parser::AnimationError(context, "global: attribute '" + ToUtf8(name) + "' not found")
                .Lazy()};
    return {ReadCell(found->second), true};
}
