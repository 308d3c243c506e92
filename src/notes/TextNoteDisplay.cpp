#include "notes/TextNoteDisplay.h"

#include "core/SceneLoader.h"
#include "engine/frame/Frame.h"
#include "engine/scene/Template.h"
#include "notes/TextNotes.h"

using namespace engine;

ENGINE_COMPONENT(TextNoteDisplay)

void TextNoteDisplay::SetText(const std::string& text)
{
    if (mesh->text == text)
        return;
    mesh->text = text;
    text_size.reset();
}

Vector2 TextNoteDisplay::TextSize()
{
    if (!text_size)
        text_size = glm::max(mesh->Size() * mesh->transform->LocalScale().x, Vector2(0));
    return *text_size;
}

void TextNoteDisplay::ActivateDot(bool active)
{
    if (active == bool(dotMeshRenderer))
        return;
    if (active)
        dotMeshRenderer = Instantiate(SceneLoader::Get<TextNotes>()->dotPrefab, Root()->transform);
    else
        DestroyNow(std::exchange(dotMeshRenderer, {})->object);
}

void TextNoteDisplay::HighlightLoudspeaker(bool only_if_present)
{
    if (!only_if_present || has_sound)
        mouse_over_end_frame = Frame::Number() + 1;
}

void TextNoteDisplay::ActivateLoudspeaker(bool with_loudspeaker)
{
    const TextNotes& notes = *SceneLoader::Get<TextNotes>();
    const Ref<O_Pointer> wanted = has_sound ? notes.loudspeakerOnText : notes.loudspeakerInactive;
    if (loudspeakerPointer &&
        (!with_loudspeaker || loudspeakerPointer->overlay_id != wanted->overlay_id))
        DestroyNow(std::exchange(loudspeakerPointer, {})->object);
    if (!with_loudspeaker)
        return;
    const bool hovered = mouse_over_end_frame >= Frame::Number();
    const bool is_new = !loudspeakerPointer;
    if (is_new)
        loudspeakerPointer = Instantiate(wanted, Root()->transform);
    if (!is_new && loudspeaker_lit == hovered)
        return;
    loudspeaker_lit = hovered;
    const auto plain = wanted->object->Below<MeshRenderer>(),
               parts = loudspeakerPointer->object->Below<MeshRenderer>();
    for (size_t i = 0; i < parts.size(); ++i)
        parts[i]->materials =
            hovered ? std::vector{notes.loudspeakerHighlightMat} : plain.at(i)->materials;
}

Ref<TextNoteDisplay> TextLabel::Find() const
{
    const auto held = group.lock();
    return held ? SceneLoader::Get<TextNotes>()->GetTextNoteDisplayById(entity_id, held)
                : Ref<TextNoteDisplay>();
}
