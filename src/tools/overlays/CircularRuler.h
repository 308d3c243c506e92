#pragma once
// The protractor round which tools turn things: how it stands, how it is drawn, and the plane to
// which a turn snaps. Main thread.

#include <span>

#include "tools/overlays/IPick.h"
#include "tools/overlays/OverlayDrawing.h"

class CircularRuler : public engine::Component {
public:
    static constexpr float DEFAULT_SIZE = 0.075f; // radius of the meshes; their marks reach inwards
    static constexpr float DEFAULT_INNER_SIZE = 0.06f;

    int meshVariant = 0; // set in the template: 0 with a scale, 1 a bare circle

    struct RulerOrientation {
        Vector3d axis;  // unit normal of its plane
        Vector3d start; // unit direction in that plane where the scale begins

        void SetOrientation(const Vector3d& axis, const Vector3d& start = {});
        void SetOrientation(engine::Quaternion rot);
        Vector3d Upwards() const { return Vector3d::Cross(axis, start); }
        engine::Quaternion GetRot() const;
    };

    static engine::Ref<engine::Mesh> GetRulerMesh(int mesh_variant);
    // `real_radius`: metres in the world. Its radius in the model.
    static float OverlayRuler(const Vector3d& center, const RulerOrientation& orientation,
                              float real_radius, int mesh_variant,
                              std::optional<engine::Color> forced_color = {});
    // The plane that the pick is near, with the pick moved onto it; none. The previous one wins.
    using PlaneRef = std::shared_ptr<const AffineSpace::Plane>;
    static PlaneRef FindCommonPlaneToAlignTo(std::span<const PlaneRef> snap_ruler_to_planes,
                                             IPick& closest, const PlaneRef& previous_plane);

    void OnStart() override;
};
BOOST_DESCRIBE_STRUCT(CircularRuler, (engine::Component), (meshVariant))
