// frames, event, quit: how time passes and ends.

#include "app/stage/Command.h"
#include "engine/frame/Drive.h"
#include "engine/frame/Frame.h"

using namespace engine;

namespace {

constexpr double LONGEST_WAIT = 10; // for background work, in real time

const bool FRAMES = AddCommand("frames", [](Arguments& arguments, JsonWriter& answer) {
    int count = arguments.Whole("n", 0, 1'000'000).value_or(1);
    double seconds = arguments.Number("dt", 0, 1e6).value_or(1 / 72.0);
    bool wait = arguments.Truth("wait").value_or(true);
    arguments.Finish();
    if (TheStage().paused)
        throw std::runtime_error("the program is paused: no frame runs until it resumes");

    inner::SettleFrames(wait ? LONGEST_WAIT : 0);
    for (int i = 0; i < count && Frame::Running(); i++) {
        inner::Settle(); // what the last frame or a peer has begun
        if (Frame::pace)
            Frame::pace(); // each frame is one of the headset's, but lasts as long as was said
        Frame::Step(seconds);
    }
    answer.Key("frame");
    answer.Whole(int64_t(Frame::Number()));
    answer.Key("time");
    answer.Number(Clock::FrameTime());
    if (inner::TakeUnsettled()) {
        answer.Key("late");
        answer.Bool(true);
    }
    if (!Frame::Running()) {
        answer.Key("quit");
        answer.Bool(true);
    }
});

const bool EVENT = AddCommand("event", [](Arguments& arguments, JsonWriter&) {
    auto name = arguments.NeededText("name");
    arguments.Finish();
    if (name == "pause" || name == "resume") {
        TheStage().paused = name == "pause";
        Frame::on_pause(name == "pause");
    } else if (name == "focus" || name == "blur") {
        Frame::on_focus(name == "focus");
    } else if (name == "quit") {
        inner::EndProgram();
    } else {
        throw std::invalid_argument("unknown event \"" + name + "\"");
    }
});

const bool QUIT = AddCommand("quit", [](Arguments& arguments, JsonWriter&) {
    arguments.Finish();
    inner::EndProgram();
    TheStage().over = true;
});

} // namespace
