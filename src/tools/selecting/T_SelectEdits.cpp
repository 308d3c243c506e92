// The commands on the selection: each picks what it works on, names what to do with it, and closes
// the edit with its undo step.

#include "link/EditRecords.h"
#include "link/ExecuteOp.h"
#include "link/NetworkConn.h"
#include "tools/selecting/SelectionGrowth.h"
#include "tools/selecting/SelectionWalks.h"
#include "tools/selecting/T_Select.h"
#include "tools/snapping/SelectionQueries.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

namespace {

using Blink = ExecuteOp::BlinkSelected;

bool IsFace(const Picks::Select& pick)
{
    return pick.IfFace();
}
bool IsEdge(const Picks::Select& pick)
{
    return pick.IfEdge();
}
bool IsAnything(const Picks::Select&)
{
    return true;
}

// False, and nothing is sent, when the picks name nothing that the desktop knows.
bool SendWithPicks(const std::vector<Picks::Pick>& picks, const Record& command,
                   const Record& apply, Blink blink)
{
    const auto geometry = Selection::geometry();
    if (!geometry)
        return false;
    RecordList edit;
    NativeTransform nat;
    {
        auto access = geometry->WaitReadAccess(); // the ids are the model's
        nat = ExecuteOp::GetNativeGroupTransform(*access);
        for (const Picks::Pick& pick : picks)
            SelectionQueries::AddPickMsg(nat, edit, pick);
    }
    if (edit.empty())
        return false;
    edit.push_back(command);
    edit.push_back(apply);
    ExecuteOp::ExecuteOperations(nat, std::move(edit), blink);
    return true;
}

template <class F>
std::vector<Picks::Pick> Selected(F takes)
{
    std::vector<Picks::Pick> picks;
    for (const Picks::Pick& pick : Selection::Current().currently_selected)
        if (takes(*pick))
            picks.push_back(pick);
    return picks;
}

} // namespace

// ── The whole model ──

void T_Select::ExecuteUndoRedo(int steps)
{
    auto record = NewRecord<KUndoHistory>();
    record->delta = steps;
    ExecuteOp::ExecuteOperations({}, {record});
}

void T_Select::ExecuteSave(const std::string& filename)
{
    auto record = NewRecord<KSave>();
    record->filename = filename;
    ExecuteOp::ExecuteOperations({}, {record});
}

// ── Groups. What was selected becomes something else: the desktop tells what is selected then ──

void T_Select::ExecuteExplode()
{
    const auto geometry = Selection::geometry();
    if (!geometry)
        return;
    RecordList edit;
    NativeTransform nat;
    {
        auto access = geometry->WaitReadAccess();
        nat = ExecuteOp::GetNativeGroupTransform(*access);
        for (const Pick& pick : Selected([](const Select& one) {
                 return SelectionCommands::IsSelectableGroup(one, false, true);
             })) {
            auto explode = NewRecord<KExplode>();
            explode->id =
                std::static_pointer_cast<Selection::SelectGroup>(pick)->topggeom->gdef->group_id;
            if (explode->id != 0) // an update has just replaced it
                edit.push_back(explode);
        }
    }
    if (edit.empty())
        return;
    edit.push_back(KApplyGeometry::Named("Explode")->KeepSelected());
    ExecuteOp::ExecuteOperations(nat, std::move(edit), Blink::ForRemoval);
    Selection::Current().ClearSelection();
}

void T_Select::ExecuteExplodeCurve()
{
    if (SendWithPicks(Selected(IsEdge), KSimpleCommand::edit_explode_curve(),
                      KApplyGeometry::Named("Explode curve")->KeepSelected(), Blink::ForRemoval))
        Selection::Current().ClearSelection();
}

void T_Select::ExecuteMakeGroup(KSimpleCommand::New cmd, const char* undo_name)
{
    if (SendWithPicks(Selected(IsAnything), cmd, KApplyGeometry::Named(undo_name)->KeepSelected(),
                      Blink::Blink))
        Selection::Current().ClearSelection();
}

void T_Select::ExecuteLock(bool locked_now)
{
    constexpr int64_t FIRST_THAT_LOCKS = 130200;
    if (SceneLoader::Get<NetworkConn>()->CheckRubyVersion(FIRST_THAT_LOCKS, "13.2"))
        ExecuteMakeGroup(locked_now ? KSimpleCommand::edit_unlock_group()
                                    : KSimpleCommand::edit_lock_group(),
                         "Lock/Unlock");
}

// ── Faces and edges. They stay what they are, and selected ──

void T_Select::ExecuteIntersect()
{
    SendWithPicks(Selected([](const Select& one) {
                      return IsFace(one) || SelectionCommands::IsSelectableGroup(one, true, true);
                  }),
                  KSimpleCommand::edit_intersect(),
                  KApplyGeometry::Named("Intersect")->KeepSelected(), Blink::ForRemoval);
}

void T_Select::ExecuteReverse()
{
    SendWithPicks(Selected(IsFace), KSimpleCommand::edit_reverse(),
                  KApplyGeometry::Named("Reverse faces")->KeepSelected(), Blink::Blink);
}

void T_Select::ExecuteOrient()
{
    const std::vector<Pick> faces = Selected(IsFace);
    const auto start = faces.empty()
                           ? nullptr
                           : std::static_pointer_cast<Selection::SelectOnFace>(faces.back())->face;
    const auto geometry = Selection::geometry();
    if (!start || !geometry)
        return;
    // The walk may pass a hundred thousand faces: the picture goes on meanwhile.
    static RunState<BkgndThread::Dispatcher> walks;
    walks->Schedule([geometry, start, apply = KApplyGeometry::Named("Orient faces")] {
        std::vector<Pick> to_reverse;
        for (const auto& face :
             SelectionWalks::SwapFacesOrientation(*geometry->WaitBVHAccess(), start)) {
            auto pick = std::make_shared<Selection::SelectOnFace>();
            pick->face = face;
            to_reverse.push_back(pick);
        }
        SceneLoader::OneShotEvent([model = std::weak_ptr(geometry), to_reverse, apply] {
            if (Selection::geometry() == model.lock())
                SendWithPicks(to_reverse, KSimpleCommand::edit_reverse(), apply, Blink::Blink);
        });
    });
}

void T_Select::ExecuteSmooth(const std::vector<Pick>& edges, bool clear)
{
    auto option = NewRecord<KEdgeOption>();
    option->set = clear ? 0 : option->mask;
    SendWithPicks(edges, option, KApplyGeometry::Named("Smooth edge"), Blink::Blink);
}

// ── The selection itself ──

void T_Select::ExecuteSelectAdjacents(bool recursive)
{
    SelectionWalks::SelectAdjacents(
        Selected([](const Select& one) { return IsFace(one) || IsEdge(one); }), recursive);
}

void T_Select::ExecuteSelectSurface()
{
    std::vector<SelectionWalks::Face> faces;
    for (const Pick& pick : Selected(IsFace))
        if (const auto& face = std::static_pointer_cast<Selection::SelectOnFace>(pick)->face)
            faces.push_back(face);
    SelectionGrowth::Begin([faces](const Geometry::BVHAccess& access, FunctionRef<bool()> goes_on) {
        PickedItems surface;
        SelectionWalks::PickWholeSurface(
            access, faces, nullptr, false, [&](const auto& face) { surface.faces.insert(face); },
            goes_on);
        return surface;
    });
}
