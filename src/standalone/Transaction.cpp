#include "standalone/Transaction.h"

#include "engine/frame/Log.h"
#include "standalone/IOpEditorCallback.h"

void SubTransaction::Assert(bool cond, const char* message)
{
    if (!cond)
        throw Transaction::Error(message);
}

// Takes back what has happened already. What fails here leaves the model in between: that can only
// be said.
static void TakeBack(const SubTransactionRef& inverse, IOpEditorCallback& callback)
{
    engine::Guarded([&] { inverse->Apply(callback); });
}

// ── Steps ──

Transaction::Transaction(std::string name, std::shared_ptr<GroupGeometry> current_ggeom,
                         SubTransactionRef t, IdentityToken target_state_marker)
    : name(std::move(name)), current_ggeom(std::move(current_ggeom)), t(std::move(t)),
      target_state_marker(target_state_marker)
{
}

Transaction::Ref Transaction::ApplyTransaction(const std::string& name, const SubTransactionRef& t,
                                               IdentityToken target_state_marker,
                                               IOpEditorCallback& callback)
{
    const SubTransactionRef inverse = t->Apply(callback);
    try {
        auto opened = callback.Th_CurrentNativeOpenedGroup();
        const IdentityToken previous = callback.Th_SwapStateMarker(target_state_marker);
        return std::make_shared<Transaction>(name, std::move(opened), inverse, previous);
    } catch (...) {
        TakeBack(inverse, callback);
        throw;
    }
}

Transaction::Ref Transaction::ReApply(IOpEditorCallback& callback) const
{
    callback.Th_ChangeCurrentNativeOpenedGroup(current_ggeom);
    return ApplyTransaction(name, t, target_state_marker, callback);
}

// ── Several in a row ──

SubTransactionRef operator+(SubTransactionRef t1, SubTransactionRef t2)
{
    if (!t1)
        return t2;
    if (!t2)
        return t1;
    // Nobody else holds the chain: it may grow.
    if (auto merged = dynamic_cast<MergedTransaction*>(t1.get()); merged && t1.use_count() == 1) {
        merged->Append(std::move(t2));
        return t1;
    }
    if (auto merged = dynamic_cast<MergedTransaction*>(t2.get());
        merged && t2.use_count() == 1 && !dynamic_cast<MergedTransaction*>(t1.get())) {
        merged->parts.push_front(std::move(t1));
        return t2;
    }
    return std::make_shared<MergedTransaction>(std::move(t1), std::move(t2));
}

MergedTransaction::MergedTransaction(SubTransactionRef t1, SubTransactionRef t2)
{
    Append(std::move(t1));
    Append(std::move(t2));
}

// Chains lie flat: a deep one would need the stack to apply and to free it.
void MergedTransaction::Append(SubTransactionRef t)
{
    if (auto merged = dynamic_cast<MergedTransaction*>(t.get()))
        parts.insert(parts.end(), merged->parts.begin(), merged->parts.end());
    else
        parts.push_back(std::move(t));
}

SubTransactionRef MergedTransaction::Apply(IOpEditorCallback& callback)
{
    SubTransactionRef inverse;
    try {
        for (auto& part : parts) {
            auto back = part->Apply(callback); // may throw: `inverse` must still be whole
            inverse = std::move(back) + std::move(inverse);
        }
    } catch (...) {
        if (inverse)
            TakeBack(inverse, callback);
        throw;
    }
    return inverse;
}

void MergedTransaction::Cancel()
{
    for (auto& part : parts)
        part->Cancel();
}

// ── Faces, edges and groups ──

FacesEdgesTransaction::FacesEdgesTransaction(CDefRef cdef, FaceEdgeList added,
                                             std::vector<int> removed_ids,
                                             std::optional<GroupChanges> changes_gdefs)
    : cdef(std::move(cdef)), added(std::move(added)), removed_ids(std::move(removed_ids)),
      changes_gdefs(std::move(changes_gdefs))
{
}

GroupDefinition::Frames FacesEdgesTransaction::FramesNow(const GroupDefinition& gdef) const
{
    return {cdef->ContentFrame(), gdef.cdef->ContentFrame()};
}

std::vector<FacesEdgesTransaction::LeftOpen>
FacesEdgesTransaction::LeavesOpen(const GroupChanges& leaving, IOpEditorCallback& callback) const
{
    std::vector<LeftOpen> open;
    for (auto& [id, gdef] : leaving)
        if (gdef && FramesNow(*gdef) != GroupDefinition::Frames())
            open.push_back({gdef, FramesNow(*gdef)});
    if (!open.empty())
        for (auto way = callback.Th_CurrentNativeOpenedGroup(); way; way = way->Parent())
            std::erase_if(open, [&](const LeftOpen& one) { return one.gdef == way->gdef; });
    return open;
}

