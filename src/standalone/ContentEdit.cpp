// The working copy: what an edit has changed so far, and what it finds there. New definitions and
// copies: DefinitionBuilders.cpp. The finished change: EditTransactions.cpp.

#include "standalone/ContentEdit.h"

// Static, not one per edit: the constructor sets it, and GetSourceMaterial falls back on it.
RunState<std::shared_ptr<SourceMaterial>> BaseContentEdit::default_material;

// ── The light form ──

BaseContentEdit::BaseContentEdit(IOpEditorCallback& callback,
                                 std::shared_ptr<SourceMaterial> new_default_material)
    : callback(callback)
{
    *default_material = std::move(new_default_material);
}

std::shared_ptr<SourceMaterial> BaseContentEdit::GetSourceMaterial(const std::string& name) const
{
    // An empty name goes straight to the default, and so does a name for which the callback has no
    // material.
    auto material = name.empty() ? nullptr : callback.Th_GetSourceMaterial(name);
    return material ? material : *default_material;
}

std::vector<CMat> BaseContentEdit::GetMaterialsList() const
{
    // A list changed by this edit is returned as it stands. The filter applies just to what the
    // callback delivers.
    if (changed_materials)
        return *changed_materials;
    auto materials = callback.Th_GetMaterials();
    std::erase_if(materials, [](const CMat& material) { return !material.qdef; });
    return materials;
}

void BaseContentEdit::RecordExtraTransaction(SubTransactionRef t, bool head)
{
    // Head records go in front of earlier ones: A, then B gives B, A. Tail records keep the order
    // of the calls.
    if (head)
        extra_transaction_head = std::move(t) + std::move(extra_transaction_head);
    else
        extra_transaction_tail = std::move(extra_transaction_tail) + std::move(t);
}

// ── Changes ──

ContentEdit::ContentEdit(CDefRef cdef, IOpEditorCallback& callback,
                         std::shared_ptr<SourceMaterial> default_material)
    : BaseContentEdit(callback, std::move(default_material)), csel(std::make_shared<CSelection>()),
      _current_cdef(std::move(cdef))
{
}

ContentEdit::~ContentEdit() = default;

void ContentEdit::AddFaceEdgeDefinition(const FaceEdgeRef& fedef)
{
    // The list only grows. Walks and the tree of added definitions remember places in it, so a
    // removed definition is marked elsewhere and not erased here.
    new_fedefs.push_back(fedef);
    if (auto face = AsKind<FaceDefinition>(fedef)) {
        FitPlane(*face);
        added_any_face = true;
    }
    // As long as there is no vertex tree, changes wait in a queue. bvh_vertex_tree() applies them
    // in this order when it is first needed, so an edit that never asks for the tree doesn't pay
    // for it.
    if (_bvh_vertex_tree)
        _bvh_vertex_tree->AddFedef(fedef);
    else
        _bvh_vertex_extra_actions.emplace_back(true, fedef);
}

void ContentEdit::RemoveFaceEdgeDefinition(const FaceEdgeRef& old)
{
    // Covers originals and added ones alike. The mark is what the queries check, while the vertex
    // tree really drops the definition.
    removed_fedefs.insert(old);
    if (_bvh_vertex_tree)
        _bvh_vertex_tree->RemoveFedef(old);
    else
        _bvh_vertex_extra_actions.emplace_back(false, old);
}

EdgeRef ContentEdit::AddEdgeDefinition(const Vector3d& p1, const Vector3d& p2)
{
    auto edge = NewEdgeDefinition(p1, p2);
    AddFaceEdgeDefinition(edge);
    return edge;
}

void ContentEdit::AddEdgeIfNotPresent(const Vector3d& p1, const Vector3d& p2)
{
    if (!bvh_vertex_tree().EdgeExistsAlready(p1, p2))
        AddEdgeDefinition(p1, p2);
}

void ContentEdit::AddGroupDefinition(const GroupRef& gdef)
{
    new_gdefs.push_back(gdef);
}

void ContentEdit::RemoveGroupDefinition(const GroupRef& old)
{
    removed_gdefs.insert(old);
}

