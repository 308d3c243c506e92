/*
 * Plays a recording back at the pace at which it was made. The constructor checks the header and
 * leaves the reader at the first chunk. Each DoFixedUpdate then shows at most one frame, the one
 * in video_frame, and reads ahead to the next; placement and buttons met on the way take effect as
 * they are read. The chunks are views into bytes, which must outlive them.
 */
#include "cloud/VideoReader.h"

#include <cstring>
#include <limits>

#include "core/CheckFinite.h"
#include "core/Offered.h"
#include "engine/frame/Log.h"
#include "tools/framework/ISnapping.h"

using namespace engine;

namespace {

constexpr std::string_view HEADER = "VR-1.0v\n";
enum Tag : int32_t { TAG_MVMD = 0x444d564d, TAG_CTRL = 0x4c525443, TAG_DISP = 0x50534944 };
constexpr double THE_END = std::numeric_limits<double>::infinity();

IRecordedSession::Placement ReadPlacement(ByteReader in)
{
    std::array<float, 7> v;
    for (float& value : v)
        value = in.Read<float>();
    if (!std::ranges::all_of(v, [](float x) { return std::isfinite(x); }) || v[6] <= 0)
        throw BadRecord("a recording places the model nowhere");
    return {{v[0], v[1], v[2]}, Euler({v[3], v[4], v[5]}), v[6]};
}

} // namespace

VideoReader::VideoReader(const std::string& filename, RawBytes raw, Ref<Transform> parent)
    : filename(filename), bytes(std::move(raw)), reader({bytes.begin(), bytes.end()}),
      serialize_vr_tools(parent)
{
    const auto header = reader.ReadBytes(std::min(HEADER.size(), reader.Left()));
    if (!std::ranges::equal(header, HEADER))
        throw BadRecord("Not a Quorvane video file: " + filename);
}

double VideoReader::ReadNextVideoFrame()
{
    if (!buttons)
        buttons.emplace();
    while (reader.Left() > 0) {
        int32_t tag = 0;
        std::span<const uint8_t> chunk;
        // Without a whole tag, length and content there is no telling where the next chunk begins,
        // so the replay ends here. Bad content further down costs only its own chunk.
        try {
            tag = reader.Read<int32_t>();
            chunk = reader.ReadBytes(reader.CheckCount(reader.Read<int32_t>(), 1));
        } catch (const BadRecord&) {
            Log::Error("Truncated file: " + filename);
            return THE_END;
        }
        const bool good = Guarded([&] {
            if (tag == TAG_MVMD)
                placement = ReadPlacement(ByteReader(chunk));
            else if (tag == TAG_CTRL)
                buttons = ByteReader(chunk).Read<std::array<int, 2>>();
            else if (tag != TAG_DISP)
                Log::Info("Unknown tag in file " + filename);
        });
        if (!good || tag != TAG_DISP || chunk.size() < sizeof(float))
            continue;
        if (const float time = ByteReader(chunk).Read<float>(); std::isfinite(time)) {
            video_frame = chunk;
            return double(time);
        }
    }
    return THE_END;
}

void VideoReader::DoFixedUpdate()
{
    const auto now = Timed::time();
    if (!time_delta) {
        auto snapping = Offered<ISnapping>();
        if (!snapping || !snapping->IsReady())
            return;
        const double first = ReadNextVideoFrame();
        // With the clock at 100 s and a first frame at 2 s this is -98, so a frame at 2.5 s is due
        // at 100.5. A recording without frames gets 0, which keeps it from being started again.
        time_delta = first == THE_END ? 0 : first - now.seconds;
        next_time = first == THE_END ? Timed::Time::PositiveInfinity : now;
    }
    if (now < next_time || ReplayFinished())
        return;
    // A frame that can't be shown is left out.
    Guarded([&] { placement.scale = serialize_vr_tools.SetRemotePosition(video_frame); });
    // Only after showing, since this replaces video_frame. Infinity stays infinite whatever is
    // subtracted, and so ends the replay.
    next_time = Timed::Time(ReadNextVideoFrame() - *time_delta);
}
