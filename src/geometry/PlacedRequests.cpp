// Requests on what stands in the model: replaced materials, components that turn to the user,
// hiding, animation numbers, and copies for tools.

#include "core/SceneLoader.h"
#include "engine/gpu/Mesh.h"
#include "geometry/AbstractGeometry.h"
#include "geometry/GeomBkgndThreadState.h"
#include "geometry/Geometry.h"
#include "geometry/IModelFeed.h"
#include "geometry/SourceMaterial.h"

using engine::Vector3;

// ── Replaced materials ──

void GeomBkgndThread::RApplyMaterialReplacements(std::shared_ptr<MaterialUpdates> matupdates)
{
    PushRequest(
        [this, matupdates] {
            // Swapping under the lock takes the whole batch at once. When several requests are
            // queued for the same updates, the first does the work and the others find an empty
            // list and return.
            std::vector<std::shared_ptr<HSMaterial>> old_materials;
            bool must_walk;
            {
                std::lock_guard hold(matupdates->lock);
                old_materials.swap(matupdates->old_materials);
                must_walk = std::exchange(matupdates->must_walk, false);
            }
            if (old_materials.empty())
                return;
            auto& feed = *geometry.huge_sketch;
            feed.Th_ReplaceMaterialsStart(old_materials);
            // Guarded, so that Th_ReplaceMaterialsDone still follows Th_ReplaceMaterialsStart when
            // the walk throws.
            if (must_walk)
                engine::Guarded([&] { Th_RemoveAndRecreate(); });
            feed.Th_ReplaceMaterialsDone();
        },
        true);
}

// Faces of a replaced material leave the renderer and come back with the new one.
void GeomBkgndThread::Th_RemoveAndRecreate()
{
    auto& feed = *geometry.huge_sketch;
    std::vector<std::shared_ptr<ComponentDefinition>> all{geometry.topggeom->gdef->cdef};
    std::unordered_set<const ComponentDefinition*> seen{all[0].get()};
    // The list grows while it is walked, hence the index instead of an iterator. A definition
    // placed many times is visited once, thanks to seen, and its placed groups are all handled in
    // that visit.
    for (size_t i = 0; i < all.size(); i++) {
        for (auto& ggeom : all[i]->rendered_groups.All()) {
            std::unique_ptr<IGroupFeed> group_feed;
            const auto rendered = ggeom->Th_RenderedGeometries();
            if (!rendered.geometries)
                continue;
            std::shared_ptr<AbstractGeometryList> without_refused;
            for (size_t g = 0; g < rendered.geometries->size(); g++) {
                auto& geom = (*rendered.geometries)[g];
                // Only faces that the renderer has just given up because of a replaced material go
                // on from here.
                if (!geom || !geom->drawn_name ||
                    !feed.Th_RemoveFaceIfReplacedMaterial(geom->drawn_name))
                    continue;
                // The old name no longer stands for anything drawn, so it is cleared before the
                // face is filled again.
                geom->drawn_name = {};
                if (!group_feed)
                    group_feed = feed.Th_FeedGroup(ggeom);
                if (group_feed->FillFaceMesh(static_cast<FaceGeometry&>(*geom))) {
                    // The number belongs to the drawn mesh, so a new mesh has to be given it
                    // again. Groups with 0 or 1 stand still and need nothing.
                    if (ggeom->hs_anim > 1)
                        feed.Th_SetAnimation(geom->drawn_name, ggeom->hs_anim);
                    continue;
                }
                // The face was refused. The list is copied once, at the first refusal, and the
                // original stays as it is for whoever still holds it. The slot is set to null and
                // not erased, so that the places of the others still match the index of this loop.
                if (!without_refused)
                    without_refused = std::make_shared<AbstractGeometryList>(*rendered.geometries);
                state->index.Remove({geom});
                (*without_refused)[g] = nullptr;
            }
            if (without_refused) {
                ggeom->Th_UpdateRenderedGeometries(without_refused, rendered.version);
                // The edges profile is built again because the group's list of faces has changed.
                if (ggeom->is_active_rec())
                    state->walk.BuildEdgesProfile(*ggeom);
            }
        }
        for (auto& [id, gdef] : all[i]->subgroups())
            if (seen.insert(gdef->cdef.get()).second)
                all.push_back(gdef->cdef);
    }
    feed.Th_FlushAfterAnimate();
}

// ── Components that always face the user ──

