#pragma once
// The working copy of one definition while an edit runs. Commands remove faces, edges and groups
// from it and add new ones; the model changes only when the finished edit is applied, in one step
// that can be undone.
//
//     for (FaceRef face : cedit.EnumFedefs<FaceDefinition>(point))
//         if (VertexBVH::PointStrictlyInsideFace(point, *face)) {
//             cedit.RemoveFaceEdgeDefinition(face); // never changed in place:
//             cedit.AddFaceEdgeDefinition(ContentEdit::Reverse(*face)); // undo steps hold it
//         }
//
// The current content is: the original definitions that aren't removed, in their order, then the
// added ones that aren't removed. Points are in the definition's coordinates, in metres.
//
// For the thread that runs the edit.

#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "core/OrderedSet.h"
#include "core/RunState.h"
#include "standalone/CSelection.h"
#include "standalone/IOpEditorCallback.h"
#include "standalone/IdTable.h"
#include "standalone/Transaction.h"
#include "standalone/VertexBVH.h"

class BaseContentEdit;
class ContentEdit;
using OtherContentEdits = OrderedMap<CDefRef, std::shared_ptr<ContentEdit>>;

// A sequence that is worked out while it is walked: what the loop removes on the way doesn't come
// any more. To be walked once.
template <class Item>
class Walk {
public:
    using Next = std::function<std::optional<Item>()>; // none: the end
    explicit Walk(Next next) : next(std::move(next)) {}

    class Iterator {
    public:
        explicit Iterator(Next& next) : next(next), item(next()) {}
        const Item& operator*() const { return *item; }
        Iterator& operator++()
        {
            item = next();
            return *this;
        }
        bool operator!=(std::nullptr_t) const { return item.has_value(); }

    private:
        Next& next;
        std::optional<Item> item;
    };
    Iterator begin() { return Iterator(next); }
    std::nullptr_t end() { return nullptr; }

    std::optional<Item> TakeNext() { return next(); }
    std::vector<Item> Collect() // all that is left
    {
        std::vector<Item> items;
        for (const Item& item : *this)
            items.push_back(item);
        return items;
    }

private:
    Next next;
};

// A definition's content as the edit found it. Gives new definitions their ids.
class FaceEdgeCollection {
public:
    // Transaction::Error: an id is 0 or less, or there twice, or the content hasn't come.
    explicit FaceEdgeCollection(CDefRef cdef);

    const CDefRef& Definition() const { return cdef; }
    const FaceEdgeList& OriginalList() const { return cdef->FacesEdges(); }
    FaceEdgeRef TryGetFedefById(int id) const; // or none
    GroupRef TryGetGdefById(int id) const;     // or none
    std::vector<GroupRef> EnumOriginalGdefs() const;

    void Initialize(FaceEdgeDefinition& new_fedef); // gives it an id that nothing here ever had
    void Initialize(GroupDefinition& new_gdef);
    SubTransactionRef BuildTransaction(FaceEdgeList adding, const FaceEdgeList& removing,
                                       const std::vector<GroupRef>& g_adding,
                                       const std::vector<GroupRef>& g_removing);
    // A definition made of new faces, edges and groups, which get the ids from 1 on. It isn't in
    // the model yet.
    static CDefRef MakeNewComponentDefinition(const FaceEdgeList& fedefs,
                                              const std::vector<GroupRef>& gdefs,
                                              bool make_component);

private:
    int FindFreeId(const char* none_free, FunctionRef<bool(int)> is_taken);

    const CDefRef cdef;
    IdTable places; // of faces and edges, in the original list
    std::unordered_set<int> new_ids, new_group_ids;
    FreshIds fresh_ids;
};

// The light form, for edits of materials, texts and notes.
class BaseContentEdit {
public:
    // Of the model that is edited: for faces and groups that get no other.
    static RunState<std::shared_ptr<SourceMaterial>> default_material;

    BaseContentEdit(IOpEditorCallback& callback, std::shared_ptr<SourceMaterial> default_material);
    virtual ~BaseContentEdit() = default;
    BaseContentEdit(const BaseContentEdit&) = delete;

    IOpEditorCallback& GetCallback() const { return callback; }
    // The default material for an empty name, and for one that the model doesn't have.
    std::shared_ptr<SourceMaterial> GetSourceMaterial(const std::string& name) const;
    // Those that are defined, as this edit has left them so far.
    std::vector<CMat> GetMaterialsList() const;
    std::optional<std::vector<CMat>> changed_materials; // none: the edit hasn't changed any
    // What this edit does besides: at the head, before its faces and edges change, the one recorded
    // last first; else after them, in the order of recording.
    void RecordExtraTransaction(SubTransactionRef t, bool head);
    // Strokes to set or delete. All of one edit are applied together, in this order.
    std::shared_ptr<NoteUpdates> _notes_updates; // none: there are none yet
    // By id, what this edit has made of texts so far. None: it deletes that one.
    std::unordered_map<int, TextRef> changed_texts;

