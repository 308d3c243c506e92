#pragma once
// What stands before a dialog. The snapping room implements and offers this (core/Offered.h), since
// it finds faces along a ray. Main thread.

#include "engine/scene/Value.h"

class IModelSight {
public:
    virtual ~IModelSight() = default;

    // How far one gets from there to here before a face of the model is met, as a part of the way
    // in the room. None is met, or the model is busy: 1.
    virtual float FreeWay(engine::Vector3 from, engine::Vector3 to) const = 0;
};