namespace {

constexpr float SMALLEST = std::numeric_limits<float>::min();

// The turn that makes a placed component face a point; none when it is flat or too near.
std::optional<float> AngleTowards(const GroupGeometry& ggeom, Vector3 towards)
{
    // Uses the placement without its present turn, so the result is an absolute angle and doesn't
    // add up from one request to the next.
    const Matrix4x4d placement = ggeom.Parent()->matrix() * ggeom.gdef->original_matrix;
    const Vector3 up = placement.Upwards();
    const float up2 = glm::dot(up, up);
    if (up2 < 1e-10f)
        return std::nullopt;
    auto across_up = [&](Vector3 v) {
        return up2 < SMALLEST ? v : v - up * (glm::dot(v, up) / up2);
    };
    Vector3 x = across_up(placement.Sideways());
    if (glm::dot(x, x) < 1e-10f)
        return std::nullopt;
    x = engine::Normalized(x);
    // The angle is 0 when the point lies on the side opposite to w. With x = (1,0,0) and up =
    // (0,1,0), w is (0,0,1): for a component at the origin, a point at (0,0,-5) gives d = (0,0,5)
    // and angle 0, a point at (-5,0,0) gives d = (5,0,0) and a quarter turn.
    const Vector3 w = engine::Normalized(glm::cross(x, up));
    const Vector3 d = across_up(placement.ExtractPosition() - towards);
    // Closer than a thousandth of a unit, measured across the up axis, the direction would be
    // arbitrary. A point straight above or below ends here too.
    if (glm::dot(d, d) < 1e-6f)
        return std::nullopt;
    return std::atan2(glm::dot(d, x), glm::dot(d, w));
}

// Tells whether a placed component may be turned by itself. The top has no parent and can't;
// hidden groups, opened ones and those next to or around an open group are left as they are.
bool CanAutoOrient(const GroupWalk& walk, const GroupGeometry& ggeom)
{
    const auto parent = ggeom.Parent();
    if (!parent || walk.MayBeParentOfOpenedGroup(*parent->gdef) ||
        ggeom.visibility == GroupGeometry::Visibility::Hidden || ggeom.gdef->cdef->native_transform)
        return false;
    // Starts at the parent, since the component's own definition does face the camera.
    for (auto above = parent; above; above = above->Parent())
        if (above->gdef->cdef->CfAlwaysFacingCamera())
            return false; // turns as a whole
    return true;
}

} // namespace

void GeomBkgndThread::RReorientComponentInstances(Vector3 towards)
{
    static constexpr size_t AT_MOST = 50;
    if (shutdown)
        return;
    // Doesn't wait for the lock: while an update is in progress or the geometry is being written,
    // the request is put off.
    auto access = geometry.TryReadAccess();
    if (state->in_progress || !access)
        return MarkPendingReorient(towards);

    // Shared pointers keep the groups alive until the request runs, even if they leave the model
    // before that.
    std::vector<std::pair<float, std::shared_ptr<GroupGeometry>>> instances;
    for (auto& cdef : access->ComponentsAlwaysFacingCamera())
        for (auto& ggeom : cdef->rendered_groups.All())
            if (CanAutoOrient(state->walk, *ggeom))
                instances.emplace_back(ggeom->RoughEstimateOfDistanceSqr(towards), ggeom);
    if (instances.empty())
        return;

    RStartUpdate({});
    PushRequest(
        [this, towards, instances = std::move(instances)]() mutable {
            // The nearest come first, so that the limit drops the farthest: of 80 instances the 50
            // nearest are turned and 30 keep the angle they have.
            std::stable_sort(instances.begin(), instances.end(),
                             [](auto& a, auto& b) { return a.first < b.first; });
            instances.resize(std::min(instances.size(), AT_MOST));
            for (auto& [distance, ggeom] : instances) {
                // A request before this one may have removed it.
                if (!ggeom->gdef->cdef->rendered_groups.Contains(*ggeom) ||
                    !CanAutoOrient(state->walk, *ggeom))
                    continue;
                // Without an angle the component stays as it was turned last.
                if (auto angle = AngleTowards(*ggeom, towards))
                    state->walk.UpdateOrientationAngleRec(ggeom, *angle);
            }
        },
        true);
    RFlush(true);
}

void GeomBkgndThread::MarkPendingReorient(Vector3 towards)
{
    // One event is enough for many calls. Later ones only replace the point, so the event uses the
    // latest.
    auto& pending = state->pending_reorient_component_instances;
    if (!pending)
        SceneLoader::OneShotEvent([weak = weak_from_this()] {
            auto self = weak.lock();
            if (!self)
                return;
            // Emptied before the call, because MarkPendingReorient posts a new event only when
            // nothing is pending. If the point were still there, putting it off again would lose
            // it.
            if (auto target =
                    std::exchange(self->state->pending_reorient_component_instances, std::nullopt))
                self->RReorientComponentInstances(*target); // which may put it off again
        });
    pending = towards;
}

// ── Hiding ──

void GeomBkgndThread::RHideTemporarily(AbstractGeometryList geoms)
{
    PushRequest(
        [this, geoms = std::move(geoms)] {
            auto& feed = *geometry.huge_sketch;
            // Names are looked at when the request runs, as earlier requests may have drawn a face
            // anew or removed it.
            for (auto& geom : geoms)
                if (geom && geom->drawn_name)
                    feed.Th_HideTemporarily(geom->drawn_name);
            feed.Th_Flush();
        },
        true);
}

