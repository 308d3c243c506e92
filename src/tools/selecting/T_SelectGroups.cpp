// Opens and closes groups for editing: here, if desktop and options allow it, else by asking the
// desktop.

#include "geometry/GeomBkgndThread.h"
#include "link/EditRecords.h"
#include "link/ExecuteOp.h"
#include "link/NetworkConn.h"
#include "tools/selecting/T_Select.h"

using namespace engine;

namespace {

void AskDesktop(int group_id, int close_group)
{
    auto record = NewRecord<KOpenCloseGroup>();
    record->id = group_id;
    record->close_group = close_group;
    ExecuteOp::ExecuteOperations({}, {record});
}

// Why a group can't be opened, or not without a question.
struct Refusal {
    std::string title, text;
    bool is_question = false;
};

std::optional<Refusal> WhyNot(const GroupDefinition& group, bool natively, bool knows_of_copies)
{
    const ComponentDefinition& content = *group.cdef;
    const std::string kind = content.Kind();
    if (group.locked)
        return Refusal{"Error",
                       "This " + kind +
                           " is locked. To open it for editing, you must unlock it first."};
    if (content.CfSkippedContent())
        return Refusal{"Error", "The geometry of this " + kind +
                                    " would overflow the explicit limit set in SketchUp. It is not "
                                    "available to view or edit in VR."};
    if (!content.is_component_instance || knows_of_copies)
        return std::nullopt;
    const auto copies = content.rendered_groups.All();
    if (std::none_of(copies.begin(), copies.end(),
                     [](const auto& copy) { return copy->gdef->locked; }))
        return std::nullopt;
    return Refusal{
        "Warning",
        std::string("Other copies of this component are locked. Do you want to "
                    "continue? ") +
            (natively ? "Changes you do will apply to all of them." : "They will all be unlocked."),
        true};
}

void Show(const Refusal& refusal, const std::shared_ptr<GroupGeometry>& group)
{
    MessageBoxRequest box;
    box.title = refusal.title;
    box.text = refusal.text;
    box.is_red = !refusal.is_question;
    if (refusal.is_question)
        box.click_ok = [group = std::weak_ptr(group)](int) {
            if (auto still_there = group.lock())
                T_Select::ActionOpenCloseGroup(still_there, 0, true, true);
        };
    NetworkConn::ShowMessageBox(std::move(box));
}

void OpenNatively(Geometry& geometry, const std::shared_ptr<GroupGeometry>& group,
                  bool report_error)
{
    const std::string kind = group->gdef->cdef->is_component_instance ? "component" : "group";
    geometry.bkgnd_thread->RNativeOpenGroup(group, [kind, report_error] {
        if (!report_error)
            return;
        NetworkConn::ShowMessageBox(
            {.title = "Cannot open",
             .is_red = true,
             .text = "This " + kind +
                     " cannot be opened: it was squashed until it is nearly a plane, a line or a "
                     "point. Rescale the " +
                     kind + " to give it three dimensions again."});
    });
}

void Open(Geometry& geometry, const std::shared_ptr<GroupGeometry>& group, bool knows_of_copies,
          bool report_error)
{
    const bool natively = SceneLoader::Get<NetworkConn>()->OpenGroupsNatively();
    std::optional<Refusal> refusal;
    NotAlignedBounds bounds;
    int group_id = 0;
    {
        auto access = geometry.WaitReadAccess();
        const auto& children = access->CurrentGroup()->children;
        if (std::find(children.begin(), children.end(), group) == children.end())
            return; // the model has changed since the person was asked
        refusal = WhyNot(*group->gdef, natively, knows_of_copies);
        bounds = Selection::SelectGroup::GetNABounds(
            *access, *group, Selection::SelectGroup::GetTightFittingExpand());
        group_id = group->gdef->group_id;
    }
    if (refusal) {
        if (report_error)
            Show(*refusal, group);
        return;
    }
    OverlayDrawing::OverlayBox(bounds, Selection::Current().looks.defaultMaterial);
    if (natively)
        OpenNatively(geometry, group, report_error);
    else
        AskDesktop(group_id, 0);
}

// The box round the opened group, as it is drawn in each frame.
void OutlineOpenedGroup()
{
    constexpr float EXPAND = 0.21f; // metres on each side
    const auto& computed = Selection::Current().current_group_bounds;
    const auto answer = computed ? computed->TryGetAnswer() : std::nullopt;
    if (!answer || !*answer)
        return;
    Bounds bounds = **answer;
    if (glm::dot(bounds.extents, bounds.extents) < 1e-10f)
        return;
    bounds.extents += Vector3(EXPAND);
    OverlayDrawing::OverlayBoxEdges(
        NotAlignedBounds(bounds, Selection::GetModel()->edit_transform_f), {},
        {.for_removal = true});
}

void Close(Geometry& geometry, int close_group)
{
    OutlineOpenedGroup();
    if (!SceneLoader::Get<NetworkConn>()->OpenGroupsNatively()) {
        AskDesktop(0, close_group);
        return;
    }
    int opened_here = 0;
    bool desktop_opened_more = false;
    {
        auto access = geometry.WaitReadAccess();
        auto around = access->CurrentGroup()->Parent();
        for (; around && around->gdef->contains_natively_opened_group; around = around->Parent())
            ++opened_here;
        desktop_opened_more = around != nullptr;
    }
    const int close_here = std::min(close_group, opened_here);
    if (close_here > 0)
        geometry.bkgnd_thread->RNativeCloseGroup(close_here);
    if (close_group > close_here && desktop_opened_more)
        AskDesktop(0, close_group - close_here);
}

} // namespace

void T_Select::ActionOpenCloseGroup(std::shared_ptr<GroupGeometry> to_open, int close_group,
                                    bool make_unique_if_needed, bool report_error)
{
    const auto geometry = Selection::geometry();
    if (!geometry)
        return;
    const TemporaryHiddenOverlays outline; // blinks until the desktop has answered
    if (to_open)
        Open(*geometry, to_open, make_unique_if_needed, report_error);
    else
        Close(*geometry, close_group);
}
