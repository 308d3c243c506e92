#include "standalone/C_Group.h"

#include "geometry/SourceMaterial.h"
#include "standalone/C_AddFace.h"
#include "standalone/C_Copy.h"
#include "standalone/C_Pencil.h"
#include "standalone/C_Text.h"

// ── Between two frames ──
// A group's content looks the same in either, its textures, too.

static bool TryTakeAlong(FaceRef& face, const Matrix4x4d& transform)
{
    const FaceRef before = ContentEdit::Duplicate(*face); // with the textures as they lie now
    if (!ContentEdit::TryDuplicateIfNotCollapse(face, transform))
        return false;
    const Matrix4x4d inverse = Matrix4x4d::Inverse(transform);
    face->uv1 = FaceDefinition::TransformUV(before->uv1, inverse);
    face->uv2 = FaceDefinition::TransformUV(before->uv2, inverse);
    return true;
}

static bool TryTakeAlong(FaceEdgeRef& fedef, const Matrix4x4d& transform)
{
    auto face = AsKind<FaceDefinition>(fedef);
    if (!face)
        return ContentEdit::TryDuplicateIfNotCollapse(fedef, transform);
    if (!TryTakeAlong(face, transform))
        return false;
    fedef = face;
    return true;
}

// ── Where a new group has its corner ──

namespace {

struct Box {
    Vector3d min{INFINITY, INFINITY, INFINITY}, max{-INFINITY, -INFINITY, -INFINITY};

    bool IsEmpty() const { return min.x > max.x; }
    void Add(const Vector3d& point) { GrowBox(min, max, point); }
};

// The boxes of definitions, each worked out once.
class Boxes {
public:
    void AddTo(Box& box, const GroupDefinition& gdef)
    {
        const Box inner = Of(*gdef.cdef);
        if (inner.IsEmpty())
            return;
        for (int corner = 0; corner < 8; corner++)
            box.Add(gdef.original_matrix.MultiplyPoint({corner & 1 ? inner.max.x : inner.min.x,
                                                        corner & 2 ? inner.max.y : inner.min.y,
                                                        corner & 4 ? inner.max.z : inner.min.z}));
    }

private:
    Box Of(const ComponentDefinition& cdef)
    {
        auto [known, is_new] = boxes.try_emplace(&cdef);
        if (!is_new)
            return known->second;
        Box box;
        for (const FaceEdgeRef& fedef : cdef.FacesEdges())
            fedef->ForEachVertex([&](const Vector3d& corner) { box.Add(corner); });
        for (auto& [id, gdef] : cdef.subgroups())
            AddTo(box, *gdef);
        return boxes[&cdef] = box;
    }

    std::unordered_map<const ComponentDefinition*, Box> boxes;
};

} // namespace

static Box BoundsOf(const OrderedSet<FaceEdgeRef>& fedefs, const std::vector<GroupRef>& groups)
{
    Box box;
    for (const FaceEdgeRef& fedef : fedefs)
        fedef->ForEachVertex([&](const Vector3d& corner) { box.Add(corner); });
    if (!fedefs.empty())
        return box;
    Boxes boxes;
    for (const GroupRef& gdef : groups)
        boxes.AddTo(box, *gdef);
    return box;
}

// ── On the selection ──

void C_Group::MakeGroup(ContentEdit& cedit, bool make_component)
{
    OrderedSet<FaceEdgeRef> fedefs;
    for (const FaceEdgeRef& fedef : cedit.SelectedFacesAndEdges())
        fedefs.insert(fedef);
    const std::vector<GroupRef> groups = cedit.SelectedGroups().Collect();
    cedit.ClearSelection();
    const Box bounds = BoundsOf(fedefs, groups);
    if (bounds.IsEmpty())
        return;

    const Matrix4x4d into_group = Matrix4x4d::GetTranslationMatrix(-bounds.min);
    FaceEdgeList content;
    for (const FaceEdgeRef& fedef : fedefs) {
        FaceEdgeRef moved = fedef;
        if (!TryTakeAlong(moved, into_group))
            continue;
        cedit.RemoveFaceEdgeDefinition(fedef);
        content.push_back(std::move(moved));
    }
    std::vector<GroupRef> subgroups;
    for (const GroupRef& gdef : groups) {
        cedit.RemoveGroupDefinition(gdef);
        subgroups.push_back(ContentEdit::Replacement(*gdef, into_group));
    }
    const CDefRef cdef =
        FaceEdgeCollection::MakeNewComponentDefinition(content, subgroups, make_component);
    cedit.RecordExtraTransaction(
        std::make_shared<ReplaceComponentDefinitionTransaction>(nullptr, cdef), true);

    const GroupRef group = ContentEdit::NewGroupDefinition(cdef);
    group->original_matrix = Matrix4x4d::GetTranslationMatrix(bounds.min);
    cedit.AddGroupDefinition(group);
    cedit.csel->Add(group);
}

// Each selected group changes, and stays selected.
template <class Change>
static void ReplaceSelectedGroups(ContentEdit& cedit, Change change)
{
    for (const GroupRef& gdef : cedit.SelectedGroups().Collect()) {
        if (cedit.GroupDefinitionIsRemoved(gdef))
            continue; // selected twice
        const GroupRef changed = ContentEdit::Replacement(*gdef);
        if (!change(*changed))
            continue;
        cedit.RemoveGroupDefinition(gdef);
        cedit.AddGroupDefinition(changed);
        cedit.csel->Add(changed);
    }
}

void C_Group::LockGroup(ContentEdit& cedit, bool locked)
{
    ReplaceSelectedGroups(cedit, [&](GroupDefinition& gdef) {
        gdef.locked = locked;
        return true;
    });
}

