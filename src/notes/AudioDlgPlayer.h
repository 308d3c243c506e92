#pragma once
// The small dialog in which one listens to the voice of a text label, records one, or erases it.
// The desktop keeps the recording: it is asked for its header first, then for page after page, a
// little ahead of what plays. Main thread.

#include "notes/AudioClipReader.h"
#include "notes/AudioClipWriter.h"
#include "notes/TextNoteDisplay.h"
#include "vrui/DialogWidgets.h"
#include "wire/QCommand.h"

class AudioDlgPlayer : public engine::Component {
public:
    enum class Mode { Nothing = 0, Empty = 1, ReadyToPlay = 2, Playing = 3, Recording = 4 };
    struct KAudioSubcmdPlay : KBase { // asks for the header
        std::string cmd = "audio", subcmd = "play";
        int text_id = 0, cdef_id = 0;
    };
    struct KAudioSubcmdPage : KBase { // asks for one page
        std::string cmd = "audio";
        int p = 0;
    };

    // ── Set in the template ──
    engine::Ref<engine::Graphic> waveIconImage; // in a colour for each mode, as high as the voice
    engine::Color waveIconDisabled, waveIconReady, waveIconPlay, waveIconRecord;
    engine::Ref<ScrollbarWithClick> scrollbar;
    engine::Ref<engine::Button> playButton, pauseButton, recButton;
    engine::Ref<engine::Text> recGlyph, recordingText;

    // In place of an open one. `auto_close`: goes when it has played, unless a hand presses it.
    static void Open(Controller& ctrl, const TextNoteDisplay& display, bool auto_close);

    void ClickPlay();
    void ClickPause();
    void ClickRec(); // records, ends that, or erases
    void RecDataCommand(const QCommand& command);

    void OnStart() override;
    void OnFrame() override;
    void OnDestroyed() override;

private:
    void TakeHeader(const QCommand& header);
    void ReloadDpy();
    void MakeEmpty();
    void SetButtonsActive(Mode mode);
    void SetWaveIconAmplitude(float amplitude);
    void FollowPlaying();
    void FollowRecording();
    void StopRecording();
    bool IsInOpenedGroup() const;
    static bool PreventRecordingIfDSoundRunningToo();
    template <class T>
    engine::Ref<T> AddPart(std::string name); // below the dialog

    TextLabel label;
    bool auto_close = false, auto_start = false;
    Mode current_mode = Mode::Nothing;
    double text_date = 0;                     // of the last header
    int num_pages = 0;                        // 0: none known
    int download_page = 0;                    // to be asked for next
    engine::Ref<AudioClipReader> clip_reader; // while it plays or pauses
    engine::Ref<AudioClipWriter> clip_writer; // while it records
    uint64_t labels_updated = 0;
};
BOOST_DESCRIBE_STRUCT(AudioDlgPlayer, (engine::Component),
                      (waveIconImage, waveIconDisabled, waveIconReady, waveIconPlay, waveIconRecord,
                       scrollbar, playButton, pauseButton, recButton, recGlyph, recordingText))
BOOST_DESCRIBE_STRUCT(AudioDlgPlayer::KAudioSubcmdPlay, (KBase), (cmd, subcmd, text_id, cdef_id))
BOOST_DESCRIBE_STRUCT(AudioDlgPlayer::KAudioSubcmdPage, (KBase), (cmd, p))
