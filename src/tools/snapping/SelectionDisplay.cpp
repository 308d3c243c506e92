// Keeps the world in step with the selection: its overlays, and the desktop's own selection.

#include "link/EditRecords.h"
#include "link/NetworkConn.h"
#include "tools/overlays/O_Instanced.h"
#include "tools/overlays/OverlayList.h"
#include "tools/snapping/SelectionIndex.h"
#include "tools/snapping/SnappingTool.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

namespace {

// What is drawn of many picks, without a walk from one to the next.
struct Shapes {
    std::vector<std::array<Vector3, 3>> triangles;
    std::vector<std::array<Vector3, 2>> edges;
    std::vector<Selection::Pick> others; // groups: their boxes are asked when they are drawn
    SelectionIndex index;

    Shapes(const std::vector<Selection::Pick>& picks, const Geometry::ReadAccess&) : index(picks)
    {
        for (const auto& pick : picks)
            if (auto edge = pick->IfEdge())
                edges.push_back({Vector3(edge->p1), Vector3(edge->p2)});
            else if (auto on_face = pick->IfFace(); on_face && on_face->face)
                OverlayDrawing::OverlayFace(*this, *on_face->face);
            else
                others.push_back(pick);
    }
    void Add(Vector3 a, Vector3 b, Vector3 c) { triangles.push_back({a, b, c}); }
};

// A large selection shows some frames later: its shapes are collected in the background.
struct LargeSelection {
    static constexpr int BEGINS = 3000; // picks, which a frame draws in a moment

    IdentityToken version;
    BkgndThread::Compute<std::shared_ptr<const Shapes>> compute;

    LargeSelection(const std::shared_ptr<Geometry>& geometry, const VersionedList<Picks::Pick>& all)
        : version(all.Version()), compute([geometry, picks = all.ToArray()] {
              return std::make_shared<const Shapes>(picks, *geometry->WaitReadAccess());
          })
    {
    }
};

struct Display {
    std::unique_ptr<OverlayList> selection_overlays; // none: nothing is shown
    std::optional<LargeSelection> large;
    Color last_selection_color{0, 0, 0, 0}; // what they were built from
    IdentityToken last_selection_version;
    IdentityToken selection_overlays_tag; // another one after each change of the overlays
};
RunState<Display> display;

float Difference2(Color a, Color b)
{
    const Vector4 difference(a.r - b.r, a.g - b.g, a.b - b.b, a.a - b.a);
    return glm::dot(difference, difference);
}

constexpr float SAME_COLOR2 = 1e-10f;

} // namespace

std::shared_ptr<const SelectionIndex> SelectionIndex::Of(IdentityToken version)
{
    const auto& large = display->large;
    if (!large || large->version != version)
        return nullptr;
    const auto shapes = large->compute.TryGetAnswer().value_or(nullptr);
    return shapes ? std::shared_ptr<const SelectionIndex>(shapes, &shapes->index) : nullptr;
}

OverlayList* SnappingTool::GetSelectionOverlays()
{
    return display->selection_overlays.get();
}

IdentityToken SnappingTool::selection_overlays_tag()
{
    return display->selection_overlays_tag;
}

void SnappingTool::UpdateSelectionDisplay(Color color)
{
    const auto& selected = Selection::Current().currently_selected;
    if (selected.Version() == display->last_selection_version &&
        Difference2(color, display->last_selection_color) < SAME_COLOR2)
        return;
    auto& overlays = display->selection_overlays;
    IdentityToken shown = selected.Version();
    if (selected.Count() == 0 || Difference2(color, {0, 0, 0, 0}) < SAME_COLOR2) {
        if (overlays)
            display->selection_overlays_tag = IdentityToken::New();
        overlays = nullptr;
        if (selected.Count() == 0)
            display->large.reset();
    } else {
        const auto geometry = Selection::geometry();
        if (!geometry)
            return;
        std::shared_ptr<const Shapes> shapes;
        auto& large = display->large;
        if (selected.Count() < LargeSelection::BEGINS) {
            large.reset();
        } else {
            const bool is_drawn = large && large->version == display->last_selection_version;
            if (!large || (is_drawn && large->version != shown))
                large.emplace(geometry, selected);
            shapes = large->compute.TryGetAnswer().value_or(nullptr);
            if (!shapes)
                return; // what showed before stays until then
            shown = large->version;
        }
        auto access = geometry->TryReadAccess();
        if (!access)
            return; // asked again in the next frame
        if (!overlays)
            overlays = std::make_unique<OverlayList>("Selection");
        DrawInto draw_into(overlays);
        Select::InstancedSelection locked{Selection::LOCKED_GROUP_COLOR, {}, {}, {}};
        Select::InstancedSelection free{color, {}, {}, {}};
        if (shapes) {
            for (const auto& [a, b, c] : shapes->triangles)
                free.Faces().Add(a, b, c);
            for (const auto& [a, b] : shapes->edges)
                free.Edges().Add(a, b);
        }
        for (const Pick& pick : shapes ? shapes->others : selected.ToArray())
            pick->FlashSelection(pick->IsLocked() ? locked : free);
        display->selection_overlays_tag = IdentityToken::New();
    }
    display->last_selection_color = color;
    display->last_selection_version = shown;
}

void SnappingTool::OverlayOpenedGroup()
{
    constexpr float EXPAND = 0.21f; // metres on each side
    auto& computed = Selection::Current().current_group_bounds;
    const auto geometry = Selection::geometry();
    if (!geometry || geometry->CurrentGroupIsTopLevel()) {
        computed.reset();
        return;
    }
    const Model& model = *Selection::GetModel();
    if (!computed)
        computed.emplace([geometry, to_group = model.edit_transform_f_inv] {
            auto access = geometry->TryReadAccess();
            return access ? std::optional(
                                access->GetLocalBoundsTransformed(*access->CurrentCDef(), to_group))
                          : std::nullopt;
        });
    const auto answer = computed->TryGetAnswer();
    if (!answer)
        return;
    if (!*answer) { // the model was busy
        computed.reset();
        return;
    }
    Bounds bounds = **answer;
    if (glm::dot(bounds.extents, bounds.extents) < 1e-10f)
        return;
    bounds.extents += Vector3(EXPAND);
    OverlayBoxEdges(NotAlignedBounds(bounds, model.edit_transform_f),
                    Selection::Current().looks.groupBoundingBoxMaterial, {.use_uv = true});
}

void SnappingTool::SendSelectionUpdateToSketchup()
{
    Selection& selection = Selection::Current();
    const auto& selected = selection.currently_selected;
    const auto hub = SceneLoader::Get<NetworkConn>();
    if (selected.Version() == selection.version_selection_in_sketchup || hub->SelectionIsToCome())
        return;
    selection.version_selection_in_sketchup = selected.Version();
    const auto geometry = Selection::geometry();
    if (!geometry || hub->OpenGroupsNatively())
        return;
    auto record = NewRecord<KSelection>();
    std::vector<Vector3d> points;
    {
        auto access = geometry->WaitReadAccess(); // the ids are the model's
        for (const Pick& pick : selected)
            pick->PushUpdate(record->id_list, points);
    }
    record->v = KApplyGeometry::Vec3a(points);
    hub->ExecuteOperations({record}, false);
}
