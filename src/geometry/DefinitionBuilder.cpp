#include "geometry/DefinitionBuilder.h"

#include "geometry/GeomBkgndThreadState.h"
#include "geometry/Geometry.h"
#include "geometry/IModelFeed.h"
#include "geometry/InParallel.h"
#include "geometry/NativeTransform.h"
#include "geometry/SourceMaterial.h"
#include "geometry/TextDefinition.h"

using Loop = FaceDefinition::Loop;

static bool SkipsContent(const Geometry& geometry, int cdef_id)
{
    const auto cdef = geometry.Th_GetComponentDefinition(cdef_id);
    return cdef && cdef->CfSkippedContent();
}

DefinitionBuilder::DefinitionBuilder(GeomBkgndThread& thread, const DefinitionRecord& record,
                                     Turn turn)
    : thread(thread), record(record), turn(turn), incremental(!record.flags),
      skipped_content(incremental ? SkipsContent(thread.geometry, record.cdef_id)
                                  : *record.flags & ComponentDefinition::CF_SKIPPED_CONTENT),
      content(thread, record, source_edges, turn)
{
}

// Edits here name what they change by its id. Where ids repeat, as those of curves and meshes do,
// the first one keeps it.
static void MakeIdsUnique(const std::vector<int*>& ids)
{
    std::vector<int> sorted;
    sorted.reserve(ids.size());
    for (const int* id : ids)
        sorted.push_back(*id);
    if (!std::ranges::is_sorted(sorted))
        std::ranges::sort(sorted);
    if (sorted.empty() || (sorted[0] > 0 && std::ranges::adjacent_find(sorted) == sorted.end()))
        return; // the usual case

    std::unordered_set<int> taken;
    std::vector<int*> others;
    for (int* id : ids)
        if (*id <= 0 || !taken.insert(*id).second)
            others.push_back(id);
    int free = 1;
    for (int* id : others) {
        while (!taken.insert(free).second)
            free++;
        *id = free;
    }
}

void DefinitionBuilder::Read()
{
    if (skipped_content)
        return;
    size_t begin = 0;
    if (incremental)
        for (int id : QEntity(record.Payload()).ParseRemovalList(begin))
            removed_ids.insert(id);
    replaced_ids = removed_ids;
    for (auto& dyncomp : record.dyncomps)
        dyn_comp_attrs[dyncomp.id] =
            dyncomp.attrs.empty() ? nullptr : std::make_shared<DynCompAttrs>(dyncomp.attrs);

    const auto limits = content.CollectEdges(begin, incremental ? &replaced_ids : nullptr);
    const int parts = static_cast<int>(limits.size()) - 1;
    std::vector<EntityReader> others(parts - 1, EntityReader(thread, record, source_edges, turn));
    InParallel(parts, [&](int part) {
        auto& reader = part == 0 ? content : others[part - 1];
        reader.Read(limits[part], limits[part + 1]);
    });
    (others.empty() ? content : others.back()).AddStandaloneEdges();
    content.Append(std::move(others));
    if (thread.geometry.cgeometry && !incremental) {
        std::vector<int*> ids, group_ids;
        ids.reserve(content.faces_edges.size());
        for (auto& fedef : content.faces_edges)
            ids.push_back(&fedef->entity_id);
        for (auto& placement : content.placements)
            group_ids.push_back(&placement.entity_id);
        MakeIdsUnique(ids);
        MakeIdsUnique(group_ids);
    }
}

