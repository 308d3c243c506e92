// Labels over updates of the model, and what talks about them meanwhile.

#include <gmock/gmock.h>

#include "notes/AudioDlgPlayer.h"
#include "notes/NotesTest.h"
#include "notes/T_Text.h"

using namespace engine;

namespace {

class LabelsTest : public NotesTest<T_Text> {};

TEST_F(LabelsTest, KeepTheirNamesWhenTheirObjectsServeAgain)
{
    Load(WithTexts({U"first", U"second"}));
    ASSERT_TRUE(FramesUntil([&] { return Shown().size() == 2; }));
    const TextLabel first(*Label("first")), second(*Label("second"));
    const Ref<TextNoteDisplay> object = Label("first");
    auto& texts = Root().geometry->topggeom->gdef->cdef->text_definitions;
    std::erase_if(texts, [](const auto& text) { return text->text == "first"; });
    Labels().UpdateTextNotes();
    ASSERT_TRUE(FramesUntil([&] { return Shown().size() == 1; }));
    EXPECT_EQ(object->mesh->text, "second"); // whoever held the object would move this one now
    EXPECT_FALSE(first.Find());
    ASSERT_TRUE(second.Find());
    EXPECT_EQ(second.Find()->mesh->text, "second");
}

TEST_F(LabelsTest, TakeTheirPlayerWithThem)
{
    Load(WithTexts({U"spoken"}));
    ASSERT_TRUE(FramesUntil([&] { return Shown().size() == 1; }));
    AudioDlgPlayer::Open(Hand(), *Label("spoken"), false);
    Frames(3);
    ASSERT_TRUE(PopupDialogsContainer::GetDialog<AudioDlgPlayer>());
    Labels().ClearTextNotes();
    Frames(3);
    EXPECT_FALSE(PopupDialogsContainer::GetDialog<AudioDlgPlayer>());
}

TEST_F(LabelsTest, DontPlayWhatNobodyCanHaveRecorded)
{
    Load(WithTexts({U"spoken"}));
    ASSERT_TRUE(FramesUntil([&] { return Shown().size() == 1; }));
    const auto label = Label("spoken");
    AudioDlgPlayer::Open(Hand(), *label, false);
    Frames(3);
    auto player = PopupDialogsContainer::GetDialog<AudioDlgPlayer>();
    const double id = label->entity_id;
    struct Case {
        std::vector<double> header;
        bool plays;
    };
    for (const Case& c : {Case{{id, 1, 1, 3}, true},
                          {{id, 2, 1, 1e9}, false},
                          {{id, 3, 1, 5}, true},
                          {{id, 4, 2, 5}, false},
                          {{id, 5}, false},
                          {{id, 6, 1}, false},
                          {{id + 1, 7, 1, 5}, false}}) {
        QCommand header;
        header.v = c.header;
        player->RecDataCommand(header);
        EXPECT_EQ(player->playButton->interactable, c.plays) << c.header[1];
    }
}

} // namespace
