/*
 * Writes the title and the text for what is selected. EntityTexts::Of sorts out three cases: for
 * no selection it gives totals of the opened definition, for one pick its length, area or
 * component page, for several a summary by kind. Face and edge counts come through
 * ContentCounts::Of, which doesn't count by itself but notes unknown definitions in missing, so
 * counted has to be filled and the text asked for again to get true numbers.
 */
#include "settings/EntityTexts.h"

#include <map>

#include "engine/platform/Numbers.h"
#include "engine/platform/Text.h"
#include "tools/framework/ToolBase.h"
#include "vrui/HtmlToRichText.h"

using namespace engine;

using CDefInfo = ContentCounts::CDefInfo;

CDefInfo ContentCounts::Of(const Definition& cdef)
{
    if (const auto kept = cdef->InfoStatistics())
        return *kept;
    if (const auto found = counted.find(cdef); found != counted.end())
        return found->second;
    // The caller gets default numbers for now. A definition that is asked for twice is listed
    // twice.
    missing.push_back(cdef);
    return {};
}

namespace {

constexpr const char* NOT_IMPLEMENTED = "<color=#555>(not implemented yet)</color>";

std::shared_ptr<GroupDefinition> AsGroup(const Picks::Pick& pick) // or none
{
    const auto* group = pick->IfGroup();
    // Null also for a group that has no topggeom.
    return group && group->topggeom ? group->topggeom->gdef : nullptr;
}
double Area(const Picks::SelectOnFace& pick)
{
    return pick.face ? pick.face->FaceArea() : 0;
}

std::string KindOf(const Picks::Pick& pick)
{
    return pick->IfFace() ? "face" : pick->IfEdge() ? "edge" : pick->GetText("");
}
std::string MakePlural(const std::string& kind)
{
    // Words that aren't in this list stay as they are, whatever the count.
    for (const char* known : {"face", "edge", "image", "component", "group"})
        if (kind == known)
            return kind + "s";
    return kind;
}

bool IsBlank(const std::string& text)
{
    // True for the empty text too, where the search also ends at npos.
    return text.find_first_not_of(" \t\r\n") == text.npos;
}
std::string Number(int64_t count)
{
    return NumberText(double(count));
}
std::string FacesAndEdges(const CDefInfo& info, const std::string& line_start)
{
    // line_start brings its own line break, so the caller sets the indent and gets two whole
    // lines.
    return line_start + "faces: " + Number(info.faces) + line_start +
           "edges: " + Number(info.edges);
}

// ── One group ──

std::string VolumeLine(const std::string& volume)
{
    constexpr double CUBIC_INCH = 1.6387064e-5; // m³
    if (volume.empty())
        return {};
    // The number is taken as cubic inches: "1000" becomes 0.016387064 m³. What isn't a number is
    // shown as it stands, escaped so that it can't act as markup.
    const auto number = ParseNumber(volume);
    return "\n" + (number ? "volume: " + ToolBase::Volume2Text(*number * CUBIC_INCH)
                          : HtmlToRichText::Escape(volume));
}

std::string GetDynamicComponentOptions(const GroupDefinition& gdef, const CDefInfo& info,
                                       int text_size)
{
    constexpr const char* BULLET = "□ ";
    constexpr const char* SMALL_GAP = "\n<size=20>\n</size>";
    constexpr int NAME = 4, CODE = 3, TEXT = 2; // sizes of HTML
    const auto size = float(text_size);
    // A missing key and an empty value come out the same, so the tests for empty below cover both.
    auto value = [&](const char* key) { return gdef.GetDynCompValue(key).value_or(""); };
    auto html = [&](const std::string& html, int html_size, bool bold) {
        return HtmlToRichText::HtmlWithForcedDefaults(html, html_size, bold, false, size);
    };

    std::string text = BULLET;
    // The component's own name is HTML and is converted; cdef_name is plain text and has to be
    // escaped instead.
    if (const std::string name = value("name"); !name.empty())
        text += html(name, NAME, true);
    else
        text += HtmlToRichText::AddForcedDefaults(
            IsBlank(gdef.cdef->cdef_name) ? gdef.cdef->Kind()
                                          : HtmlToRichText::Escape(gdef.cdef->cdef_name),
            NAME, true, false, size);
    if (const std::string code = value("itemcode"); !code.empty())
        text += std::string("\n") + BULLET + html(code, CODE, true);
    text += VolumeLine(value("volume"));
    text += FacesAndEdges(info, "\n");

    const std::string summary = value("summary"), description = value("description");
    // The dividing line goes in if at least one of the two texts follows it.
    if (!summary.empty() || !description.empty())
        text.append("\n<color=#888>▬▬▬▬▬▬▬▬▬▬▬▬</color>").append(SMALL_GAP);
    if (!summary.empty())
        text += html(summary, CODE, true) + SMALL_GAP;
    if (!description.empty())
        text += html(description, TEXT, false);
    return text;
}

// ── All kinds ──

std::string OfOne(const Picks::Pick& pick, const std::shared_ptr<GroupDefinition>& group,
                  ContentCounts& counts, int text_size)
{
    if (const auto* edge = pick->IfEdge())
        return "length: " + ToolBase::Distance2Text((edge->p2 - edge->p1).magnitude(), true, false);
    if (const auto* face = pick->IfFace())
        return "area: " + ToolBase::Area2Text(Area(*face));
    // An image can come as a group too; it falls through to the line below.
    if (group && !group->cdef->is_image)
        return GetDynamicComponentOptions(*group, counts.Of(group->cdef), text_size);
    return NOT_IMPLEMENTED;
}

std::string OfMany(const std::vector<Picks::Pick>& selected, ContentCounts& counts)
{
    struct Kind {
        int count = 0;
        double length = 0, area = 0;
        // Stays empty until a component adds its counts, which tells kinds without faces and edges
        // from those with zero of them.
        std::optional<CDefInfo> content;
    };
    std::map<std::string, Kind> kinds;
    for (const auto& pick : selected) {
        Kind& kind = kinds[KindOf(pick)];
        ++kind.count;
        if (const auto* edge = pick->IfEdge())
            kind.length += (edge->p2 - edge->p1).magnitude();
        else if (const auto* face = pick->IfFace())
            kind.area += Area(*face);
        else if (const auto group = AsGroup(pick); group && !group->cdef->is_image) {
            // Added for each pick, not each definition: two copies of a component with 6 faces
            // give 12.
            const CDefInfo one = counts.Of(group->cdef);
            CDefInfo& all = kind.content ? *kind.content : kind.content.emplace();
            all.faces += one.faces;
            all.edges += one.edges;
        }
    }
    // The map orders by bytes. The copy can be sorted by CompareText, and the stable sort leaves
    // names that it holds equal in byte order.
    std::vector<std::pair<std::string, Kind>> sorted(kinds.begin(), kinds.end());
    std::stable_sort(sorted.begin(), sorted.end(), [](const auto& a, const auto& b) {
        return CompareText(a.first, b.first) < 0;
    });
    std::string text;
    for (const auto& [name, kind] : sorted) {
        text += (text.empty() ? "" : "\n") + Number(kind.count) + " " +
                (kind.count == 1 ? name : MakePlural(name));
        if (name == "edge")
            text += "\n    length: " + ToolBase::Distance2Text(kind.length, true, false);
        else if (name == "face")
            text += "\n    area: " + ToolBase::Area2Text(kind.area);
        else if (kind.content)
            text += FacesAndEdges(*kind.content, "\n    ");
    }
    return text;
}

} // namespace

