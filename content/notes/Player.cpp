// The dialog for voices: a wave that moves with the voice and has a colour for each state, below it
// the place in the recording, then the buttons.

#include "content/vrui/Parts.h"
#include "notes/AudioDlgPlayer.h"

using namespace engine;
using namespace parts;

namespace {

constexpr float BAR = 30;

// Scrollbars stand upright; this one is laid down.
Ref<ScrollbarWithClick> AddPosition(Ref<RectTransform> row, float length)
{
    // Width and length are those of the upright bar. The turn by -90 degrees makes the length run
    // along the row and brings the bar's upper end to the right.
    auto lane = InMiddle(AddRect(row, "Position"), {BAR, length});
    lane->SetLocalRotation(Euler({0, 0, -90}));
    auto track = lane->object->Add<RoundedPanel>();
    track->color = TRACK;
    track->radius = BAR / 2;
    auto bar = lane->object->Add<ScrollbarWithClick>();
    // The inset of 4 on each side leaves a way 22 wide, and the knob's radius of 15 - 4 = 11 is
    // half of that, so its ends are as round as the track's. Change inset and radius together.
    auto way = Fill(AddRect(lane, "Way"), 4, 4, 4, 4);
    bar->handle = AddRect(way, "Handle");
    auto knob = bar->handle->object->Add<RoundedPanel>();
    knob->color = MAIN;
    knob->radius = BAR / 2 - 4;
    // The knob lets the ray through, so it does not take the hit from the scrollbar around it.
    knob->raycast_target = false;
    bar->handle_size = 0.08f;
    return bar;
}

} // namespace

ENGINE_TEMPLATE("Dialogs/AudioDlgPlayer", [](SceneObject& root) {
    constexpr float WIDTH = 620, WAVE = 110, LANE = 50, BUTTON = 96;
    // The height is the sum of the rows and gaps from top to bottom. A new or taller row has to be
    // added here too: the buttons hang from the bottom edge and would otherwise run into the lane.
    auto panel =
        BeginDialog(root, {WIDTH, TITLE_HEIGHT + GAP + WAVE + GAP + LANE + GAP + BUTTON + MARGIN});
    AddCloseButton(AddTitleBar(panel, "Voice"));
    auto page = Page(panel);
    // The player comes before its parts because the buttons below bind their clicks to it; its
    // fields are filled as the parts are made.
    auto player = root.Add<AudioDlgPlayer>();

    auto wave_place = AtTop(AddRect(page, "Wave"), 0, WAVE);
    auto wave = InMiddle(AddRect(wave_place, "Loudness"), {WIDTH - 2 * MARGIN, 100});
    auto icon = wave->object->Add<RoundedPanel>();
    icon->radius = 18;
    icon->raycast_target = false;
    player->waveIconImage = icon;
    player->waveIconDisabled = {0.78f, 0.8f, 0.83f, 1};
    player->waveIconReady = {0.55f, 0.72f, 0.92f, 1};
    player->waveIconPlay = {0.15f, 0.7f, 0.3f, 1};
    player->waveIconRecord = {0.85f, 0.12f, 0.12f, 1};

    auto lane = AtTop(AddRect(page, "Lane"), WAVE + GAP, LANE);
    // The scrollbar gets a row of its own inside the lane, and the recording text is its sibling.
    // Both lie in the same place, so either can be shown or hidden without the other.
    auto position = AddRect(lane, "Position Row");
    player->scrollbar = AddPosition(position, WIDTH - 2 * MARGIN);
    player->recordingText = AddText(lane, "Recording", "recording...", TEXT_SIZE,
                                    Align::MiddleCenter, {0.7f, 0.05f, 0.05f, 1});

    auto buttons = Columns<3>(AtBottom(AddRect(page, "Buttons"), 0, BUTTON));
    auto play = AddButton(buttons[0], "Play", "▶", ButtonLook::Main);
    auto pause = AddButton(buttons[1], "Pause", "❚❚", ButtonLook::Main);
    auto record = AddButton(buttons[2], "Record", "●");
    // The labels are single symbols, so they are set larger than text; the hints below give the
    // words.
    for (auto& button : {play, pause, record})
        button->words.As<Text>()->style.size = 44;
    AddHint(play->object, "play");
    AddHint(pause->object, "pause");
    AddHint(record->object, "record");
    play->on_click.Bind(player, [](AudioDlgPlayer& p) { p.ClickPlay(); });
    pause->on_click.Bind(player, [](AudioDlgPlayer& p) { p.ClickPause(); });
    record->on_click.Bind(player, [](AudioDlgPlayer& p) { p.ClickRec(); });
    player->playButton = play;
    player->pauseButton = pause;
    player->recButton = record;
    player->recGlyph = record->words.As<Text>();
})
static const bool AUDIO_PLAYER = AddDialog("Dialogs/AudioDlgPlayer");
