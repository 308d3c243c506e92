#pragma once
// The settings page on which one hears oneself, a moment later, and sees how loud one speaks. While
// a session's voice runs, the microphone is the session's, and the page only listens along.
// Main thread.

#include "engine/audio/Audio.h"
#include "engine/frame/Task.h"
#include "engine/gpu/Camera.h"
#include "engine/ui/Controls.h"
#include "vrui/PageDlg.h"

// What the microphone hears, as a picture that moves to the right: the newest sound enters at the
// left edge. Only that is ever drawn.
class LevelGraph : public engine::Component {
public:
    static constexpr double SECONDS = 1.5; // over the whole width

    // ── Set in the template ──
    engine::Ref<engine::RenderTexture> soundGraphRenderTexture, spare; // of one size
    engine::Ref<engine::Material> matGraph;

    void Clear();
    // The samples that follow those `heard_before`.
    void Add(std::span<const float> samples, int64_t heard_before, int rate);

private:
    void ShiftAndDraw(const std::vector<float>& peaks); // oldest first
    void AddBar(float left, float right, float bottom, float top, bool red);

    engine::Owned<engine::CommandBuffer> commands;
    engine::Owned<engine::Mesh> bars;
};

class SettingsMicrophone : public PageDlg {
public:
    // ── Set in the template ──
    engine::Ref<engine::Text> helpText;
    engine::Ref<engine::Button> androidPermissionBtn; // while the microphone isn't allowed
    engine::Ref<engine::AudioSource> loopBack;
    engine::Ref<LevelGraph> graph; // while the page listens

    static int ChooseRate(std::pair<int, int> lowest_and_highest); // samples a second
    static int DelaySamples(int rate);                             // until one hears oneself

    void PreparePanel() override; // begins anew
    void OnDisabled() override { Shutdown(); }

private:
    engine::Task ListenAudio();
    enum class Found { Yes, NotYet, Refused };
    Found FindClip();
    bool MustBeginAnew() const;
    void Hear();
    void Shutdown();

    engine::Ref<engine::Clip> clip;   // none: doesn't listen yet
    bool clip_must_be_closed = false; // this page has opened the microphone
    bool audio_device_changed = false;
    uint64_t on_device_changed = 0;
    engine::TaskHandle coro_listen;
    int start_delay = 0;  // samples until one hears oneself; below 0: one does
    int64_t readHead = 0; // samples up to now, from some beginning of the ring
};
BOOST_DESCRIBE_STRUCT(LevelGraph, (engine::Component), (soundGraphRenderTexture, spare, matGraph))
BOOST_DESCRIBE_STRUCT(SettingsMicrophone, (PageDlg),
                      (helpText, androidPermissionBtn, loopBack, graph))
