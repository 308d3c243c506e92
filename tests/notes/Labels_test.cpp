// Labels over updates of the model, and what talks about them meanwhile.

#include <gmock/gmock.h>

#include "engine/TestFolder.h"
#include "engine/audio/Wav.h"
#include "engine/frame/Steps.h"
#include "link/ExecuteOp.h"
#include "notes/AudioClipWriter.h"
#include "notes/AudioDlgPlayer.h"
#include "notes/NotesTest.h"
#include "notes/T_Text.h"
#include "notes/TextNoteEdit.h"

using namespace engine;

namespace {

class LabelsTest : public NotesTest<T_Text> {};

// The microphone hears a file.
class SpokenLabelsTest : public LabelsTest {
protected:
    SpokenLabelsTest()
    {
        const std::string spoken = (folder.path / "spoken.wav").string();
        inner::WavWriter(spoken, 16000, 1).Write(std::vector<float>(16000 * 4, 0.25f));
        Settings::Put("microphone", spoken);
    }
    ~SpokenLabelsTest() override { Settings::Put("microphone", ""); }
    TestFolder folder;
};

TEST_F(LabelsTest, KeepTheirNamesAndStandStillWhileOthersChange)
{
    Load(WithTexts({U"first", U"second"}));
    ASSERT_TRUE(FramesUntil([&] { return Shown().size() == 2; }));
    Frames(300); // until they have turned
    const TextLabel first(*Label("first")), second(*Label("second"));
    const Ref<TextNoteDisplay> object = Label("first");
    const Quaternion stood = Label("second")->transform->Rotation();
    auto& texts = Root().geometry->topggeom->gdef->cdef->text_definitions;
    auto other = std::make_shared<TextDefinition>(*texts.at(0));
    other->entity_id = 1000;
    other->text = "other";
    texts.at(0) = other;
    Labels().UpdateTextNotes();
    ASSERT_TRUE(FramesUntil([&] { return bool(Label("other")); }));
    EXPECT_EQ(object, Label("other")); // whoever held the object would move this one now
    EXPECT_FALSE(first.Find());
    ASSERT_TRUE(second.Find());
    EXPECT_EQ(second.Find()->mesh->text, "second");
    EXPECT_GT(std::abs(glm::dot(second.Find()->transform->Rotation(), stood)), 1 - 1e-6f);

    texts.erase(texts.begin());
    Labels().UpdateTextNotes();
    ASSERT_TRUE(FramesUntil([&] { return Shown().size() == 1; }));
    EXPECT_TRUE(second.Find());
}

TEST_F(LabelsTest, ShowAllThatWasTyped)
{
    Load(WithTexts({U"1 <b>", U"1 "}));
    ASSERT_TRUE(FramesUntil([&] { return Shown().size() == 2; }));
    EXPECT_GT(Label("1 <b>")->mesh->Size().x, 2 * Label("1 ")->mesh->Size().x);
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

// Nobody would know that the change is lost.
TEST_F(LabelsTest, ShowNoChangeThatDidntReachTheModel)
{
    Load(WithTexts({U"typed"}));
    ASSERT_TRUE(FramesUntil([&] { return Shown().size() == 1; }));
    const TextLabel label(*Label("typed"));
    auto type = [&](const char* text) {
        TextNoteEdit::Start(Hand(), *label.Find());
        const auto dialog = PopupDialogsContainer::GetDialog<TextNoteEdit>();
        dialog->inputField->Set(text);
        dialog->ClickOK();
        Frames(3);
    };
    type("refused");
    EXPECT_TRUE(Label("refused"));
    ExecuteOp::RemoveBlinkingGameObjects(0); // acknowledged, but the model is as it was
    EXPECT_TRUE(FramesUntil([&] { return bool(Label("typed")); }));
    peer.Close();
    ASSERT_TRUE(FramesUntil([&] { return !Hub().IsConnectedForEdits(); }));
    type("never sent");
    EXPECT_TRUE(Label("typed"));
}

// What happens while a hand moves the label "held".
struct Meanwhile {
    std::string erased; // by an update; none: the link is lost
    bool moves;         // the label on the desktop
};
class HeldLabelsTest : public LabelsTest, public testing::WithParamInterface<Meanwhile> {};
INSTANTIATE_TEST_SUITE_P(Labels, HeldLabelsTest,
                         testing::Values(Meanwhile{"first", true}, Meanwhile{"held", false},
                                         Meanwhile{"", false}));

TEST_P(HeldLabelsTest, AreTheOnesThatMoveOrNone)
{
    Load(WithTexts({U"first", U"held", U"last"}));
    ASSERT_TRUE(FramesUntil([&] { return Shown().size() == 3; }));
    const int id = Label("held")->entity_id;
    Hold({-0.6, 0.2, 0});
    EXPECT_EQ(Hint(), "move text");
    Trigger(true);
    Hold({-0.6, 0.3, 0.2}, 5);
    ASSERT_TRUE(InUse());
    EXPECT_NEAR(Label("held")->textpivot().y, 0.3, 0.01);
    peer.Received();

    if (GetParam().erased.empty()) {
        peer.Close();
        ASSERT_TRUE(FramesUntil([&] { return !Hub().IsConnectedForEdits(); }));
        Trigger(false);
        SettledFrames(3);
        EXPECT_FALSE(InUse());
        EXPECT_NEAR(Label("held")->textpivot().y, 0.2, 0.01) << "it went back";
        return;
    }
    auto& texts = Root().geometry->topggeom->gdef->cdef->text_definitions;
    std::erase_if(texts, [](const auto& text) { return text->text == GetParam().erased; });
    Labels().UpdateTextNotes();
    ASSERT_TRUE(FramesUntil([&] { return Shown().size() == 2; }));
    SettledFrames(3);
    EXPECT_EQ(InUse(), GetParam().moves);
    Trigger(false);
    const auto edit = Edit(GetParam().moves ? 200 : 20);
    ASSERT_EQ(!edit.empty(), GetParam().moves);
    if (GetParam().moves) {
        EXPECT_EQ(edit.at(0)["cmd"], "edit_move_text");
        EXPECT_EQ(edit.at(0)["id"], id);
    }
}

TEST_F(LabelsTest, KeepNoOldModel)
{
    Load(WithTexts({U"first", U"held"}));
    ASSERT_TRUE(FramesUntil([&] { return Shown().size() == 2; }));
    const std::weak_ptr<Geometry> old = Root().geometry;
    AudioDlgPlayer::Open(Hand(0), *Label("first"), false);
    Hold({-0.6, 0.2, 0});
    Trigger(true);
    Hold({-0.6, 0.3, 0.2}, 5);
    ASSERT_TRUE(InUse());
    Load(peers::MakeSquare());
    EXPECT_TRUE(FramesUntil([&] { return old.expired(); }));
}

// Else the desktop would give the label a recording that it hasn't, or another one.
TEST_F(SpokenLabelsTest, GetAVoiceOnlyWhenAllOfItArrived)
{
    Load(peers::MakeBox());
    for (const auto& [frames, lost, arrived] :
         {std::tuple(200, false, true), {0, false, false}, {200, true, false}}) {
        auto writer = SceneObject::Create("Recording")->Add<AudioClipWriter>();
        Frames(frames);
        if (lost) {
            peer.Close();
            ASSERT_TRUE(
                FramesUntil([&] { return !Hub().GetThreadedOperationExecuter()(nullptr); }));
        }
        EXPECT_EQ(writer->StopWriting(), arrived) << frames << " frames, link lost: " << lost;
        DestroyNow(writer->object);
    }
}

} // namespace
