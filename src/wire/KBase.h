#pragma once
// Every record that is sent: a class with its command name first, then its fields, in the order in
// which they stand in the JSON text.
//
//     struct KPushPull : KBase {
//         std::string cmd = "edit_push_pull";
//         int id = 0;
//     };
//     BOOST_DESCRIBE_STRUCT(KPushPull, (KBase), (cmd, id))
//
//     auto push = NewRecord<KPushPull>();
//     push->id = 7;
//     operations.push_back(push);       // from here on nobody changes it
//
// Records are made by `NewRecord` alone, which adds the way into JSON.

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "engine/platform/Json.h"

struct KBase {
    virtual ~KBase() = default;
    virtual std::string ToJson() const = 0; // written by NewRecord

    // Bytes that follow the record. A class that returns some has a field `rawlength`, set by
    // whoever fills the record.
    virtual std::span<const uint8_t> GetRawData() const { return {}; }
    // In a session with others, a burst of records that ends with this one asks for feedback.
    virtual bool FollowedByFeedbackFlush() const { return true; }
    virtual bool LogOutboundPacket() const { return true; }
    // Takes the place of an unsent older one.
    virtual bool IsPositionPacket() const { return false; }
};
BOOST_DESCRIBE_STRUCT(KBase, (), ())

using Record = std::shared_ptr<const KBase>;
using RecordList = std::vector<Record>;

template <class K, class... A>
std::shared_ptr<K> NewRecord(A&&... arguments)
{
    struct Rendered : K {
        using K::K;
        Rendered() = default;
        explicit Rendered(const K& same) : K(same) {}
        std::string ToJson() const override { return engine::ToJson<K>(*this); }
    };
    return std::make_shared<Rendered>(std::forward<A>(arguments)...);
}
