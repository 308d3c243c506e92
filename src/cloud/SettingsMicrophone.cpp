/*
 * Plays a person's own voice back after a delay and draws its loudness as a moving graph.
 * PreparePanel starts ListenAudio, which waits for permission, finds a clip and calls Hear once a
 * frame until the device, the session's capture or the owner of the microphone changes; then it
 * asks for a fresh page. The clip is a ring that is either borrowed from a session or opened here,
 * and clip_must_be_closed tells Shutdown which. readHead counts on without wrapping and ties the
 * ring to the columns of the graph.
 */
#include "cloud/SettingsMicrophone.h"

#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "engine/audio/Voice.h"
#include "tools/framework/IUpperTools.h"
#include "vrui/SettingsDialog.h"

using namespace engine;

ENGINE_COMPONENT(LevelGraph)
ENGINE_COMPONENT(SettingsMicrophone)

// ── The graph ──

void LevelGraph::Clear()
{
    // Clear has to come before the first Add, since ShiftAndDraw uses `commands` without creating
    // it.
    if (!commands.Get())
        commands = Owned(CommandBuffer::Create("Level graph"));
    commands->Clear();
    commands->SetTarget(soundGraphRenderTexture);
    commands->ClearTarget(false, true, {0, 0, 0, 1});
    Execute(*commands.Get());
}

void LevelGraph::Add(std::span<const float> samples, int64_t heard_before, int rate)
{
    const int width = soundGraphRenderTexture->Width();
    const double samples_per_pixel = rate * SECONDS / width;
    auto column = [&](int64_t sample) { return int64_t(double(sample) / samples_per_pixel); };
    // The difference of two running totals, so that fractions of a column aren't lost between
    // blocks. At 100 samples per pixel, 130 samples after 250 give 3 - 2 = 1 column, and the next
    // 130 give 5 - 3 = 2.
    const int64_t due = column(heard_before + int64_t(samples.size())) - column(heard_before);
    // At least one old column is left to be shifted. With a count of 0 the loop doesn't run, so
    // nothing is divided by it, and these samples leave no column.
    const auto count = size_t(std::min<int64_t>(due, width - 1));
    std::vector<float> peaks(count);
    for (size_t i = 0; i < count; ++i) {
        // Neighboring parts share their border, so each sample falls into exactly one column: 10
        // samples in 3 columns are split as 0 to 3, 3 to 6 and 6 to 10.
        const size_t from = samples.size() * i / count, to = samples.size() * (i + 1) / count;
        for (const float sample : samples.subspan(from, to - from))
            peaks[i] = std::max(peaks[i], std::abs(sample));
    }
    if (!peaks.empty())
        ShiftAndDraw(peaks);
}

void LevelGraph::AddBar(float left, float right, float bottom, float top, bool red)
{
    // The mesh already holds other bars, so the indices of the four corners start from here.
    const auto first = uint32_t(bars->vertices.size());
    const auto color =
        red ? std::array<uint8_t, 4>{255, 26, 0, 255} : std::array<uint8_t, 4>{0, 0, 0, 255};
    for (const Vector3& corner : {Vector3(left, bottom, 0), Vector3(left, top, 0),
                                  Vector3(right, top, 0), Vector3(right, bottom, 0)}) {
        bars->vertices.push_back(corner);
        bars->colors.push_back(color);
    }
    for (const uint32_t corner : {0, 1, 2, 3})
        bars->sub_meshes.at(0).indices.push_back(first + corner);
}

void LevelGraph::ShiftAndDraw(const std::vector<float>& peaks)
{
    if (!bars.Get())
        bars = Owned(Mesh::Create("Level graph"));
    const int width = soundGraphRenderTexture->Width(), height = soundGraphRenderTexture->Height();
    const auto columns = int(peaks.size());
    const float step = 1 / float(width);
    bars->vertices.clear();
    bars->colors.clear();
    bars->sub_meshes = {{Topology::Quads, {}}};
    // A black bar goes in first, below the red ones, to cover the old picture where the new
    // columns come.
    AddBar(0, float(columns) * step, 0, 1, false);
    for (int i = 0; i < columns; ++i) {
        const float left = float(columns - 1 - i) * step; // the newest one at the edge
        // The root lifts quiet sounds: a peak of 0.25 gives 0.245 and a bar from 0.245 to 0.745.
        // Silence still leaves a thin line from 0.49 to 0.5, and peaks above 1 are cut to stay
        // inside the graph.
        const float loudness = 0.49f * std::sqrt(std::min(peaks[size_t(i)], 1.0f));
        AddBar(left, left + step, 0.49f - loudness, 0.5f + loudness, true);
    }
    bars->Changed();

    commands->Clear();
    // The shift to the right goes through `spare`, because source and target would overlap within
    // one texture. The oldest columns drop out at the right edge.
    commands->Copy(soundGraphRenderTexture, 0, 0, width - columns, height, spare, 0, 0);
    commands->Copy(spare, 0, 0, width - columns, height, soundGraphRenderTexture, columns, 0);
    commands->SetTarget(soundGraphRenderTexture);
    commands->UseUnitSquare();
    commands->Draw(bars.Get(), 0, Matrix4x4(1), matGraph, 0);
    Execute(*commands.Get());
}

// ── The page ──

