#include "engine/audio/Video.h"

#include <condition_variable>
#include <mutex>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libswscale/swscale.h>
}

#include "engine/frame/Frame.h"
#include "engine/scene/Template.h"

namespace engine {

namespace {

void Check(int result, const char* what)
{
    if (result >= 0)
        return;
    char text[AV_ERROR_MAX_STRING_SIZE];
    av_strerror(result, text, sizeof text);
    throw std::runtime_error(std::string(what) + ": " + text);
}

struct Freer {
    void operator()(AVFormatContext* p) const { avformat_close_input(&p); }
    void operator()(AVCodecContext* p) const { avcodec_free_context(&p); }
    void operator()(AVFrame* p) const { av_frame_free(&p); }
    void operator()(AVPacket* p) const { av_packet_free(&p); }
    void operator()(SwsContext* p) const { sws_freeContext(p); }
};
template <class T>
using Held = std::unique_ptr<T, Freer>;

// The pictures of a file, one after the other.
class Reel {
public:
    explicit Reel(const std::string& file)
    {
        AVFormatContext* opened = nullptr;
        AVDictionary* options = nullptr;
        av_dict_set(&options, "protocol_whitelist", "file", 0); // a film can't fetch anything
        int result = avformat_open_input(&opened, ("file:" + file).c_str(), nullptr, &options);
        av_dict_free(&options);
        Check(result, "can't open the video");
        input.reset(opened);
        FindStreams();
        const AVCodec* codec = nullptr;
        stream = av_find_best_stream(input.get(), AVMEDIA_TYPE_VIDEO, -1, -1, &codec, 0);
        Check(stream, "the file has no pictures");
        decoder.reset(avcodec_alloc_context3(codec));
        Check(avcodec_parameters_to_context(decoder.get(), input->streams[stream]->codecpar),
              "can't read the video");
        decoder->max_pixels = MOST_PIXELS;
        Check(avcodec_open2(decoder.get(), codec, nullptr), "can't decode the video");
        frame.reset(av_frame_alloc());
        next.reset(av_frame_alloc());
        packet.reset(av_packet_alloc());
    }

    // False at the end: then the last picture is still there.
    bool Next()
    {
        for (;;) {
            int result = avcodec_receive_frame(decoder.get(), next.get());
            if (result == 0)
                break;
            if (result == AVERROR_EOF)
                return false;
            if (result != AVERROR(EAGAIN))
                Check(result, "can't decode the video");
            while ((result = av_read_frame(input.get(), packet.get())) == 0 &&
                   packet->stream_index != stream)
                av_packet_unref(packet.get());
            // A damaged packet costs its picture, not the film. The end lets the last ones out.
            avcodec_send_packet(decoder.get(), result == 0 ? packet.get() : nullptr);
            av_packet_unref(packet.get());
        }
        std::swap(frame, next);
        auto start = input->streams[stream]->start_time;
        auto ticks = frame->best_effort_timestamp - (start == AV_NOPTS_VALUE ? 0 : start);
        double at = static_cast<double>(ticks) * av_q2d(input->streams[stream]->time_base);
        time = frame->best_effort_timestamp == AV_NOPTS_VALUE ? time + duration : std::max(at, 0.0);
        auto rate = av_guess_frame_rate(input.get(), input->streams[stream], frame.get());
        duration = rate.num > 0 ? av_q2d(av_inv_q(rate)) : 1 / 25.0;
        return true;
    }
    void Rewind()
    {
        Check(av_seek_frame(input.get(), stream, 0, AVSEEK_FLAG_BACKWARD),
              "can't rewind the video");
        avcodec_flush_buffers(decoder.get());
    }

    Image Picture()
    {
        Image image{frame->width, frame->height, Format::RGBA32, {}};
        image.pixels.resize(size_t{4} * image.width * image.height);
        scaler.reset(sws_getCachedContext(
            scaler.release(), image.width, image.height, static_cast<AVPixelFormat>(frame->format),
            image.width, image.height, AV_PIX_FMT_RGBA, SWS_BILINEAR, nullptr, nullptr, nullptr));
        if (!scaler)
            throw std::runtime_error("can't convert the video's colours");
        // Films begin at the top, images at the bottom.
        int row = 4 * image.width;
        uint8_t* rows[1]{image.pixels.data() + size_t{1} * row * (image.height - 1)};
        const int steps[1]{-row};
        sws_scale(scaler.get(), frame->data, frame->linesize, 0, image.height, rows, steps);
        return image;
    }