void DefinitionBuilder::Apply()
{
    auto& state = *thread.state;
    const auto cdef = state.walk.FindCDef(record.cdef_id);
    TakeTurn(*cdef);
    cdef->cdef_name = record.name;
    if (record.flags)
        thread.geometry.Th_SetCDefFlags(*cdef, static_cast<uint8_t>(*record.flags));
    cdef->Th_SetExternalCDefBounds(record.bounds_estimate);

    const IdentityToken old_version = cdef->face_edge_definitions_version;
    cdef->face_edge_definitions_version = IdentityToken::New();

    const auto old_subgroups = cdef->subgroups();
    if (incremental && !skipped_content) {
        const int old_size = static_cast<int>(cdef->FacesEdges().size());
        auto removes = RemoveReplaced(*cdef);
        if (old_version)
            state.walk.RecordChange(
                old_version, {old_size, cdef->face_edge_definitions_version, std::move(removes)});
    } else {
        for (auto& fedef : cdef->FacesEdges())
            fedef->entity_id = 0; // who still holds one must not take it for its successor
        cdef->ClearSubgroups();
        cdef->text_definitions.clear();
        cdef->face_edge_definitions.emplace();
    }

    if (skipped_content) {
        AddSkippedContentFrame(*cdef);
    } else {
        auto& list = *cdef->face_edge_definitions;
        if (list.empty()) {
            content.faces_edges.shrink_to_fit(); // it may stay for hours
            list = std::move(content.faces_edges);
        } else {
            list.insert(list.end(), content.faces_edges.begin(), content.faces_edges.end());
        }
        if (!content.texts.empty())
            thread.geometry.any_text_note = true;
        std::move(content.texts.begin(), content.texts.end(),
                  std::back_inserter(cdef->text_definitions));
        for (auto& placement : content.placements) {
            auto known = old_subgroups.find(placement.entity_id);
            auto gdef = known == old_subgroups.end() ? nullptr : known->second;
            if (placement.is_image)
                ApplyImage(*cdef, placement, std::move(gdef));
            else
                ApplyGroup(*cdef, placement, std::move(gdef));
        }
        state.stat_gdefbytes += record.rawdata.size();
        state.stat_fdefs += content.read_faces;
        state.stat_edefs += content.read_edges;
    }
    state.walk.ContentArrived(cdef, incremental);
}

// What depends on the records before.
void DefinitionBuilder::TakeTurn(const ComponentDefinition& cdef)
{
    for (size_t i = 0; i < content.material_uses.size(); i++)
        if (content.material_uses[i] > 0)
            record.materials->at(i)->usage_count += content.material_uses[i];
    for (auto [begin, end] : content.meshes) {
        const auto z_shift =
            thread.geometry.huge_sketch->GuessZShifts(thread.state->random_counter_meshes());
        for (size_t i = begin; i < end; i++)
            static_cast<FaceDefinition&>(*content.faces_edges[i]).hs_face_zshift = z_shift;
    }
    if (!cdef.native_transform)
        return;
    for (auto& fedef : content.faces_edges)
        NativeTransform::Apply(cdef, *fedef);
    for (auto& text : content.texts)
        NativeTransform::Apply(cdef, *text);
}

// Which members of the old list are gone.
std::vector<int> DefinitionBuilder::RemoveReplaced(ComponentDefinition& cdef)
{
    for (int id : removed_ids)
        if (auto gdef = cdef.Subgroup(id))
            cdef.RemoveSubgroup(*gdef);

    std::vector<int> removes;
    if (!cdef.face_edge_definitions)
        cdef.face_edge_definitions.emplace();
    auto& list = *cdef.face_edge_definitions;
    size_t kept = 0;
    for (size_t i = 0; i < list.size(); i++)
        if (replaced_ids.contains(list[i]->entity_id)) {
            list[i]->entity_id = 0;
            removes.push_back(static_cast<int>(i));
        } else if (kept++ != i) {
            list[kept - 1] = std::move(list[i]);
        }
    list.resize(kept);
    std::erase_if(cdef.text_definitions,
                  [&](auto& text) { return replaced_ids.contains(text->entity_id); });
    return removes;
}

void DefinitionBuilder::ApplyGroup(ComponentDefinition& cdef, const Placement& placement,
                                   std::shared_ptr<GroupDefinition> gdef)
{
    const auto child = thread.state->walk.FindCDef(placement.child_id);
    child->is_component_instance = placement.flags & QEntity::FL_GROUP_IS_COMPONENT;
    Matrix4x4d matrix = placement.matrix;
    NativeTransform::Apply(cdef, matrix);
    NativeTransform::ApplyReversed(*child, matrix);
    const bool no_casts = placement.more & QEntity::FL_GROUPMORE_NO_CASTS_SHADOWS;
    const bool no_receives = placement.more & QEntity::FL_GROUPMORE_NO_RECEIVES_SHADOWS;
    auto found = dyn_comp_attrs.find(placement.entity_id);
    const auto attrs = found == dyn_comp_attrs.end() ? nullptr : found->second;

    // The same entry tells the walk that nothing has changed in the model.
    if (!gdef || gdef->cdef != child || gdef->original_matrix != matrix ||
        gdef->material != placement.material || gdef->no_casts_shadows != no_casts ||
        gdef->no_receives_shadows != no_receives ||
        gdef->AreEdgesHidden() != GroupDefinition::AreEdgesHidden(attrs.get())) {
        gdef = std::make_shared<GroupDefinition>();
        gdef->cdef = child;
        gdef->group_id = placement.entity_id;
        gdef->original_matrix = matrix;
        gdef->no_casts_shadows = no_casts;
        gdef->no_receives_shadows = no_receives;
        gdef->material = placement.material;
        thread.state->stat_gdefs++;
    }
    gdef->animation = placement.animation;
    gdef->group_layer = placement.layer;
    gdef->dyn_comp_attrs = attrs;
    gdef->locked = placement.flags & QEntity::FL_GROUP_LOCKED;
    cdef.AddSubgroup(std::move(gdef));
}

