#pragma once
// A colour to choose, in any dialog. The room of painting builds the wheel; whoever wants one
// places its template in the dialog's own, and finds this among the components there:
//
//     Instantiate(Resource<SceneObject>(IColorWheel::TEMPLATE), parent);
//
// Main thread.

#include "engine/frame/Event.h"
#include "engine/scene/Value.h"

class IColorWheel {
public:
    static constexpr const char* TEMPLATE = "Painting/Color Wheel";

    virtual ~IColorWheel() = default;
    virtual engine::Color GammaColor() const = 0;
    virtual void SetGammaColor(engine::Color color) = 0; // calls no listener
    engine::Event<> onColorChanging;                     // while a hand drags
    engine::Event<> onColorChanged;                      // it has let go
};
