// The root of a model: its life, its locks, its definitions and the opened group. What readers ask
// about the content: GeometryQueries.cpp. Edge settings: EdgeSettings.cpp.

#include "geometry/Geometry.h"

#include <malloc.h>

#include "core/BkgndThread.h"
#include "core/RunState.h"
#include "core/SceneLoader.h"
#include "geometry/GeomBkgndThread.h"
#include "geometry/IModelFeed.h"

namespace {
RunState<Published<std::weak_ptr<Geometry>>> current_geometry;
}

// ── Life ──

Geometry::Geometry(std::shared_ptr<IModelFeed> huge_sketch,
                   std::shared_ptr<SourceMaterial> default_material, bool tutorial)
    : huge_sketch(std::move(huge_sketch)), default_material(std::move(default_material)),
      tutorial(tutorial)
{
}

std::shared_ptr<Geometry> Geometry::Create(std::shared_ptr<IModelFeed> huge_sketch,
                                           std::shared_ptr<SourceMaterial> default_material,
                                           bool tutorial)
{
    std::shared_ptr<Geometry> geometry(
        new Geometry(std::move(huge_sketch), std::move(default_material), tutorial));

    auto top = std::make_shared<GroupDefinition>();
    top->cdef = geometry->Th_FindComponentDefinitionFromId(0, {});
    top->material = geometry->default_material;
    geometry->topggeom = std::make_shared<GroupGeometry>(
        geometry, top, Matrix4x4d::identity, geometry->default_material, false, false, false);
    geometry->topggeom->SetFlag(GroupGeometry::F_IS_ACTIVE_SELF, true);
    geometry->_current_ggeom.Set(geometry->topggeom);
    top->cdef->rendered_groups.Add(geometry->topggeom);

    geometry->bkgnd_thread = std::make_shared<GeomBkgndThread>(*geometry, geometry->bvh_tree);
    geometry->bkgnd_thread->Start();
    geometry->UpdateEdgeStyle();
    return geometry;
}

// What is free stays with the process otherwise, and a headset ends the largest ones.
static void GiveBackMemory(const std::function<bool()>& last_owner_has_gone)
{
    constexpr double LOOK_AGAIN = 0.25, PATIENCE = 20; // seconds; a selection may hold on for long
    for (double waited = 0; !last_owner_has_gone() && waited < PATIENCE; waited += LOOK_AGAIN)
        if (!BkgndThread::Pause(LOOK_AGAIN))
            return;
    malloc_trim(0);
}

void Geometry::Dispose()
{
    if (cgeometry)
        cgeometry->Dispose();
    // A large model takes a while to free. The renderer may belong to the main thread: its last
    // owner is an action there.
    BkgndThread::Start("free model", [self = shared_from_this(), feed = huge_sketch]() mutable {
        const std::weak_ptr<Geometry> content = self;
        const std::weak_ptr<IModelFeed> picture = feed;
        self->TakeApart();
        self.reset();
        SceneLoader::OneShotEvent([feed = std::move(feed)] {});
        GiveBackMemory([&] { return content.expired() && picture.expired(); });
    });
}

Geometry::~Geometry()
{
    TakeApart();
}

// Faces and edges own their group, which lists them, and definitions may stand in a ring. So the
// model doesn't vanish with its last owner: these knots have to be undone.
void Geometry::TakeApart()
{
    std::unique_lock index(bvhtree_rwlock);
    std::unique_lock content(updates_rwlock);
    std::vector<std::shared_ptr<GroupGeometry>> open;
    if (topggeom)
        open.push_back(topggeom);
    while (!open.empty()) {
        auto ggeom = std::move(open.back());
        open.pop_back();
        for (auto& child : ggeom->TakeApart())
            open.push_back(std::move(child));
    }
    for (auto& made : made_definitions)
        if (auto cdef = made.lock()) {
            cdef->ClearSubgroups();
            cdef->rendered_groups.Clear();
        }
    made_definitions.clear();
}

void Geometry::SetCurrent(const std::shared_ptr<Geometry>& geometry)
{
    current_geometry->Set(geometry);
}

// ── Handles ──

Geometry::BVHHandle Geometry::WaitBVHAccess()
{
    std::shared_lock bvhtree(bvhtree_rwlock);
    return {*this, std::move(bvhtree), std::shared_lock(updates_rwlock)};
}

