/*
 * Stands between the geometry code and what draws it. Calls about faces, materials and flushing go
 * on to the big meshes, and those about looks go to the renderer if there is one. The work done
 * here is of three kinds: it feeds the outline edges of placed faces to the profile builder, turns
 * face definitions into triangles through a small cache, and gives groups their z shift. Outlines
 * are either built for a whole group or renewed around changed leaves, and both ways walk the
 * edges with the same helper, so an edge yields the same corners each time.
 */
#include "render/ModelFeed.h"

#include "geometry/AbstractGeometry.h"
#include "geometry/GeomBkgndThread.h"
#include "geometry/Geometry.h"
#include "render/EdgeColors.h"
#include "render/GeomGroup.h"
#include "render/Slivers.h"

using namespace engine;

std::unique_ptr<IGroupFeed> ModelFeed::Th_FeedGroup(std::shared_ptr<GroupGeometry> ggeom)
{
    return std::make_unique<GeomGroup>(*this, std::move(ggeom));
}

void ModelFeed::Th_Remove(DrawnName name)
{
    meshes->Th_Remove(name);
}

void ModelFeed::Th_HideTemporarily(DrawnName name)
{
    meshes->Th_HideTemporarily(name);
}

void ModelFeed::Th_UnhideAll()
{
    meshes->Th_UnhideAll();
}

void ModelFeed::Th_SetAnimation(DrawnName name, uint8_t anim)
{
    meshes->Th_SetAnimation(name, anim);
}

void ModelFeed::Th_ExtractMeshMinimal(std::span<const DrawnName> names,
                                      std::vector<Vector3>& vertices, std::vector<int>& triangles,
                                      std::vector<int>& stems)
{
    meshes->Th_ExtractMeshMinimal(names, vertices, triangles, stems);
}

void ModelFeed::Th_ReplaceMaterialsStart(
    const std::vector<std::shared_ptr<HSMaterial>>& old_materials)
{
    meshes->Th_ReplaceMaterialsStart({old_materials.begin(), old_materials.end()});
}

bool ModelFeed::Th_RemoveFaceIfReplacedMaterial(DrawnName name)
{
    return meshes->Th_RemoveFaceIfReplacedMaterial(name);
}

void ModelFeed::Th_ReplaceMaterialsDone()
{
    meshes->Th_ReplaceMaterialsDone();
}

// Each edge of a placed face that may be an outline, as ProfileBuilder::AddEdge takes it.
template <class F>
static void ForEachOutline(const GroupGeometry& ggeom, const AbstractGeometry* leaf, F see)
{
    // An empty place in the list, or a leaf that isn't a face, has no edges to show.
    const FaceDefinition* face = leaf ? leaf->Definition().IfFace() : nullptr;
    if (!face)
        return;
    const Matrix4x4d& m = ggeom.matrix();
    // The normal of the placed plane, not the placed normal: they differ under uneven scale.
    const Vector3 normal(static_cast<const FaceGeometry&>(*leaf).GetLocalPlane().normal);
    face->ForEachLoop([&](const FaceDefinition::Loop& loop) {
        const int length = loop.Length();
        // The walk goes backwards, so the closing edge comes first: with 4 corners the edges are
        // 3-0, 2-3, 1-2, 0-1. Corner 0 is read before the length matters, so a loop must have one.
        Vector3 next(m.MultiplyPoint(loop[0]));
        for (int k = length - 1; k >= 0; --k) {
            const Vector3 corner(m.MultiplyPoint(loop[k]));
            // The colour index takes the low 8 bits and the animation those above: animation 2
            // with colour 5 gives 517. A wider index would spill into the animation.
            if (!loop.EdgeNoProfile(k))
                see(corner, next, normal,
                    uint32_t(ggeom.hs_anim) << 8 | loop.EdgeMaterialColorIndex(k));
            // Also after an edge that was left out, or the following one would end at the wrong
            // corner.
            next = corner;
        }
    });
}