void GeomBkgndThread::RUnhideAll()
{
    PushRequest(
        [this] {
            geometry.huge_sketch->Th_UnhideAll();
            geometry.huge_sketch->Th_Flush();
        },
        true);
}

void GeomBkgndThread::FlushPendingBVHTreeRemoves()
{
    state->index.FlushPendingRemoves();
}

// ── Animation numbers ──

void GeomBkgndThread::RSetAnimation(std::shared_ptr<GroupGeometry> root_ggeom, uint8_t old_anim,
                                    uint8_t new_anim)
{
    PushRequest(
        [this, root_ggeom, old_anim, new_anim] {
            // A number outside the table throws here, before any group has changed.
            auto& animated = state->animated_groups.at(new_anim);
            // 1 stands still as well, but casts no shadow.
            auto matches = [&](uint8_t anim) {
                // From 0 to 5, groups with 0 and with 1 both change; from 5 to 0, only those with
                // 5.
                return anim == old_anim || (old_anim == 0 && anim == 1);
            };
            std::vector<std::shared_ptr<GroupGeometry>> open{root_ggeom};
            while (!open.empty()) {
                auto ggeom = std::move(open.back());
                open.pop_back();
                // A group with another number ends the descent, so what is below it keeps its own
                // animation.
                if (!matches(ggeom->hs_anim))
                    continue;
                // RCancelAnimations finds the group again through this list. The entry doesn't
                // keep it alive.
                animated.push_back(ggeom);
                state->walk.SetGroupAnim(*ggeom, new_anim);
                open.insert(open.end(), ggeom->children.begin(), ggeom->children.end());
            }
            geometry.huge_sketch->Th_FlushAfterAnimate();
        },
        true);
}

void GeomBkgndThread::RCancelAnimations(int old_anim)
{
    PushRequest(
        [this, old_anim] {
            bool changed = false;
            // The list is emptied as it is taken. Groups that are gone or have been given another
            // number since are skipped, so that a newer animation isn't stopped.
            for (auto& animated : std::exchange(state->animated_groups.at(old_anim), {})) {
                auto ggeom = animated.lock();
                if (!ggeom || ggeom->hs_anim != old_anim)
                    continue;
                // Brings back the difference that RSetAnimation dropped when it treated 0 and 1
                // alike.
                state->walk.SetGroupAnim(*ggeom, ggeom->no_casts_shadows() ? 1 : 0);
                changed = true;
            }
            if (changed)
                geometry.huge_sketch->Th_FlushAfterAnimate();
        },
        true);
}

// ── Copies ──

void GeomBkgndThread::RExtractToNewMesh(AbstractGeometryList geoms,
                                        engine::Ref<engine::MeshHolder> mf,
                                        std::function<void()> back_in_main_thread)
{
    struct Extracted {
        std::vector<Vector3> vertices;
        std::vector<int> triangles, stems;
    };
    // Called once for each request, whether the copy succeeds, fails or is never queued, so the
    // caller's action runs in each case.
    auto back =
        [mf, action = std::move(back_in_main_thread)](std::shared_ptr<const Extracted> extracted) {
            SceneLoader::OneShotEvent([mf, action, extracted] {
                if (action)
                    action();
                // After a failure the holder keeps the mesh it had.
                if (!mf || !extracted)
                    return;
                auto mesh = engine::Mesh::Create();
                mesh->vertices = extracted->vertices;
                auto indices = [](const std::vector<int>& list) {
                    return std::vector<uint32_t>(list.begin(), list.end());
                };
                // Both lists index the same vertices: faces as triangles, stems as lines.
                mesh->sub_meshes = {{engine::Topology::Triangles, indices(extracted->triangles)},
                                    {engine::Topology::Lines, indices(extracted->stems)}};
                mesh->ComputeBounds();
                mesh->Changed();
                mf->mesh = mesh;
            });
        };
    // The request gets a copy of back, because it is still needed here when the queue refuses.
    const bool queued = TryPushRequest(
        [this, geoms = std::move(geoms), back] {
            auto extracted = std::make_shared<Extracted>();
            std::vector<DrawnName> names;
            for (auto& geom : geoms)
                if (geom && geom->drawn_name)
                    names.push_back(geom->drawn_name);
            const bool done = engine::Guarded([&] {
                geometry.huge_sketch->Th_ExtractMeshMinimal(names, extracted->vertices,
                                                            extracted->triangles, extracted->stems);
            });
            // A copy that broke off halfway is dropped as a whole.
            back(done ? extracted : nullptr);
        },
        true);
    if (!queued)
        back(nullptr);
}
