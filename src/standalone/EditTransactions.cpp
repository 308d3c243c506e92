// The end of an edit: all that it has changed becomes one transaction, and what is new gets its id.

#include <unordered_map>

#include "standalone/ContentEdit.h"

static void Assert(bool cond, const char* message)
{
    SubTransaction::Assert(cond, message);
}

// ── Ids ──

FaceEdgeCollection::FaceEdgeCollection(CDefRef edited) : cdef(std::move(edited))
{
    Assert(cdef->face_edge_definitions.has_value(), "cdef with face_edge_definitions == null!");
    const FaceEdgeList& fedefs = OriginalList();
    places.Reserve(fedefs.size());
    for (size_t i = 0; i < fedefs.size(); i++) {
        const int id = fedefs[i]->entity_id;
        Assert(id > 0, "invalid entity_id in constructor!");
        Assert(places.TryAdd(id, i), "duplicate entity_id in constructor!");
        fresh_ids.Mix(id);
    }
    for (auto& [id, gdef] : cdef->subgroups())
        fresh_ids.Mix(id);
}

FaceEdgeRef FaceEdgeCollection::TryGetFedefById(int id) const
{
    auto place = places.Place(id);
    return place ? OriginalList()[*place] : nullptr;
}

GroupRef FaceEdgeCollection::TryGetGdefById(int id) const
{
    return cdef->Subgroup(id);
}

std::vector<GroupRef> FaceEdgeCollection::EnumOriginalGdefs() const
{
    std::vector<GroupRef> gdefs;
    for (auto& [id, gdef] : cdef->subgroups())
        gdefs.push_back(gdef);
    return gdefs;
}

int FaceEdgeCollection::FindFreeId(const char* none_free, FunctionRef<bool(int)> is_taken)
{
    for (int draws = 0; draws < 20000; draws++)
        if (int id = fresh_ids.Draw(); !is_taken(id))
            return id;
    throw Transaction::Error(none_free);
}

void FaceEdgeCollection::Initialize(FaceEdgeDefinition& new_fedef)
{
    Assert(new_fedef.entity_id == ContentEdit::NEWID, "cannot add non-new fedef!");
    new_fedef.entity_id = FindFreeId("cannot find a free fedef id number!", [this](int id) {
        return places.Place(id) || !new_ids.insert(id).second;
    });
}

void FaceEdgeCollection::Initialize(GroupDefinition& new_gdef)
{
    Assert(new_gdef.group_id == ContentEdit::NEWID, "cannot add non-new gdef!");
    new_gdef.group_id = FindFreeId("cannot find a free gdef id number!", [this](int id) {
        return cdef->subgroups().contains(id) || !new_group_ids.insert(id).second;
    });
}

SubTransactionRef FaceEdgeCollection::BuildTransaction(FaceEdgeList adding,
                                                       const FaceEdgeList& removing,
                                                       const std::vector<GroupRef>& g_adding,
                                                       const std::vector<GroupRef>& g_removing)
{
    std::vector<int> removed_ids;
    for (auto& fedef : removing)
        removed_ids.push_back(fedef->entity_id);
    for (auto& fedef : adding)
        Initialize(*fedef);

    std::optional<FacesEdgesTransaction::GroupChanges> changes_gdefs;
    if (!g_adding.empty() || !g_removing.empty()) {
        changes_gdefs.emplace();
        for (auto& gdef : g_removing) {
            Assert(gdef->group_id != ContentEdit::NEWID,
                   "FacesEdgesTransaction.Apply: group_id to remove == NEWID");
            changes_gdefs->emplace_back(gdef->group_id, nullptr);
        }
        for (auto& gdef : g_adding) {
            Initialize(*gdef);
            changes_gdefs->emplace_back(gdef->group_id, gdef);
        }
    }
    return std::make_shared<FacesEdgesTransaction>(cdef, std::move(adding), std::move(removed_ids),
                                                   std::move(changes_gdefs));
}

CDefRef FaceEdgeCollection::MakeNewComponentDefinition(const FaceEdgeList& fedefs,
                                                       const std::vector<GroupRef>& gdefs,
                                                       bool make_component)
{
    auto cdef = std::make_shared<ComponentDefinition>();
    cdef->is_component_instance = make_component;
    int next_id = 1;
    for (auto& fedef : fedefs) {
        Assert(fedef->entity_id == ContentEdit::NEWID,
               "cannot make a new group with a non-new fedef!");
        fedef->entity_id = next_id++;
    }
    cdef->face_edge_definitions = fedefs;
    cdef->face_edge_definitions_version = IdentityToken::New();
    for (auto& gdef : gdefs) {
        Assert(gdef->group_id == ContentEdit::NEWID,
               "cannot make a new group containing a non-new gdef!");
        gdef->group_id = next_id++;
        cdef->AddSubgroup(gdef);
    }
    return cdef;
}

