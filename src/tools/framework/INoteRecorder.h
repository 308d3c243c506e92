#pragma once
// One stroke of the note tool on its way. In a model that is seen from the cloud, the room of the
// cloud records it; everywhere else the note tool does. Main thread.

#include <functional>
#include <memory>

#include "core/Vector3d.h"
#include "engine/scene/Value.h"

class Controller;

// Where a hand draws, in the model: its tip, or a point on the plane that its laser meets.
using PositionGetter = std::function<Vector3d(Controller&)>;

class INoteRecorder {
public:
    virtual ~INoteRecorder() = default;
    virtual void StartRecording(engine::Vector3 start_pt, engine::Color color,
                                PositionGetter pos_getter, bool draw_straight_lines) = 0;
    virtual void Drag(Controller& follow_ctrl) = 0; // each frame
    virtual void Accept() = 0;
    virtual void Cancel() = 0;
};

// Offered (core/Offered.h) by the room of the cloud.
class ICloudNotes {
public:
    virtual ~ICloudNotes() = default;
    virtual std::unique_ptr<INoteRecorder> NewRecorder(bool eraser) = 0;
};
