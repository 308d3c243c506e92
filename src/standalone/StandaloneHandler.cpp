#include "standalone/StandaloneHandler.h"

#include <filesystem>

#include "core/InMainThread.h"
#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "engine/frame/Log.h"
#include "engine/platform/Preferences.h"
#include "geometry/GeomBkgndThread.h"
#include "geometry/ILocalEngine.h"
#include "geometry/OwnFrame.h"
#include "link/ISelectionSide.h"
#include "link/IToolSide.h"
#include "link/InboundCommands.h"
#include "link/NetworkConn.h"
#include "model/INavigationSide.h"
#include "model/Model.h"
#include "render/Materials.h"
#include "standalone/C_Notes.h"
#include "standalone/IUpperSides.h"
#include "standalone/ModelCheck.h"
#include "standalone/OpEditor.h"

using Path = std::filesystem::path;

namespace {

Model& TheModel()
{
    return *SceneLoader::Get<Model>();
}

NetworkConn& Hub()
{
    return *SceneLoader::Get<NetworkConn>();
}

// What the model is built for. The record that begins it arrives while the file is still read.
class LocalEngine : public ILocalEngine {
public:
    std::string file_being_opened;

    std::shared_ptr<ICGeometry> NewState(const std::shared_ptr<Geometry>& geometry) override
    {
        TheModel().local_filename = file_being_opened; // where the person stood in it last
        return std::make_shared<CGeometry>(geometry);
    }
};
RunState<LocalEngine> local_engine;

void RefreshFileList()
{
    if (auto list = Offered<ILocalFileList>())
        list->UpdatedLocalFiles();
}

// As a file of a new model begins.
std::vector<QCommand> EmptyModel()
{
    auto record = [](const char* cmd) {
        QCommand made;
        made.cmd = cmd;
        return made;
    };
    const std::vector<double> identity = KApplyGeometry::Matrix16a(Matrix4x4d::identity);
    constexpr int DEFINITIONS = 1, TUTORIAL = 0, MODELLER = 0, SCALE = 0;
    QCommand clear = record("clearmodel");
    clear.transform = KApplyGeometry::Vec3a({{-0.5, 0, -0.5}, {0.5, 1, 0.5}});
    clear.v = {DEFINITIONS, TUTORIAL, MODELLER, SCALE, NetworkConn::ESF_EDIT_NATIVE_GROUP};
    QCommand materials = record("materials");
    materials.transform = identity;
    QCommand update = record("start_update");
    update.transform = identity;
    update.id_list = {0};
    QCommand content = record("setentities");
    content.v = {0};
    QCommand complete = record("modelcomplete");
    complete.v = {0};
    QCommand allowed = record("setconfig");
    allowed.name = "allowed_actions";
    allowed.v.resize(Model::_AA_COUNT);
    for (int action :
         {Model::AA_TELEPORTING, Model::AA_MOVE_ROTATE, Model::AA_EDITING, Model::AA_SAVING})
        allowed.v[size_t(action)] = 1;
    return {clear, materials, update, content, complete, allowed, record("texturescomplete")};
}

} // namespace

void OfferLocalEngine()
{
    Offer<ILocalEngine>(&*local_engine);
    const std::string wanted = engine::Settings::Get("local_model");
    if (wanted.empty())
        return;
    SceneLoader::OneShotEvent([wanted] {
        auto handler = std::make_shared<StandaloneHandler>();
        if (wanted == "new")
            handler->NewStandaloneModel();
        else
            handler->LoadStandaloneModel(wanted);
    });
}

// ── Beginning ──

bool StandaloneHandler::NewStandaloneModel()
{
    const auto path = Offered<IModelFiles>()->TryGetNextFreeFileName("");
    if (!path)
        return false;
    Hub().ShutdownConn();
    local_engine->file_being_opened.clear();
    for (const QCommand& record : EmptyModel())
        Hub().ProcessLoadingCommandFromStandalone(record);
    Done(*path, true);
    return true;
}

