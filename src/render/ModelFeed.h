#pragma once
// The renderer as the geometry sees it. It outlives the renderer if it must: then what is fed is
// simply never drawn.

#include "core/IdentityToken.h"
#include "core/TriangulatorTess.h"
#include "geometry/IModelFeed.h"
#include "render/BigMeshes.h"
#include "render/ProfileBuilder.h"
#include "render/ZozeRevezu.h"

class ModelFeed final : public IModelFeed {
public:
    ModelFeed(std::shared_ptr<BigMeshes> meshes, engine::Ref<ZozeRevezu> renderer)
        : meshes(std::move(meshes)), renderer(renderer)
    {
    }

    std::unique_ptr<IGroupFeed> Th_FeedGroup(std::shared_ptr<GroupGeometry> ggeom) override;
    void Th_Remove(DrawnName name) override;
    void Th_HideTemporarily(DrawnName name) override;
    void Th_UnhideAll() override;
    void Th_SetAnimation(DrawnName name, uint8_t anim) override;
    void Th_ExtractMeshMinimal(std::span<const DrawnName> names,
                               std::vector<engine::Vector3>& vertices, std::vector<int>& triangles,
                               std::vector<int>& stems) override;
    void Th_ReplaceMaterialsStart(
        const std::vector<std::shared_ptr<HSMaterial>>& old_materials) override;
    bool Th_RemoveFaceIfReplacedMaterial(DrawnName name) override;
    void Th_ReplaceMaterialsDone() override;
    int Th_BuildEdgesProfile(const GroupGeometry& ggeom) override;
    void Th_RenewEdgesProfile(int registration, const GroupGeometry& ggeom,
                              const AbstractGeometryList& changed) override;
    void Th_UnregisterEdgesProfile(int registration) override;
    void Th_ClearEdgesProfileBuilder() override;
    void Th_FlushEdgesProfiles() override { meshes->pending_updates = true; }
    void Th_Flush() override;
    void Th_FlushAfterAnimate() override;
    void Th_PrepareMeshCollidersData() override;
    void Th_SetEdgeColorByIndex(int index, engine::Color color) override;
    uint8_t GuessZShifts(uint32_t random) const override;

    void SetHighQuality(bool on) override;
    void SetActiveEdgeStyle(const EdgeStyle& style) override;
    void SetGlobalAmbientLight(float ambient, float contrast) override;
    void SetFastSSAO(float strength) override;

    // ── Geometry thread, for GeomGroup ──
    const std::shared_ptr<BigMeshes> meshes;
    // Each shape is triangulated once while its place in the cache lasts; instances of a component
    // share it. None: it can't be triangulated.
    const FaceTriangulation* Triangulate(const FaceDefinition& face);
    // One of the levels 3 to 28 (1 for pictures), unlike that of the four nearest ancestors.
    int GroupZShift(GroupGeometry& ggeom, Geometry* geometry);

private:
    const engine::Ref<ZozeRevezu> renderer;

    struct CacheEntry {
        IdentityToken shape; // renewed whenever a face's corners move
        FaceTriangulation triangulation;
    };
    static constexpr int SIZE_OF_TRIANGULATION_CACHE = 1024;
    std::vector<CacheEntry> triangulation_cache{SIZE_OF_TRIANGULATION_CACHE};
    std::optional<TriangulatorTess> triangulator;
    ProfileBuilder profile_builder;
    unsigned counter_without_geometry = 0;
    int ChooseZShift(const GroupGeometry& ggeom, Geometry* geometry);
};
