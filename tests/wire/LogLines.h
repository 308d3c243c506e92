#pragma once
// What the program logs while this lives.

#include <memory>
#include <mutex>
#include <string>

#include "engine/frame/Log.h"

class LogLines {
public:
    ~LogLines() { engine::Log::Unlisten(token); }
    bool Has(const std::string& part) const
    {
        std::lock_guard hold(lines->lock);
        return lines->text.find(part) != std::string::npos;
    }

private:
    struct Lines { // shared: another thread may still be logging when this ends
        std::mutex lock;
        std::string text;
    };
    std::shared_ptr<Lines> lines = std::make_shared<Lines>();
    uint64_t token = engine::Log::Listen([lines = lines](const engine::LogLine& line) {
        std::lock_guard hold(lines->lock);
        lines->text += line.text + "\n";
    });
};
