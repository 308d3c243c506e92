#pragma once
// One material on a page of the materials panel: a sphere, or a tile of a library. A MaterialFrame
// shows round it while it is current, another one with its name while a hand is at it.

#include "engine/ui/Pointer.h"
#include "engine/ui/Text.h"
#include "geometry/SourceMaterial.h"
#include "vrui/DialogWidgets.h"

class MaterialBaseContent;

class MaterialFrame : public engine::Component {
public:
    engine::Ref<engine::Graphic> ring;
    engine::Ref<engine::RectTransform> bubble; // holds the name; like the next two, only of the
    engine::Ref<engine::Text> name;            // frame that follows a hand
    engine::Ref<Knob> knob;                    // opens the menu
    engine::Ref<engine::Button> plus;          // on the default one: makes a new material
};

class MaterialSphere : public engine::Graphic, public engine::PointerHandler {
public:
    enum class EState { Left = 0, Entered = 1, Pressed = 2, Clicked = 3 };
    static constexpr int LAYER = 11; // of its collider, for the laser

    engine::Ref<engine::Texture> materialTexture; // none: its colour alone
    int materialIndex = -1;                       // on the page; -1: it ignores the hand
    std::shared_ptr<SourceMaterial> srcmat;
    engine::Ref<MaterialFrame> current_frame, hand_frame;

    engine::CanvasShape Build() override;
    bool Handles(engine::PointerEvent kind) const override;
    void On(engine::PointerEvent kind, engine::Pointer& pointer) override;
    void OnDisabled() override { Tell(EState::Left); }

protected:
    virtual engine::Ref<engine::Mesh> Shape() const; // in canvas units

private:
    void Tell(EState state);
};

class MaterialSkmSquare : public MaterialSphere { // a tile
protected:
    engine::Ref<engine::Mesh> Shape() const override;
};

BOOST_DESCRIBE_STRUCT(MaterialFrame, (engine::Component), (ring, bubble, name, knob, plus))
BOOST_DESCRIBE_STRUCT(MaterialSphere, (engine::Graphic), (materialTexture))
BOOST_DESCRIBE_STRUCT(MaterialSkmSquare, (MaterialSphere), ())
