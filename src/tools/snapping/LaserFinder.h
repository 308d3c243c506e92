#pragma once
// Tells which face a hand's laser hits. The ray is traced in the background, one frame behind; the
// face found last is met with the ray of now, so the hit follows the hand in every frame.

#include <unordered_set>

#include "tools/snapping/Picks.h"

class Controller;

struct LaserFinder {
    static constexpr float MISS_RAY_DISTANCE = 15; // metres in the room: how long a miss is drawn
    using IgnoredFaces = std::unordered_set<const FaceGeometry*>;

    struct ResultDetails {
        engine::Ray ray; // in the model
        std::shared_ptr<FaceGeometry> face_geom;
        bool active_self = false; // the face lies in the opened group
        float arcHitTime = std::numeric_limits<float>::infinity(); // along the ray
        Vector3d GetHitPoint() const;
    };
    struct Sheaf { // all rays in one direction that begin between two points
        Vector3d origin1, origin2, direction;
    };
    struct SheafTraceResult {
        std::shared_ptr<FaceGeometry> fgeom;                        // hit first; or none
        Vector3d fgeomp1, fgeomp2;                                  // the part that lies on it
        double frac1 = 0, frac2 = 0;                                // the same between both origins
        double distance1 = std::numeric_limits<double>::infinity(); // to fgeomp1
    };

    // ── Main thread ──
    static engine::Vector3 RayDirection(const Controller& ctrl); // in the room
    static engine::Ray CtrlRay(const Controller& ctrl);          // in the model
    static std::optional<Vector3d> CtrlRayToPlane(const engine::Ray& ray,
                                                  const AffineSpace::Plane& plane);
    struct Hit {
        engine::Ray ray; // in the model, also when it hits nothing
        float time = std::numeric_limits<float>::infinity(); // along the ray
        Picks::Pick closest;                                 // none: it hits nothing
    };
    static Hit RayTrace(const Controller& ctrl); // the opened group and what lies in it
    static std::optional<ResultDetails> RayTraceAnywhere(const Controller& ctrl);
    // What the section plane leaves of a ray: it begins `distance_min` farther on.
    static void IntersectRayWithSectionPlane(const engine::Ray& full_ray, engine::Ray& limited_ray,
                                             float& distance_min, float& distance_range);
    static void ClearCache();

    // ── Any thread that holds the access ──
    static std::shared_ptr<FaceGeometry> Th_RayTrace(const Geometry::BVHAccess& access,
                                                     const engine::Ray& ray,
                                                     float limited_distance_range,
                                                     bool in_any_group,
                                                     const IgnoredFaces& ignore_fgeoms = {});
    static SheafTraceResult Th_SheafTrace(const Geometry::BVHAccess& access, const Sheaf& sheaf,
                                          const IgnoredFaces& ignore_fgeoms);
};
