#pragma once
// Whether the model hides what opens at a hand: a hand at a wall opens its menu inside that wall.
// The snapping room implements and offers this (core/Offered.h), since it finds faces along a ray.
// Main thread.

#include <optional>
#include <vector>

#include "engine/ui/Canvas.h"

class PopupDialog;

class IModelSight {
public:
    virtual ~IModelSight() = default;

    // How far one gets from there to here before a face of the model is met, as a part of the way
    // in the room. None is met, or the model is busy: 1.
    virtual float FreeWay(engine::Vector3 from, engine::Vector3 to) const = 0;
};

// How far one gets from there towards here before that panel is met, as a part of the way between
// them: above 1 if it lies beyond. None: the way passes by.
std::optional<float> WayToPanel(const engine::RectTransform& panel, engine::Vector3 from,
                                engine::Vector3 to);

// What hides things at a hand: the faces of the model, and the open dialogs but `own`.
class Obstacles {
public:
    explicit Obstacles(engine::Ref<PopupDialog> own = {});
    // How far one gets from there to here before one of them is met, as a part of the way; none: 1.
    float FreeWay(engine::Vector3 from, engine::Vector3 to) const;
    // How far a point must come towards an eye so that nothing there hides it, in metres; 0: it may
    // stay.
    float WayIntoSight(engine::Vector3 point, engine::Vector3 eye) const;

private:
    std::vector<engine::Ref<engine::RectTransform>> panels;
};
