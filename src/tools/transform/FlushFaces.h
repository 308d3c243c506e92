#pragma once
// Sets a carried box down flush: turns it parallel to the faces of the opened group that lie close
// to its own sides, and pushes it against them. A search in the background finds those faces; the
// distances are always those of now.
//
//     if (flush.Adjust(geometry, box, hand, matrix, outline)) Pulse();   // in each frame
//
// Positions are in the model. Main thread.

#include "core/BkgndThread.h"
#include "core/NotAlignedBounds.h"
#include "core/Published.h"
#include "engine/gpu/Shader.h"
#include "geometry/AbstractGeometry.h"
#include "geometry/Geometry.h"

class FlushFaces {
public:
    // `box`: at its old place, from which the matrix carries it. True: it has met other faces than
    // in the last frame. Shows on each face where the box covers it.
    bool Adjust(Geometry& geometry, const NotAlignedBounds& box, const Vector3d& hand,
                engine::Matrix4x4& matrix, engine::Ref<engine::Material> outline);

private:
    struct Near { // one side of the box and the face that it could lie on
        int axis = 0, sign = 1;
        std::shared_ptr<FaceGeometry> face;
    };
    struct Meeting : Near {
        AffineSpace::Plane plane;
        double distance = 0; // of the side's centre
    };
    static engine::Vector3 CentreOfSide(const NotAlignedBounds& box, const Near& side);
    static std::vector<Near> Search(const Geometry::BVHAccess& access, const NotAlignedBounds& box,
                                    double snap_factor);
    static std::vector<Meeting> Turn(std::vector<Meeting> all, const NotAlignedBounds& box,
                                     const Vector3d& hand, engine::Matrix4x4& matrix);
    static void Outline(const Meeting& met, const NotAlignedBounds& box,
                        engine::Ref<engine::Material> material);

    std::shared_ptr<Published<std::vector<Near>>> found =
        std::make_shared<Published<std::vector<Near>>>();
    BkgndThread::Dispatcher dispatcher;
    // By side; held, so that no new face can pass for an old one.
    std::array<std::shared_ptr<FaceGeometry>, 6> last_met;
};
