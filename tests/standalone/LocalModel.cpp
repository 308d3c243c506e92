#include "standalone/LocalModel.h"

#include <future>

#include "engine/frame/Drive.h"
#include "geometry/GeomBkgndThread.h"
#include "link/EditRecords.h"
#include "standalone/C_Notes.h"

LocalModel::LocalModel()
{
    default_material->name = "(default)";
    default_material->is_default_material = true;
    *ContentEdit::default_material = default_material; // of faces made before the first edit
    geometry = Geometry::Create(feed, default_material);
    geometry->cgeometry = std::make_shared<CGeometry>(geometry);
    ModelEditor::geometry = geometry;
    state_marker = IdentityToken::New();
    saved_state_marker = state_marker.load();
    // As "setentities" with nothing in it.
    geometry->bkgnd_thread->RStartUpdate(std::vector<int>{0}, std::vector<double>(),
                                         GroupGeometry::Visibility::Regular,
                                         GeomBkgndThread::MaterialTable{default_material});
    geometry->bkgnd_thread->RSetEntities(0, {}, {}, 0, "", {});
    geometry->bkgnd_thread->RFlush(false);
    Settle();
}

LocalModel::~LocalModel()
{
    geometry->bkgnd_thread->RShutdown();
    geometry->Dispose();
    geometry = nullptr;
    ContentEdit::default_material->reset();
    Settle();
}

void LocalModel::Settle()
{
    if (!engine::inner::WaitUntilIdle(60))
        throw std::runtime_error("the geometry thread doesn't come to an end");
    SceneLoader::WaitForAndRunOneShotEvents(0);
}

void LocalModel::OnThread(std::function<void()> run)
{
    std::exception_ptr failure;
    std::promise<void> done;
    const bool queued = geometry->bkgnd_thread->RWaitForSync([&] {
        try {
            run();
        } catch (...) {
            failure = std::current_exception();
        }
        done.set_value();
    });
    if (!queued)
        throw std::runtime_error("the geometry thread has ended");
    done.get_future().get();
    Settle();
    if (failure)
        std::rethrow_exception(failure);
}

// ── Edits ──

void LocalModel::Perform(RecordList records)
{
    OnThread([&] { OpEditor(std::move(records), *this, default_material).PerformLoop(); });
}

void LocalModel::Run(RecordList records, const std::string& op_name, bool keep_selected)
{
    records.insert(records.begin(), ExecuteOp::EditingContext(geometry->current_ggeom()));
    if (!op_name.empty()) {
        auto apply = NewRecord<KApplyGeometry>();
        apply->op_name = op_name;
        apply->selected = keep_selected;
        records.push_back(apply);
    }
    Perform(std::move(records));
}

void LocalModel::Edit(std::function<void(ContentEdit&)> change, const std::string& op_name)
{
    auto apply = NewRecord<KApplyGeometry>();
    apply->op_name = op_name;
    auto context = ExecuteOp::EditingContext(geometry->current_ggeom());
    OnThread([&] {
        OpEditor editor({}, *this, default_material);
        editor.PerformLoop(); // chooses the opened group
        editor.SetContext(*context);
        change(editor.CEdit());
        editor.Apply(*apply);
    });
}

void LocalModel::UndoRedo(int delta)
{
    auto undo = NewRecord<KUndoHistory>();
    undo->delta = delta;
    Perform({undo});
}

// ── Opened groups ──

void LocalModel::Open(int group_id)
{
    for (auto& child : geometry->current_ggeom()->children)
        if (child->gdef->group_id == group_id) {
            geometry->bkgnd_thread->RNativeOpenGroup(child);
            return Settle();
        }
    throw std::invalid_argument("no group " + std::to_string(group_id) + " here");
}

void LocalModel::Close(int levels)
{
    geometry->bkgnd_thread->RNativeCloseGroup(levels);
    Settle();
}

NativeTransform LocalModel::Native() const
{
    return ExecuteOp::GetNativeGroupTransform(*geometry->WaitReadAccess());
}

std::vector<std::string> LocalModel::Names(Queue queue)
{
    std::vector<std::string> names;
    for (auto& step : State().transacts[queue])
        names.push_back(step->name);
    return names;
}

// ── What the engine asks and tells ──

void LocalModel::Th_ModelChanged()
{
    Before("Th_ModelChanged");
    changes_told++;
}

void LocalModel::Th_Feedback(int id)
{
    Before("Th_Feedback");
    feedbacks.push_back(id);
}

void LocalModel::Th_Select(std::vector<FaceRef> fdefs, std::vector<SymEdge> edges,
                           std::vector<GroupRef> gdefs)
{
    Before("Th_Select");
    selected = {std::move(fdefs), std::move(edges), std::move(gdefs)};
}

std::shared_ptr<SourceMaterial> LocalModel::Th_GetSourceMaterial(const std::string& name)
{
    for (auto& material : materials)
        if (material->name == name)
            return material;
    return nullptr;
}

NoteUpdates LocalModel::Th_ApplyNotes(const NoteUpdates& updates)
{
    Before("Th_ApplyNotes");
    return C_Notes::Th_ApplyNotes(State(), updates);
}

Matrix4x4d LocalModel::Th_SwapModelAxes(const Matrix4x4d& matrix)
{
    return std::exchange(axes, matrix);
}

void LocalModel::Th_UpdateTexture(const CMat& cmat)
{
    textures.push_back(cmat.texture);
    ModelEditor::Th_UpdateTexture(cmat);
}

void LocalModel::Th_Warning(const std::string& msg)
{
    warnings.push_back(msg);
}

void LocalModel::Th_SetFacesEdges(const CDefRef& cdef, FaceEdgeList new_face_edge_definitions,
                                  std::optional<std::vector<GroupRef>> opt_new_group_definitions,
                                  std::vector<int> removed_indices)
{
    Before("Th_SetFacesEdges");
    ModelEditor::Th_SetFacesEdges(cdef, std::move(new_face_edge_definitions),
                                  std::move(opt_new_group_definitions), std::move(removed_indices));
}

void LocalModel::Th_PushTransaction(Queue queue, Transaction::Ref transact)
{
    Before("Th_PushTransaction");
    ModelEditor::Th_PushTransaction(queue, std::move(transact));
}

Transaction::Ref LocalModel::Th_PopTransaction(Queue queue)
{
    Before("Th_PopTransaction");
    return ModelEditor::Th_PopTransaction(queue);
}

void LocalModel::Th_ReplaceComponentDefinition(const CDefRef& old_cdef, const CDefRef& new_cdef,
                                               const std::string& new_name)
{
    Before("Th_ReplaceComponentDefinition");
    ModelEditor::Th_ReplaceComponentDefinition(old_cdef, new_cdef, new_name);
}

void LocalModel::Th_ReplaceTextObject(const CDefRef& cdef, const TextRef& old_tdef,
                                      const TextRef& new_tdef)
{
    Before("Th_ReplaceTextObject");
    ModelEditor::Th_ReplaceTextObject(cdef, old_tdef, new_tdef);
}

IdentityToken LocalModel::Th_SwapStateMarker(IdentityToken new_marker)
{
    Before("Th_SwapStateMarker");
    return ModelEditor::Th_SwapStateMarker(new_marker);
}

std::shared_ptr<GroupGeometry> LocalModel::Th_CurrentNativeOpenedGroup()
{
    Before("Th_CurrentNativeOpenedGroup");
    return ModelEditor::Th_CurrentNativeOpenedGroup();
}
