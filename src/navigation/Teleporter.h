#pragma once
// Aims a teleport: throws an arc from a hand, has it searched in the background, and shows where it
// ends and whether one can stand there. There is one, since one hand aims at a time. Main thread.

#include <memory>
#include <optional>

#include "navigation/ArcSearch.h"
#include "navigation/TeleportArc.h"
#include "tools/overlays/O_Pointer.h"

class Controller;
class Model;

class Teleporter : public engine::Component {
public:
    struct TeleportAnim {
        bool check_anim_ggeom = false;             // look for clickable components, too
        std::shared_ptr<GroupGeometry> anim_ggeom; // found; or none
    };
    static constexpr int DEFAULT_GRAVITY_SETTING = 1; // "regular"

    // ── Set in the template ──
    engine::Color validArcColor{0, 0.8f, 1, 0.7f}, invalidArcColor{0.8f, 0, 0.3f, 0.7f},
        animationArcColor;
    engine::Ref<engine::Material> teleportMaterial;
    engine::Ref<O_PointerWithScale> invalidReticlePrefab, destinationReticlePrefab,
        animationReticlePrefab;

    // 0 "short", 1 "regular", 2 "long", 3 "flat"
    int gravity_setting() const { return _gravity_setting; }
    void set_gravity_setting(int setting);

    struct Beam {
        engine::Vector3 origin, direction; // metres for each second on the arc
    };
    Beam BeamOriginAndDirection(const Controller& controller) const;

    // ── One aim ──
    void TeleportDown();
    void TeleportDrag(const Controller& controller, TeleportAnim& anim); // each frame
    std::optional<engine::Vector3> TeleportUp(); // where to stand, in the world; none: nowhere
    void CancelArc();

    // ── For others who shall see it ──
    engine::Ref<Overlay> GetCurrentOverlay() const; // the reticle; or none
    struct Place {
        engine::Vector3 position;
        engine::Quaternion rotation;
    };
    std::optional<Place> GetDestinationPosRot() const; // in the model; none: nothing is hit
    engine::Ref<TeleportArc> TryCurrentArcIfActive() const;

    void OnStart() override;
    bool FindsFloor() const; // false: the model is tilted, and no arc is drawn

private:
    struct LineCaster;
    Parabola InTheModel() const;
    LineCastResult PostLineCast(bool check_anim_ggeom, const Parabola& parabola, GeomCastHit& hit);
    LineCastResult DrawArc(GeomCastHit& hit, bool check_anim_ggeom);
    void PlaceReticles(const GeomCastHit& hit);

    engine::Ref<TeleportArc> arc;
    engine::Ref<Model> model;
    engine::Ref<O_PointerWithScale> invalid_reticle, destination_reticle, animation_reticle;
    engine::Vector3 destination_position{0}; // in the world
    bool destination_valid = false, choosing_destination = false, destination_visible = false;
    int _gravity_setting = DEFAULT_GRAVITY_SETTING;
    engine::Vector3 _half_gravity{0};
    float _speed_multiplier = 1;
    std::shared_ptr<LineCaster> dispatcher; // of this aim
};
BOOST_DESCRIBE_STRUCT(Teleporter, (engine::Component),
                      (validArcColor, invalidArcColor, animationArcColor, teleportMaterial,
                       invalidReticlePrefab, destinationReticlePrefab, animationReticlePrefab))
