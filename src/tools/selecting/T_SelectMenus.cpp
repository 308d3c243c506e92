// The lines of the context menu. They act on what was selected when the menu opened.

#include <unordered_set>

#include "core/FreeInBackground.h"
#include "core/Offered.h"
#include "link/EditRecords.h"
#include "link/ISaveCommand.h"
#include "link/NetworkConn.h"
#include "tools/framework/IUpperTools.h"
#include "tools/selecting/IUpperCommands.h"
#include "tools/selecting/SelectingServices.h"
#include "tools/selecting/T_Select.h"

using namespace engine;
using ECheckbox = PopupMenuItem::ECheckbox;

namespace {

constexpr Color GREEN{0, 0.75f, 0, 1}, RED{0.75f, 0, 0, 1}, BRIGHT_RED{0.95f, 0, 0, 1},
    BLUE{0, 0, 0.75f, 1}, BRIGHT_BLUE{0, 0, 0.95f, 1};

bool CanEdit()
{
    return SceneLoader::Get<NetworkConn>()->IsConnectedForEdits();
}

// ── What the tool frame and the desktop link ask ──

class SelectingServices : public IEditMenuLines, public ISaveCommand {
public:
    SelectingServices()
    {
        Offer<IEditMenuLines>(this);
        Offer<ISaveCommand>(this);
    }
    ~SelectingServices() override
    {
        TakeBack<IEditMenuLines>(this);
        TakeBack<ISaveCommand>(this);
    }
    std::vector<PopupMenuItem>
    PrepareCommonMenuOptionsForAnyEditTool(Controller&, const Picks& under_hand) override
    {
        std::vector<Selection::Pick> picks;
        for (const auto& one : under_hand)
            if (auto pick = std::dynamic_pointer_cast<Selection::Select>(one))
                picks.push_back(pick);
        auto tool = ToolBase::FindTool<T_Select>();
        return tool ? tool->PrepareCommonMenuOptionsForAnyEditTool(picks)
                    : std::vector<PopupMenuItem>();
    }
    void ExecuteSave(const std::string& file_name) override { T_Select::ExecuteSave(file_name); }
};
RunState<SelectingServices> services;

} // namespace

void OfferSelecting()
{
    *services;
}

bool HasSettingsPage(SettingsPage page)
{
    if (auto dialogs = SceneLoader::Get<PopupDialogsContainer>())
        for (auto& dialog : dialogs->dialogPrefabs)
            if (auto settings = dialog->object->Get<SettingsDialog>())
                return bool(settings->allPages.at(size_t(page)));
    return false;
}

// ── The select tool's own lines ──

std::vector<PopupMenuItem> T_Select::BoxModeLines()
{
    auto line = [this](const char* text, EBoxSelectMode mode, const char* hint) {
        return PopupMenuItem(text, PopupMenuItem::CheckedIf(box_mode == mode),
                             ForTool(*this, [mode](T_Select& tool) { tool.ChangeBoxMode(mode); }),
                             hint);
    };
    return {PopupMenuItem("box selection", ECheckbox::Centered, {}),
            line("fully inside the box", EBoxSelectMode::WholeBox,
                 "Select elements that are fully\ncontained by the box you draw.\nScroll up or "
                 "down to switch mode"),
            line("touching the box", EBoxSelectMode::ByTouch,
                 "Select elements that touch the box you draw.\nScroll up or down to switch mode"),
            line("bubble", EBoxSelectMode::Bubble,
                 "Select elements as they touch a bubble\nthat grows if you move your hand "
                 "faster")};
}

