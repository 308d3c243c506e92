#pragma once
// Rubs out the parts of strokes that a hand touches, from its press on. What is left of a stroke
// becomes strokes of their own. Main thread.

#include <set>

#include "notes/NoteLines.h"
#include "tools/drawing/IErasableNotes.h"
#include "tools/framework/INoteRecorder.h"
#include "tools/overlays/O_Pointer.h"

class NoteEraser final : public INoteRecorder, public IErasableNotes::Erasure {
public:
    NoteEraser();
    ~NoteEraser() override;

    void StartRecording(engine::Vector3, engine::Color, PositionGetter getter, bool) override
    {
        pos_getter = std::move(getter);
    }
    void Drag(Controller& follow_ctrl) override;
    void Accept() override;
    void Cancel() override;
    void HandleDrag(Controller& follow_ctrl) override { Drag(follow_ctrl); }

private:
    bool Touch(const NoteLines::NodeLinePoint& segment); // true: it is new

    PositionGetter pos_getter;
    O_SnapDistance::DynamicBubbleTracker bubble_tracker;
    OrderedMap<int, std::set<int>> touched; // segments, by the keys of their strokes
    engine::Owned<engine::Mesh> mesh;       // the same ones, in grey
    NoteLines::BrokenLineRenderer ribbons;
    engine::Ref<engine::SceneObject> shown;
};
