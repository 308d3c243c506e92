#pragma once
// Values that all people of a session have in common: the section plane and the sun. While my own
// change of one is on its way, what arrives for it is older, and is left alone.
//
// Main thread.

#include <map>
#include <string>
#include <vector>

#include "engine/frame/Task.h"

class SharedDataManager {
public:
    SharedDataManager() = default;
    ~SharedDataManager();
    SharedDataManager(const SharedDataManager&) = delete;

    int AcquireLock(const std::string& key); // the number to send with my change
    void ReceiveAcknowledgement(const std::string& key, int ack_id);
    bool ReceiveDataFilter(const std::string& key) const; // false: mine is newer
    // Applied now, or in later frames: until whoever owns the value can take it.
    void HandleIncomingMsg(const std::string& key, const std::vector<double>& param);

private:
    static engine::Task CoHandleMsg(SharedDataManager* manager, std::string key,
                                    std::vector<double> param);
    std::map<std::string, int> locks; // of my newest changes that aren't acknowledged
    int last_id = 0;
    std::map<std::string, engine::TaskHandle> pending;
};
