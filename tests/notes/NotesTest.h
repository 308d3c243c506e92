#pragma once
// The scene of SnapTest.h with strokes and labels in it. Both hands hold the tool.

#include "notes/NoteLines.h"
#include "notes/TextNotes.h"
#include "tools/drawing/DrawingTest.h"

template <class Tool>
class NotesTest : public DrawingTest<Tool> {
protected:
    NoteLines& Strokes() { return *SceneLoader::Get<NoteLines>(); }
    TextNotes& Labels() { return *SceneLoader::Get<TextNotes>(); }

    // A box with these texts, each at a height of its own, from the bottom up.
    static peers::Model WithTexts(const std::vector<std::u32string>& texts)
    {
        peers::BoxLook look;
        for (const auto& text : texts) {
            const double height = 0.2 * double(look.texts.size());
            look.texts.push_back(
                {{-1, 0, height}, {-0.6, 0, height}, text, peers::Entities::Leader::Plain});
        }
        return peers::MakeBox(look);
    }
    std::vector<engine::Ref<TextNoteDisplay>> Shown()
    {
        return Labels().object->template Below<TextNoteDisplay>();
    }
    engine::Ref<TextNoteDisplay> Label(const std::string& text) // or none
    {
        for (auto& label : Shown())
            if (label->mesh->text == text)
                return label;
        return {};
    }
};
