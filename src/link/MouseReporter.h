#pragma once
// Shows in the model where the desktop's mouse points. Vanishes 5 seconds after its last word.

#include <vector>

#include "core/SceneLoader.h"
#include "core/Timed.h"
#include "core/Vector3d.h"

class MouseReporter : public engine::Component, public IResourceWithStart {
public:
    void MouseActive(const std::vector<Vector3d>& v); // from, and to where; BadRecord without both
    void MouseInactive();

    void Start() override { MouseInactive(); }
    void OnFixedStep() override;

private:
    Timed::Time timeout;
};
BOOST_DESCRIBE_STRUCT(MouseReporter, (engine::Component), ())
