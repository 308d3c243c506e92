#include "notes/AudioDlgPlayer.h"

#include "core/Offered.h"
#include "engine/frame/Frame.h"
#include "engine/platform/Numbers.h"
#include "engine/scene/Template.h"
#include "link/EditRecords.h"
#include "link/NetworkConn.h"
#include "notes/T_Text.h"
#include "tools/framework/IUpperTools.h"
#include "vrui/PopupDialogCanvas.h"
#include "vrui/PopupDialogsContainer.h"

using namespace engine;

ENGINE_COMPONENT(AudioDlgPlayer)

namespace {

constexpr double PAGES_FORMAT = 1;
constexpr int MOST_PAGES = 100000; // 18 hours
constexpr int AHEAD = 15;          // pages asked for before they are decoded

NetworkConn& Hub()
{
    return *SceneLoader::Get<NetworkConn>();
}

} // namespace

void AudioDlgPlayer::Open(Controller& ctrl, const TextNoteDisplay& display, bool auto_close)
{
    constexpr float BEFORE_LABEL = 1; // which would cover it
    auto player = PopupDialogsContainer::OpenDialog<AudioDlgPlayer>(
        {.ctrl = &ctrl, .move_closer = BEFORE_LABEL, .wide_y_clip_range = true});
    player->label = TextLabel(display);
    player->auto_close = auto_close;
}

void AudioDlgPlayer::OnStart()
{
    labels_updated = TextNotes::text_notes_updated().Add([this] {
        if (label.Find())
            ReloadDpy();
        else
            object->Get<PopupDialog>()->DoCloseDialog();
    });
    scrollbar->onPointerUp = [this] {
        if (current_mode == Mode::Playing && num_pages > 0)
            ClickPlay();
    };
    SetButtonsActive(Mode::Nothing);
    const auto display = label.Find();
    auto_start = display && display->has_sound;
    ReloadDpy();
}
void AudioDlgPlayer::OnDestroyed()
{
    TextNotes::text_notes_updated().Remove(labels_updated);
}

template <class T>
Ref<T> AudioDlgPlayer::AddPart(std::string name)
{
    return SceneObject::Create(std::move(name), transform)->template Add<T>();
}

bool AudioDlgPlayer::IsInOpenedGroup() const
{
    const auto group = label.group.lock();
    return group && group->is_active_self();
}

// ── What the desktop has ──

void AudioDlgPlayer::ReloadDpy()
{
    const auto display = label.Find();
    if (!display || !display->has_sound) {
        MakeEmpty();
        return;
    }
    auto ask = NewRecord<KAudioSubcmdPlay>();
    ask->text_id = label.entity_id;
    ask->cdef_id = display->entity_ggeom->gdef->cdef->cdef_id.value_or(0);
    Hub().ExecuteOperations({ask}, true);
}

void AudioDlgPlayer::MakeEmpty()
{
    num_pages = 0;
    if (current_mode != Mode::Recording) // a header that comes meanwhile doesn't end a recording
        SetButtonsActive(Mode::Empty);
    if (clip_reader)
        DestroyNow(clip_reader->object);
}

void AudioDlgPlayer::RecDataCommand(const QCommand& command)
{
    if (command.v.size() >= 2)
        TakeHeader(command);
    else if (clip_reader)
        clip_reader->AddPage(command.id, command.rawdata);
}

void AudioDlgPlayer::TakeHeader(const QCommand& header)
{
    const auto group = label.group.lock();
    const bool for_this_one =
        group && ToInt(header.v[0]) == label.entity_id &&
        (header.id_list.empty() || group->gdef->cdef->cdef_id == header.id_list[0]);
    const bool has_recording = for_this_one && header.v.size() >= 4;
    const bool is_readable = has_recording && header.v[2] == PAGES_FORMAT && header.v[3] >= 0 &&
                             header.v[3] <= MOST_PAGES;
    if (is_readable && header.v[1] == text_date && int(header.v[3]) == num_pages)
        return; // nothing has changed
    MakeEmpty();
    if (!for_this_one)
        return;
    const bool start = std::exchange(auto_start, false);
    text_date = header.v[1];
    if (!has_recording)
        return;
    if (!is_readable) {
        NetworkConn::SetErrorTextOnController("bad\nformat");
        return;
    }
    num_pages = int(header.v[3]);
    if (start)
        ClickPlay();
    else
        ClickPause();
}

// ── How it looks ──

void AudioDlgPlayer::SetButtonsActive(Mode mode)
{
    struct Look {
        Color wave;
        const char *hint, *glyph;
        bool can_seek;
    };
    const Look nothing{waveIconDisabled, "record", "●", false};
    const Look looks[] = {nothing,
                          nothing,
                          {waveIconReady, "erase recording", "✖", true},
                          {waveIconPlay, "", "✖", true},
                          {waveIconRecord, "stop recording", "■", false}};
    const Look& look = looks[size_t(mode)];
    current_mode = mode;
    playButton->interactable = mode == Mode::ReadyToPlay;
    pauseButton->interactable = mode == Mode::Playing;
    recButton->interactable =
        mode != Mode::Nothing && mode != Mode::Playing && !auto_close && IsInOpenedGroup();
    waveIconImage->color = look.wave;
    recGlyph->text = look.glyph;
    recButton->object->Get<HintInPopupDialog>()->override_hint =
        *look.hint && !IsInOpenedGroup() ? "(must first open the component containing this text)"
                                         : look.hint;
    scrollbar->interactable = look.can_seek;
    if (mode == Mode::Nothing || mode == Mode::Empty)
        scrollbar->Set(0);
    scrollbar->transform->Parent()->object->SetActive(mode != Mode::Recording);
    recordingText->object->SetActive(mode == Mode::Recording);
    if (clip_writer)
        DestroyNow(clip_writer->object); // sends what is left
    SetWaveIconAmplitude(1);
}