// ── State ──

bool ContentEdit::FaceEdgeDefinitionIsRemoved(const FaceEdgeRef& fedef) const
{
    return removed_fedefs.contains(fedef);
}

bool ContentEdit::GroupDefinitionIsRemoved(const GroupRef& gdef) const
{
    return removed_gdefs.contains(gdef);
}

FaceEdgeRef ContentEdit::TryGetOriginalFedefById(int id) const
{
    // Looks in the definition the edit started from, without a check for removal. Callers that
    // need the present state must ask FaceEdgeDefinitionIsRemoved.
    return _current_cdef.TryGetFedefById(id);
}

GroupRef ContentEdit::TryGetOriginalGdefById(int id) const
{
    return _current_cdef.TryGetGdefById(id);
}

bool ContentEdit::AnyChange() const
{
    // What was added under NEWID and removed again counts on neither side, so it is no change.
    return !EnumAddedFedefs<FaceEdgeDefinition>().empty() ||
           !EnumRemovedOriginalFedefs<FaceEdgeDefinition>().empty() || !EnumAddedGdefs().empty() ||
           !EnumRemovedOriginalGdefs().empty();
}

// ── Queries ──

template <class T>
Walk<std::shared_ptr<T>> ContentEdit::EnumFedefs() const
{
    // The number of added definitions is fixed when the walk is created, so a loop that adds while
    // it walks doesn't run into its own results. Removal is checked on arrival. With 3 originals
    // and 2 added, i = 3 is the first added one.
    return Walk<std::shared_ptr<T>>([this, i = size_t(0), added = new_fedefs.size()]() mutable
                                        -> std::optional<std::shared_ptr<T>> {
        const FaceEdgeList& originals = _current_cdef.OriginalList();
        for (; i < originals.size() + added; i++) {
            auto& fedef = i < originals.size() ? originals[i] : new_fedefs[i - originals.size()];
            if (auto its_own = AsKind<T>(fedef); its_own && !FaceEdgeDefinitionIsRemoved(fedef)) {
                // Step on before returning, or the next call would deliver the same definition
                // again.
                i++;
                return its_own;
            }
        }
        return std::nullopt;
    });
}

// A leaf of the search trees: the definition with its box as it was on entry. A definition whose
// corners changed afterwards would be looked for in the wrong place.
class ContentEdit::BVHIndirectFedef : public BVHNodeBase {
public:
    explicit BVHIndirectFedef(const FaceEdgeRef& fedef)
        : BVHNodeBase(fedef->GetBBox()), fedef(fedef)
    {
    }
    const FaceEdgeRef fedef;
};

// Delivers candidates, not exact hits: removed definitions come too, and so may distant ones. The
// callers filter by removal and kind, and whoever uses the result must test the geometry, as
// CutEdge in C_Vertex does.
void ContentEdit::VisitNear(const BBox& bbox, FunctionRef<void(const FaceEdgeRef&)> visit) const
{
    constexpr size_t MANY_ADDED = 256; // up to here, a list is as good as a tree

    // Adds to a tree that exists already, so that growth doesn't mean building it anew.
    auto fill = [](std::unique_ptr<BVH>& tree, std::span<const FaceEdgeRef> fedefs) {
        if (!tree)
            tree = std::make_unique<BVH>();
        BVH::ObjectsAdder(*tree).AddObjects(int(fedefs.size()), [&](int i) {
            return std::make_shared<BVHIndirectFedef>(fedefs[i]);
        });
    };
    auto search = [&](const BVH& tree) {
        tree.LocateSelect([&](const BVH::Child& node) -> std::optional<bool> {
            // A box that doesn't touch rules out whatever lies below it.
            if (!node.bbox().Touches(bbox))
                return false;
            if (node.IsLeaf())
                visit(node.As<BVHIndirectFedef>().fedef);
            return true;
        });
    };

    if (!bvh_fedef_tree)
        fill(bvh_fedef_tree, _current_cdef.OriginalList());
    search(*bvh_fedef_tree);
    // Few added ones are all visited, without a look at their boxes.
    if (new_fedefs.size() < MANY_ADDED) {
        for (auto& fedef : new_fedefs)
            visit(fedef);
        return;
    }
    // Only those since the last search go in. If the tree was filled at 256 and there are 300 now,
    // these are the 44 from place 256 on.
    fill(added_fedef_tree, std::span(new_fedefs).subspan(in_added_tree));
    in_added_tree = new_fedefs.size();
    search(*added_fedef_tree);
}