int ModelFeed::Th_BuildEdgesProfile(const GroupGeometry& ggeom)
{
    profile_builder.Start();
    for (const auto& leaf : *ggeom.Th_RenderedGeometries().geometries)
        ForEachOutline(ggeom, leaf.get(), [&](auto... edge) { profile_builder.AddEdge(edge...); });
    return profile_builder.Finish(meshes->profiles);
}

void ModelFeed::Th_RenewEdgesProfile(int registration, const GroupGeometry& ggeom,
                                     const AbstractGeometryList& changed)
{
    // Two passes: the first names the edges of the changed leaves and gathers their box, the
    // second adds the edges of all rendered leaves near it, since unchanged neighbours may share a
    // named edge. A changed leaf that is no longer rendered thus gives names only.
    profile_builder.Start();
    BBoxBuilder touched;
    for (const auto& leaf : changed)
        ForEachOutline(ggeom, leaf.get(), [&](Vector3 v1, Vector3 v2, auto...) {
            profile_builder.Name(v1, v2);
            touched.Add(v1);
            touched.Add(v2);
        });
    // No changed leaf has an outline edge, so the registered profile stays as it is.
    if (touched.IsEmpty())
        return;
    // Boxes of leaves are worked out in single precision.
    constexpr float ERROR = 1e-6f;
    // The group's own place counts too: a corner near 0 may be the sum of large numbers that
    // cancel, with their rounding error left in it. On an axis where the box goes from 990 to 1000
    // and the origin is at 1000, the margin is 1e-6 * (990 + 1000 + 2000), about 0.004.
    const Vector3 origin(ggeom.matrix().MultiplyPoint({0, 0, 0}));
    const BBox near =
        touched.GetBBox(ERROR * (glm::abs(touched.GetBBox().min) + glm::abs(touched.GetBBox().max) +
                                 2.0f * glm::abs(origin)));
    for (const auto& leaf : *ggeom.Th_RenderedGeometries().geometries)
        if (leaf && near.Touches(leaf->bbox()))
            ForEachOutline(ggeom, leaf.get(),
                           [&](auto... edge) { profile_builder.AddEdge(edge...); });
    profile_builder.Renew(meshes->profiles, registration);
}

void ModelFeed::Th_UnregisterEdgesProfile(int registration)
{
    meshes->profiles.Unregister(registration);
}

void ModelFeed::Th_ClearEdgesProfileBuilder()
{
    profile_builder.Clear();
}

void ModelFeed::Th_Flush()
{
    meshes->Th_Flush();
}

void ModelFeed::Th_FlushAfterAnimate()
{
    meshes->Th_Flush();
}

// Has to follow the changes of triangles it is meant to cover. Meshes without such changes cost
// little, as Th_Prepare returns at once unless its state asks for work; the main thread fetches
// the pieces later with Apply.
void ModelFeed::Th_PrepareMeshCollidersData()
{
    for (const auto& mesh : meshes->th_bigmeshes)
        if (mesh->faces)
            mesh->faces->mdata.Th_Prepare(*mesh->faces);
}

void ModelFeed::Th_SetEdgeColorByIndex(int index, Color color)
{
    // Only the low 8 bits of the index count: 256 would set colour 0.
    SetEdgeColorByIndex(uint8_t(index), color);
}

uint8_t ModelFeed::GuessZShifts(uint32_t random) const
{
    return uint8_t(BigMeshes::GuessZShifts(random));
}

// Without a renderer the setting is dropped, not kept for later; the same goes for the three
// setters below.
void ModelFeed::SetHighQuality(bool on)
{
    if (renderer)
        renderer->SetHighQuality(on);
}

void ModelFeed::SetActiveEdgeStyle(const EdgeStyle& style)
{
    if (renderer)
        renderer->SetActiveEdgeStyle(style);
}

