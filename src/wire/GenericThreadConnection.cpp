#include "wire/GenericThreadConnection.h"

#include "core/BkgndThread.h"
#include "core/SceneLoader.h"
#include "engine/platform/Text.h"
#include "wire/Demultiplexer.h"
#include "wire/EarlyCache.h"

using namespace engine;

namespace {
constexpr int64_t IN_QUEUE_LIMIT = 20 << 20; // bytes of records that nobody has handled yet
}

GenericThreadConnection::GenericThreadConnection() : in_queue(IN_QUEUE_LIMIT) {}
GenericThreadConnection::~GenericThreadConnection() = default;

void GenericThreadConnection::Start(std::shared_ptr<IBinaryConnection> new_binary_conn, bool early)
{
    binary_conn = std::move(new_binary_conn);
    early_message_mode = early;
    if (early) // sends its first request at once, before there is a thread
        early_cache =
            std::make_unique<EarlyCache>([this](const KBase& packet) { Th_SendEarly(packet); });
    BkgndThread::Start(ClassName() + " in", [self = shared_from_this()] { self->Th_RunIn(); });
    if (!early)
        StartWriter();
}

void GenericThreadConnection::StartWriter()
{
    BkgndThread::Start(ClassName() + " out", [self = shared_from_this()] { self->Th_RunOut(); });
}

void GenericThreadConnection::StopEarlyMessageMode()
{
    // The reader has ended the cache before it queued "texturescomplete", so from here on nobody
    // but the writer sends.
    if (!early_message_mode.exchange(false))
        return;
    EarlyCache::StartCleanup(early_cache->StartTime());
    StartWriter();
}

std::unique_ptr<QCommand> GenericThreadConnection::GetCommand()
{
    auto command = in_queue.LockNonBlockingDequeue();
    return command ? std::move(*command) : nullptr;
}

void GenericThreadConnection::Shutdown()
{
    binary_conn->Shutdown();
    in_queue.Close();
    SetDisconnected();
}

void GenericThreadConnection::SetDisconnected()
{
    {
        std::lock_guard hold(out_lock);
        disconnected = true;
    }
    out_queue_ready.notify_all();
}

// ── Receiving ──

void GenericThreadConnection::Th_RunIn()
{
    Demultiplexer demultiplexer(*binary_conn);
    std::exception_ptr failure;
    try {
        while (auto command = demultiplexer.Next()) {
            const bool go_on = early_cache ? early_cache->Th_Enqueue(std::move(command), in_queue)
                                           : in_queue.LockEnqueue(std::move(command));
            if (!go_on)
                break;
        }
    } catch (...) {
        failure = std::current_exception();
    }
    Log::Info(ClassName() + " received a total of " + std::to_string(demultiplexer.total_bytes) +
              " bytes (" +
              std::to_string(demultiplexer.total_bytes - demultiplexer.total_raw_bytes) +
              " in json)");
    SetDisconnected();
    binary_conn->Shutdown(); // after a bad record the peer must not go on sending
    if (early_message_mode)  // a load that breaks off leaves its bodies, too
        EarlyCache::StartCleanup(early_cache->StartTime());
    auto last = std::make_unique<QCommand>();
    last->cmd = "disconnected";
    in_queue.LockEnqueue(std::move(last));
    if (failure)
        std::rethrow_exception(failure);
}

// ── Sending ──

void GenericThreadConnection::SendObj(Record packet)
{
    Rendered rendered(packet);
    {
        std::lock_guard hold(out_lock);
        if (packet->IsPositionPacket())
            out_queue_position_packet = std::move(rendered);
        else
            out_queue.push_back(std::move(rendered));
    }
    SentLatestPacket(*packet);
}

void GenericThreadConnection::SendObjs(const RecordList& objs)
{
    if (objs.empty())
        return;
    std::vector<Rendered> rendered(objs.begin(), objs.end());
    for (Rendered& edit : rendered)
        edit.is_edit = true;
    {
        std::lock_guard hold(out_lock);
        std::move(rendered.begin(), rendered.end(), std::back_inserter(out_queue));
    }
    SentLatestPacket(*objs.back());
}

void GenericThreadConnection::ForgetWaitingEdits()
{
    std::lock_guard hold(out_lock);
    std::erase_if(out_queue, [](const Rendered& waiting) { return waiting.is_edit; });
}

void GenericThreadConnection::SentLatestPacket(const KBase& packet)
{
    out_queue_ready.notify_all();
    if (!FlushesFeedback())
        return;
    out_queue_pending_flush = packet.FollowedByFeedbackFlush();
    if (out_queue_pending_flush && !out_queue_one_shot_event.exchange(true))
        SceneLoader::OneShotEvent([self = shared_from_this()] { self->OutQueuePendingFlush(); });
}

void GenericThreadConnection::OutQueuePendingFlush()
{
    out_queue_one_shot_event = false;
    if (out_queue_pending_flush)
        SendObj(NewRecord<KFeedbackFlush>());
}

GenericThreadConnection::Rendered GenericThreadConnection::NextPacket()
{
    constexpr double FOREVER = 1e9;
    auto ready = [this] {
        return disconnected || !out_queue.empty() || out_queue_position_packet.packet;
    };
    std::unique_lock hold(out_lock);
    while (!ready())
        Clock::Wait(out_queue_ready, hold, FOREVER, ready);
    if (disconnected)
        return Rendered();
    if (out_queue.empty())
        return std::exchange(out_queue_position_packet, Rendered());
    Rendered next = std::move(out_queue.front());
    out_queue.pop_front();
    return next;
}

void GenericThreadConnection::Th_RunOut()
{
    std::exception_ptr failure;
    try {
        for (Rendered next = NextPacket(); next.packet; next = NextPacket())
            Th_SendData(*next.packet, next.json);
    } catch (const ConnectionLost&) {
        // The reader says it.
    } catch (...) {
        failure = std::current_exception();
    }
    // Edits given from now on would be lost: say so at once, and let the reader end too.
    SetDisconnected();
    binary_conn->Shutdown();
    if (failure)
        std::rethrow_exception(failure);
}

void GenericThreadConnection::Th_SendData(const KBase& packet, const std::string& json)
{
    if (packet.LogOutboundPacket())
        LogOutboundPacket(json);
    // The text's own final zero ends it.
    binary_conn->SendAll({reinterpret_cast<const uint8_t*>(json.c_str()), json.size() + 1});
    if (auto raw = packet.GetRawData(); !raw.empty())
        binary_conn->SendAll(raw);
}

void GenericThreadConnection::Th_SendEarly(const KBase& packet)
{
    if (disconnected)
        return;
    try {
        Th_SendData(packet, packet.ToJson());
    } catch (const ConnectionLost&) {
        SetDisconnected();
    }
}

std::string GenericThreadConnection::_Escape(std::string_view txt, size_t maxlen)
{
    std::string escaped;
    size_t left = maxlen;
    for (char16_t c : ToUtf16(txt.substr(0, 4 * maxlen))) {
        if (left-- == 0)
            break;
        if (c < 32 || c > 126 || c == '<' || c == '>' || c == '\\')
            escaped += "<" + std::to_string(static_cast<int>(c)) + ">";
        else
            escaped += static_cast<char>(c);
    }
    return escaped;
}
