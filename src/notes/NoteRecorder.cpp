/*
 * Gathers the points of one stroke while a hand draws it, and shows the whole line anew at each
 * Drag. StartRecording must come first, because Drag reads the last two points. Accept puts the
 * stroke into NoteLines and then sends it.
 */
#include "notes/NoteRecorder.h"

#include "core/Options.h"
#include "link/EditRecords.h"
#include "model/Model.h"
#include "notes/T_Note.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

void NoteRecorder::StartRecording(Vector3 start_pt, Color color, PositionGetter getter,
                                  bool straight)
{
    // Two equal points: the first is fixed, the second follows the hand.
    recorded_points.assign(2, start_pt);
    drawing_color = color;
    pos_getter = std::move(getter);
    draw_straight_lines = straight;
}

void NoteRecorder::Drag(Controller& follow_ctrl)
{
    const Vector3 live = recorded_points.back();
    const float way = glm::distance(live, recorded_points[recorded_points.size() - 2]) *
                      ToolBase::model().transform->WorldScale().y;
    // The copy becomes the new live point and is overwritten just below, which leaves the old one
    // fixed. A straight line never gets more than its two points.
    if (!draw_straight_lines && way >= interval_distance)
        recorded_points.push_back(live);
    recorded_points.back() = Vector3(pos_getter(follow_ctrl));

    Mesh& mesh = OverlayDrawing::OverlayMesh(NoteLines::GetNoteMaterial(drawing_color));
    NoteLines::BrokenLineRenderer ribbon(&mesh);
    ribbon.AddBrokenLine(recorded_points, 0);
    ribbon.MakeMesh();
}

void NoteRecorder::Accept()
{
    NoteLines& notes = *SceneLoader::Get<NoteLines>();
    // The points are moved away, so another stroke needs StartRecording again.
    const QNoteLine& stroke =
        notes.AddNewNoteLine(KApplyGeometry::ColRGB(drawing_color), std::move(recorded_points),
                             GetCurrentNotesLayerName(), NoteLines::CurrentNoteScale());
    // A stroke that couldn't be sent is taken back here.
    if (!T_Note::ExecuteNoteOperation(
            {NewRecord<KSetNote>(stroke), KApplyGeometry::Named("Draw note")}))
        notes.HideNoteLine(stroke.key);
}