// The limits are rounded to single precision after they have been widened: so is the box of each
// definition, and what lies within the tolerance touches.
static BBox Widened(const Vector3d& p1, const Vector3d& p2)
{
    Vector3d min = p1, max = p1;
    GrowBox(min, max, p2);
    const Vector3d margin = Vector3d::one * ContentEdit::EPSILON;
    return {engine::Vector3(min - margin), engine::Vector3(max + margin)};
}

template <class T>
std::vector<std::shared_ptr<T>> ContentEdit::EnumFedefs(const Vector3d& p) const
{
    return EnumFedefs<T>(p, p);
}

template <class T>
std::vector<std::shared_ptr<T>> ContentEdit::EnumFedefs(const Vector3d& p1,
                                                        const Vector3d& p2) const
{
    // Collected before the caller sees them, so the caller may add and remove while looping over
    // the result.
    std::vector<std::shared_ptr<T>> near;
    VisitNear(Widened(p1, p2), [&](const FaceEdgeRef& fedef) {
        if (auto its_own = AsKind<T>(fedef); its_own && !FaceEdgeDefinitionIsRemoved(fedef))
            near.push_back(std::move(its_own));
    });
    return near;
}

template <class T>
std::vector<std::shared_ptr<T>> ContentEdit::EnumFedefs(const BBox& bbox) const
{
    return EnumFedefs<T>(Vector3d(bbox.min), Vector3d(bbox.max));
}

template <class T>
std::vector<std::shared_ptr<T>> ContentEdit::EnumAddedFedefs() const
{
    std::vector<std::shared_ptr<T>> added;
    for (auto& fedef : new_fedefs)
        if (auto its_own = AsKind<T>(fedef); its_own && !FaceEdgeDefinitionIsRemoved(fedef))
            added.push_back(std::move(its_own));
    return added;
}

template <class T>
std::vector<std::shared_ptr<T>> ContentEdit::EnumRemovedOriginalFedefs() const
{
    std::vector<std::shared_ptr<T>> removed;
    // A definition with NEWID was made during the edit, so its removal takes nothing from the
    // original.
    for (auto& fedef : removed_fedefs)
        if (auto its_own = AsKind<T>(fedef); its_own && fedef->entity_id != NEWID)
            removed.push_back(std::move(its_own));
    return removed;
}

std::vector<GroupRef> ContentEdit::EnumAddedGdefs() const
{
    std::vector<GroupRef> added = new_gdefs;
    std::erase_if(added, [this](const GroupRef& gdef) { return GroupDefinitionIsRemoved(gdef); });
    return added;
}

std::vector<GroupRef> ContentEdit::EnumRemovedOriginalGdefs() const
{
    std::vector<GroupRef> removed(removed_gdefs.begin(), removed_gdefs.end());
    std::erase_if(removed, [](const GroupRef& gdef) { return gdef->group_id == NEWID; });
    return removed;
}

VertexBVH& ContentEdit::bvh_vertex_tree() const
{
    // Built on first use from all originals, removed ones included, and then the waiting changes
    // in their order. The originals must be in first, since a queued removal may refer to one of
    // them. From here on, additions and removals go to the tree directly.
    if (_bvh_vertex_tree)
        return *_bvh_vertex_tree;
    auto tree = std::make_unique<VertexBVH>();
    for (auto& fedef : _current_cdef.OriginalList())
        tree->AddFedef(fedef);
    for (auto& [add, fedef] : std::exchange(_bvh_vertex_extra_actions, {}))
        add ? tree->AddFedef(fedef) : tree->RemoveFedef(fedef);
    _bvh_vertex_tree = std::move(tree);
    return *_bvh_vertex_tree;
}

// ── Selection ──

