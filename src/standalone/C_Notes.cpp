#include "standalone/C_Notes.h"

#include "core/Offered.h"
#include "engine/platform/Text.h"
#include "standalone/ContentEdit.h"
#include "standalone/IUpperSides.h"

void C_Notes::UpdateNote(BaseContentEdit& cedit, std::shared_ptr<const KSetNote> cmd)
{
    if (!cedit._notes_updates) {
        cedit._notes_updates = std::make_shared<NoteUpdates>();
        cedit.RecordExtraTransaction(std::make_shared<NoteTransaction>(cedit._notes_updates), true);
    }
    cedit._notes_updates->push_back(std::move(cmd));
}

static QNoteLine StrokeOf(const KSetNote& update)
{
    QNoteLine stroke{update.key, update.color, update.layer, update.scale};
    for (size_t i = 0; i + 2 < update.pts.size(); i += 3)
        stroke.pts.push_back(
            QCommand::Vec3Float(update.pts[i], update.pts[i + 1], update.pts[i + 2]));
    stroke.n = 3 * int(stroke.pts.size());
    return stroke;
}

static void ShowStrokes(CGeometry& cgeometry)
{
    // The model owns it, and the action runs only while the model is there.
    PostForModel(cgeometry.geometry, [&cgeometry] {
        auto display = Offered<INoteDisplay>();
        if (!display)
            return;
        std::unique_lock lock(cgeometry.cnotelines_lock);
        const std::vector<QNoteLine> strokes = cgeometry.cnotelines;
        lock.unlock();
        display->SetNoteLines(strokes);
    });
}

NoteUpdates C_Notes::Th_ApplyNotes(CGeometry& cgeometry, const NoteUpdates& updates)
{
    OrderedMap<int, std::shared_ptr<const KSetNote>> last; // two updates of one stroke: the last
    for (auto& update : updates)
        last.insert_or_assign(update->key, update);

    NoteUpdates inverse;
    std::vector<QNoteLine> strokes;
    {
        std::lock_guard lock(cgeometry.cnotelines_lock);
        std::unordered_set<int> existed;
        for (const QNoteLine& stroke : cgeometry.cnotelines) {
            if (!last.contains(stroke.key)) {
                strokes.push_back(stroke);
                continue;
            }
            existed.insert(stroke.key);
            inverse.push_back(NewRecord<KSetNote>(stroke));
        }
        for (auto& [key, update] : last) {
            if (!existed.contains(key) && !update->erase)
                inverse.push_back(NewRecord<KSetNote>(key, 1, update->layer));
            if (!update->erase)
                strokes.push_back(StrokeOf(*update));
        }
        cgeometry.cnotelines = std::move(strokes);
    }
    ShowStrokes(cgeometry);
    return inverse;
}

std::vector<QNoteLine> C_Notes::CopyAllNoteLinesForSave(CGeometry* cgeometry)
{
    if (!cgeometry)
        return {};
    std::unique_lock lock(cgeometry->cnotelines_lock);
    std::vector<QNoteLine> strokes = cgeometry->cnotelines;
    lock.unlock();
    return InLayers(std::move(strokes));
}

std::vector<QNoteLine> C_Notes::InLayers(std::vector<QNoteLine> strokes)
{
    std::erase_if(strokes, [](const QNoteLine& stroke) { return stroke.pts.empty(); });
    std::stable_sort(strokes.begin(), strokes.end(), [](const QNoteLine& a, const QNoteLine& b) {
        return engine::CompareText(a.newlayer, b.newlayer) < 0;
    });
    std::string layer;
    for (QNoteLine& stroke : strokes) {
        stroke.n = 3 * int(stroke.pts.size());
        if (stroke.newlayer == layer)
            stroke.newlayer.clear();
        else
            layer = stroke.newlayer;
    }
    return strokes;
}
