#pragma once
// Note strokes and text labels, as the eraser meets them. The room of notes implements and offers
// this (core/Offered.h); without it there are none. Positions are in the model unless said
// otherwise. Main thread.

#include <memory>
#include <optional>

#include "core/Vector3d.h"
#include "engine/scene/Object.h"

class Controller;
class GroupGeometry;

class IErasableNotes {
public:
    class Erasure { // of the strokes that a hand touches, from its press on
    public:
        virtual ~Erasure() = default;
        virtual void HandleDrag(Controller& follow_ctrl) = 0; // in each frame
        virtual void Accept() = 0;                            // they are gone
        virtual void Cancel() = 0;                            // they stay
    };
    struct Label {
        engine::Ref<engine::Component> display;
        std::shared_ptr<GroupGeometry> group; // which holds it
        Vector3d pivot;
        std::optional<Vector3d> sphere_center; // if its collider is a sphere
    };

    virtual ~IErasableNotes() = default;
    // The nearest point of a stroke within that distance.
    virtual std::optional<Vector3d> HoverOverNodeLine(const Vector3d& position,
                                                      double distance_max) const = 0;
    virtual std::unique_ptr<Erasure> StartErasing() = 0;

    virtual std::optional<Label> PickTextEntity(engine::Vector3 place_in_room) const = 0;
    virtual void HighlightForErase(const Label& label) = 0; // for a moment
    virtual void Erase(const Label& label) = 0;             // an edit of its own
};
