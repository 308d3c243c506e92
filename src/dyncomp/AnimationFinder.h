#pragma once
// Which animated group a hand touches or points at. The search runs in the background, and the hand
// reads its last answer; only groups that can be clicked are looked at, each as a box. Also draws
// these boxes, for as long as somebody asks in each frame.
//
// It knows the groups of one state of the model: after a change, also of tags, and after each play,
// Plays makes a new one. Main thread; coordinates are the model's.

#include <array>
#include <atomic>
#include <mutex>

#include "core/BkgndThread.h"
#include "dyncomp/PositionTweaks.h"
#include "engine/gpu/Camera.h"

class Controller;

// A group's box with three axes at right angles.
class GroupBox {
public:
    GroupBox(const engine::Bounds& bounds, const Matrix4x4d& place);
    float Distance(engine::Vector3 point) const; // along the axis where it is largest; < 0: inside
    // How far along the ray it begins; none: it lies elsewhere.
    std::optional<float> Enter(engine::Vector3 from, engine::Vector3 direction) const;
    engine::Vector3 MoveInside(engine::Vector3 point) const;

private:
    engine::Vector3 center;
    std::array<engine::Vector3, 3> axes;
    std::array<float, 3> extents;
};

class AnimationFinder : public std::enable_shared_from_this<AnimationFinder> {
public:
    using Group = std::shared_ptr<GroupGeometry>;
    enum class DrawMode {
        Highlight = 0,
        HighlightAtDistance = 1,
        Edit = 2,
        Invalid = 3,
        Outliner = 4
    };

    // ── Searching ──
    struct Found {
        engine::Vector3 position{0}, forward{0};                 // of the laser
        Group ggeom;                                             // or none
        float distance = std::numeric_limits<float>::infinity(); // 0: the hand touches it
        bool IsTouched() const { return ggeom && distance <= 0; }
    };
    // Touched, or under the laser and not behind a face. Of those under the laser a single selected
    // one comes first.
    Found TryFind(const Controller& ctrl, float touch_distance);
    Group TryFindHover(const Controller& ctrl); // touched
    // Of the last search: what a menu speaks of. A single selected group comes before one at a
    // distance, also if it can't be clicked.
    Group TryGetResult(const Controller& ctrl);
    static engine::Ray GetRay(const Controller& ctrl);
    static engine::Vector3 TryMovePointInsideGroupBoundary(engine::Vector3 pt, const Group& ggeom);

    // ── Boxes, in this frame ──
    void DrawOthers(); // of all animated groups, as soon as they are known
    void DrawGroup(const Controller& ctrl, const Group& ggeom, DrawMode mode,
                   std::optional<engine::Matrix4x4> move_rot_matrix = {});

    struct Looks {
        engine::Ref<engine::Mesh> cube; // of one metre, about the origin
        engine::Ref<engine::Material> others;
        std::array<engine::Ref<engine::Material>, 5> by_mode;
    };
    void DrawAnimationBoxes(engine::Camera& camera, const Looks& looks);

private:
    using CDefs = std::vector<std::shared_ptr<ComponentDefinition>>;
    struct Request { // of one hand; shared with its jobs
        BkgndThread::Dispatcher jobs;
        std::mutex lock; // guards all that follows: the last answer
        Group ggeom;
        float distance = std::numeric_limits<float>::infinity();
        // As long as the hand stays in this sphere, it can touch nothing, and needn't search.
        engine::Vector3 center_avoidance_sphere{0};
        float radius_avoidance_sphere = -1;
        bool inside_avoidance_sphere = false;
    };
    struct Search;
    struct Boxes { // of all animated groups, as long as nothing has changed
        PositionTweaks::TweaksRef tweaks;
        engine::Matrix4x4 model_place{0};
        std::vector<Group> groups;
        std::vector<engine::Matrix4x4> in_model, in_world;
        bool known = false;
    };
    struct Highlight {
        Group ggeom;
        DrawMode mode = DrawMode::Highlight;
    };

    void ComputeCDefsWithAnimation(); // in the background, once
    Request& RequestOf(const Controller& ctrl);
    Found LastAnswer(const Controller& ctrl);
    void Schedule(const Controller& ctrl, const Search& search);
    static bool CanBeFound(const GroupGeometry& ggeom); // clickable, and not hidden by a tag
    void Th_Search(Geometry& geometry, Request& request, const Search& search);
    std::shared_ptr<const CDefs> Th_CDefsWithAnimations(const Geometry::ReadAccess& access);
    void SetupVisibility();
    void UpdateBoxes(const Geometry::ReadAccess& access, const CDefs& cdefs,
                     const engine::Matrix4x4& model_place);
    void DrawBatches(engine::Camera& camera, const Looks& looks) const;

    std::array<std::shared_ptr<Request>, 2> animation_requests;
    BkgndThread::Dispatcher scans;
    std::mutex lock;                                    // guards the next one
    std::shared_ptr<const CDefs> cdefs_with_animations; // none until scanned
    std::atomic<bool> scanning = false;

    int updated_frame_num = -1; // to which the next three belong
    bool draw_others = false;
    std::array<Highlight, 2> highlights; // of each hand
    std::optional<engine::Matrix4x4> draw_move_rot_matrix;
    Boxes boxes;
};