EntityTexts EntityTexts::Of(const std::vector<Picks::Pick>& selected,
                            const ContentCounts::Definition& opened, bool is_model,
                            ContentCounts& counts, int text_size)
{
    // opened must not be null, even for the whole model, since its counts are looked up in both
    // cases.
    if (selected.empty())
        return {"no selection",
                "total in " + (is_model ? "model" : std::string("current ") + opened->Kind()) +
                    ":" + FacesAndEdges(counts.Of(opened), "\n    "),
                nullptr};
    if (selected.size() > 1)
        return {Number(int64_t(selected.size())) + " selected", OfMany(selected, counts), nullptr};
    const auto group = AsGroup(selected[0]);
    return {KindOf(selected[0]), OfOne(selected[0], group, counts, text_size), group};
}

std::string EntityTexts::GroupName(const GroupDefinition& gdef)
{
    // Returns the name as it is kept, with its HTML; GroupNameToRichText converts it.
    if (const auto name = gdef.GetDynCompValue("name"); name && !IsBlank(*name))
        return *name;
    return IsBlank(gdef.cdef->cdef_name) ? gdef.cdef->Kind() : gdef.cdef->cdef_name;
}

std::string EntityTexts::GroupNameToRichText(const GroupDefinition& gdef)
{
    constexpr float SIZE = 16; // names keep none
    if (const auto html = gdef.GetDynCompValue("name"); html && !IsBlank(*html))
        return HtmlToRichText::ConvertHtmlToRichText(*html, 0, false, false, SIZE);
    // Reached when there is no HTML name, so GroupName gives cdef_name or the kind, plain text
    // that needs escaping.
    return HtmlToRichText::Escape(GroupName(gdef));
}
