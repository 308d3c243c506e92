/*
 * Collects the segments that a hand touches while it drags, shows them in a mesh of their own, and
 * on Accept replaces each touched stroke with the pieces between them. The strokes stay as they
 * are until then, so Cancel has only that mesh's object to take away. Accept changes the strokes
 * here first and then sends all changes as one list.
 */
#include "notes/NoteEraser.h"

#include "link/EditRecords.h"
#include "model/Model.h"
#include "notes/T_Note.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

NoteEraser::NoteEraser()
    : pos_getter(ToolBase::GetPos), mesh(Mesh::Create("Erased strokes")), ribbons(mesh.Get()),
      shown(NoteLines::CreateRendererLine(mesh.Get(), NoteLines::DELETE_COLOR,
                                          ToolBase::model().transform))
{
}
NoteEraser::~NoteEraser()
{
    Cancel();
}
void NoteEraser::Cancel()
{
    if (shown)
        DestroyNow(shown);
}

bool NoteEraser::Touch(const NoteLines::NodeLinePoint& segment)
{
    const QNoteLine* stroke = SceneLoader::Get<NoteLines>()->FetchQNoteLine(segment.line_key);
    // The stroke is looked up before the set is made, so no key gets an empty set and Accept can
    // read the last segment of each. A segment touched before fails to insert and isn't drawn
    // twice.
    if (!stroke || !touched[segment.line_key].insert(segment.index).second)
        return false;
    ribbons.AddBrokenLine(stroke->pts, stroke->scale, segment.index);
    return true;
}

void NoteEraser::Drag(Controller& follow_ctrl)
{
    const auto [center, radius] = bubble_tracker.Drag(pos_getter(follow_ctrl));
    bool any = false;
    SceneLoader::Get<NoteLines>()->HoverOverSegments(
        center, radius, [&](const auto& segment) { any |= Touch(*segment); });
    if (any)
        ribbons.MakeMesh();
    OverlayDrawing::OverlaySphereAtRadius(center, radius);
}

void NoteEraser::Accept()
{
    Cancel();
    NoteLines& notes = *SceneLoader::Get<NoteLines>();
    RecordList edit;
    for (const auto& [key, segments] : touched) {
        const QNoteLine* found = notes.FetchQNoteLine(key);
        // Segment i joins points i and i + 1, so the highest one touched must still have a point
        // after it.
        if (!found || size_t(*segments.rbegin()) + 1 >= found->pts.size())
            continue; // it has gone, or become another one meanwhile
        // A copy, because keep adds strokes to the container that the original is in.
        const QNoteLine stroke = *found;
        notes.HideNoteLine(key);
        edit.push_back(NewRecord<KSetNote>(key, 1, stroke.newlayer));
        auto keep = [&](int from, int to) { // points
            if (from >= to)
                return;
            std::vector<Vector3> points(stroke.pts.begin() + from, stroke.pts.begin() + to + 1);
            edit.push_back(NewRecord<KSetNote>(notes.AddNewNoteLine(
                stroke.color, std::move(points), stroke.newlayer, stroke.scale)));
        };
        // With 6 points and segments 1 and 3 touched, the pieces are points 0 to 1, 2 to 3 and 4
        // to 5. If 1 and 2 are touched, point 2 stands alone between them and is dropped, since
        // from equals to.
        int from = 0;
        for (int segment : segments) {
            keep(from, segment);
            from = segment + 1;
        }
        keep(from, int(stroke.pts.size()) - 1);
    }
    if (edit.empty())
        return;
    edit.push_back(KApplyGeometry::Named("Erase note"));
    T_Note::ExecuteNoteOperation(
        edit); // what couldn't be sent is gone on this headset all the same
}
