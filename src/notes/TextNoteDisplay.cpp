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
    const bool hovered = mouse_over_end_frame >= Frame::Number();
    if (loudspeakerPointer) {
        if (with_loudspeaker && loudspeakerPointer->overlay_id == wanted->overlay_id &&
            current_pointer_mouse_over == hovered)
            return;
        DestroyNow(std::exchange(loudspeakerPointer, {})->object);
    }
    if (!with_loudspeaker)
        return;
    loudspeakerPointer = Instantiate(wanted, Root()->transform);
    current_pointer_mouse_over = hovered;
    if (hovered)
        for (auto& part : loudspeakerPointer->object->Below<MeshRenderer>())
            part->materials = {notes.loudspeakerHighlightMat};
}

Ref<TextNoteDisplay> TextLabel::Find() const
{
    const auto held = group.lock();
    return held ? SceneLoader::Get<TextNotes>()->GetTextNoteDisplayById(entity_id, held)
                : Ref<TextNoteDisplay>();
}
