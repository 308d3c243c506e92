#include "notes/ErasableNotes.h"

#include "core/Offered.h"
#include "notes/NoteEraser.h"
#include "notes/T_Note.h"

void ErasableNotes::Offer()
{
    static RunState<ErasableNotes> notes;
    ::Offer<IErasableNotes>(&*notes);
}

std::optional<Vector3d> ErasableNotes::HoverOverNodeLine(const Vector3d& position,
                                                         double distance_max) const
{
    return SceneLoader::Get<NoteLines>()->HoverOverNodeLine(position, distance_max);
}
std::unique_ptr<IErasableNotes::Erasure> ErasableNotes::StartErasing()
{
    return ToolBase::FindTool<T_Note>()->NewEraser();
}

std::optional<IErasableNotes::Label> ErasableNotes::PickTextEntity(engine::Vector3) const
{
    return std::nullopt;
}
void ErasableNotes::HighlightForErase(const Label&) {}
void ErasableNotes::Erase(const Label&) {}
