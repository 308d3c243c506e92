#pragma once
// Markers of constant size: icons, spheres, crosses, locks.

#include <deque>

#include "core/Timed.h"
#include "core/Vector3d.h"
#include "tools/overlays/OverlayList.h"

class O_Pointer : public Overlay {
public:
    enum class EMirror { None = 0, X = 1 }; // X: mirrored along its own X

    void InitResources() override;
    // In the model; as large in the world as its template is.
    void SetPosition(const Vector3d& position, engine::Quaternion rotation,
                     EMirror mirror = EMirror::None);
    void SerializeOverlay(ISerialization& ser) override;
    void DeserializeOverlay(IDeserialization& deser, engine::Vector3 scale) override;

private:
    engine::Vector3 original_scale{1};
};

class O_PointerWithColor : public O_Pointer {
public:
    engine::Color color();
    void SetColor(engine::Color color);
    void SerializeOverlay(ISerialization& ser) override;
    void DeserializeOverlay(IDeserialization& deser, engine::Vector3 scale) override;

private:
    engine::Color _color{0, 0, 0, 0}; // nearly zero: not looked up yet
};

class O_PointerWithMat : public O_Pointer {
public:
    void SetMaterial(engine::Ref<engine::Material> mat);
    void SerializeOverlay(ISerialization& ser) override;
    void DeserializeOverlay(IDeserialization& deser, engine::Vector3 scale) override;
};

class O_PointerWithScale : public Overlay {
public:
    void SerializeOverlay(ISerialization& ser) override;
    void DeserializeOverlay(IDeserialization& deser, engine::Vector3 scale) override;
};

class O_SnapDistance : public O_PointerWithScale { // a bubble; its mesh has diameter 1
public:
    static void OverlaySnapDistance(OverlayList& overlays, const Vector3d& center, double radius);

    // The smallest bubble with the ball around the hand and the place where the hand was half a
    // second ago, so that a quick hand leaves nothing out.
    class DynamicBubbleTracker {
    public:
        // Each frame, with the hand's place in the model: centre and radius.
        std::pair<Vector3d, double> Drag(const Vector3d& position);

    private:
        std::deque<std::pair<Vector3d, Timed::Time>> places;
    };
};

BOOST_DESCRIBE_STRUCT(O_Pointer, (Overlay), ())
BOOST_DESCRIBE_STRUCT(O_PointerWithColor, (O_Pointer), ())
BOOST_DESCRIBE_STRUCT(O_PointerWithMat, (O_Pointer), ())
BOOST_DESCRIBE_STRUCT(O_PointerWithScale, (Overlay), ())
BOOST_DESCRIBE_STRUCT(O_SnapDistance, (O_PointerWithScale), ())
