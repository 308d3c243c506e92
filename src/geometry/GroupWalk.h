#pragma once
// Keeps the tree of placed groups in step with the definitions. An update marks what depends on the
// announced definitions; the walk goes down the marked branches and rebuilds the groups whose
// definition has changed. Groups whose content hasn't come yet are parked, with their old picture.
//
// It also knows which group is open: on the desktop, and natively on the headset. All of it runs on
// the geometry thread under the write lock.

#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "geometry/ComponentDefinition.h"
#include "geometry/GroupGeometry.h"

class GeomBkgndThread;
class Geometry;
class IModelFeed;
class SpatialIndexThread;

class GroupWalk {
public:
    using Group = std::shared_ptr<GroupGeometry>;
    using Definition = std::shared_ptr<ComponentDefinition>;
    using Visibility = GroupGeometry::Visibility;

    GroupWalk(GeomBkgndThread& thread, SpatialIndexThread& index);

    // What happened to a definition's list of faces and edges, so that its places can follow
    // without being rebuilt. Found by the version before the change.
    struct UpdateCDef {
        int old_size;
        IdentityToken new_version;
        std::vector<int> removes; // ascending indices into the old list
    };

    // ── Cycle ──

    // Without a list of definitions only the state is made anew.
    void StartUpdate(const std::optional<std::vector<int>>& id_list,
                     const std::optional<std::vector<int>>& path_group_id,
                     std::optional<Visibility> visibility);
    void Flush();
    Definition FindCDef(std::optional<int> id); // made if it is missing: its content will come
    // A definition has new content. ResumeWalking lets its places follow.
    void ContentArrived(const Definition& cdef, bool incremental);
    void RecordChange(IdentityToken old_version, UpdateCDef change);
    void ResumeWalking(const Definition& cdef);
    void
    SetFacesEdges(const Definition& cdef, FaceEdgeList fedefs,
                  const std::optional<std::vector<std::shared_ptr<GroupDefinition>>>& subgroups,
                  int old_size, std::vector<int> remove_indices);

    void ShowLayers(std::vector<bool> visible_layers);
    IdentityToken GotData() const { return cookie_got_data; }

    // ── Opened groups ──

    bool MayBeParentOfOpenedGroup(const GroupDefinition& gdef) const;
    void NativeOpenGroup(const Group& new_ggeom, const std::function<void()>& report_too_cramped);
    void NativeCloseGroup(int close_levels);
    void ChangeNativeOpenedGroup(const Group& new_ggeom);

    // ── Single groups ──

    // Turns a component about its upright axis, and takes the turn back from what lies inside.
    void UpdateOrientationAngleRec(const Group& ggeom, float angle);
    void ResetOrientations(const ComponentDefinition& cdef);
    void SetGroupAnim(GroupGeometry& ggeom, uint8_t new_anim);
    void BuildEdgesProfile(GroupGeometry& ggeom); // if outlines are on
    void ShowOutlines(bool on);

private:
    void ForgetBounds(ComponentDefinition& cdef);
    void NewCookies();
    void ClearAll();
    void SettleWaiting();
    void Show();

    void MakeRoomFor(size_t things);
    void MarkNeedsUpdate(Group ggeom);
    void WalkPending();
    void UpdateGroupGeomFromCDef(const Group& ggeom, Visibility visibility);
    void UpdateRendered(const Group& ggeom, Visibility visibility);
    void UpdateChildren(const Group& ggeom);
    void Turn(const Group& ggeom, float angle);
    bool LiesInside(const GroupGeometry& ggeom, const ComponentDefinition& cdef) const;
    void PushChildren(const GroupGeometry& ggeom);

    Visibility FetchVisibility(const Group& ggeom);
    void ChangeVisibility(GroupGeometry& ggeom, Visibility visibility);
    void FixEdgesProfile(GroupGeometry& ggeom);

    void RemoveGeometryList(AbstractGeometryList geomlst);
    void RemoveGroupGeometry(GroupGeometry& ggeom);
    void RemoveGroupGeometryRecursively(const Group& ggeom);

    bool IsTopActiveSketchupGroupGeometry(const GroupGeometry& ggeom) const;
    Group FindTopActiveSketchupGroupGeometry() const;
    bool PreOpenGroup(const Group& ggeom, ComponentDefinition::NativeCache& cache,
                      bool check_too_cramped);
    void PreCloseInnermost(ComponentDefinition::NativeCache& cache);
    void OpenCloseGroup(const Group& new_ggeom);
    void FixNativeOpenGroupIfMissing();

    GeomBkgndThread& thread;
    Geometry& geometry;
    IModelFeed& feed;
    SpatialIndexThread& index;

    size_t placed = 0; // groups, faces and edges, since there was memory for more
    unsigned walks_up = 0;
    uint64_t kept_before_walk_up = 0; // ComponentDefinition::TimesKept
    std::vector<Group> pending_walk;  // a stack
    std::vector<Group> parked;        // wait for content that was announced
    IdentityToken cookie_wait_for_data = IdentityToken::New();
    IdentityToken cookie_got_data = IdentityToken::New();
    std::unordered_map<Definition, bool> components_updated; // in this cycle; true: incrementally
    std::map<IdentityToken, UpdateCDef> record_add_entities;
    bool recurse_all_groups = false, outlines = false;
    std::optional<std::vector<bool>> show_layers;

    Visibility visibility_outside_current = Visibility::Regular;
    std::unordered_set<int> parents_of_active_sketchup_group;
    int top_active_sketchup_group = 0; // opened on the desktop; 0: none
    std::vector<Group> native_groups;  // opened here, the outermost first
};
