#pragma once
// The content of one group, component or picture of the desktop: faces and edges, texts, and other
// definitions placed inside. All its places in the model share it. Definition 0 is the model
// itself.
//
// Read it under the geometry's read lock. Only the geometry thread changes it.

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "core/IdentityToken.h"
#include "core/OrderedMap.h"
#include "core/Published.h"
#include "geometry/DrawnPlaces.h"
#include "geometry/FaceEdgeDefinition.h"
#include "geometry/GroupDefinition.h"
#include "geometry/RenderedGroups.h"

class Geometry;
class NativeTransform;
class TextDefinition;

class ComponentDefinition {
public:
    static constexpr uint8_t CF_ALWAYS_FACING_CAMERA = 1;
    static constexpr uint8_t CF_SKIPPED_CONTENT = 2; // too large to send; it holds its frame

    std::optional<int> cdef_id; // none: the private content of a picture
    std::string cdef_name;
    bool is_component_instance = false; // a component, not a plain group
    bool is_image = false;
    uint8_t cdef_flags = 0; // change it through Geometry::Th_SetCDefFlags

    // None until the content has come. The version is a new one after every change of the list.
    std::optional<FaceEdgeList> face_edge_definitions;
    IdentityToken face_edge_definitions_version;
    std::vector<std::shared_ptr<TextDefinition>> text_definitions;

    // The places of this definition in the model, in order of insertion.
    RenderedGroups rendered_groups;
    bool known_unique = false; // placed once; kept by the local editing engine

    // The desktop's estimate of the content's box: minimum and maximum. The second outlives the
    // first.
    std::vector<Vector3d> d_external_cdef_bounds;
    std::optional<engine::Bounds> external_cdef_bounds;

    // While a group that is opened natively lies inside. Replaced as a whole.
    std::shared_ptr<const NativeTransform> native_transform;
    NativeFrame ContentFrame() const;
    DrawnPlaces drawn_places; // of what doesn't stand where it was drawn

    ComponentDefinition();
    ~ComponentDefinition();
    ComponentDefinition(const ComponentDefinition&) = delete;

    bool CfAlwaysFacingCamera() const { return cdef_flags & CF_ALWAYS_FACING_CAMERA; }
    bool CfSkippedContent() const { return cdef_flags & CF_SKIPPED_CONTENT; }
    const char* Kind() const;               // "image", "component" or "group"
    const FaceEdgeList& FacesEdges() const; // empty when there is no list

    // ── Placements inside, by group id ──

    using Subgroups = OrderedMap<int, std::shared_ptr<GroupDefinition>>;
    const Subgroups& subgroups() const { return _subgroups; }
    std::shared_ptr<GroupDefinition> Subgroup(int group_id) const; // none when missing
    void AddSubgroup(std::shared_ptr<GroupDefinition> gdef);       // replaces one with the same id
    void RemoveSubgroup(const GroupDefinition& gdef);
    void ClearSubgroups() { _subgroups.clear(); }
    bool IsCompletelyEmpty() const;

    // ── What readers work out and keep ──

    struct CDefInfo { // for the information page, with all subgroups
        int64_t edges = 0, faces = 0;
    };
    std::optional<engine::Bounds> GlobalBounds() const { return *global_bounds.Get(); }
    std::optional<engine::Bounds> ThisLevelBounds() const { return *this_level_bounds.Get(); }
    std::optional<CDefInfo> InfoStatistics() const { return *info_statistics.Get(); }
    // Readers too, under the read lock: they all find the same.
    void KeepGlobalBounds(const engine::Bounds& bounds)
    {
        global_bounds.Set(bounds);
        keeps_global = true;
        times_kept++;
    }
    void KeepThisLevelBounds(const engine::Bounds& bounds) { this_level_bounds.Set(bounds); }
    void KeepInfoStatistics(const CDefInfo& info)
    {
        info_statistics.Set(info);
        keeps_global = true;
        times_kept++;
    }
    void ClearGlobalBounds() // and the statistics
    {
        if (!keeps_global.exchange(false))
            return; // the usual case, and there are many definitions
        global_bounds.Set({});
        info_statistics.Set({});
    }
    // As long as it stays the same, what was cleared is still clear, in every definition.
    static uint64_t TimesKept() { return times_kept; }
    void ClearThisLevelBounds() { this_level_bounds.Set({}); }

    // ── Geometry thread ──

    void Th_SetExternalCDefBounds(const std::vector<Vector3d>& bounds_estimate);

    // Where each definition is placed, worked out once for all steps of an opening or closing.
    class NativeCache {
    public:
        struct Placement {
            std::shared_ptr<GroupDefinition> gdef;
            std::shared_ptr<const ComponentDefinition> around;
        };
        using Placements = std::vector<Placement>;
        const Placements& PlacementsOf(const ComponentDefinition& cdef, const Geometry& geometry);

    private:
        std::optional<std::unordered_map<const ComponentDefinition*, Placements>> cache;
    };
    // With a matrix: the content moves by it, and all placements the other way, so nothing moves in
    // the model. Without: everything goes back to the definition's usual frame.
    void Th_NativeTransformCDef(const std::shared_ptr<GroupGeometry>& owner_ggeom,
                                const std::optional<Matrix4x4d>& transform_open, NativeCache& nc);
    // How content and placements were drawn in an own frame that isn't the present one.
    struct OtherOwnFrame {
        DrawnPlaces drawn_places;
        std::vector<std::pair<std::weak_ptr<GroupDefinition>, GroupDefinition::Drawn>> placements;
    };
    // While it is open: its own frame becomes another one, and everything stays where it is. With
    // what `other` holds afterwards, the frame before can be had back to the bit, once all that has
    // changed since is undone.
    void Th_ExchangeOwnFrame(const Matrix4x4d& transform, const Matrix4x4d& inverse,
                             OtherOwnFrame& other, const Geometry& geometry);

    // Whether new content is announced or has come in the current cycle: the token is one of the
    // cycle's two. Any other one means unchanged.
    IdentityToken build_flag;

private:
    Subgroups _subgroups;
    Published<std::optional<engine::Bounds>> global_bounds, this_level_bounds;
    Published<std::optional<CDefInfo>> info_statistics;
    std::atomic<bool> keeps_global = false; // one of the first and the last of these
    static inline constinit std::atomic<uint64_t> times_kept = 1;
};
