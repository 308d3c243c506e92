#pragma once
// Makes an object with colliders something that hands pick up and throw. Nothing in the program is
// one yet.

#include <map>

#include "engine/gpu/Mesh.h"
#include "engine/physics/Physics.h"

class Controller;

class GrabbableObject : public engine::Component {
public:
    engine::Color highlightColor{1, 0, 0, 0.667f}; // while a hand touches it
    engine::Color dragColor{1, 0.4f, 0, 0.333f};
    bool showOutline = true; // otherwise the materials are tinted

    void ChangeColor(engine::Color color); // all zero: its own look
    static engine::Color ColorCombine(engine::Color base, engine::Color mask);

    void OnStart() override;
    virtual void OnEnter(Controller& controller);
    virtual void OnLeave(Controller& controller);
    virtual void OnTriggerDown(Controller& controller);
    virtual void OnTriggerDrag(Controller& controller);
    virtual void OnTriggerUp(Controller& controller);

private:
    void RestoreLook();
    void Outline(engine::Color color);
    void Tint(engine::Color color);

    engine::Vector3 origin_position{0}; // from the controller, as the object sees it
    engine::Quaternion origin_rotation{1, 0, 0, 0};
    engine::Ref<engine::RigidBody> original_nonkinematic; // made kinematic by this drag
    struct Tinted {
        std::vector<engine::Ref<engine::Material>> own;
        std::vector<engine::Owned<engine::Material>> copies;
    };
    std::map<engine::Ref<engine::Renderer>, Tinted> original_materials;
    std::map<engine::Ref<engine::MeshRenderer>, engine::Ref<engine::MeshRenderer>> extra_renderers;
    engine::Owned<engine::Material> silhouette;
};
BOOST_DESCRIBE_STRUCT(GrabbableObject, (engine::Component),
                      (highlightColor, dragColor, showOutline))
