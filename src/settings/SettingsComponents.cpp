#include "settings/SettingsComponents.h"

#include "core/CheckFinite.h"
#include "engine/platform/Numbers.h"
#include "engine/platform/Text.h"
#include "link/EditRecords.h"
#include "link/ExecuteOp.h"
#include "link/NetworkConn.h"
#include "tools/framework/PopupDialogTool.h"
#include "tools/framework/ToolDriver.h"
#include "tools/framework/ToolSelectionUI.h"
#include "tools/selecting/T_Select.h"
#include "tools/snapping/SelectionQueries.h"
#include "vrui/MessageBoxDialog.h"
#include "vrui/PopupDialogCanvas.h"
#include "vrui/SettingsDialog.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(SettingsComponents)
ENGINE_COMPONENT(ComponentRecords)

static RunState<std::optional<int>> focused_component; // its line comes into view, once

namespace {

T_Select& SelectTool()
{
    return *ToolBase::FindTool<T_Select>();
}
void SendEdit(RecordList records)
{
    ExecuteOp::ExecuteOperations(ExecuteOp::GetNativeGroupTransform(), std::move(records));
}

} // namespace

// ── The desktop's list ──

void ComponentRecords::OnCreated()
{
    InboundCommands::Fill("components", [](const Inbound& in) {
        SettingsComponents::UpdateComponentList(in.record);
    });
    InboundCommands::Fill("component_thumbnail", [](const Inbound& in) {
        SettingsComponents::UpdateComponentThumbnail(in.record);
    });
}

void SettingsComponents::UpdateComponentList(const QCommand& record)
{
    const std::vector<Vector3d> points = QCommand::Vec3dList(record.transform);
    const size_t complete =
        std::min({record.names.size(), record.id_list.size(), points.size() / 3});
    auto& list = SceneLoader::Get<Model>()->all_external_components;
    list.Clear();
    for (size_t i = 0; i < complete; ++i) {
        const Vector3d *min = &points[3 * i], *max = min + 1, *insertion = min + 2;
        if (CheckFinite::IsFinite(*min) && CheckFinite::IsFinite(*max) &&
            CheckFinite::IsFinite(*insertion))
            list.Add({record.id_list[i], record.names[i],
                      Bounds::FromMinMax(Vector3(*min), Vector3(*max)), *insertion});
    }
    if (list.Count() < int(record.names.size()))
        Log::Warning("Some of the desktop's components lack their id or size");
    list.Sort(
        [](const Component& a, const Component& b) { return CompareText(a.name, b.name) < 0; });
    SettingsDialog::RefreshPage<SettingsComponents>();
}

SettingsComponents::Listed
SettingsComponents::CanGoToComponentDefinition(const ComponentDefinition& cdef)
{
    if (!cdef.is_component_instance || !cdef.cdef_id)
        return Listed::NotAComponent;
    const auto& all = SceneLoader::Get<Model>()->all_external_components;
    const bool there = std::any_of(all.begin(), all.end(),
                                   [&](const Component& comp) { return comp.id == *cdef.cdef_id; });
    return there ? Listed::Yes : Listed::No;
}

void SettingsComponents::GoToComponentDefinition(const ComponentDefinition& cdef)
{
    auto dialog = PopupDialogsContainer::GetDialog<SettingsDialog>();
    if (!dialog || CanGoToComponentDefinition(cdef) != Listed::Yes)
        return;
    *focused_component = cdef.cdef_id;
    dialog->ActivatePage(SettingsPage::Components);
}

// ── The page ──

void SettingsComponents::OnCreated()
{
    on_new_model = Model::Begins().Add([page = Ref(this)] {
        if (page)
            page->thumbnails.clear();
    });
}
void SettingsComponents::OnDestroyed()
{
    Model::Begins().Remove(on_new_model);
}

void SettingsComponents::PreparePanel()
{
    lines->ClearItemsList();
    wanted.clear();
    const std::optional<int> focused = std::exchange(*focused_component, {});
    std::optional<int> focused_line;
    std::unordered_map<int, Thumbnail> still_listed;
    for (const Component& comp : SceneLoader::Get<Model>()->all_external_components) {
        if (auto kept = thumbnails.extract(comp.id))
            still_listed.insert(std::move(kept));
        const bool even = lines->ItemsCount() % 2 == 0;
        const bool is_focused = focused == comp.id && !focused_line;
        const int line = lines->AddLine<ListLine>(
            sample, [page = Ref(this), comp, even, is_focused](ListLine& line) {
                if (page)
                    page->Fill(line, comp, even, is_focused);
            });
        if (is_focused)
            focused_line = line;
    }
    thumbnails = std::move(still_listed);
    if (lines->ItemsCount() == 0)
        lines->AddLine<Text>(noneText, [](Text&) {});
    if (focused_line)
        lines->ScrollToBringItemIntoView(*focused_line);
}