void ModelFeed::SetGlobalAmbientLight(float ambient, float contrast)
{
    if (renderer)
        renderer->SetGlobalAmbientLight(ambient, contrast);
}

void ModelFeed::SetFastSSAO(float strength)
{
    if (renderer)
        renderer->SetFastSSAO(strength);
}

// The result points into the cache and holds only until another face lands in the same slot, so
// use it before the next call. It is null if the face can't be triangulated; such a failure isn't
// remembered, and the next call tries again.
const FaceTriangulation* ModelFeed::Triangulate(const FaceDefinition& face)
{
    auto hash = uint32_t(reinterpret_cast<uintptr_t>(&face) >> 4);
    // The mask works only for a cache size that is a power of two. The difference may wrap below
    // 0, which is harmless in unsigned numbers.
    CacheEntry& entry =
        triangulation_cache[((hash >> 9) - hash) & (SIZE_OF_TRIANGULATION_CACHE - 1)];
    // The address only picks the slot; the shape decides. So another face at a reused address
    // isn't taken for the earlier one.
    if (entry.shape == face.shape)
        return &entry.triangulation;
    if (!triangulator)
        triangulator.emplace();
    std::vector<TriangulatorTess::Loop> loops;
    face.ForEachLoop([&](const FaceDefinition::Loop& loop) { loops.push_back(loop.Vertices()); });
    auto triangulation = triangulator->TriangulateFace(face.plane.normal, loops);
    if (!triangulation)
        return nullptr;
    // Done before the result is stored, so that later hits get the improved triangles as well. The
    // last argument is true only for a face without holes whose loop has no normals of its own.
    AvoidSlivers(*triangulation, face.plane.normal, loops,
                 face.holes.empty() && !face.loop.HasCustomNormals());
    // Written only after success: a failed face leaves the slot's earlier entry intact.
    entry = {face.shape, std::move(*triangulation)};
    return &entry.triangulation;
}

int ModelFeed::GroupZShift(GroupGeometry& ggeom, Geometry* geometry)
{
    if (ggeom.hs_zshift != 0)
        return ggeom.hs_zshift; // each of its faces asks
    // Ancestors without faces may not have theirs yet. Groups can lie very deep, hence no
    // recursion.
    std::vector<std::shared_ptr<GroupGeometry>> waiting;
    // A shift of 0 means not chosen yet. The climb collects the group and its ancestors up to the
    // first that has one.
    for (auto group = ggeom.shared_from_this(); group && group->hs_zshift == 0;
         group = group->Parent())
        waiting.push_back(group);
    // From the outermost inwards, because each choice reads the shifts of those above. If A holds
    // B, B holds C and only A has a shift, B gets its own first, and C then avoids both.
    for (; !waiting.empty(); waiting.pop_back())
        waiting.back()->hs_zshift = uint8_t(ChooseZShift(*waiting.back(), geometry));
    return ggeom.hs_zshift;
}

int ModelFeed::ChooseZShift(const GroupGeometry& ggeom, Geometry* geometry)
{
    // Images get 1 whatever their ancestors have.
    if (ggeom.gdef->cdef->is_image)
        return 1;
    std::vector<int> taken;
    // Only the four nearest ancestors count, which also bounds the search below: it ends as soon
    // as the guesses bring a fifth value.
    for (auto above = ggeom.Parent(); above && taken.size() < 4; above = above->Parent())
        taken.push_back(above->hs_zshift);
    // A reference, so that the guesses move the shared counter on and the next group starts from
    // another one.
    unsigned& counter = geometry && geometry->bkgnd_thread ? geometry->bkgnd_thread->counter_ggeoms
                                                           : counter_without_geometry;
    int level;
    // Rejected guesses use up the counter too: with 3 and 5 taken and guesses of 5, 3, 2, the
    // level is 2 and the counter has moved by 3.
    do
        level = BigMeshes::GuessZShifts(counter++);
    while (std::find(taken.begin(), taken.end(), level) != taken.end());
    return level;
}