void ContentEdit::ClearSelection(std::shared_ptr<CSelection> replacement)
{
    // A replacement becomes the selection object itself. Without one the present object is
    // emptied, which whoever shares it sees as well.
    if (replacement)
        csel = std::move(replacement);
    else
        csel->Clear();
}

// Those that are still there when the walk reaches them.
template <class Item, class IsRemoved>
static Walk<Item> StillThere(std::vector<Item> items, IsRemoved is_removed)
{
    // The walk owns its list, so changing the selection meanwhile doesn't disturb it. Removal is
    // checked at each step, so an item removed by the loop body before its turn is left out.
    return Walk<Item>(
        [items = std::move(items), is_removed, i = size_t(0)]() mutable -> std::optional<Item> {
            while (i < items.size())
                if (const Item& item = items[i++]; !is_removed(item))
                    return item;
            return std::nullopt;
        });
}

Walk<FaceRef> ContentEdit::SelectedFaces() const
{
    return StillThere(csel->Faces(),
                      [this](const FaceRef& face) { return FaceEdgeDefinitionIsRemoved(face); });
}

template <class T>
Walk<std::shared_ptr<T>> ContentEdit::SelectedEdges() const
{
    // The selected edges are copied at the start, but what lies around each is looked up when its
    // turn comes, and so includes changes made until then. A face with two selected edges is
    // delivered once for each; callers that mustn't treat it twice have to keep track, as
    // SetEdgeVisible does.
    return Walk<std::shared_ptr<T>>([this, edges = csel->SymEdges(), next_edge = size_t(0),
                                     around = std::vector<std::shared_ptr<T>>(),
                                     i = size_t(0)]() mutable -> std::optional<std::shared_ptr<T>> {
        while (true) {
            while (i < around.size())
                if (auto& fedef = around[i++]; !FaceEdgeDefinitionIsRemoved(fedef))
                    return fedef;
            if (next_edge == edges.size())
                return std::nullopt;
            const SymEdge& edge = edges[next_edge++];
            around = bvh_vertex_tree().GetFedefsAroundEdge<T>(edge.v1, edge.v2);
            i = 0;
        }
    });
}

Walk<FaceEdgeRef> ContentEdit::SelectedFacesAndEdges() const
{
    // Faces first, then free-standing edges. Faces that merely border a selected edge aren't
    // included, since the edge walk asks for EdgeDefinition.
    return Walk<FaceEdgeRef>(
        [faces = SelectedFaces(),
         edges = SelectedEdges<EdgeDefinition>()]() mutable -> std::optional<FaceEdgeRef> {
            if (auto face = faces.TakeNext())
                return *face;
            if (auto edge = edges.TakeNext())
                return *edge;
            return std::nullopt;
        });
}

Walk<GroupRef> ContentEdit::SelectedGroups() const
{
    return StillThere(csel->Groups(),
                      [this](const GroupRef& gdef) { return GroupDefinitionIsRemoved(gdef); });
}

// The template bodies are in this source file, so other files can link only to the kinds
// instantiated here. A new kind needs its own line below, and a new template query a line in the
// macro.
#define FOR_KIND(T)                                                                                \
    template Walk<std::shared_ptr<T>> ContentEdit::EnumFedefs() const;                             \
    template std::vector<std::shared_ptr<T>> ContentEdit::EnumFedefs(const Vector3d&) const;       \
    template std::vector<std::shared_ptr<T>> ContentEdit::EnumFedefs(const Vector3d&,              \
                                                                     const Vector3d&) const;       \
    template std::vector<std::shared_ptr<T>> ContentEdit::EnumFedefs(const BBox&) const;           \
    template std::vector<std::shared_ptr<T>> ContentEdit::EnumAddedFedefs() const;                 \
    template std::vector<std::shared_ptr<T>> ContentEdit::EnumRemovedOriginalFedefs() const;       \
    template Walk<std::shared_ptr<T>> ContentEdit::SelectedEdges() const;
FOR_KIND(FaceEdgeDefinition)
FOR_KIND(FaceDefinition)
FOR_KIND(EdgeDefinition)
#undef FOR_KIND