void SettingsComponents::Fill(ListLine& line, const Component& comp, bool even, bool focused)
{
    line.words->text = comp.name;
    if (focused)
        line.SetColors({1, 0.75f, 0.75f, 0.8f}, {1, 0.75f, 0.75f, 1});
    else
        line.SetColors({1, 1, 1, even ? 0.4f : 0.6f}, {1, 1, 1, even ? 0.9f : 1.0f});
    Thumbnail& thumbnail = thumbnails[comp.id];
    thumbnail.shown_in = line.object->Below<RawPicture>(true).at(0);
    thumbnail.Show();
    if (!thumbnail.asked)
        AskForThumbnail(comp.id);

    line.object->Below<Knob>(true).at(0)->onPointerDown = [page = Ref(this), comp] {
        if (page)
            page->ShowMenu(comp);
    };
    if (!SceneLoader::Get<NetworkConn>()->CanExecute(
            *NewRecord<T_PlaceComponent::KAddComponent1>())) {
        line.SetColors(line.resting, line.resting); // a press does nothing
        line.object->Add<HintInPopupDialog>()->hint = NetworkConn::NOT_LOCALLY;
        return;
    }
    line.onPointerDown = [page = Ref(this), line = Ref(&line), comp] {
        auto begin = [page, line, comp, ctrl = PopupDialogCanvas::most_recent_ctrl()] {
            if (page && ctrl)
                page->PlaceComponent(ctrl, line, comp);
        };
        SceneLoader::OneShotEvent(begin); // when the dialog has seen the press
    };
}

// ── Thumbnails ──

void SettingsComponents::Thumbnail::Show() const
{
    if (!icon.Get() || !shown_in)
        return;
    shown_in->texture = icon.Get();
    shown_in->color = {1, 1, 1, 1};
}

void SettingsComponents::AskForThumbnail(int cdef_id)
{
    wanted.push_back(cdef_id);
    if (!asking.Running())
        asking = StartTask(Ref<engine::Component>(this), AskForThumbnails(this));
}

// One after the other, so that a long list doesn't keep the desktop from everything else.
Task SettingsComponents::AskForThumbnails(Ref<SettingsComponents> page)
{
    constexpr double PATIENCE = 0.8; // seconds
    co_await NextFrame();
    while (page && !page->wanted.empty()) {
        const int cdef_id = page->wanted.back();
        page->wanted.pop_back();
        auto thumbnail = page->thumbnails.find(cdef_id);
        if (thumbnail == page->thumbnails.end() || std::exchange(thumbnail->second.asked, true))
            continue;
        auto request = NewRecord<KComponentImage>();
        request->cdef_id = cdef_id;
        SceneLoader::Get<NetworkConn>()->ExecuteOperations({request}, false);
        auto arrived = [page, cdef_id] {
            return !page || !page->thumbnails.contains(cdef_id) ||
                   page->thumbnails.at(cdef_id).icon.Get();
        };
        co_await Until(arrived, PATIENCE);
    }
}

void SettingsComponents::UpdateComponentThumbnail(const QCommand& record)
{
    constexpr int LARGEST_SIDE = 128; // a thousand take 64 MB
    auto page = SettingsDialog::GetPage<SettingsComponents>();
    if (!page || !page->thumbnails.contains(record.id))
        return;
    const auto picture = DecodeImage(record.rawdata, LARGEST_SIDE);
    if (!picture)
        return Log::Warning("The picture of a component can't be read");
    Thumbnail& thumbnail = page->thumbnails.at(record.id);
    thumbnail.icon = Owned<Texture>(Texture::Create(*picture));
    thumbnail.Show();
}

// ── The menu of a line ──

SettingsComponents::Groups SettingsComponents::Instances(int cdef_id)
{
    const auto geometry = Selection::geometry();
    Groups instances;
    if (!geometry)
        return instances;
    auto access = geometry->WaitReadAccess();
    for (const auto& group : access->CurrentGroup()->children)
        if (group->gdef->cdef->cdef_id == cdef_id)
            instances.push_back(group);
    return instances;
}

void SettingsComponents::ShowMenu(const Component& comp)
{
    using Item = PopupMenuItem;
    const auto hub = SceneLoader::Get<NetworkConn>();
    const bool can_edit = hub->IsConnectedForEdits();
    const bool knows_replacing = hub->CanExecute(*NewRecord<KReplaceInstances>());
    const size_t count = Instances(comp.id).size();
    const bool can_replace = can_edit && knows_replacing &&
                             !SelectionQueries::EnumUnlockedSelectedComponentInstances().empty();
    auto on_page = [page = Ref(this), comp](auto act) {
        return [page, comp, act] {
            if (page)
                act(*page, comp);
        };
    };
    const std::vector<Item> items{
        Item("rename...",
             Item::ActionIf(can_edit, on_page([](SettingsComponents& page, const Component& comp) {
                                page.RenameComponent(comp);
                            })),
             "rename the component definition"),
        Item("delete", Item::ActionIf(can_edit, [comp] { DeleteComponent(comp); }),
             "delete the component definition\nand all its instances"),
        Item::separator(),
        Item("select instances" + (count ? " (" + NumberText(double(count)) + ")" : std::string()),
             Item::ActionIf(
                 count > 0,
                 [comp] { SelectInstances(PopupDialogCanvas::most_recent_ctrl(), comp); })),
        Item("replace selected",
             Item::ActionIf(can_replace,
                            on_page([](SettingsComponents& page, const Component& comp) {
                                page.ReplaceSelected(PopupDialogCanvas::most_recent_ctrl(), comp);
                            })),
             !knows_replacing ? NetworkConn::NOT_LOCALLY
                              : "this changes the currently selected\ncomponent instance: it makes "
                                "it use this\ndefinition instead of its current one"),
    };
    StartTask(Ref<engine::Component>(this), ShowMenuCoroutine(items, false));
}