std::vector<PopupMenuItem> T_Select::SelectionToolMenuCommands(Controller& ctrl,
                                                               bool for_laser_selection)
{
    if (box)
        return BoxModeLines();
    std::vector<PopupMenuItem> lines;
    auto open_entity_info = [ctrl = Ref<Controller>(&ctrl)] {
        if (ctrl)
            SettingsDialog::Open(*ctrl, SettingsPage::EntityInfo);
    };
    lines.emplace_back(
        "entity info...", entityInfoSprite, BLUE,
        PopupMenuItem::ActionIf(HasSettingsPage(SettingsPage::EntityInfo), open_entity_info),
        "Open the 'entity info' dialog");
    lines.push_back(PopupMenuItem::separator());
    const Faces faces = SelectionCommands::CountSelectedFaces();
    const Edges edges = SelectionCommands::AnySelectedEdge();
    if (CanEdit())
        AddGroupLines(lines, faces, edges);
    if (auto eraser = Offered<IHideMenuLines>())
        for (PopupMenuItem& line : eraser->HideMenuItems(CanEdit()))
            lines.push_back(std::move(line));
    lines.push_back(PopupMenuItem::separator());
    AddSelectLines(lines, faces, edges, for_laser_selection);
    return lines;
}

PopupMenuItem T_Select::ForEdit(const Record& edit, PopupMenuItem line)
{
    if (!SceneLoader::Get<NetworkConn>()->CanExecute(*edit)) {
        line.on_click = {};
        line.hint = NetworkConn::NOT_LOCALLY;
    }
    return line;
}

// What takes groups apart and puts them together.
void T_Select::AddGroupLines(std::vector<PopupMenuItem>& lines, const Faces& faces,
                             const Edges& edges)
{
    auto make = [this](KSimpleCommand::New cmd, const char* undo_name) {
        return ForTool(*this,
                       [cmd, undo_name](T_Select& tool) { tool.ExecuteMakeGroup(cmd, undo_name); });
    };
    if (const auto single = SelectionCommands::SingleSelectedGroup()) {
        const ComponentDefinition& content = *single.group->gdef->cdef;
        const bool locked = single.locked;
        if (content.is_component_instance) {
            const bool shared = content.rendered_groups.All().size() > 1;
            const auto unique = KSimpleCommand::edit_make_unique();
            lines.push_back(ForEdit(
                unique, {"make unique",
                         PopupMenuItem::ActionIf(shared && !locked, make(unique, "Make unique")),
                         locked    ? "This component is locked"
                         : !shared ? "This component definition is only used by this instance"
                                   : "Make this component reference a new, unique definition"}));
        } else {
            lines.emplace_back("turn group into component", groupToComponentSprite, GREEN,
                               PopupMenuItem::ActionIf(
                                   !locked, make(KSimpleCommand::edit_turn_group_into_component(),
                                                 "Turn group into component")),
                               locked ? "This component is locked" : "");
        }
        lines.emplace_back(std::string(locked ? "unlock" : "lock") + " group/component",
                           ForTool(*this, [locked](T_Select& tool) { tool.ExecuteLock(locked); }),
                           locked
                               ? "Unlock this group or component"
                               : "Locked groups and components\ncannot be moved or edited at all");
    } else {
        const bool any = SelectionCommands::AnySelectionAtAll();
        lines.emplace_back(
            "make group", makeGroupSprite, GREEN,
            PopupMenuItem::ActionIf(any, make(KSimpleCommand::edit_make_group(), "Make group")),
            "Turn the selection into a new group");
        lines.emplace_back("make component", makeComponentSprite, GREEN,
                           PopupMenuItem::ActionIf(
                               any, make(KSimpleCommand::edit_make_component(), "Make component")),
                           "Turn the selection into a new component");
    }
    if (edges.is_part_of_curve)
        lines.push_back(
            ForEdit(KSimpleCommand::edit_explode_curve(),
                    {"explode curve", ForTool(*this, &T_Select::ExecuteExplodeCurve),
                     "SketchUp attaches these edges\ntogether into a curve, which Quorvane "
                     "doesn't really support.\nThis command removes the curve"}));
    if (SelectionCommands::CountSelectedGroups(false, false) > 0) {
        const int unlocked = SelectionCommands::CountSelectedGroups(false, true);
        lines.emplace_back(
            unlocked > 1 ? "explode all" : "explode", explodeSprite, RED,
            PopupMenuItem::ActionIf(unlocked > 0, ForTool(*this, &T_Select::ExecuteExplode)),
            "Replace a group or component\nwith its constituent objects");
    }
    if (faces.count > 0 || SelectionCommands::CountSelectedGroups(true, true) > 0)
        lines.push_back(ForEdit(KSimpleCommand::edit_intersect(),
                                {"intersect", intersectSprite, BLUE,
                                 ForTool(*this, &T_Select::ExecuteIntersect),
                                 "Intersection of the selected faces,\neither between them or with "
                                 "the\nrest of the model"}));
}

