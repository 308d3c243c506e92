#pragma once
// Where a thrown arc first meets the model, and whether one can stand there: on a floor, or below
// the wall or ceiling that it hits. The search runs in the background through the spatial index.
//
// All in the coordinates of the model. Times are seconds on the arc, not in the room.

#include <functional>
#include <limits>
#include <memory>
#include <optional>

#include "engine/scene/SceneObject.h"
#include "geometry/AbstractGeometry.h"
#include "geometry/Geometry.h"

class SourceMaterial;

constexpr float ARC_DURATION = 4.5f;    // seconds on the arc that are searched and drawn
constexpr float WALKABLE_SLOPE = 0.48f; // height of the unit normal of a floor: up to 61°

struct GeomCastHit {
    float hit_time = 0;
    engine::Vector3 w_point{0};
    engine::Vector3 w_normal{0};               // unit length, towards where the arc comes from
    std::shared_ptr<GroupGeometry> anim_ggeom; // the clickable component that was hit; or none
    std::shared_ptr<SourceMaterial> material;  // of the side that was hit; or none

    void Model2GlobalCoords(const engine::Transform& root, engine::Vector3& g_point,
                            engine::Vector3& g_normal) const;
};

enum class LineCastResult {
    NoResult = 0, // no answer yet
    HitOk = 1,    // a floor to stand on
    HitStop = 2,  // a wall or a ceiling, and no floor below it
    Miss = 3,
    HitAnim = 6,   // a component that can be clicked
    HitNoWalk = 7, // a floor on which nobody may stand
};

struct Parabola {
    enum EIgnore { TransparentFaces = 1, AnimatedFaces = 2 };
    // False: the section plane cuts that point away. None: nothing is cut away.
    using VertexConfirmation = std::function<bool(engine::Vector3 point)>;

    engine::Vector3 startPos{0};
    engine::Vector3 projectileVelocity{0};
    float A = 0; // half the vertical acceleration: below 0 when it falls
    VertexConfirmation confirmVertex;

    engine::Vector3 At(float time) const;
    engine::Vector3 VelocityAt(float time) const;

    // Times; infinity: not met. `ignore`: EIgnore.
    float IntersectWithFace(const FaceGeometry& face, int ignore) const;
    float IntersectWithBBox(const BBox& box) const; // never later than what lies in the box
    // The first face that is met before `duration`; or none.
    std::shared_ptr<FaceGeometry> IntersectInsideBVHTree(const BVH& bvh, float duration,
                                                         int ignore) const;
    std::optional<float> IntersectWithXZPlane(float height) const; // the ground, coming from above
};

// Any thread that holds the access. `secondary_A`: A of a real fall. `check_anim_ggeom`: also finds
// components that can be clicked. `ground`: one can stand beside the model, too, at height 0, and
// within the box of a `scan`; a scan without faces has its ground where its points begin.
LineCastResult Th_FindProjectileCollision(Geometry& geometry, const Geometry::BVHAccess& access,
                                          const Parabola& parabola, float secondary_A,
                                          bool check_anim_ggeom, bool ground,
                                          const std::optional<engine::Bounds>& scan,
                                          GeomCastHit& hit);

// Main thread: the surroundings that the desktop has sent, before `time_max`. `valid_hit`: a floor.
bool CustomSceneHit(const engine::Transform& root, const Parabola& parabola, float time_max,
                    GeomCastHit& hit, bool& valid_hit);