Geometry::BVHHandle Geometry::TryBVHAccess()
{
    std::shared_lock bvhtree(bvhtree_rwlock, std::try_to_lock);
    if (!bvhtree)
        return {*this, {}, {}};
    std::shared_lock updates(updates_rwlock, std::try_to_lock);
    if (!updates)
        return {*this, {}, {}};
    return {*this, std::move(bvhtree), std::move(updates)};
}

Geometry::GeomLock Geometry::WaitGeometryLock()
{
    auto geometry = current_geometry->Get()->lock();
    return geometry ? GeomLock(std::move(geometry)) : GeomLock();
}

// ── The opened group ──

bool Geometry::CurrentGroupIsMoreThanOneLevelDeep() const
{
    const auto current = current_ggeom();
    return current != topggeom && current->Parent() != topggeom;
}

bool Geometry::CurrentGroupIsComponent() const
{
    return current_ggeom()->gdef->cdef->is_component_instance;
}

void Geometry::Th_ChangeCurrentGroup(const std::shared_ptr<GroupGeometry>& new_ggeom)
{
    const auto old = current_ggeom();
    if (old == new_ggeom)
        return;
    old->SetFlag(GroupGeometry::F_IS_ACTIVE_SELF, false);
    new_ggeom->SetFlag(GroupGeometry::F_IS_ACTIVE_SELF, true);
    _current_ggeom.Set(new_ggeom);
}

// ── Definitions by id ──

std::shared_ptr<ComponentDefinition>
Geometry::Th_FindComponentDefinitionFromId(std::optional<int> id, IdentityToken build_flag)
{
    if (id)
        if (auto known = Th_GetComponentDefinition(*id))
            return known;
    auto cdef = std::make_shared<ComponentDefinition>();
    cdef->cdef_id = id;
    cdef->build_flag = build_flag;
    if (id)
        component_definitions.emplace(*id, cdef);
    RememberMade(cdef);
    return cdef;
}

void Geometry::RememberMade(const std::shared_ptr<ComponentDefinition>& cdef)
{
    if (made_definitions.size() == made_definitions.capacity())
        std::erase_if(made_definitions, [](auto& made) { return made.expired(); });
    made_definitions.push_back(cdef);
}

bool Geometry::Th_TryAddComponentDefinition(const std::shared_ptr<ComponentDefinition>& cdef)
{
    cdef->build_flag = {};
    if (!component_definitions.emplace(cdef->cdef_id.value(), cdef).second)
        return false;
    if (cdef->CfAlwaysFacingCamera())
        component_definitions_always_facing_camera.insert(*cdef->cdef_id);
    RememberMade(cdef);
    return true;
}

std::shared_ptr<ComponentDefinition> Geometry::Th_GetComponentDefinition(int cdef_id) const
{
    auto found = component_definitions.find(cdef_id);
    return found == component_definitions.end() ? nullptr : found->second;
}

void Geometry::Th_RemoveComponentDefinitionId(int id)
{
    component_definitions.erase(id);
    component_definitions_always_facing_camera.erase(id);
}

std::vector<std::shared_ptr<ComponentDefinition>> Geometry::Th_EnumAllComponentDefinitions() const
{
    std::vector<std::shared_ptr<ComponentDefinition>> all;
    all.reserve(component_definitions.size());
    for (auto& [id, cdef] : component_definitions)
        all.push_back(cdef);
    return all;
}

OrderedSet<std::shared_ptr<ComponentDefinition>> Geometry::Th_EnumLivingComponentDefinitions() const
{
    OrderedSet<std::shared_ptr<ComponentDefinition>> living;
    for (auto& made : made_definitions)
        if (auto cdef = made.lock())
            living.insert(std::move(cdef));
    return living;
}

void Geometry::Th_ClearGeometry()
{
    Th_ChangeCurrentGroup(topggeom);
    for (auto& cdef : Th_EnumAllComponentDefinitions())
        if (cdef != topggeom->gdef->cdef)
            Th_RemoveComponentDefinitionId(*cdef->cdef_id);
}

void Geometry::Th_SetCDefFlags(ComponentDefinition& cdef, uint8_t value)
{
    cdef.cdef_flags = value;
    if (!cdef.cdef_id)
        return;
    if (cdef.CfAlwaysFacingCamera())
        component_definitions_always_facing_camera.insert(*cdef.cdef_id);
    else
        component_definitions_always_facing_camera.erase(*cdef.cdef_id);
}