    double time = 0, duration = 0; // of the present picture, in seconds

private:
    // A few bytes of a film can promise pictures that no machine could hold. These are of 8K.
    static constexpr int64_t MOST_PIXELS = 1 << 25;

    void FindStreams() // which decodes the first pictures
    {
        std::vector<AVDictionary*> limits(input->nb_streams);
        for (AVDictionary*& limit : limits)
            av_dict_set_int(&limit, "max_pixels", MOST_PIXELS, 0);
        const int result = avformat_find_stream_info(input.get(), limits.data());
        for (AVDictionary*& limit : limits)
            av_dict_free(&limit);
        Check(result, "can't read the video");
    }

    Held<AVFormatContext> input;
    Held<AVCodecContext> decoder;
    Held<AVFrame> frame, next;
    Held<AVPacket> packet;
    Held<SwsContext> scaler;
    int stream = 0;
};

} // namespace

// A thread decodes one picture ahead and puts each forward when its time has come.
struct VideoPlayer::Film {
    std::mutex lock; // guards the fields below
    std::condition_variable_any change;
    bool stop = false;
    std::optional<Image> fresh; // not on the GPU yet
    std::thread thread;

    // False: nobody watches any more.
    bool WaitUntil(double time)
    {
        std::unique_lock guard(lock);
        Clock::Wait(change, guard, time - Clock::Now(), [&] { return stop; });
        return !stop;
    }
    // Shows the present picture of the reel from that time on. False: nobody watches any more.
    bool Show(Reel& reel, double time)
    {
        auto image = reel.Picture();
        if (!WaitUntil(time))
            return false;
        std::lock_guard guard(lock);
        fresh = std::move(image);
        return true;
    }
    void Run(const std::string& file, bool loop, double start, const std::function<void()>& first)
    {
        Reel reel(file);
        if (!reel.Next())
            throw std::runtime_error("the video has no pictures");
        if (!Show(reel, 0))
            return;
        first();
        for (;;) {
            bool shown = true;
            double end = start + reel.time + reel.duration;
            while (reel.Next()) {
                end = start + reel.time + reel.duration;
                shown = end > Clock::Now(); // else its time is over already
                if (shown && !Show(reel, start + reel.time))
                    return;
            }
            if (!loop) {
                if (!shown)
                    Show(reel, end);
                return;
            }
            // After a long pause whole rounds are left out.
            double round = end - start;
            start = end + std::max(0.0, std::floor((Clock::Now() - end) / round)) * round;
            reel.Rewind();
            if (!reel.Next() || !Show(reel, start))
                return;
        }
    }
};

VideoPlayer::VideoPlayer() = default;
VideoPlayer::~VideoPlayer()
{
    Stop();
}

void VideoPlayer::Play()
{
    Stop();
    film = std::make_shared<Film>();
    film->thread = StartThread(
        "video", [this, film = film.get(), file = file, loop = loop, start = Clock::FrameTime()] {
            Busy busy; // also while it says that it has failed
            try {
                film->Run(file, loop, start, [this] { on_prepared(); });
            } catch (...) {
                on_failed();
                throw;
            } // Stop waits for this thread
        });
}

void VideoPlayer::Stop()
{
    if (!film)
        return;
    Picture(); // the last one stays
    {
        std::lock_guard guard(film->lock);
        film->stop = true;
        film->change.notify_all();
    }
    film->thread.join();
    film = nullptr;
}

Ref<Texture> VideoPlayer::Picture() const
{
    if (film) {
        std::unique_lock guard(film->lock);
        auto fresh = std::exchange(film->fresh, std::nullopt);
        guard.unlock();
        if (fresh && texture)
            texture->Replace(*fresh);
        else if (fresh)
            texture = Owned(Texture::Create(*fresh, false));
    }
    return texture.Get();
}

void VideoPlayer::OnFrame()
{
    Picture();
}

void VideoPlayer::OnDisabled()
{
    Stop();
}

BOOST_DESCRIBE_STRUCT(VideoPlayer, (Component), (file, loop, on_prepared, on_failed))
ENGINE_COMPONENT(VideoPlayer)

} // namespace engine
