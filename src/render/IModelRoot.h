#pragma once
// Where the model stands and where its sun is, for what draws it. The model's root offers this
// (core/Offered.h).

#include <memory>
#include <optional>

#include "engine/scene/SceneObject.h"

class Geometry;
class ZozeRevezu;

class IModelRoot {
public:
    virtual ~IModelRoot() = default;

    // Main thread.
    virtual engine::Ref<engine::Transform> RootTransform() const = 0;        // scale is even
    virtual engine::Ref<engine::Transform> SunLightTransform() const = 0;    // shines along +Z
    virtual std::shared_ptr<Geometry> CurrentGeometry() const { return {}; } // none: no model yet
    virtual engine::Ref<ZozeRevezu> Renderer() const { return {}; }          // likewise
    // Where the sun stands while the model is in the room; none: where it stood at the start.
    virtual void SetCurrentFixedSunDirection(std::optional<engine::Quaternion>) {}

    // Any thread: from the frame of the group that is open for editing to the model's, and back.
    virtual engine::Matrix4x4 EditTransform() const = 0;
    virtual engine::Matrix4x4 EditTransformInverse() const = 0;
};