void StandaloneHandler::LoadStandaloneModel(const std::string& filename)
{
    Hub().ShutdownConn();
    geometry.reset();
    local_engine->file_being_opened = filename;
    Offered<IModelFiles>()->Open(
        filename, [self = shared_from_this(), filename] { self->Done(filename, false); });
}

void StandaloneHandler::Done(const std::string& new_filename, bool is_new_file)
{
    state_marker = IdentityToken::New();
    saved_state_marker = state_marker.load();
    set_local_filename(new_filename);
    TheModel().local_filename = new_filename;
    geometry = TheModel().geometry;
    Hub().SetStandaloneHandler(shared_from_this());
    TheModel().geometry->bkgnd_thread->RWaitForSync([self = shared_from_this()] {
        self->Th_ReportComponents();
        self->Th_CheckModel();
    });
    if (is_new_file) {
        StartSavingFile(false, "new file\ncreated");
    } else {
        RefreshFileList();
        if (way_back)
            Hub().DoWhenNotUpdating(NetworkConn::DU_PLACE, way_back);
        else
            TheModel().RestorePositionInNewModel();
    }
}

// ── Saving ──

std::string StandaloneHandler::local_filename() const
{
    std::lock_guard hold(filename_lock);
    return _local_filename;
}

void StandaloneHandler::set_local_filename(const std::string& path)
{
    std::lock_guard hold(filename_lock);
    _local_filename = path;
}

bool StandaloneHandler::IsInstalled() const
{
    return Hub().StandaloneHandler().get() == this;
}

void StandaloneHandler::FileWasDeleted()
{
    file_was_deleted = true;
}

bool StandaloneHandler::QueueSave(const std::string& path, bool auto_save,
                                  std::function<void()> save_completed)
{
    auto alive = geometry.lock();
    return alive && alive->bkgnd_thread->RWaitForSync([self = shared_from_this(), path, auto_save,
                                                       save_completed = std::move(save_completed)] {
        if (!path.empty())
            self->Th_SaveFile(path, auto_save, save_completed);
        else if (!self->file_was_deleted)
            self->Th_SaveFile(self->local_filename(), auto_save, save_completed);
    });
}

bool StandaloneHandler::StartSavingFile(bool auto_save, const std::string& save_explanation)
{
    const char* refused = !IsInstalled() ? "model changed, cancelling the save operation"
                          : local_filename().empty() ? "no local_filename, cannot save"
                                                     : nullptr;
    if (refused) {
        engine::Log::Warning(refused);
        return false;
    }
    return QueueSave("", auto_save, [save_explanation] {
        constexpr float SECONDS = 5;
        if (auto tools = Offered<IToolSide>())
            tools->SetTextOnController(save_explanation, SECONDS);
    });
}

bool StandaloneHandler::IssueAutoSave()
{
    return StartSavingFile(true, "saved");
}

void StandaloneHandler::Th_SaveFile(const std::string& filename, bool auto_save,
                                    const std::function<void()>& save_completed)
{
    const IdentityToken state = state_marker;
    const bool is_open_file = filename == local_filename(); // or a copy under another name
    if (auto_save) {
        if (saved_state_marker.load() == state) {
            last_save_failed = false;
            return;
        }
        engine::Log::Info("auto-saving " + filename);
    }
    std::string failure;
    bool shown = false;
    try {
        const auto model = Th_Geometry();
        if (!model->textures_complete)
            throw std::runtime_error("partially-loaded model cannot be saved (!textures_complete)");
        Offered<IModelFiles>()->Th_Save(model, filename);
        if (is_open_file)
            saved_state_marker = state;
    } catch (const SaveFailureShown& known) {
        failure = known.what();
        shown = true;
    } catch (const std::exception& error) {
        engine::Log::Exception();
        failure = error.what();
    }
    const bool saved = !shown && failure.empty();
    if (is_open_file)
        last_save_failed = !saved;
    if (saved && auto_save)
        return;
    SceneLoader::OneShotEvent([=] {
        RefreshFileList();
        if (saved)
            save_completed();
        else if (!shown)
            NetworkConn::ShowMessageBox(
                {.title = "Save Error",
                 .is_red = true,
                 .text = (filename.empty() ? "Failed to save!"
                                           : "Failed to write '" + filename + "'!") +
                         "\n\n" + failure});
    });
}

