#include "notes/ErasableNotes.h"

#include "core/Offered.h"
#include "notes/NoteEraser.h"
#include "notes/T_Text.h"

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
    return std::make_unique<NoteEraser>();
}

std::optional<IErasableNotes::Label>
ErasableNotes::PickTextEntity(engine::Vector3 place_in_room) const
{
    const auto found = SceneLoader::Get<TextNotes>()->PickTextEntity(place_in_room);
    if (!found)
        return std::nullopt;
    const TextNoteDisplay& display = *found->display;
    Label label{found->display, display.entity_ggeom, display.d_textpivot, {}};
    if (auto sphere = found->collider.As<engine::SphereCollider>();
        sphere && sphere->object == display.Root())
        label.sphere_center = Vector3d(sphere->center);
    return label;
}
void ErasableNotes::HighlightForErase(const Label& label)
{
    TextNotes::Highlight(*label.display.As<TextNoteDisplay>(), true);
}
void ErasableNotes::Erase(const Label& label)
{
    T_Text::Erase(TextLabel(*label.display.As<TextNoteDisplay>()));
}