// What selects more, and what turns faces round.
void T_Select::AddSelectLines(std::vector<PopupMenuItem>& lines, const Faces& faces,
                              const Edges& edges, bool for_laser_selection)
{
    const bool any = faces.count > 0 || edges.any;
    auto adjacents = [this](bool recursive) {
        return ForTool(*this,
                       [recursive](T_Select& tool) { tool.ExecuteSelectAdjacents(recursive); });
    };
    if (for_laser_selection) {
        const bool selected = SelectionCommands::AnySelectionAtAll();
        lines.emplace_back(
            "deselect all",
            PopupMenuItem::ActionIf(selected, [] { Selection::Current().ClearSelection(); }),
            selected ? "" : "Nothing is selected");
    }
    lines.emplace_back(
        "select contiguous surface",
        PopupMenuItem::ActionIf(faces.any_surface, ForTool(*this, &T_Select::ExecuteSelectSurface)),
        "Expand the selection to include adjacent\nfaces separated by a soft "
        "edge\n(known as a 'surface' in SketchUp)");
    lines.emplace_back(
        faces.count > 0 && !edges.any ? "select bounding edges" : "select nearby edges/faces",
        selectBoundingEdgesSprite, BLUE, PopupMenuItem::ActionIf(any, adjacents(false)),
        "Add the edges of a face.\nAdd the faces touching an edge.\nAdd the curve "
        "extension of an edge,\ni.e. the other edges that make a curve");
    lines.emplace_back("select all connected", selectAllConnectedSprite, BRIGHT_BLUE,
                       PopupMenuItem::ActionIf(any, adjacents(true)),
                       "Expand the selection to include\nall connected faces and edges");
    if (!CanEdit() || faces.count == 0)
        return;
    if (faces.count == 1)
        lines.emplace_back("orient faces", ForTool(*this, &T_Select::ExecuteOrient),
                           "Orient all connected\nfaces consistently");
    lines.emplace_back("reverse faces", ForTool(*this, &T_Select::ExecuteReverse),
                       "Swap the front and back\nsides of the faces");
}

// ── Every editing tool's first lines ──

std::vector<PopupMenuItem>
T_Select::PrepareCommonMenuOptionsForAnyEditTool(const std::vector<Pick>& under_hand)
{
    std::vector<PopupMenuItem> lines;
    if (box)
        return lines; // its four lines are enough
    Selection& selection = Selection::Current();
    const bool stays = selection.HasSelection() &&
                       std::all_of(under_hand.begin(), under_hand.end(), [&](const Pick& pick) {
                           return selection.IsTogetherWithSelection(*pick);
                       });
    if (!under_hand.empty() && !stays) {
        selection.ClearSelection();
        selection.currently_selected.AddRange(under_hand);
        UpdateSelectionDisplay(overlay_selection_color()); // no frame of the tools follows
    }

    if (const auto single = SelectionCommands::SingleSelectedGroup()) {
        const ComponentDefinition& content = *single.group->gdef->cdef;
        const std::string kind = content.Kind();
        const bool component = content.is_component_instance, skipped = content.CfSkippedContent();
        const std::string hint =
            single.locked ? "Can't open " + kind + " for editing\nbecause it is locked"
            : skipped     ? "Can't open " + kind +
                            " for editing:\ncontents were skipped\nduring download of model"
                      : "Open " + kind + " for editing";
        lines.emplace_back(component ? "open component" : "open group",
                           component ? enterComponentSprite : enterGroupSprite, GREEN,
                           PopupMenuItem::ActionIf(!single.locked && !skipped,
                                                   [group = single.group] {
                                                       ActionOpenCloseGroup(group, 0, false, true);
                                                   }),
                           hint);
    }
    const auto geometry = Selection::geometry();
    if (!under_hand.empty() || !geometry || geometry->CurrentGroupIsTopLevel())
        return lines;
    const bool component = geometry->CurrentGroupIsComponent();
    lines.emplace_back(component ? "close component" : "close group",
                       component ? exitComponentSprite : exitGroupSprite, RED,
                       [] { ActionOpenCloseGroup(nullptr, 1, false, true); });
    lines.emplace_back(
        "close all levels", exitAllGroupsSprite, BRIGHT_RED,
        PopupMenuItem::ActionIf(
            geometry->CurrentGroupIsMoreThanOneLevelDeep(),
            [] { ActionOpenCloseGroup(nullptr, KOpenCloseGroup::ALL_LEVELS, false, true); }),
        "Close all groups and components at once");
    return lines;
}