void StandaloneHandler::SaveExistingModelToLocalFile()
{
    Model& model = TheModel();
    if (!model.geometry)
        return;
    auto handler = std::dynamic_pointer_cast<StandaloneHandler>(Hub().StandaloneHandler());
    std::string base;
    if (handler) {
        base = Path(handler->local_filename()).stem().string();
    } else if (!model.remote_filename.empty()) {
        const std::string& remote = model.remote_filename;
        base = Path(remote.substr(remote.find_last_of("/\\") + 1)).stem().string() + " (copy)";
    }
    const auto path = Offered<IModelFiles>()->TryGetNextFreeFileName(base);
    if (!path)
        return;

    const bool go_on_in_copy = !handler;
    if (!handler) {
        handler = std::make_shared<StandaloneHandler>();
        handler->geometry = model.geometry;
    }
    handler->QueueSave(*path, false, [path = *path, go_on_in_copy, saved = handler->geometry] {
        NetworkConn::ShowMessageBox(
            {.title = "Saved",
             .text = "A copy of this model has been saved in the local file '" +
                     Path(path).stem().string() + "'"});
        if (!go_on_in_copy || TheModel().geometry != saved.lock())
            return;
        auto copy = std::make_shared<StandaloneHandler>();
        if (auto navigation = Offered<INavigationSide>())
            copy->way_back = navigation->WayBack();
        copy->LoadStandaloneModel(path);
    });
}

void StandaloneHandler::SaveAndLeave(std::function<void()> open_other)
{
    auto handler = std::dynamic_pointer_cast<StandaloneHandler>(Hub().StandaloneHandler());
    if (!handler)
        return open_other();
    Hub().IssueAutoSave([handler, open_other = std::move(open_other)] {
        if (!handler->last_save_failed)
            return open_other();
        NetworkConn::ShowMessageBox(
            {.title = "Not saved",
             .is_red = true,
             .text = "The last changes can't be saved. Open the other model all the same?",
             .click_ok = [open_other](int) { open_other(); },
             .force_ok_text_with_cancel = "Open"});
    });
}

void StandaloneHandler::ChangedWithoutEdit()
{
    if (auto alive = geometry.lock()) // behind a save that may have begun before the change
        alive->bkgnd_thread->RWaitForSync(
            [self = shared_from_this()] { self->saved_state_marker = IdentityToken::New(); });
}

std::optional<bool> StandaloneHandler::AnyUnsavedChanges()
{
    auto handler = std::dynamic_pointer_cast<StandaloneHandler>(Hub().StandaloneHandler());
    if (!handler)
        return false;
    auto alive = handler->geometry.lock();
    if (!alive || !alive->TryReadAccess())
        return std::nullopt;
    return handler->saved_state_marker.load() != handler->state_marker.load();
}

// ── Editing ──

void StandaloneHandler::ExecuteOperations(const RecordList& descriptions)
{
    auto alive = geometry.lock();
    if (!alive)
        return; // a file is being loaded
    alive->bkgnd_thread->RWaitForSync(
        [self = shared_from_this(), descriptions, material = alive->default_material] {
            OpEditor(descriptions, *self, material).Th_Perform();
            self->Th_CheckModel();
        });
}

void StandaloneHandler::Th_CheckModel()
{
#ifdef _GLIBCXX_ASSERTIONS // as in all builds but releases
    const IdentityToken state = state_marker;
    if (!was_whole || std::exchange(checked_state, state) == state)
        return;
    const auto definitions = Th_EnumAllCDefs();
    if (!ModelCheckIsQuick(definitions)) {
        was_whole = std::nullopt;
        return;
    }
    const auto faults = ModelCheck(definitions);
    if (*was_whole && !faults.empty()) // else they came with the file, or have been told
        engine::Log::Error("An edit has harmed the model: " + faults[0] + " (fault 1 of " +
                           std::to_string(faults.size()) + ")");
    was_whole = faults.empty();
#endif
}

