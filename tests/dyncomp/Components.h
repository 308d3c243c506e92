#pragma once
// Dynamic components without a model: groups with attributes, and with others inside.

#include "dyncomp/AnimationContext.h"
#include "dyncomp/CompilationContext.h"
#include "engine/platform/Text.h"

using Group = std::shared_ptr<GroupGeometry>;

// The attributes as key, value, …
inline Group MakeComponent(std::vector<std::string> attrs, std::vector<Group> inside = {})
{
    auto gdef = std::make_shared<GroupDefinition>();
    gdef->dyn_comp_attrs = std::make_shared<DynCompAttrs>(std::move(attrs));
    auto group = std::make_shared<GroupGeometry>(
        std::weak_ptr<Geometry>(), gdef, Matrix4x4d::identity, nullptr, false, false, false);
    for (auto& child : inside)
        child->parent = group;
    group->children = std::move(inside);
    return group;
}

// What a formula of that component gives, as a text; else its error, without where it stands.
inline std::string Compute(const Group& group, std::string_view formula)
{
    DynComponents components;
    CompilationContext names(components, group);
    const Parser::Context where([] { return std::string("here"); });
    try {
        const auto node = names.Parse(engine::ToUtf16(formula), where);
        return engine::ToUtf8(names.Compile(*node).ComputeString()());
    } catch (const Parser::AnimationError& error) {
        const std::string text = error.InWords();
        return text.starts_with("here: ") ? "! " + text.substr(6) : text;
    }
}
