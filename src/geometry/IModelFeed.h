#pragma once
// The way of faces and edges into the picture. The geometry decides what is where; the renderer
// implements this, triangulates, packs and draws. Tests put a recorder in its place.
//
// Everything that begins with Th_ runs on the geometry thread, with the model's write lock held
// unless it says otherwise. The rest belongs to the main thread.

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "geometry/DrawnName.h"
#include "geometry/EdgeStyle.h"
#include "geometry/FaceEdgeDefinition.h"
#include "geometry/GroupGeometry.h"

class FaceGeometry;
class HSMaterial;

// Feeds the faces and edges of one placed group. It lives for one pass over that group.
class IGroupFeed {
public:
    virtual ~IGroupFeed() = default;

    // Makes the leaf of each definition from `start` on, with its box and its name in the renderer.
    // `rendered` is as long as `definitions`. What can't be drawn leaves its slot empty.
    virtual void MakeGeometries(AbstractGeometryList& rendered, const FaceEdgeList& definitions,
                                size_t start) = 0;
    // Draws a face again that was removed from the renderer. False: it can't be drawn.
    virtual bool FillFaceMesh(FaceGeometry& face_geom) = 0;

    int stat_fgeoms = 0, stat_egeoms = 0; // how many it has fed
    // A face lacks its default texture position, which only the opened group can give it.
    bool needs_default_texture_pos_update = false;
};

class IModelFeed {
public:
    virtual ~IModelFeed() = default;

    virtual std::unique_ptr<IGroupFeed> Th_FeedGroup(std::shared_ptr<GroupGeometry> ggeom) = 0;

    // ── Faces and edges that are drawn ──

    virtual void Th_Remove(DrawnName name) = 0;
    virtual void Th_HideTemporarily(DrawnName name) = 0;
    virtual void Th_UnhideAll() = 0;
    virtual void Th_SetAnimation(DrawnName name, uint8_t anim) = 0;
    virtual void Th_ExtractMeshMinimal(std::span<const DrawnName> names,
                                       std::vector<engine::Vector3>& vertices,
                                       std::vector<int>& triangles, std::vector<int>& stems) = 0;

    // ── Replaced materials: start, then each face, then done ──

    virtual void
    Th_ReplaceMaterialsStart(const std::vector<std::shared_ptr<HSMaterial>>& old_materials) = 0;
    virtual bool Th_RemoveFaceIfReplacedMaterial(DrawnName name) = 0;
    virtual void Th_ReplaceMaterialsDone() = 0;

    // ── Outlines of whole groups ──

    // From the group's rendered faces. Its registration; 0 when it has no outline.
    virtual int Th_BuildEdgesProfile(const GroupGeometry& ggeom) = 0;
    // After some of its faces came or went: only what their edges look like is worked out anew.
    virtual void Th_RenewEdgesProfile(int registration, const GroupGeometry& ggeom,
                                      const AbstractGeometryList& changed) = 0;
    virtual void Th_UnregisterEdgesProfile(int registration) = 0;
    virtual void Th_ClearEdgesProfileBuilder() = 0; // frees what building outlines has kept
    virtual void Th_FlushEdgesProfiles() = 0;       // outlines alone show before the next picture

    // ── The rest ──

    virtual void Th_Flush() = 0; // what was fed shows before the next picture
    virtual void Th_FlushAfterAnimate() = 0;
    virtual void Th_PrepareMeshCollidersData() = 0; // without the model's lock
    // One of the 240 colours for edges, 2 to 241.
    virtual void Th_SetEdgeColorByIndex(int index, engine::Color color) = 0;
    // A depth offset for faces that may lie in one plane with others, from any number.
    virtual uint8_t GuessZShifts(uint32_t random) const = 0; // any thread

    // ── Settings, main thread ──

    virtual void SetHighQuality(bool on) = 0;
    virtual void SetActiveEdgeStyle(const EdgeStyle& style) = 0;
    virtual void SetGlobalAmbientLight(float ambient, float contrast) = 0;
    virtual void SetFastSSAO(float strength) = 0;
};
