#pragma once
// What the start of the program calls in upper rooms. The program itself implements it and offers
// it before the first scene.

#include <string>

#include "engine/scene/SceneObject.h"

class IStartupSteps {
public:
    virtual ~IStartupSteps() = default;

    // The user's head, where the loader scene puts its object in front of.
    virtual engine::Ref<engine::Transform> HeadTransform() = 0;

    // ── While the main scene is created ──

    // Finds "Static Geometry", prepares the custom warehouse with it and returns it; throws when it
    // is missing.
    virtual engine::Ref<engine::SceneObject> InitializeWarehouse() = 0;
    // Finds the overlay templates that a new object or data asset refers to. `name` is for
    // messages.
    virtual void RegisterPrefabs(engine::Ref<engine::Object> made, const std::string& name) = 0;
    // After each folder: forgets which objects have been walked.
    virtual void RegisterDone() = 0;
    // The registered model root, asked after each folder; throws when it is missing.
    virtual engine::Ref<engine::Transform> ModelRoot() = 0;
    // Last: these objects belong to the warehouse and go with it.
    virtual void ShowOnlyInWarehouse(engine::Ref<engine::SceneObject> static_geometry) = 0;

    // ── When the main scene starts ──

    virtual void InitializeTools() = 0;
    virtual void EnterWarehouse() = 0;
};