// A picture is a rectangle in a definition of its own, as large as its material says.
void DefinitionBuilder::ApplyImage(ComponentDefinition& cdef, const Placement& placement,
                                   std::shared_ptr<GroupDefinition> gdef)
{
    Matrix4x4d matrix = placement.matrix;
    NativeTransform::Apply(cdef, matrix);
    const bool no_casts = placement.more & QEntity::FL_GROUPMORE_NO_CASTS_SHADOWS;
    const bool no_receives = placement.more & QEntity::FL_GROUPMORE_NO_RECEIVES_SHADOWS;
    if (!gdef || !gdef->cdef->is_image || gdef->original_matrix != matrix ||
        gdef->no_casts_shadows != no_casts || gdef->no_receives_shadows != no_receives) {
        gdef = std::make_shared<GroupDefinition>();
        gdef->cdef = thread.state->walk.FindCDef(std::nullopt);
        gdef->group_id = placement.entity_id;
        gdef->original_matrix = matrix;
        gdef->no_casts_shadows = no_casts;
        gdef->no_receives_shadows = no_receives;
    }
    gdef->group_layer = placement.layer;
    gdef->material = thread.geometry.default_material;

    auto& picture = *gdef->cdef;
    const auto& srcmat = placement.material;
    const double w = srcmat->width_meters, h = srcmat->height_meters;
    const std::array<Vector3d, 4> corners{{{0, 0, 0}, {0, 0, h}, {w, 0, h}, {w, 0, 0}}};
    const std::array<uint16_t, 4> flags{Loop::EDGE_NOT_DRAWN, Loop::EDGE_NOT_DRAWN,
                                        Loop::EDGE_NOT_DRAWN, Loop::EDGE_NOT_DRAWN};
    auto face = std::make_shared<FaceDefinition>(
        1, Loop(corners, flags), std::vector<Loop>(),
        AffineSpace::Plane::FromPointAndNormal({0, 0, 0}, {0, -1, 0}), srcmat, srcmat);
    constexpr float INCHES = 39.37008f;
    face->uv1 = face->uv2 = std::make_shared<FaceUV>(
        FaceUV{{{0, 0, 1}, {INCHES, 0, 0}, {0, INCHES, 0}, {0, INCHES, 0}}});
    picture.face_edge_definitions = FaceEdgeList{std::move(face)};
    picture.face_edge_definitions_version = IdentityToken::New();
    picture.ClearThisLevelBounds();
    picture.ClearGlobalBounds();
    picture.is_image = true;
    picture.build_flag = thread.state->walk.GotData();
    // The entry may be the old one, and then the walk looks for this mark.
    for (auto& ggeom : picture.rendered_groups.All())
        ggeom->SetFlag(GroupGeometry::F_NEEDS_UPDATE, true);
    cdef.AddSubgroup(std::move(gdef));
}

void DefinitionBuilder::AddSkippedContentFrame(ComponentDefinition& cdef)
{
    if (cdef.d_external_cdef_bounds.size() < 2)
        return;
    const Vector3d &min = cdef.d_external_cdef_bounds[0], &max = cdef.d_external_cdef_bounds[1];
    auto corner = [&](int bits) {
        return Vector3d{bits & 1 ? max.x : min.x, bits & 2 ? max.y : min.y,
                        bits & 4 ? max.z : min.z};
    };
    for (int axis = 1; axis <= 4; axis *= 2)
        for (int bits = 0; bits < 8; bits++) {
            if (bits & axis)
                continue;
            auto edge = std::make_shared<EdgeExtraDefinition>(
                1, corner(bits), corner(bits | axis), false,
                static_cast<uint8_t>(EdgeColor::SkippedContentFrame));
            NativeTransform::Apply(cdef, *edge);
            cdef.face_edge_definitions->push_back(std::move(edge));
        }
}
