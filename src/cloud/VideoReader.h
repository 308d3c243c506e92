#pragma once
// Replays what somebody did in VR, from a recording in memory: ghosts of a headset, two controllers
// and their tools, below some parent. A recording is the text "VR-1.0v\n", then chunks of a tag, a
// length and bytes. Main thread.

#include "cloud/SerializeVRTools.h"
#include "core/Timed.h"
#include "engine/platform/ByteReader.h"
#include "navigation/IRecordedSessions.h"

class VideoReader : public IRecordedSession {
public:
    // BadRecord: the bytes are no recording.
    VideoReader(const std::string& filename, RawBytes bytes, engine::Ref<engine::Transform> parent);
    void DoFixedUpdate() override;
    bool ReplayFinished() const override { return next_time == Timed::Time::PositiveInfinity; }
    std::optional<std::array<int, 2>> ctrl_buttons() const override { return buttons; }
    Placement current() const override { return placement; }

private:
    double ReadNextVideoFrame(); // when it is due, in the recording's seconds; infinite: the end

    const std::string filename;
    const RawBytes bytes;
    engine::ByteReader reader;
    std::span<const uint8_t> video_frame; // that is due next
    Timed::Time next_time;
    std::optional<double> time_delta; // from the clock to the recording's; none: not started
    std::optional<std::array<int, 2>> buttons;
    Placement placement;
    SerializeVRTools serialize_vr_tools;
};

struct RecordedSessions : IRecordedSessions {
    std::unique_ptr<IRecordedSession> Open(const std::string& filename, RawBytes bytes,
                                           engine::Ref<engine::Transform> parent) override
    {
        return std::make_unique<VideoReader>(filename, std::move(bytes), parent);
    }
};
