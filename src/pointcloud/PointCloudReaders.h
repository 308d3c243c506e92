#pragma once
// Reads the files of a cloud: from the desktop, over its link, or from a folder on this device.

#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <vector>

#include "pointcloud/IPointCloudReader.h"
#include "wire/KBase.h"

struct KPointCloudRead : KBase { // "send this file"
    std::string cmd = "point_cloud_read";
    std::string basepath, relname;
    bool FollowedByFeedbackFlush() const override { return false; }
    bool LogOutboundPacket() const override { return false; } // there are thousands
};
BOOST_DESCRIBE_STRUCT(KPointCloudRead, (KBase), (cmd, basepath, relname))

// Many files may be on their way at once: ping them first, then read one after the other.
class PointCloudNetworkReader : public IPointCloudReader {
public:
    using Executer = std::function<bool(Record)>;
    PointCloudNetworkReader(std::string pathname, Executer executer)
        : pathname(std::move(pathname)), executer(std::move(executer))
    {
    }

    RawBytes ReadAllBytes(const std::string& path, bool ping_only) override;
    void WhenArrived(const std::string& path, std::function<void()> then) override;
    void GotData(const std::string& basepath, const std::string& path,
                 const RawBytes& rawdata) override;
    void Close() override;
    std::string Name() const override { return "PointCloudNetworkReader"; }

private:
    struct DataAnswer {
        bool arrived = false;
        RawBytes bytes;
        std::vector<std::function<void()>> then;
    };
    DataAnswer& AnswerTo(const std::string& path); // under the lock; asks if nobody has

    const std::string pathname; // as the desktop has named it
    const Executer executer;    // to the desktop that has sent the cloud

    std::mutex lock; // guards what follows
    std::condition_variable_any changed;
    std::map<std::string, DataAnswer> data_answers; // asked for, or come unasked; by path
    bool closed = false;
};

class PointCloudLocalReader : public IPointCloudReader {
public:
    explicit PointCloudLocalReader(std::string pathname) : pathname(std::move(pathname)) {}

    // A missing file or folder is a std::filesystem::filesystem_error.
    RawBytes ReadAllBytes(const std::string& path, bool ping_only) override;
    void WhenArrived(const std::string&, std::function<void()> then) override { then(); }
    void GotData(const std::string&, const std::string&, const RawBytes&) override {}
    void Close() override {} // nobody waits long for a local file
    std::string Name() const override { return "PointCloudLocalReader"; }

private:
    const std::string pathname;
};