bool StandaloneHandler::CanExecute(const KBase& operation) const
{
    return OpEditor::CanExecute(operation);
}

// ── What the person sees ──

void StandaloneHandler::Th_ModelChanged()
{
    PostForModel(geometry, [edited = geometry] { Hub().LocalEditApplied(edited.lock()); });
    if (components_changed)
        Th_ReportComponents();
}

void StandaloneHandler::Th_SetFacesEdges(
    const CDefRef& cdef, FaceEdgeList new_face_edge_definitions,
    std::optional<std::vector<GroupRef>> opt_new_group_definitions,
    std::vector<int> removed_indices)
{
    constexpr int MODEL = 0; // lies in no component
    components_changed = components_changed || cdef->cdef_id != MODEL;
    ModelEditor::Th_SetFacesEdges(cdef, std::move(new_face_edge_definitions),
                                  std::move(opt_new_group_definitions), std::move(removed_indices));
}

void StandaloneHandler::Th_ReplaceComponentDefinition(const CDefRef& old_cdef,
                                                      const CDefRef& new_cdef,
                                                      const std::string& new_name)
{
    components_changed = true;
    ModelEditor::Th_ReplaceComponentDefinition(old_cdef, new_cdef, new_name);
}

void StandaloneHandler::Th_ReportComponents()
{
    components_changed = false;
    QCommand report;
    report.cmd = "components";
    const auto model = Th_Geometry();
    for (const CDefRef& cdef : Th_EnumAllCDefs()) {
        if (!cdef->is_component_instance || !cdef->cdef_id)
            continue;
        report.names.push_back(cdef->cdef_name);
        report.id_list.push_back(*cdef->cdef_id);
        const engine::Bounds bounds = OwnBounds(*model, *cdef);
        const Vector3d insertion_point; // where its own axes meet
        const auto points = KApplyGeometry::Vec3a(
            std::vector{Vector3d(bounds.Min()), Vector3d(bounds.Max()), insertion_point});
        report.transform.insert(report.transform.end(), points.begin(), points.end());
    }
    const auto told = [](const QCommand& list) {
        return std::tie(list.names, static_cast<const std::vector<int>&>(list.id_list),
                        list.transform);
    };
    if (told(report) == told(reported_components))
        return; // what has changed lies in none of them
    reported_components = report;
    PostForModel(geometry, [report] { InboundCommands::Dispatch({report, nullptr, true}); });
}

void StandaloneHandler::Th_Feedback(int id)
{
    PostForModel(geometry, [id] { Hub().CmdCancelWait(id); });
}

void StandaloneHandler::Th_Select(std::vector<FaceRef> fdefs, std::vector<SymEdge> edges,
                                  std::vector<GroupRef> gdefs)
{
    auto select = [fdefs = std::move(fdefs), edges = std::move(edges), gdefs = std::move(gdefs)] {
        if (auto selection = Offered<ISelectionSide>())
            selection->SetSelection(fdefs, edges, gdefs);
    };
    PostForModel(geometry, [select = std::move(select)] {
        Hub().DoWhenNotUpdating(NetworkConn::DU_SELECTION, select);
    });
}

std::shared_ptr<SourceMaterial> StandaloneHandler::Th_GetSourceMaterial(const std::string& name)
{
    auto found = std::make_shared<std::shared_ptr<SourceMaterial>>();
    PostForModel(geometry, [found, name] {
        *found = SceneLoader::Get<Materials>()->GetSourceMaterialByName(name);
    });
    RunInMainThread([] {}); // behind it
    return *found;
}

Matrix4x4d StandaloneHandler::Th_SwapModelAxes(const Matrix4x4d& matrix)
{
    Model& model = TheModel();
    std::unique_lock hold(model.axes_transform_lock);
    const Matrix4x4d before = std::exchange(model.nonnative_axes_transform, matrix);
    hold.unlock();
    PostForModel(geometry, [] { TheModel().SetAxesTransform({}); });
    return before;
}

NoteUpdates StandaloneHandler::Th_ApplyNotes(const NoteUpdates& updates)
{
    return C_Notes::Th_ApplyNotes(Th_CGeometry(), updates);
}