int SettingsMicrophone::ChooseRate(std::pair<int, int> lowest_and_highest)
{
    constexpr int WANTED = 48000;
    const auto [lowest, highest] = lowest_and_highest;
    // Two zeros set no limits, so the wanted rate is taken. A device with 8000 to 16000 gets
    // 16000.
    return lowest == 0 && highest == 0 ? WANTED : std::clamp(WANTED, lowest, highest);
}

int SettingsMicrophone::DelaySamples(int rate)
{
    // Hear uses this length twice: it waits for so many samples, then starts playback that far
    // behind the microphone, in what has already been recorded.
    return int(float(rate) * 1.4399999f);
}

void SettingsMicrophone::PreparePanel()
{
    Shutdown();
    helpText->text = "Loading...";
    androidPermissionBtn->object->SetActive(false);
    graph->Clear();
    graph->object->SetActive(false);
    coro_listen = StartTask(Ref<Component>(this), ListenAudio());
}

void SettingsMicrophone::Shutdown()
{
    // Stopped even when there is no clip, as the task may still be waiting for permission or for a
    // microphone.
    StopTask(coro_listen);
    if (!clip)
        return;
    Audio::on_device_changed.Remove(on_device_changed);
    loopBack->Stop();
    // Both members are reset as they are read, so a second Shutdown returns early. A borrowed clip
    // is only let go, not destroyed.
    const auto heard = std::exchange(clip, nullptr);
    if (!std::exchange(clip_must_be_closed, false))
        return;
    Destroy(heard);
    if (!Voice::Capture()) // else a session has taken the microphone since
        Microphone::Stop();
    Log::Info("The microphone test has ended");
}

Task SettingsMicrophone::ListenAudio()
{
    constexpr double ASK_AGAIN = 0.2, TRY_AGAIN = 1; // seconds
    co_await NextFrame();
    while (!Microphone::Allowed()) {
        androidPermissionBtn->object->SetActive(true);
        co_await Seconds(ASK_AGAIN);
    }
    androidPermissionBtn->object->SetActive(false);
    while (true) {
        const Found found = FindClip();
        if (found == Found::Yes)
            break;
        co_await Seconds(found == Found::Refused ? TRY_AGAIN : 0);
    }
    // Nothing waits between finding the clip and subscribing, so Shutdown may take a set `clip` as
    // proof that there is a subscription to remove.
    audio_device_changed = false;
    on_device_changed = Audio::on_device_changed.Add([page = Ref(this)] {
        if (page)
            page->audio_device_changed = true;
    });
    helpText->text = "Talk; you should hear\nyour own voice.";
    graph->object->SetActive(true);
    start_delay = DelaySamples(clip->Rate());
    readHead = Microphone::Position();
    do {
        co_await NextFrame();
        Hear();
    } while (!MustBeginAnew());
    // Left to an event, because the new page begins with Shutdown, which stops this very task.
    SceneLoader::OneShotEvent([] { SettingsDialog::RefreshPage<SettingsMicrophone>(); });
}

SettingsMicrophone::Found SettingsMicrophone::FindClip()
{
    constexpr int RING = 10; // seconds
    Voice::TakeCaptureChanged();
    if (const auto shared = Voice::Capture()) {
        // Hear takes remainders by the clip's length, so a clip without samples must not get
        // through.
        if (shared->Samples() == 0)
            return Found::NotYet;
        Log::Info("The microphone test listens to the session's microphone");
        clip = shared;
        return Found::Yes;
    }
    if (const auto voice = Offered<IVoice>(); voice && voice->IsRunning())
        return Found::NotYet; // it takes the microphone in a moment
    clip = Microphone::Start(RING, ChooseRate(Microphone::Rates()));
    if (!clip) {
        helpText->text = "Failed to start microphone capture\n<size=16>\n</size>"
                         "<size=34>Is one connected? This page tries again by itself</size>";
        return Found::Refused;
    }
    Log::Info("The microphone test has opened the microphone");
    clip_must_be_closed = true;
    return Found::Yes;
}

bool SettingsMicrophone::MustBeginAnew() const
{
    if (audio_device_changed || Voice::TakeCaptureChanged())
        return true;
    // There is one microphone, and a session needs it more.
    const auto voice = Offered<IVoice>();
    // Only a microphone opened here has to make way; a clip borrowed from the session may be used
    // while its voice runs.
    return clip_must_be_closed && voice && voice->IsRunning();
}

void SettingsMicrophone::Hear()
{
    const int length = clip->Samples(), position = Microphone::Position();
    // The distance around the ring: with a length of 480000, from 479000 to 500 it is 1500. Equal
    // positions give 0, which means nothing new.
    const auto count = int((position - readHead % length + length) % length);
    if (count == 0)
        return;
    if (start_delay >= 0) {
        start_delay -= count;
        // Once playback has begun, start_delay stays negative and the outer test fails, so Play is
        // called once per clip.
        if (start_delay < 0) {
            loopBack->clip = clip;
            loopBack->Play(position - DelaySamples(clip->Rate()));
        }
    }
    std::vector<float> samples(size_t(count), 0.0f);
    clip->Read(int(readHead % length), samples);
    graph->Add(samples, readHead, clip->Rate());
    // Moved on only after Add, which needs the count from before this block.
    readHead += count;
}
