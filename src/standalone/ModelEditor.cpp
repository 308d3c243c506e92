#include "standalone/ModelEditor.h"

#include <unordered_set>

#include "core/CheckFinite.h"
#include "core/Trimmed.h"
#include "engine/frame/Log.h"
#include "geometry/GeomBkgndThread.h"
#include "geometry/NativeTransform.h"
#include "standalone/EditFailures.h"
#include "standalone/IdTable.h"

std::shared_ptr<Geometry> ModelEditor::Th_Geometry() const
{
    if (auto alive = geometry.lock())
        return alive;
    throw BadInternalState("the model has gone");
}

CGeometry& ModelEditor::Th_CGeometry() const
{
    auto* state = dynamic_cast<CGeometry*>(Th_Geometry()->cgeometry.get());
    if (!state)
        throw BadInternalState("the model isn't edited here");
    return *state;
}

// ── Content ──

void ModelEditor::Th_SetFacesEdges(const CDefRef& cdef, FaceEdgeList new_face_edge_definitions,
                                   std::optional<std::vector<GroupRef>> opt_new_group_definitions,
                                   std::vector<int> removed_indices)
{
    const int old_size = int(cdef->FacesEdges().size());
    Th_Geometry()->bkgnd_thread->Th_SetFacesEdges(cdef, std::move(new_face_edge_definitions),
                                                  std::move(opt_new_group_definitions), old_size,
                                                  std::move(removed_indices));
}

static std::string UniqueName(const std::vector<CDefRef>& all, const ComponentDefinition& cdef,
                              const std::string& wanted)
{
    std::unordered_set<std::string> taken;
    for (auto& other : all)
        taken.insert(other->cdef_name);
    std::string name = Trimmed(wanted);
    int number = 2;
    if (name.empty()) {
        name = cdef.is_component_instance ? "Component#" : "Group#";
        number = 1;
    } else {
        if (!taken.contains(name))
            return name;
        name += ' ';
    }
    while (taken.contains(name + std::to_string(number)))
        number++;
    return name + std::to_string(number);
}

void ModelEditor::Th_ReplaceComponentDefinition(const CDefRef& old_cdef, const CDefRef& new_cdef,
                                                const std::string& new_name)
{
    auto model = Th_Geometry();
    std::unique_lock hold(model->updates_rwlock);
    // A picture's content belongs to its placement alone, and has neither name nor id.
    if (new_cdef && !(new_cdef->is_image && !new_cdef->cdef_id)) {
        const auto all = model->Th_EnumAllComponentDefinitions();
        if (new_cdef->cdef_name.empty())
            new_cdef->cdef_name = UniqueName(all, *new_cdef, new_name);
        if (new_cdef->cdef_id) {
            model->Th_TryAddComponentDefinition(new_cdef);
        } else {
            FreshIds fresh_ids;
            for (auto& other : all)
                fresh_ids.Mix(*other->cdef_id);
            do
                new_cdef->cdef_id = fresh_ids.Draw();
            while (!model->Th_TryAddComponentDefinition(new_cdef));
        }
    }
    if (old_cdef && old_cdef->cdef_id)
        model->Th_RemoveComponentDefinitionId(*old_cdef->cdef_id);
    else if (old_cdef && !old_cdef->is_image)
        Th_Warning("cannot remove component definition with no id");
}

void ModelEditor::Th_ReplaceTextObject(const CDefRef& cdef, const TextRef& old_tdef,
                                       const TextRef& new_tdef)
{
    auto model = Th_Geometry();
    std::unique_lock hold(model->updates_rwlock);
    if (old_tdef)
        std::erase(cdef->text_definitions, old_tdef);
    if (new_tdef) {
        cdef->text_definitions.push_back(new_tdef);
        model->any_text_note = true;
    }
}

std::vector<CDefRef> ModelEditor::Th_EnumAllCDefs()
{
    return Th_Geometry()->Th_EnumAllComponentDefinitions();
}

CDefRef ModelEditor::Th_FindCDef(int cdef_id)
{
    return Th_Geometry()->Th_GetComponentDefinition(cdef_id);
}

// ── Materials ──

std::vector<CMat> ModelEditor::Th_GetMaterials()
{
    return Th_CGeometry().cmaterials;
}

void ModelEditor::Th_SetMaterials(std::vector<CMat> mats)
{
    CGeometry& state = Th_CGeometry();
    state.cmaterials = std::move(mats);
    state.Th_UpdatedMaterials();
}

void ModelEditor::Th_UpdateTexture(const CMat& cmat)
{
    Th_CGeometry().Th_UpdateTexture(cmat);
}

// ── Axes and opened groups ──

Matrix4x4d ModelEditor::Th_SwapAxes(const Matrix4x4d& matrix,
                                    ComponentDefinition::OtherOwnFrame& frame)
{
    const Matrix4x4d inverse = Matrix4x4d::Inverse(matrix);
    if (!CheckFinite::IsFinite(inverse))
        throw BadInternalState("axes that lie in one plane");
    auto model = Th_Geometry();
    ComponentDefinition& opened = *model->current_ggeom()->gdef->cdef;
    if (!opened.native_transform)
        return Th_SwapModelAxes(matrix);
    // The group's own frame: its content stays where it is.
    std::unique_lock hold(model->updates_rwlock);
    const Matrix4x4d before = opened.native_transform->transform;
    opened.Th_ExchangeOwnFrame(matrix, inverse, frame, *model);
    return before;
}

std::shared_ptr<GroupGeometry> ModelEditor::Th_CurrentNativeOpenedGroup()
{
    return Th_Geometry()->current_ggeom();
}

void ModelEditor::Th_ChangeCurrentNativeOpenedGroup(const std::shared_ptr<GroupGeometry>& new_ggeom)
{
    Th_Geometry()->bkgnd_thread->Th_ChangeNativeOpenedGroup(new_ggeom);
}

// ── History ──

void ModelEditor::Th_PushTransaction(Queue queue, Transaction::Ref transact)
{
    CGeometry& state = Th_CGeometry();
    auto& steps = state.transacts[queue];
    if (queue == UNDO && steps.size() >= AT_MOST_UNDO_STEPS) {
        steps.front()->Cancel();
        steps.erase(steps.begin());
    }
    steps.push_back(std::move(transact));
    state.Th_UpdatedHistory();
}

Transaction::Ref ModelEditor::Th_PopTransaction(Queue queue)
{
    CGeometry& state = Th_CGeometry();
    auto& steps = state.transacts[queue];
    if (steps.empty())
        return nullptr;
    auto last = std::move(steps.back());
    steps.pop_back();
    state.Th_UpdatedHistory();
    return last;
}

IdentityToken ModelEditor::Th_SwapStateMarker(IdentityToken new_marker)
{
    return state_marker.exchange(new_marker);
}

void ModelEditor::Th_Warning(const std::string& msg)
{
    engine::Log::Info(msg);
}