// ── The whole edit ──

SubTransactionRef BaseContentEdit::BuildTransaction(const CDefRef& cdef,
                                                    const OtherContentEdits& other_cedits)
{
    auto t = std::exchange(extra_transaction_head, nullptr) + BuildMainTransaction(cdef);
    t = std::move(t) + std::exchange(extra_transaction_tail, nullptr);
    return std::move(t) + BuildPostTransaction(cdef, other_cedits);
}

SubTransactionRef BaseContentEdit::BuildMainTransaction(const CDefRef&)
{
    return nullptr;
}

SubTransactionRef BaseContentEdit::BuildPostTransaction(const CDefRef&, const OtherContentEdits&)
{
    return nullptr;
}

SubTransactionRef ContentEdit::BuildMainTransaction(const CDefRef&)
{
    if (!AnyChange())
        return nullptr;
    return _current_cdef.BuildTransaction(EnumAddedFedefs<FaceEdgeDefinition>(),
                                          EnumRemovedOriginalFedefs<FaceEdgeDefinition>(),
                                          EnumAddedGdefs(), EnumRemovedOriginalGdefs());
}

SubTransactionRef ContentEdit::BuildPostTransaction(const CDefRef& cdef,
                                                    const OtherContentEdits& other_cedits)
{
    SubTransactionRef t;
    for (auto& [other_cdef, cedit] : other_cedits)
        t = std::move(t) + cedit->BuildMainTransaction(other_cdef);
    return std::move(t) + BuildAutoRemoveCDefsTransaction(cdef);
}

// The definition of a plain group leaves the model with its last placement, and so do those that
// were placed only inside it. Components stay.
SubTransactionRef ContentEdit::BuildAutoRemoveCDefsTransaction(const CDefRef& editing_cdef)
{
    const std::vector<GroupRef> gone = EnumRemovedOriginalGdefs();
    if (gone.empty())
        return nullptr;

    // In which definitions each one is placed, once this edit is applied.
    std::unordered_map<const ComponentDefinition*, std::unordered_set<const ComponentDefinition*>>
        keepers;
    OrderedSet<CDefRef> parents; // also those that this edit makes
    for (auto& cdef : GetCallback().Th_EnumAllCDefs())
        parents.insert(cdef);
    parents.insert(editing_cdef);
    std::vector<CDefRef> pending;
    for (auto& gdef : EnumAddedGdefs()) {
        keepers[gdef->cdef.get()].insert(editing_cdef.get());
        pending.push_back(gdef->cdef);
    }
    while (!pending.empty()) {
        const CDefRef cdef = std::move(pending.back());
        pending.pop_back();
        if (parents.insert(cdef))
            for (auto& [id, gdef] : cdef->subgroups())
                pending.push_back(gdef->cdef);
    }
    for (auto& parent : parents)
        for (auto& [id, gdef] : parent->subgroups())
            if (!GroupDefinitionIsRemoved(gdef))
                keepers[gdef->cdef.get()].insert(parent.get());

    for (auto& gdef : gone)
        pending.push_back(gdef->cdef);
    OrderedSet<CDefRef> leaving;
    while (!pending.empty()) {
        const CDefRef cdef = std::move(pending.back());
        pending.pop_back();
        if (cdef->is_component_instance || keepers.contains(cdef.get()) || !leaving.insert(cdef))
            continue;
        for (auto& [id, gdef] : cdef->subgroups()) {
            auto kept = keepers.find(gdef->cdef.get());
            if (kept == keepers.end() || kept->second.erase(cdef.get()) == 0)
                continue;
            if (kept->second.empty())
                keepers.erase(kept);
            pending.push_back(gdef->cdef);
        }
    }

    SubTransactionRef t;
    for (auto& cdef : leaving)
        if (cdef->cdef_id) // a picture's content was never entered
            t = std::move(t) +
                std::make_shared<ReplaceComponentDefinitionTransaction>(cdef, nullptr);
    return t;
}
