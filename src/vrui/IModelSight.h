#pragma once
// Whether the model hides what opens at a hand: a hand at a wall opens its menu inside that wall.
// The snapping room implements and offers this (core/Offered.h), since it finds faces along a ray.
// Main thread.

#include <optional>
#include <span>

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

// How near to the head each of these points must come to stand before the faces and the open
// dialogs that hide it: a part of its distance; 1: it may stay. `own` is the dialog that they
// belong to, if any.
std::vector<float> NearerToBeSeen(engine::Vector3 head, std::span<const engine::Vector3> points,
                                  engine::Ref<PopupDialog> own = {});