SubTransactionRef FacesEdgesTransaction::Apply(IOpEditorCallback& callback)
{
    const FaceEdgeList& current = cdef->FacesEdges();
    const std::unordered_set<int> removed_set(removed_ids.begin(), removed_ids.end());
    FaceEdgeList changed, removed;
    changed.reserve(current.size() + added.size());
    std::vector<int> removed_indices, added_ids;
    for (size_t i = 0; i < current.size(); i++)
        if (!removed_set.empty() && removed_set.contains(current[i]->entity_id)) {
            removed.push_back(current[i]);
            removed_indices.push_back(int(i));
        } else {
            changed.push_back(current[i]);
        }
    for (auto& fedef : added) {
        changed.push_back(fedef);
        added_ids.push_back(fedef->entity_id);
    }

    std::optional<GroupChanges> inverse_gdefs;
    std::optional<std::vector<GroupRef>> groups;
    if (changes_gdefs) {
        inverse_gdefs.emplace();
        ComponentDefinition::Subgroups table = cdef->subgroups();
        for (auto& [id, gdef] : *changes_gdefs) {
            auto before = table.find(id);
            inverse_gdefs->emplace_back(id, before == table.end() ? nullptr : before->second);
            if (gdef)
                table.insert_or_assign(id, gdef);
            else
                table.erase(id);
        }
        // Back to front: an id may be changed twice.
        std::reverse(inverse_gdefs->begin(), inverse_gdefs->end());
        groups.emplace();
        for (auto& [id, gdef] : table)
            groups->push_back(gdef);
    }

    auto inverse = std::make_shared<FacesEdgesTransaction>(
        cdef, std::move(removed), std::move(added_ids), std::move(inverse_gdefs));
    if (inverse->changes_gdefs)
        inverse->left_open = LeavesOpen(*inverse->changes_gdefs, callback);

    for (auto& [gdef, frames] : left_open)
        gdef->Reframe(frames, FramesNow(*gdef));
    try {
        callback.Th_SetFacesEdges(cdef, std::move(changed), std::move(groups),
                                  std::move(removed_indices));
    } catch (...) {
        for (auto& [gdef, frames] : left_open)
            gdef->Reframe(FramesNow(*gdef), frames);
        throw;
    }
    return inverse;
}

// ── The other kinds ──

ReplaceComponentDefinitionTransaction::ReplaceComponentDefinitionTransaction(CDefRef old_cdef,
                                                                             CDefRef new_cdef,
                                                                             std::string new_name)
    : old_cdef(std::move(old_cdef)), new_cdef(std::move(new_cdef)), new_name(std::move(new_name))
{
}

SubTransactionRef ReplaceComponentDefinitionTransaction::Apply(IOpEditorCallback& callback)
{
    callback.Th_ReplaceComponentDefinition(old_cdef, new_cdef, new_name);
    return std::make_shared<ReplaceComponentDefinitionTransaction>(new_cdef, old_cdef);
}

SubTransactionRef SetAxesTransaction::Apply(IOpEditorCallback& callback)
{
    auto back = std::make_shared<SetAxesTransaction>(callback.Th_SwapAxes(axes, *frame));
    back->frame = frame;
    return back;
}

MaterialsTransaction::MaterialsTransaction(std::vector<CMat> mats, std::string texture_name_changed)
    : mats(std::move(mats)), texture_name_changed(std::move(texture_name_changed))
{
}

MaterialsTransaction::~MaterialsTransaction() = default;

SubTransactionRef MaterialsTransaction::Apply(IOpEditorCallback& callback)
{
    auto before = callback.Th_GetMaterials();
    callback.Th_SetMaterials(mats);
    for (auto& material : mats)
        if (!texture_name_changed.empty() && material.name == texture_name_changed)
            callback.Th_UpdateTexture(material);
    return std::make_shared<MaterialsTransaction>(std::move(before), texture_name_changed);
}

TextObjectTransaction::TextObjectTransaction(CDefRef cdef, TextRef old_tdef, TextRef new_tdef)
    : cdef(std::move(cdef)), old_tdef(std::move(old_tdef)), new_tdef(std::move(new_tdef))
{
}

SubTransactionRef TextObjectTransaction::Apply(IOpEditorCallback& callback)
{
    callback.Th_ReplaceTextObject(cdef, old_tdef, new_tdef);
    return std::make_shared<TextObjectTransaction>(cdef, new_tdef, old_tdef);
}

SubTransactionRef NoteTransaction::Apply(IOpEditorCallback& callback)
{
    return std::make_shared<NoteTransaction>(
        std::make_shared<NoteUpdates>(callback.Th_ApplyNotes(*updates)));
}
