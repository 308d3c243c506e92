#include "geometry/GroupDefinition.h"

#include "engine/platform/Numbers.h"
#include "geometry/ComponentDefinition.h"
#include "geometry/FreeLater.h"

DynCompAttrs::DynCompAttrs(std::vector<std::string> given) : attrs(std::move(given))
{
    for (size_t i = 1; i < attrs.size(); i += 2)
        if (!attrs[i - 1].starts_with('*'))
            attrs_dict[attrs[i - 1]] = attrs[i];
}

GroupDefinition::~GroupDefinition()
{
    FreeLater(std::move(cdef));
}

Matrix4x4d GroupDefinition::RotateMatrixBy(float angle) const
{
    if (angle == 0)
        return original_matrix;
    const double c = std::cos(double(angle)), s = std::sin(double(angle));
    return original_matrix * Matrix4x4d::GetMatrixFrom3x3({c, 0, -s}, {0, 1, 0}, {s, 0, c});
}

Matrix4x4d GroupDefinition::MatrixIn(const Frames& now, const Frames& then) const
{
    const Drawn placed = drawn ? *drawn : Drawn{original_matrix, now};
    Matrix4x4d matrix = placed.matrix;
    if (placed.frames.around != then.around)
        matrix = placed.frames.around.To(then.around) * matrix;
    if (placed.frames.inside == then.inside)
        return matrix;
    if (!placed.frames.inside.IsOwn())
        matrix = matrix * placed.frames.inside.transform;
    // What the group is opened through leads nowhere any more, exactly.
    if (matrix == then.inside.transform)
        return Matrix4x4d::identity;
    return then.inside.IsOwn() ? matrix : matrix * then.inside.inverse;
}

void GroupDefinition::Reframe(const Frames& now, const Frames& then)
{
    if (now == then)
        return;
    const Matrix4x4d matrix = MatrixIn(now, then);
    if (!drawn)
        drawn = std::make_unique<Drawn>(Drawn{original_matrix, now});
    if (drawn->frames == then)
        drawn.reset();
    original_matrix = matrix;
}

const std::map<std::string, std::string>* GroupDefinition::TryGetDynCompAttributes() const
{
    return dyn_comp_attrs ? &dyn_comp_attrs->Dict() : nullptr;
}

std::optional<std::string> GroupDefinition::GetDynCompValue(const std::string& key) const
{
    if (auto attributes = TryGetDynCompAttributes())
        if (auto found = attributes->find(key); found != attributes->end())
            return found->second;
    return std::nullopt;
}

bool GroupDefinition::AreEdgesHidden(const DynCompAttrs* attrs)
{
    if (!attrs)
        return false;
    auto found = attrs->Dict().find("vr:show_edges");
    if (found == attrs->Dict().end())
        return false;
    auto number = engine::ParseInt(found->second);
    return number && *number <= 0;
}

std::vector<GroupDefinition::DynBox> GroupDefinition::EnumStarredDynComp() const
{
    std::vector<DynBox> boxes;
    if (!dyn_comp_attrs)
        return boxes;
    const auto& attrs = dyn_comp_attrs->attrs;
    auto stars = [](const std::string& key) {
        return std::min(key.find_first_not_of('*'), key.size());
    };
    bool in_box = false;
    for (size_t i = 0; i + 1 < attrs.size(); i += 2) {
        const std::string &key = attrs[i], &value = attrs[i + 1];
        if (!key.starts_with("**")) {
            in_box = false;
        } else if (key.starts_with("***")) {
            if (!in_box)
                continue;
            auto& items = boxes.back().items;
            const int level = static_cast<int>(stars(key)) - 3;
            // What has deeper items after it and no value of its own is a heading.
            if (!items.empty() && items.back().extra_ident < level && items.back().value == "")
                items.back().value.reset();
            items.push_back({level, key.substr(stars(key)), value});
        } else {
            in_box = true;
            auto& box = boxes.emplace_back(DynBox{key.substr(2), {}});
            if (value.find_first_not_of(" \t\r\n\f\v") != std::string::npos)
                box.items.push_back({0, "", value});
        }
    }
    for (auto& box : boxes)
        if (box.items.empty())
            box.items.push_back({0, "", std::nullopt});
    return boxes;
}