void C_Group::TurnGroupIntoComponent(ContentEdit& cedit)
{
    ReplaceSelectedGroups(cedit, [&](GroupDefinition& gdef) {
        if (gdef.cdef->is_component_instance)
            return false;
        gdef.cdef = DuplicateComponentDefinition(*gdef.cdef);
        gdef.cdef->is_component_instance = true;
        cedit.RecordExtraTransaction(
            std::make_shared<ReplaceComponentDefinitionTransaction>(nullptr, gdef.cdef), true);
        return true;
    });
}

// ── By id ──

void C_Group::Explode(ContentEdit& cedit, int id)
{
    const GroupRef gdef = cedit.TryGetOriginalGdefById(id);
    if (!gdef || cedit.GroupDefinitionIsRemoved(gdef))
        return;
    cedit.RemoveGroupDefinition(gdef);
    const Matrix4x4d& placement = gdef->original_matrix;
    const ComponentDefinition& cdef = *gdef->cdef;
    // What has no material of its own showed the group's, and keeps it.
    auto paint = [&](std::shared_ptr<SourceMaterial>& own) {
        if ((!own || own->is_default_material) && gdef->material)
            own = gdef->material;
    };
    for (const FaceEdgeRef& fedef : cdef.FacesEdges())
        if (auto edge = fedef->IfEdge())
            C_Copy::DrawLike(cedit, *edge, placement.MultiplyPoint(edge->v1),
                             placement.MultiplyPoint(edge->v2), nullptr);
    for (const FaceEdgeRef& fedef : cdef.FacesEdges()) {
        auto face = AsKind<FaceDefinition>(fedef);
        if (!face)
            continue;
        const std::vector<SymEdge> drawn_sides = face->EnumNonHiddenEdges();
        face = ContentEdit::Duplicate(*face);
        paint(face->mat1); // before it is moved, which keeps the picture that shows: the group's
        paint(face->mat2);
        if (TryTakeAlong(face, placement))
            C_AddFace::InsertNewFace(cedit, face, nullptr);
        else
            for (const SymEdge& side : drawn_sides)
                C_Pencil::AddEdgeOnly(cedit, placement.MultiplyPoint(side.v1),
                                      placement.MultiplyPoint(side.v2));
    }
    for (const TextRef& tdef : cdef.text_definitions) {
        C_Text text(cedit.current_cdef().Definition());
        text.new_tdef = ContentEdit::Duplicate(*tdef);
        text.new_tdef->TransformText(placement);
        text.Apply(cedit);
    }
    for (auto& [inner_id, inner] : cdef.subgroups()) {
        const GroupRef freed = ContentEdit::Replacement(*inner, placement);
        paint(freed->material);
        cedit.AddGroupDefinition(freed);
    }
}

// ── By name ──

CDefRef C_Group::TryFindCDefByName(IOpEditorCallback& callback, const std::string& name)
{
    if (name.empty())
        return nullptr; // the model itself has no name
    for (CDefRef& cdef : callback.Th_EnumAllCDefs())
        if (cdef->cdef_name == name)
            return std::move(cdef);
    return nullptr;
}

// What becomes of each placement of a definition, wherever it is.
template <class Change>
static void ChangePlacements(BaseContentEdit& cedit, const CDefRef& cdef, bool head, Change change)
{
    for (const CDefRef& parent : cedit.GetCallback().Th_EnumAllCDefs()) {
        FacesEdgesTransaction::GroupChanges changes;
        for (auto& [id, gdef] : parent->subgroups())
            if (gdef->cdef == cdef)
                changes.emplace_back(id, change(*gdef));
        if (!changes.empty())
            cedit.RecordExtraTransaction(
                std::make_shared<FacesEdgesTransaction>(parent, FaceEdgeList(), std::vector<int>(),
                                                        std::move(changes)),
                head);
    }
}

void C_Group::DeleteComponent(BaseContentEdit& cedit, const std::string& name)
{
    const CDefRef cdef = TryFindCDefByName(cedit.GetCallback(), name);
    if (!cdef)
        return;
    ChangePlacements(cedit, cdef, true, [](const GroupDefinition&) { return GroupRef(); });
    cedit.RecordExtraTransaction(
        std::make_shared<ReplaceComponentDefinitionTransaction>(cdef, nullptr), false);
}

void C_Group::RenameComponent(BaseContentEdit& cedit, const std::string& name,
                              const std::string& new_name)
{
    const CDefRef cdef = TryFindCDefByName(cedit.GetCallback(), name);
    if (!cdef || name == new_name)
        return;
    const CDefRef renamed = DuplicateComponentDefinition(*cdef);
    cedit.RecordExtraTransaction(
        std::make_shared<ReplaceComponentDefinitionTransaction>(nullptr, renamed, new_name), true);
    ChangePlacements(cedit, cdef, false, [&](const GroupDefinition& gdef) {
        const GroupRef placed = ContentEdit::Replacement(gdef);
        placed->group_id = gdef.group_id;
        placed->cdef = renamed;
        return placed;
    });
    // Last, since a group that is open in it closes first.
    cedit.RecordExtraTransaction(
        std::make_shared<ReplaceComponentDefinitionTransaction>(cdef, nullptr), false);
}

// ── Axes ──

Matrix4x4d C_Group::GetAxesMatrix(const Vector3d& new_origin, const Vector3d& new_x,
                                  const Vector3d& new_y, const Vector3d& new_z)
{
    Matrix4x4d axes = Matrix4x4d::GetTranslationMatrix(new_origin);
    const Vector3d rows[] = {new_x, new_y, new_z};
    for (int row = 0; row < 3; row++)
        for (int column = 0; column < 3; column++)
            axes(row, column) = rows[row][column];
    return axes;
}