    // Everything as one change, or none when nothing changes. Gives new definitions their ids.
    SubTransactionRef BuildTransaction(const CDefRef& cdef, const OtherContentEdits& other_cedits);

protected:
    virtual SubTransactionRef BuildMainTransaction(const CDefRef& cdef);
    virtual SubTransactionRef BuildPostTransaction(const CDefRef& cdef,
                                                   const OtherContentEdits& other_cedits);

private:
    IOpEditorCallback& callback;
    SubTransactionRef extra_transaction_head, extra_transaction_tail;
};

// One corner of a loop, with what the operations on loops keep of the edge that starts there.
struct LoopVertex {
    Vector3d v;
    bool eh = false; // that edge isn't drawn
};

struct FaceDefinitionLoop {
    static std::vector<LoopVertex> GetLoopVertices(const FaceDefinition::Loop& loop);
    static FaceDefinition::Loop Build(std::span<const LoopVertex> vertices);
};

class ContentEdit final : public BaseContentEdit {
public:
    using Loop = FaceDefinition::Loop;
    static constexpr double EPSILON = POINT_EPSILON;
    static constexpr int NEWID = -1; // of what isn't in the model yet

    // Throws as FaceEdgeCollection does.
    ContentEdit(CDefRef cdef, IOpEditorCallback& callback,
                std::shared_ptr<SourceMaterial> default_material);
    ~ContentEdit() override;

    // ── Changes ──
    // What has been removed stays removed: to bring it back, add a copy.

    void AddFaceEdgeDefinition(const FaceEdgeRef& fedef); // new, with the id NEWID
    void RemoveFaceEdgeDefinition(const FaceEdgeRef& old);
    EdgeRef AddEdgeDefinition(const Vector3d& p1, const Vector3d& p2);
    void AddEdgeIfNotPresent(const Vector3d& p1, const Vector3d& p2); // nor as a face's side
    void AddGroupDefinition(const GroupRef& gdef);
    void RemoveGroupDefinition(const GroupRef& old);
    bool added_any_face = false; // clear it to notice faces that a later step adds

    // ── State ──

    bool FaceEdgeDefinitionIsRemoved(const FaceEdgeRef& fedef) const;
    bool GroupDefinitionIsRemoved(const GroupRef& gdef) const;
    // Of the definition as the edit found it; also what has been removed since. Or none.
    FaceEdgeRef TryGetOriginalFedefById(int id) const;
    GroupRef TryGetOriginalGdefById(int id) const;
    const FaceEdgeCollection& current_cdef() const { return _current_cdef; }
    bool AnyChange() const; // of faces, edges and groups

    // ── Queries. T: FaceEdgeDefinition for all, FaceDefinition, EdgeDefinition ──

    // What the loop adds doesn't come.
    template <class T>
    Walk<std::shared_ptr<T>> EnumFedefs() const;
    // All whose box touches the place, and maybe others: test them.
    template <class T>
    std::vector<std::shared_ptr<T>> EnumFedefs(const Vector3d& p) const;
    template <class T>
    std::vector<std::shared_ptr<T>> EnumFedefs(const Vector3d& p1, const Vector3d& p2) const;
    template <class T>
    std::vector<std::shared_ptr<T>> EnumFedefs(const BBox& bbox) const;

    template <class T>
    std::vector<std::shared_ptr<T>> EnumAddedFedefs() const;
    template <class T>
    std::vector<std::shared_ptr<T>> EnumRemovedOriginalFedefs() const; // in the order of removal
    std::vector<GroupRef> EnumAddedGdefs() const;
    std::vector<GroupRef> EnumRemovedOriginalGdefs() const;

    // Which faces and edges meet where; built when first asked for.
    VertexBVH& bvh_vertex_tree() const;

    // ── Selection ──

    std::shared_ptr<CSelection> csel; // what the edit leaves selected; never none
    void ClearSelection(std::shared_ptr<CSelection> replacement = {});
    std::shared_ptr<const CSelection> last_copied; // what the last copies were made of, or none
    Walk<FaceRef> SelectedFaces() const;
    // The faces or edges that have a selected edge. One with two of them comes twice.
    template <class T>
    Walk<std::shared_ptr<T>> SelectedEdges() const;
    std::vector<SymEdge> SelectedSymEdges() const { return csel->SymEdges(); }
    Walk<FaceEdgeRef> SelectedFacesAndEdges() const; // free-standing edges
    Walk<GroupRef> SelectedGroups() const;

    // ── New definitions, with the id NEWID ──