// ── Soft and smooth edges ──

std::vector<PopupMenuItem> T_Select::GetSelectedEdgeOptions(bool force_menu_visible)
{
    const auto geometry = Selection::geometry();
    std::vector<Pick> edges;
    std::vector<size_t> two_faces, two_selected; // their places among the edges
    bool any_smooth = false;
    if (geometry) {
        auto access = geometry->WaitBVHAccess(); // each edge looks for its faces
        const auto& selected = Selection::Current().currently_selected;
        std::unordered_set<const FaceEdgeDefinition*> faces; // once there is an edge to ask for
        auto collect_faces = [&] {
            for (const Pick& pick : selected)
                if (auto on_face = pick->IfFace())
                    faces.insert(on_face->face.get());
        };
        for (const Pick& pick : selected) {
            auto edge = pick->IfEdge();
            if (!edge)
                continue;
            edges.push_back(pick);
            const auto& sides = edge->GetSides();
            if (!sides.one)
                continue;
            if (two_faces.empty())
                collect_faces();
            two_faces.push_back(edges.size() - 1);
            if (faces.contains(sides.one) && faces.contains(sides.other))
                two_selected.push_back(edges.size() - 1);
            any_smooth |= sides.is_smooth;
        }
    }
    if (edges.empty() && !force_menu_visible)
        return {};

    const bool only_between_selected =
        !two_selected.empty() && two_selected.size() < two_faces.size();
    const auto& between = only_between_selected ? two_selected : two_faces;
    const std::string text = between.size() == 1 ? "smooth edge" : "smooth edges";
    if (between.empty())
        return {PopupMenuItem(text, PopupMenuItem::CheckedIf(any_smooth), {},
                              edges.empty() ? "click on an edge to set this option"
                                            : "'smooth' only makes sense on edges\nthat are "
                                              "shared between exactly 2 faces")};
    std::string hint;
    if (any_smooth) {
        hint = edges.size() < 2 ? "remove soft+smooth from this edge"
                                : "remove soft+smooth from all selected edges";
    } else if (edges.size() == 1) {
        hint = "make edge soft+smooth\n(hidden, with shading on the two faces)";
    } else if (edges.size() == between.size()) {
        hint = "make all selected edges soft+smooth\n(hidden, with shading on the two faces)";
    } else {
        hint = "add soft+smooth to " + std::to_string(between.size()) +
               " edges\nthat are shared between two " + (only_between_selected ? "selected " : "") +
               "faces";
    }
    auto targets = FreedInBackground<std::vector<Pick>>();
    if (any_smooth) {
        targets->swap(edges); // clearing makes sense for all
    } else {
        targets->reserve(between.size());
        for (const size_t place : between)
            targets->push_back(std::move(edges[place]));
    }
    return {PopupMenuItem(
        text, PopupMenuItem::CheckedIf(any_smooth),
        [targets, any_smooth] {
            if (auto tool = FindTool<T_Select>())
                tool->ExecuteSmooth(*targets, any_smooth);
        },
        hint)};
}
