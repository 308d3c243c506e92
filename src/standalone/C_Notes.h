#pragma once
// The freehand strokes of a local model. An edit gathers what it does to strokes, and all of that
// is applied together, as one change that can be undone.

#include "link/EditRecords.h"
#include "standalone/CGeometry.h"

class BaseContentEdit;

struct C_Notes {
    // Into the working copy of the running edit.
    static void UpdateNote(BaseContentEdit& cedit, std::shared_ptr<const KSetNote> cmd);
    // Geometry thread. Returns the records that take it back. When it throws, nothing has changed.
    static NoteUpdates Th_ApplyNotes(CGeometry& cgeometry, const NoteUpdates& updates);
    // Any thread. For the model's file: layer by layer, with the layer's name at its first stroke
    // alone. Null: no local model, so there are none.
    static std::vector<QNoteLine> CopyAllNoteLinesForSave(CGeometry* cgeometry);
    // In that order, of strokes that all name their layers. Those without points are left out.
    static std::vector<QNoteLine> InLayers(std::vector<QNoteLine> strokes);
};