    // No material: the default one. What `FixUVForTexture` finds missing is added.
    static FaceRef NewFaceDefinition(Loop loop, std::vector<Loop> holes,
                                     const AffineSpace::Plane& plane,
                                     std::shared_ptr<SourceMaterial> mat1 = {},
                                     std::shared_ptr<SourceMaterial> mat2 = {},
                                     std::shared_ptr<const FaceUV> uv1 = {},
                                     std::shared_ptr<const FaceUV> uv2 = {});
    // Textured sides that don't say how their texture lies keep it as it is drawn.
    static void FixUVForTexture(FaceDefinition& fdef);
    static EdgeRef NewEdgeDefinition(const Vector3d& v1, const Vector3d& v2);
    static GroupRef NewGroupDefinition(CDefRef subcdef);
    static TextRef NewTextDefinition();
    // With the plane that its corners give. None: they lie in a line.
    static FaceRef TryCreateFaceDefinition(Loop loop, std::vector<Loop> holes);
    // Corners that were drawn to vertices beside them may stand off the plane: it follows them.
    static void FitPlane(FaceDefinition& fdef);

    // ── Copies, with the id NEWID ──
    // Faces and edges keep all they have: materials, normals, colours, imported triangles.

    static FaceRef Duplicate(const FaceDefinition& fdef);
    static EdgeRef Duplicate(const EdgeDefinition& edef);
    static FaceEdgeRef Duplicate(const FaceEdgeDefinition& fedef);
    static TextRef Duplicate(const TextDefinition& tdef);
    static EdgeRef Duplicate(const EdgeDefinition& edef, const Matrix4x4d& transform);
    // Another group of the same kind: unlocked, without animation and attributes.
    static GroupRef Duplicate(const GroupDefinition& gdef,
                              const Matrix4x4d& transform = Matrix4x4d::identity);
    // The same group, changed: for one that takes its own place. It keeps everything.
    static GroupRef Replacement(const GroupDefinition& gdef,
                                const Matrix4x4d& transform = Matrix4x4d::identity);
    // False: the transform flattens the face, or makes the edge too short. A picture that somebody
    // has fitted to the face moves with it, while one that only repeats stands still. A mirrored
    // face keeps its front on the same side of the body. `frame`: in which the definition stands.
    static bool TryDuplicateIfNotCollapse(FaceRef& fdef, const Matrix4x4d& transform,
                                          const NativeFrame& frame = {});
    static bool TryDuplicateIfNotCollapse(EdgeRef& edef, const Matrix4x4d& transform);
    static bool TryDuplicateIfNotCollapse(FaceEdgeRef& fedef, const Matrix4x4d& transform);
    static FaceRef Reverse(const FaceDefinition& fdef); // turned over, with its materials

    // ── Loops ──
    // Each result keeps which edges aren't drawn, and nothing else.

    static Loop Duplicate(const Loop& loop);
    static Loop Duplicate(const Loop& loop, const Matrix4x4d& transform);
    static Loop Reverse(const Loop& loop);
    static Loop DupInsertNewVertex(const Loop& loop, int index, const Vector3d& v); // 0 to length
    // In place of `remove_count` corners from `index` on. The result begins behind them; to remove
    // all removes none.
    static Loop DupReplaceVertices(const Loop& loop, int index, int remove_count,
                                   std::span<const Vector3d> insert);
    // One loop out of two: round the first, along the chain, round the second, and back. `kill`:
    // how many corners go on each loop, beginning with the doubled one.
    static Loop DupMergeLoops(const Loop& loop1, int index1, const Loop& loop2, int index2,
                              std::span<const Vector3d> extra_chain, int kill);
    static int _wrap(int i, int length); // into 0 to length - 1
    // Seen against the normal; the outer loop of a face is positive, its holes are negative.
    static double SignedArea(const Vector3d& normal, const Loop& loop);
    static double SignedArea(const FaceDefinition& fdef, const Loop& loop)
    {
        return SignedArea(fdef.plane.normal, loop);
    }

protected:
    SubTransactionRef BuildMainTransaction(const CDefRef& cdef) override;
    SubTransactionRef BuildPostTransaction(const CDefRef& cdef,
                                           const OtherContentEdits& other_cedits) override;

private:
    class BVHIndirectFedef;
    SubTransactionRef BuildAutoRemoveCDefsTransaction(const CDefRef& editing_cdef);
    void VisitNear(const BBox& bbox, FunctionRef<void(const FaceEdgeRef&)> visit) const;

    FaceEdgeCollection _current_cdef;
    FaceEdgeList new_fedefs; // also those removed again
    OrderedSet<FaceEdgeRef> removed_fedefs;
    std::vector<GroupRef> new_gdefs;
    OrderedSet<GroupRef> removed_gdefs;
    mutable std::unique_ptr<BVH> bvh_fedef_tree;   // of the original ones
    mutable std::unique_ptr<BVH> added_fedef_tree; // once they are many
    mutable size_t in_added_tree = 0;              // the first so many of new_fedefs
    mutable std::unique_ptr<VertexBVH> _bvh_vertex_tree;
    // What was added and removed before the vertex index was there.
    mutable std::vector<std::pair<bool, FaceEdgeRef>> _bvh_vertex_extra_actions;
};