void AudioDlgPlayer::SetWaveIconAmplitude(float amplitude)
{
    waveIconImage->transform.As<RectTransform>()->SetSize(1, amplitude * 99 + 1);
}

void AudioDlgPlayer::OnFrame()
{
    if (current_mode == Mode::Playing)
        FollowPlaying();
    else if (current_mode == Mode::Recording)
        FollowRecording();
}

// ── Playing ──

void AudioDlgPlayer::ClickPlay()
{
    if (num_pages <= 0) {
        MakeEmpty();
        return;
    }
    SetButtonsActive(Mode::Playing);
    SetWaveIconAmplitude(0);
    if (!clip_reader)
        clip_reader = AddPart<AudioClipReader>("clip reader");
    int start = int(scrollbar->Value() * float(num_pages));
    if (start >= num_pages) {
        scrollbar->Set(0);
        start = 0;
    }
    clip_reader->StartPlaying(start, num_pages);
    download_page = start;
}

void AudioDlgPlayer::FollowPlaying()
{
    constexpr float GLIDES = 9; // per second
    if (!clip_reader)
        return;
    SetWaveIconAmplitude(clip_reader->Amplitude());
    auto canvas = object->Get<PopupDialog>()->Canvas();
    if (canvas->AnyCtrlPressed()) {
        if (std::exchange(auto_close, false)) // the person holds it open
            PopupDialogCanvas::Deselect();
        return;
    }
    if (clip_reader->Finished()) {
        if (auto_close) {
            Destroy(object);
            return;
        }
        scrollbar->Set(1);
        SetButtonsActive(Mode::ReadyToPlay);
        return;
    }
    const int current = clip_reader->CurrentPage();
    const float at = float(current) / float(num_pages);
    scrollbar->Set(at + (scrollbar->Value() - at) * std::exp(-GLIDES * Frame::Delta()));
    if (download_page - current > AHEAD)
        return;
    if (clip_reader->ShouldAskForPage(download_page)) {
        auto ask = NewRecord<KAudioSubcmdPage>();
        ask->p = download_page;
        Hub().ExecuteOperations({ask}, true);
    }
    ++download_page;
}

void AudioDlgPlayer::ClickPause()
{
    if (num_pages <= 0) {
        MakeEmpty();
        return;
    }
    if (clip_reader)
        clip_reader->StopPlaying();
    SetButtonsActive(Mode::ReadyToPlay);
    scrollbar->Set(scrollbar->Value() - 0.5f / float(num_pages)); // one hears a bit of it again
}

// ── Recording ──

bool AudioDlgPlayer::PreventRecordingIfDSoundRunningToo()
{
    auto refuse = [](const char* why) {
        NetworkConn::ShowMessageBox({.title = "Cannot record sound", .is_red = true, .text = why});
        return true;
    };
    if (auto voice = Offered<IVoice>(); voice && voice->IsRunning())
        return refuse("Recording while also sending your voice to connected people: this is not "
                      "supported yet");
    if (!Microphone::Allowed())
        return refuse("The audio recording permission was not granted.  See the 'Audio' page of "
                      "the settings dialog");
    return false;
}

void AudioDlgPlayer::ClickRec()
{
    if (clip_reader)
        DestroyNow(clip_reader->object);
    if (!IsInOpenedGroup()) {
        SetButtonsActive(current_mode);
        return;
    }
    auto change = NewRecord<KMoveText>();
    change->text = T_Text::DEFAULT_TEXT;
    if (current_mode == Mode::Recording) {
        if (clip_writer && clip_writer->StopWriting()) {
            change->record = 1;
            T_Text::ExecuteMove(label, change, "Record Voice");
        }
        StopRecording();
    } else if (current_mode == Mode::ReadyToPlay) {
        change->record = -1;
        if (!T_Text::ExecuteMove(label, change, "Erase Recording"))
            return;
        if (auto display = label.Find())
            display->has_sound = false;
        MakeEmpty();
    } else if (current_mode == Mode::Empty && !PreventRecordingIfDSoundRunningToo()) {
        SetButtonsActive(Mode::Recording);
        SetWaveIconAmplitude(0);
        clip_writer = AddPart<AudioClipWriter>("clip recording");
    }
}

void AudioDlgPlayer::FollowRecording()
{
    if (clip_writer && !clip_writer->Finished())
        SetWaveIconAmplitude(clip_writer->Amplitude());
    else
        StopRecording(); // the microphone has ended it; nothing is attached
}

void AudioDlgPlayer::StopRecording()
{
    SetButtonsActive(Mode::Nothing);
    auto_start = false;
    ReloadDpy();
}