void SettingsComponents::RenameComponent(const Component& comp)
{
    const TextKeypad::TextEntered rename = [name = comp.name](const std::string& text) {
        auto record = NewRecord<KRenameComponent>();
        record->name = name;
        record->new_name = text;
        SendEdit({record, KApplyGeometry::Named("Rename component")->KeepSelected()});
    };
    StartTask(Ref<engine::Component>(this),
              ShowTextKeypadCoroutine(PopupDialogCanvas::most_recent_ctrl(), "Rename component",
                                      comp.name, rename));
}

void SettingsComponents::DeleteComponent(const Component& comp)
{
    auto record = NewRecord<KDeleteComponent>();
    record->name = comp.name;
    SendEdit({record, KApplyGeometry::Named("Delete component")});
}

void SettingsComponents::SelectInstances(Ref<Controller> ctrl, const Component& comp)
{
    if (!ToolSelectionUI::CanShowMenuNow())
        return;
    Selection& selection = Selection::Current();
    selection.ClearSelection();
    for (const auto& group : Instances(comp.id))
        selection.AddToSelection(group);
    auto toolbox = SceneLoader::Get<ToolSelectionUI>();
    if (auto icon = SelectTool().object->Get<GrayTool>();
        icon && ctrl && !toolbox->show_selection) // or nobody would see it
        toolbox->ChangeSelectedTool(*ctrl, *icon);
}

void SettingsComponents::ReplaceSelected(Ref<Controller> ctrl, const Component& comp)
{
    if (ExecuteOp::ReportIfWeCannotExecuteOperations() || TryingToInsertIntoItself(ctrl, comp))
        return;
    RecordList edit;
    std::vector<int> picked;
    for (const auto& group : SelectionQueries::EnumUnlockedSelectedComponentInstances()) {
        const int id = group->gdef->group_id;
        if (std::find(picked.begin(), picked.end(), id) != picked.end())
            continue;
        picked.push_back(id);
        auto pick = NewRecord<KPickGroup>();
        pick->id = id;
        edit.push_back(pick);
    }
    if (edit.empty())
        return;
    auto record = NewRecord<KReplaceInstances>();
    record->name = comp.name;
    edit.push_back(record);
    edit.push_back(KApplyGeometry::Named("Replace selected components")->KeepSelected());
    SendEdit(std::move(edit));
}

// ── Placing ──

static Task WarnLaterInsertIntoItself(Ref<Controller> ctrl, Ref<Transform> in_front_of)
{
    auto released = [ctrl] { return !ctrl || !ctrl->triggerPressed(); };
    co_await Until(released); // or the same press would answer the box
    MessageBoxDialog::Box box;
    box.ctrl = ctrl;
    box.title = "Error";
    box.title_color = MessageBoxDialog::RED;
    box.text = "Cannot insert a component into itself";
    if (in_front_of)
        box.in_front_of = in_front_of->object;
    MessageBoxDialog::OpenMessageBoxDialog(box);
}

bool SettingsComponents::TryingToInsertIntoItself(Ref<Controller> ctrl, const Component& comp)
{
    const auto geometry = Selection::geometry();
    if (!geometry || comp.id == 0 ||
        !geometry->WaitReadAccess()->CurrentPathContainsCDefId(comp.id))
        return false;
    SceneLoader::StartCustomCoroutine(WarnLaterInsertIntoItself(ctrl, transform));
    return true;
}

void SettingsComponents::PlaceComponent(Ref<Controller> ctrl, Ref<ListLine> line,
                                        const Component& comp)
{
    if (ExecuteOp::ReportIfWeCannotExecuteOperations() || TryingToInsertIntoItself(ctrl, comp))
        return;
    ToolDriver::CancelFollowTool();
    PopupDialogTool::StopAllTrackers(); // so that the tool gets the hands
    placeTool->comp = comp;
    if (line)
        line->mask->SetActive(true);
    placeTool->reenable = [line] {
        if (line)
            line->mask->SetActive(false);
    };
    ToolBase::StartUsingTool(*placeTool, *ctrl, false);
}
